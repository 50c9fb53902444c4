/** Programs that were started and must not outlive the measurement, the last one first. */
const pending: (() => Promise<void>)[] = [];

/** Gives what ends it earlier; it happens once. */
export function atEnd(end: () => unknown): () => Promise<void> {
  let ended: Promise<void> | undefined;
  const once = () => {
    ended ??= (async () => void (await end()))();
    return ended;
  };
  pending.unshift(once);
  return once;
}

export async function endAll(): Promise<void> {
  for (const end of pending) await end().catch((error) => console.error(error));
  pending.length = 0;
}
