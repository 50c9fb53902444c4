/*
 * Checks how a consent question ends, with a fake clock in place of the long wait. The batch id is
 * module state that outlasts a test, so it is reset after each one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  awaitConsent,
  CONSENT_TIMEOUT_MS,
  hasPendingConsent,
  resolvePendingConsent,
  setActiveBatchId,
} from './batch-state';

afterEach(() => {
  setActiveBatchId();
  vi.useRealTimers();
});

test('without a batch nobody is asked', async () => {
  expect(await awaitConsent(7)).toBe('cancel');
  expect([hasPendingConsent(), resolvePendingConsent('once')]).toEqual([false, false]);
});

test('a question is answered once: by the user, by a stop or by five silent minutes', async () => {
  vi.useFakeTimers();
  setActiveBatchId('b1');
  const oldStop = new AbortController();
  const answered = awaitConsent(7, oldStop.signal);
  expect([resolvePendingConsent('once'), resolvePendingConsent('always')]).toEqual([true, false]);
  expect(await answered).toBe('once');

  const ignored = awaitConsent(7);
  // This signal belongs to the question already answered. Had its listener outlived the answer, it
  // would cancel the second question here, as both use the same pending slot.
  oldStop.abort();
  vi.advanceTimersByTime(CONSENT_TIMEOUT_MS - 1);
  expect(hasPendingConsent()).toBe(true);
  vi.advanceTimersByTime(1);
  expect(await ignored).toBe('cancel');

  const stop = new AbortController();
  const stopped = awaitConsent(7, stop.signal);
  stop.abort();
  // No timer may remain, since a leftover one could cancel a later question too early.
  expect([await stopped, hasPendingConsent(), vi.getTimerCount()]).toEqual(['cancel', false, 0]);
});
