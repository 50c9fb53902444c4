import { beforeEach, expect, test, vi } from 'vitest';
import { announceApprovals } from '../../../services/status-controller';
import { isProfileLockHeld } from '../../browser/profile-lock';
import { PROFILE_DIRS } from '../../browser/profiles';
import type { GroupOutcome } from '../../core/verdict-readers';
import { refreshStatus } from './status-refresh';

vi.mock('../../../services/status-controller', () => ({ announceApprovals: vi.fn() }));
beforeEach(() => vi.mocked(announceApprovals).mockClear());

/** `answer` gets the size of a group and its number, from 1. */
function start(total: number, answer: (size: number, group: number) => GroupOutcome, signal?: AbortSignal) {
  const pauses: number[] = [];
  const close = vi.fn(async () => {});
  let groups = 0;
  const result = refreshStatus({
    agency: 'adobe',
    items: Array.from({ length: total }, (_, index) => ({ id: `${index}`, mediaType: 'photo' })),
    refresher: {
      extras: {},
      connect: async () => ({ refreshGroup: async ({ length }) => answer(length, ++groups), close }),
    },
    signal,
    pacing: { random: () => 0.5, now: () => 0, sleep: async (ms) => pauses.push(ms) },
  });
  return { result, pauses, close };
}

test('holds the lock from its call on, pauses between groups, and announces every tenth that wrote', async () => {
  const { result, pauses, close } = start(1250, (size, group) => ({
    counts: group === 2 ? { inReview: size } : { approved: size - 1, deleted: 1 },
  }));
  expect(isProfileLockHeld(PROFILE_DIRS.adobe)).toBe(true);

  expect(await result).toMatchObject({
    total: 1250,
    checked: 1250,
    approved: 1138,
    deleted: 12,
    inReview: 100,
  });
  expect(pauses).toEqual(Array(12).fill(5000));
  expect(announceApprovals).toHaveBeenCalledTimes(2);
  expect(close.mock.calls).toEqual([[true]]);
});

test.each<[string, (stop: AbortController) => GroupOutcome, object, boolean]>([
  [
    'a lost session',
    () => ({ counts: {}, end: { loginRequired: true } }),
    { checked: 100, loginRequired: true },
    false,
  ],
  [
    'throttling',
    () => ({ counts: { couldNotCheck: 100 }, end: { throttled: true } }),
    { checked: 200, throttled: true },
    true,
  ],
  [
    'a failure',
    () => {
      throw new Error('Target closed');
    },
    { checked: 100, error: 'Target closed' },
    false,
  ],
  [
    'a stop',
    (stop) => {
      stop.abort();
      return { counts: { inReview: 100 } };
    },
    { checked: 200, loginRequired: false },
    true,
  ],
])('%s in the second group ends the run and keeps the first', async (_, second, expected, keepsCookies) => {
  const stop = new AbortController();
  const { result, pauses, close } = start(
    300,
    (size, group) => (group === 1 ? { counts: { approved: size } } : second(stop)),
    stop.signal,
  );

  expect(await result).toMatchObject({ total: 300, approved: 100, ...expected });
  expect(pauses).toHaveLength(1);
  expect(announceApprovals).toHaveBeenCalledTimes(1);
  expect(close.mock.calls).toEqual([[keepsCookies]]);
});
