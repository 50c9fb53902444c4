/** Does the work for every item, but for no more than `atOnce` of them at the same time. */
export async function inParallel<Item>(
  items: Iterable<Item>,
  atOnce: number,
  work: (item: Item) => Promise<void>,
): Promise<void> {
  // Shared by the workers: each takes the next item when it is free.
  const remaining = [...items].values();
  const worker = async () => {
    for (const item of remaining) await work(item);
  };
  await Promise.all(Array.from({ length: atOnce }, worker));
}
