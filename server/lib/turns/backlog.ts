interface Backlog<Item> {
  /** Begins with it at once if there is a place. An item of the same key that still waits gives way, but not its turn. */
  add(key: string, item: Item): void;
  /** What waits under the key. */
  waiting(key: string): Item | undefined;
  /** Those that wait or are in work. */
  size(): number;
  /** Forgets those that wait. */
  clear(): void;
  /** Waits until nothing is left to do, that included which comes in meanwhile. */
  idle(): Promise<void>;
}

/**
 * Much work that nobody waits for, a few items at a time. What is asked for again before its turn is done once; while it
 * is in work, it waits for the end of that.
 */
export function createBacklog<Item>(
  places: () => number,
  work: (item: Item) => Promise<void>,
): Backlog<Item> {
  const waiting = new Map<string, Item>();
  const running = new Map<string, Promise<void>>();

  function begin(): void {
    for (const [key, item] of waiting) {
      if (running.size >= places()) return;
      if (running.has(key)) continue;
      waiting.delete(key);
      const done = work(item).finally(() => {
        running.delete(key);
        begin();
      });
      running.set(key, done);
    }
  }

  return {
    add(key, item) {
      waiting.set(key, item);
      begin();
    },
    waiting: (key) => waiting.get(key),
    size: () => waiting.size + running.size,
    clear: () => waiting.clear(),
    async idle() {
      while (running.size > 0) await Promise.all(running.values());
    },
  };
}
