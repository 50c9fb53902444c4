type Flush = () => unknown;

const waiting = new Set<Flush>();

/**
 * For fields that write a moment after the last key press: `flush` writes at once what is still waiting, and
 * may answer with a promise. Returns the way out.
 */
export function registerPendingSettingFlush(flush: Flush): () => void {
  waiting.add(flush);
  return () => void waiting.delete(flush);
}

/** Resolves when everything that was typed has reached the server, or has failed to. */
export async function flushPendingSettingWrites(): Promise<void> {
  await Promise.allSettled([...waiting].map(async (flush) => flush()));
}
