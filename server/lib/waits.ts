/*
 * Every way to wait. A stop ends each at once, and is a result, not an error; what the work itself throws is
 * passed on. Only the global `setTimeout` and `Date` are used, so that a test's fake timers move all of it.
 */

import { type Done, type Stopped, sleep, type TimedOut, type Waited, within } from '../../common/within';

export { sleep, within };

/** For work that may finish after a stop: it has all the time it needs before one, and `graceMs` from then on. */
export async function withinAfterStop<Value>(
  graceMs: number,
  work: Promise<Value>,
  signal?: AbortSignal,
): Promise<Done<Value> | TimedOut> {
  const before = await within(Infinity, work, signal);
  const waited = before.outcome === 'stopped' ? await within(graceMs, work) : before;
  return waited.outcome === 'done' ? waited : { outcome: 'timeout' };
}

type NotYet = undefined | null | false;

interface PollOptions {
  /** From the end of one look to the start of the next. */
  everyMs: number;
  /** For all looks together. No limit unless given. */
  timeoutMs?: number;
  signal?: AbortSignal;
}

/**
 * Looks at once, and again until a look gives something other than undefined, null or false. A look that hangs
 * holds up neither the stop nor the time limit.
 */
export async function pollUntil<Value>(
  look: () => Value | NotYet | Promise<Value | NotYet>,
  { everyMs, timeoutMs = Infinity, signal }: PollOptions,
): Promise<Waited<Value>> {
  if (signal?.aborted) return { outcome: 'stopped' };
  const over = new AbortController();
  const looking = async () => {
    do {
      const seen = await look();
      if (seen !== undefined && seen !== null && seen !== false) return seen;
    } while ((await sleep(everyMs, over.signal)) === 'done');
  };
  try {
    // The loop ends empty-handed only after `over`, when nobody waits for it any more.
    return await within(timeoutMs, looking() as Promise<Value>, signal);
  } finally {
    over.abort();
  }
}

interface RetryOptions {
  /** The first one included. */
  attempts: number;
  /** The pause after a failed attempt. Attempts count from 1. */
  delayMs: number | ((attempt: number, error: unknown) => number);
  /** Whether another attempt is safe and could help; asked only when one is left. Yes unless given. */
  shouldRetry?: (error: unknown, attempt: number) => boolean;
  /** Does not wait for the attempt under way. Where that must finish, ask the signal in `shouldRetry` instead. */
  signal?: AbortSignal;
}

/** Tries until an attempt succeeds. Rejects with the error of the last one. */
export async function retry<Value>(
  work: (attempt: number) => Promise<Value>,
  { attempts, delayMs, shouldRetry = () => true, signal }: RetryOptions,
): Promise<Done<Value> | Stopped> {
  for (let attempt = 1; !signal?.aborted; attempt++) {
    try {
      const waited = await within(Infinity, work(attempt), signal);
      if (waited.outcome === 'done') return waited;
    } catch (error) {
      if (signal?.aborted) break;
      if (attempt >= attempts || !shouldRetry(error, attempt)) throw error;
      const pause = typeof delayMs === 'number' ? delayMs : delayMs(attempt, error);
      await sleep(pause, signal);
    }
  }
  return { outcome: 'stopped' };
}

/**
 * For a limit that a night must not use up: tells how long the computer has been awake since the start. To be asked again
 * and again. A pause of more than `longestMs` between two times counts as that much.
 */
export function createAwakeClock(longestMs: number): () => number {
  let awakeMs = 0;
  let askedAt = Date.now();
  return () => {
    const now = Date.now();
    awakeMs += Math.max(0, Math.min(now - askedAt, longestMs));
    askedAt = now;
    return awakeMs;
  };
}

export interface Clock {
  /** From 0 up to, not including, 1. */
  random(): number;
  now(): number;
  sleep(ms: number, signal?: AbortSignal): Promise<unknown>;
}

export const REAL_CLOCK: Clock = { random: () => Math.random(), now: () => Date.now(), sleep };

interface Pacer {
  /** Awaited before each step, by one caller at a time. Pauses before all but the first. */
  next(signal?: AbortSignal): Promise<'done' | 'stopped'>;
  /** The pauses so far, and how long they really lasted. */
  taken(): { pauses: number; totalMs: number };
}

/** Keeps the steps of one run apart, by pauses spread evenly between the two bounds. */
export function createPacer(
  { minMs, maxMs = minMs }: { minMs: number; maxMs?: number },
  clock: Clock = REAL_CLOCK,
): Pacer {
  let isFirst = true;
  let pauses = 0;
  let totalMs = 0;
  return {
    async next(signal) {
      if (signal?.aborted) return 'stopped';
      if (isFirst) {
        isFirst = false;
        return 'done';
      }
      const start = clock.now();
      await clock.sleep(Math.round(minMs + clock.random() * (maxMs - minMs)), signal);
      pauses++;
      totalMs += Math.max(0, clock.now() - start);
      return signal?.aborted ? 'stopped' : 'done';
    },
    taken: () => ({ pauses, totalMs }),
  };
}
