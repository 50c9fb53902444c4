import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SourceState } from '../../../../common/library/records';
import { cancelWatch, isWatchPending, noteSeeded, requestWatch, resetWatchGate } from './watch-gate';

const probe = vi.hoisted(() => vi.fn<(root: string, options: object) => Promise<SourceState>>());
vi.mock('../../sources/source-probe', () => ({ probeSourceRoot: probe }));

beforeEach(() => {
  vi.useFakeTimers();
  probe.mockReset();
  probe.mockResolvedValue('missing');
});
afterEach(() => {
  resetWatchGate();
  vi.useRealTimers();
});

const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

/** How many seconds pass until the next probe. */
async function nextProbe(): Promise<number> {
  const before = probe.mock.calls.length;
  for (let seconds = 0; seconds <= 600; seconds++) {
    if (probe.mock.calls.length > before) return seconds;
    await pass(1);
  }
  return Number.POSITIVE_INFINITY;
}

/** A probe whose answer the test gives. */
function heldProbe(): (state: SourceState) => Promise<unknown> {
  let answer: (state: SourceState) => void = () => {};
  probe.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  return (state) => {
    answer(state);
    return pass(0);
  };
}

test('hands a reachable root over at once, without any timer', async () => {
  probe.mockResolvedValue('ok');
  const attach = vi.fn(() => true);
  requestWatch('k', '/Root', attach);
  await pass(0);
  expect(probe).toHaveBeenCalledExactlyOnceWith('/Root', { fresh: true });
  expect(attach).toHaveBeenCalledExactlyOnceWith('/Root');
  expect([isWatchPending('k'), vi.getTimerCount()]).toEqual([false, 0]);
});

test.each<[string, () => Promise<SourceState>, () => boolean | Promise<boolean>]>([
  ['is away', async () => 'missing', () => true],
  ['cannot be probed', () => Promise.reject(new Error('broken')), () => true],
  ['cannot be watched', async () => 'ok', () => false],
  ['fails while it is attached', async () => 'ok', () => Promise.reject(new Error('too many watches'))],
])(
  'checks a root that %s again after 5, 10, 30, 30 s, and from the start when asked again',
  async (...row) => {
    const [, answer, attach] = row;
    probe.mockImplementation(answer);
    requestWatch('k', '/r', attach);
    await pass(0);
    expect([await nextProbe(), await nextProbe(), await nextProbe(), await nextProbe()]).toEqual([
      5, 10, 30, 30,
    ]);
    requestWatch('k', '/r', attach);
    expect(probe).toHaveBeenCalledTimes(6);
    await pass(0);
    expect(await nextProbe()).toBe(5);
  },
);

test('a root is checked again in time when the clock is set back meanwhile', async () => {
  requestWatch('k', '/r', () => true);
  await pass(0);
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(await nextProbe()).toBe(5);
});

test('a root that was cancelled is never attached, even when it was requested again meanwhile', async () => {
  const answerFirst = heldProbe();
  const answerSecond = heldProbe();
  const [first, second] = [vi.fn(() => true), vi.fn(() => true)];
  requestWatch('k', '/r', first);
  expect([cancelWatch('k'), cancelWatch('k')]).toEqual([true, false]);
  requestWatch('k', '/r', second);
  await answerFirst('ok');
  expect([first, second].map((attach) => attach.mock.calls.length)).toEqual([0, 0]);
  await answerSecond('ok');
  expect([first, second].map((attach) => attach.mock.calls.length)).toEqual([0, 1]);
});

test('a reset silences the probes that still run', async () => {
  const answer = heldProbe();
  const attach = vi.fn(() => true);
  requestWatch('k', '/r', attach);
  resetWatchGate();
  await answer('ok');
  expect([attach.mock.calls.length, vi.getTimerCount()]).toEqual([0, 0]);
});

test('a request during a probe starts no second one, and its attach counts', async () => {
  const answer = heldProbe();
  const [first, second] = [vi.fn(() => true), vi.fn(() => true)];
  requestWatch('k', '/r', first);
  requestWatch('k', '/r', second);
  expect(probe).toHaveBeenCalledTimes(1);
  await answer('ok');
  expect([first, second].map((attach) => attach.mock.calls.length)).toEqual([0, 1]);
});

test('a root whose watcher failed comes back after 5 s, or 30 s when it had not lived long', async () => {
  requestWatch('k', '/r', () => true, { resume: 'restart' });
  expect(await nextProbe()).toBe(5);
  cancelWatch('k');
  requestWatch('k', '/r', () => true, { resume: 'cadence' });
  expect(await nextProbe()).toBe(30);
});

test('skipped seeds in a row wait ever longer, until one is completed', async () => {
  probe.mockResolvedValue('ok');
  const skip = async (resume: 'restart' | 'cadence') => {
    requestWatch('k', '/r', () => true, { resume, seedSkipped: true });
    const seconds = await nextProbe();
    await pass(0);
    return seconds;
  };
  const waits = [];
  for (let count = 0; count < 6; count++) waits.push(await skip('cadence'));
  expect(waits).toEqual([30, 60, 120, 240, 300, 300]);
  noteSeeded('k');
  expect([await skip('restart'), await skip('restart')]).toEqual([5, 60]);
});
