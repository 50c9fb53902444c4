interface Flights<Result> {
  /**
   * Joins the run that is under way for the key, or starts `run` within this call. All callers get the one
   * result or error, and the key is free again before they do.
   */
  join(key: string, run: () => Promise<Result>): Promise<Result>;
  has(key: string): boolean;
}

/** Work that is asked for twice and done once. */
export function createFlights<Result>(): Flights<Result> {
  const flights = new Map<string, Promise<Result>>();
  return {
    join(key, run) {
      const running = flights.get(key);
      if (running) return running;
      let start = (_: Promise<Result>) => {};
      const flight = new Promise<Result>((resolve) => {
        start = resolve;
      });
      // Noted before it starts: what the run does first may already ask for its key.
      flights.set(key, flight);
      const forget = () => flights.delete(key);
      flight.then(forget, forget);
      start((async () => run())());
      return flight;
    },
    has: (key) => flights.has(key),
  };
}

interface KeyedQueue {
  /**
   * Runs the tasks of one key one after the other, in the order of the calls, and never within the call. A
   * failed one does not stop the next. A task that waits for another of its own key waits for ever.
   */
  run<Result>(key: string, task: () => Promise<Result>): Promise<Result>;
  /** The tasks of the key that run or wait. One counts from its call until just before its caller hears. */
  size(key: string): number;
  /** Waits until none of the keys meant has a task any more, those included that come in meanwhile. */
  idle(isMeant?: (key: string) => boolean): Promise<void>;
}

/** A queue for each key. Keys do not wait for each other, and an idle one takes no memory. */
export function createKeyedQueue(): KeyedQueue {
  const queues = new Map<string, { last: Promise<void>; size: number }>();
  return {
    run(key, task) {
      const queue = queues.get(key) ?? { last: Promise.resolve(), size: 0 };
      const running = queue.last.then(task);
      const leave = () => {
        if (--queue.size === 0) queues.delete(key);
      };
      queue.last = running.then(leave, leave);
      queue.size++;
      queues.set(key, queue);
      return running;
    },
    size: (key) => queues.get(key)?.size ?? 0,
    async idle(isMeant = () => true) {
      const tasks = () => [...queues].flatMap(([key, { last }]) => (isMeant(key) ? [last] : []));
      for (let open = tasks(); open.length > 0; open = tasks()) await Promise.all(open);
    },
  };
}
