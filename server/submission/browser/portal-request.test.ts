import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { endWaitsOnStop, writeFromPage } from './portal-request';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  ['once more', { isStopped: false, writes: 2 }],
  ['no more after a stop', { isStopped: true, writes: 1 }],
])('a write that was one too many is made %s', async (_, { isStopped, writes }) => {
  const evaluate = vi.fn(() => Promise.resolve({ status: 429 }));
  const page = { evaluate } as unknown as Page;
  const stop = new AbortController();
  endWaitsOnStop(page, stop.signal);
  const answer = writeFromPage(page, { url: '/texts', method: 'PUT' });
  await vi.advanceTimersByTimeAsync(1000);
  if (isStopped) stop.abort();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await answer).toMatchObject({ status: 429 });
  expect(evaluate).toHaveBeenCalledTimes(writes);
});
