/** Lets a fixed number of jobs run at once; the others wait in the order in which they came. */
interface SlotPool {
  /** Whoever takes a slot gives it back at the end, also after a failure, and takes no second one meanwhile. */
  acquire(): Promise<void>;
  release(): void;
  /** Does the work with a slot in hand. */
  run<Result>(work: () => Promise<Result>): Promise<Result>;
}

export function createSlotPool(size: number): SlotPool {
  let held = 0;
  const waiting: (() => void)[] = [];

  async function acquire(): Promise<void> {
    if (held < size) held++;
    else await new Promise<void>((resolve) => waiting.push(resolve));
  }

  function release(): void {
    const next = waiting.shift();
    // A waiter takes the slot over, so that nobody who comes now can get in before it.
    if (next) next();
    else held--;
  }

  async function run<Result>(work: () => Promise<Result>): Promise<Result> {
    await acquire();
    try {
      return await work();
    } finally {
      release();
    }
  }

  return { acquire, release, run };
}
