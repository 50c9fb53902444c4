/**
 * Lets a fixed number of jobs run at once; the others wait in the order in which they came. A job that waited for
 * another one in the same pool could wait forever.
 */
export function createSlotPool(size: number) {
  let held = 0;
  const waiting: (() => void)[] = [];

  return {
    async run<Result>(work: () => Promise<Result>): Promise<Result> {
      if (held < size) held++;
      else await new Promise<void>((resolve) => waiting.push(resolve));
      try {
        return await work();
      } finally {
        const next = waiting.shift();
        // A waiter takes the slot over, so that nobody who comes now can get in before it.
        if (next) next();
        else held--;
      }
    },
  };
}
