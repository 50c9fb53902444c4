import { getEventListeners } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPacer, pollUntil, REAL_CLOCK, retry, sleep, within, withinAfterStop } from './waits';

let stop: AbortController;
let signal: AbortSignal;
const never = () => new Promise<never>(() => {});
const broken = () => Promise.reject(new Error('broken'));
const STOPPED = { outcome: 'stopped' };
const TIMEOUT = { outcome: 'timeout' };

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: 0 });
  stop = new AbortController();
  signal = stop.signal;
});

afterEach(async () => {
  await new Promise(setImmediate);
  const left = { timers: vi.getTimerCount(), listeners: getEventListeners(signal, 'abort').length };
  vi.useRealTimers();
  expect(left).toEqual({ timers: 0, listeners: 0 });
});

/** What the wait gives or throws, and the time at which it does. */
async function ending(wait: Promise<unknown>) {
  const ended = wait.catch((error: Error) => error.message).then((result) => [result, Date.now()]);
  await vi.advanceTimersByTimeAsync(60_000);
  return ended;
}

test.each<[string, () => Promise<unknown>, unknown]>([
  ['sleep', () => sleep(2 ** 40, signal), 'stopped'],
  ['within', () => within(Infinity, never(), signal), STOPPED],
  ['a poll between looks', () => pollUntil(() => false, { everyMs: 900, signal }), STOPPED],
  ['a poll in a look', () => pollUntil(never, { everyMs: 900, signal }), STOPPED],
  ['a retry between attempts', () => retry(broken, { attempts: 3, delayMs: 900, signal }), STOPPED],
  ['a retry in an attempt', () => retry(never, { attempts: 3, delayMs: 900, signal }), STOPPED],
])('a stop ends %s at once, also one that came before', async (_, wait, result) => {
  setTimeout(() => stop.abort(), 50);
  expect(await ending(wait())).toEqual([result, 50]);
  expect(await wait()).toEqual(result);
});

const done = (value: unknown) => ({ outcome: 'done', value });
const backOff = { attempts: 3, delayMs: (attempt: number) => attempt * 100 };

test.each<[string, () => Promise<unknown>, unknown, number]>([
  ['sleep', () => sleep(70, signal), 'done', 70],
  ['work in time', () => within(1e6, sleep(30), signal), done('done'), 30],
  ['work that fails', () => within(1e6, broken(), signal), 'broken', 0],
  ['work that fails too late', () => within(70, sleep(99).then(broken), signal), TIMEOUT, 70],
  ['a poll that finds 0', () => pollUntil(() => Date.now() > 50 && 0, { everyMs: 40, signal }), done(0), 80],
  ['a poll in vain', () => pollUntil(() => null, { everyMs: 40, timeoutMs: 99, signal }), TIMEOUT, 99],
  ['a look that hangs', () => pollUntil(never, { everyMs: 40, timeoutMs: 99, signal }), TIMEOUT, 99],
  ['a look that fails', () => pollUntil(broken, { everyMs: 40, signal }), 'broken', 0],
  ['a second attempt', () => retry(async (at) => (at < 2 ? broken() : at), backOff), done(2), 100],
  ['attempts in vain', () => retry(broken, { ...backOff, signal }), 'broken', 300],
  ['a final failure', () => retry(broken, { ...backOff, shouldRetry: () => false }), 'broken', 0],
  ['slow work without a stop', () => withinAfterStop(10, sleep(500), signal), done('done'), 500],
])('%s', async (_, wait, result, at) => {
  expect(await ending(wait())).toEqual([result, at]);
});

test('the grace counts from the stop', async () => {
  setTimeout(() => stop.abort(), 500);
  const quick = withinAfterStop(100, sleep(550), signal);
  expect(await ending(withinAfterStop(100, never(), signal))).toEqual([TIMEOUT, 600]);
  expect(await quick).toEqual(done('done'));
});

test('a pacer pauses before all steps but the first, and counts what a stop left of a pause', async () => {
  const pacer = createPacer({ minMs: 3000, maxMs: 7000 }, { ...REAL_CLOCK, random: () => 0.25 });
  const steps: number[] = [];
  const run = async () => {
    while ((await pacer.next(signal)) === 'done') steps.push(Date.now());
  };
  setTimeout(() => stop.abort(), 9000);
  await ending(run());
  expect(steps).toEqual([0, 4000, 8000]);
  expect(pacer.taken()).toEqual({ pauses: 3, totalMs: 9000 });
});
