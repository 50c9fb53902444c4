/* The pause and the time limit, for server and page alike. A stop ends each at once, and is a result, not an error. */

export type Done<Value> = { outcome: 'done'; value: Value };
export type Stopped = { outcome: 'stopped' };
export type TimedOut = { outcome: 'timeout' };
export type Waited<Value> = Done<Value> | TimedOut | Stopped;

/** A timer that is set for longer than this runs at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Waits `ms`, or until the signal fires. Never rejects. */
export async function sleep(ms: number, signal?: AbortSignal): Promise<'done' | 'stopped'> {
  await within(ms, new Promise(() => {}), signal);
  return signal?.aborted ? 'stopped' : 'done';
}

/**
 * Waits for the work, but no longer than `ms`, which may be `Infinity`. Work that is given up on is not ended,
 * and nobody hears of its later failure.
 */
export function within<Value>(
  ms: number,
  work: PromiseLike<Value>,
  signal?: AbortSignal,
): Promise<Waited<Value>> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let onStop = () => {};
  return new Promise<Waited<Value>>((resolve, reject) => {
    work.then((value) => resolve({ outcome: 'done', value }), reject);
    onStop = () => resolve({ outcome: 'stopped' });
    if (signal?.aborted) return onStop();
    signal?.addEventListener('abort', onStop);
    if (ms === Infinity) return;
    timer = setTimeout(() => resolve({ outcome: 'timeout' }), Math.min(Math.max(0, ms), LONGEST_TIMER_MS));
  }).finally(() => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onStop);
  });
}
