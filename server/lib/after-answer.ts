import { debugError } from './logger/debug-log';

const running = new Set<Promise<void>>();

/**
 * Runs work that goes on after its request was answered. Nobody waits for it, so a failure goes to the log
 * (under `tag`, as "`what` failed"), and the shutdown gives it time to end.
 */
export function afterAnswer(tag: string, what: string, work: () => unknown): void {
  const run = new Promise<unknown>((resolve) => setImmediate(resolve))
    .then(work)
    .catch((error: unknown) => {
      debugError(tag, `${what} failed: ${error instanceof Error ? error.message : String(error)}`);
    })
    .then(() => {
      running.delete(run);
    });
  running.add(run);
}

/** Resolves when all of that work has ended, also what it started meanwhile. */
export async function settleAfterAnswer(): Promise<void> {
  while (running.size > 0) await Promise.all(running);
}
