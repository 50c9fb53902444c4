import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PipelineEvent } from '../../../../common/jobs/pipeline';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { getHistoryByAgency } from '../../../services/schedule/submission-history';
import { closeDatabase, getDb } from '../../../services/storage/database';
import { listUnfinished } from '../../../services/storage/unfinished-work';
import { shutterstockNameKey } from '../files/collision-guard';
import { emptySummary } from '../run-voice';
import * as memory from './portal-session-memory';
import { planSameNameGuard } from './same-name-guard';
import { recordSameNameRefusals } from './same-name-guard-record';

beforeEach(() => void openMemoryDatabase());
afterEach(() => {
  vi.useRealTimers();
  closeDatabase();
});

it.each([true, false])('plans a chunk after a read (complete: %s)', (complete) => {
  const listed = { 'CAF\u00c9.jpg': 1, 'two.jpg': 2, 'TWO.jpg': 3, 'lag.jpg': 4, 'free.png': 5 };
  const entries = Object.entries(listed).map(([originalName, id]) => ({ originalName, id }));
  const plan = planSameNameGuard({
    files: ['cafe\u0301.jpg', 'two.jpg', 'lag.jpg', 'late.jpg', 'free.jpg', 'known.jpg', 'left.jpg'],
    listing: { entries, complete },
    lastWhole: [
      { originalName: 'Known.jpg', id: 6 },
      { originalName: 'left.jpg', id: 4 },
    ],
    remembered: new Set(['lag.jpg', 'late.jpg']),
    accepted: new Set(['3', '4']),
  });
  expect(plan).toEqual({
    onPortal: ['cafe\u0301.jpg', 'two.jpg', ...(complete ? [] : ['known.jpg'])],
    lagging: ['lag.jpg'],
    mayArrive: ['late.jpg'],
    proceed: complete ? ['free.jpg', 'known.jpg', 'left.jpg'] : [],
    unchecked: complete ? [] : ['free.jpg', 'left.jpg'],
    arrivedKeys: ['lag.jpg'],
  });
});

it('knows after a restart the names whose transfer had begun, for the rest of their time', () => {
  vi.useFakeTimers();
  memory.recordInFlight('before', ['Begun.jpg', 'settled.jpg', 'seen.jpg', 'waiting.jpg']);
  for (const name of ['Begun.jpg', 'settled.jpg', 'seen.jpg']) memory.recordLeaving('before', `/p/${name}`);
  memory.settle('before', ['settled.jpg']);
  memory.markArrived('before', ['SEEN.jpg']);
  // A memory is read from the notes at its first use, so another agency's name stands for a new process.
  getDb().exec("UPDATE settings SET key = replace(key, ':before:', ':after:')");
  vi.advanceTimersByTime(memory.LATE_ARRIVAL_WINDOW_MS - 1);
  expect(memory.rememberedKeys('after').keys).toEqual(new Set(['begun.jpg']));
  vi.advanceTimersByTime(1);
  expect(memory.rememberedKeys('after')).toEqual({ keys: new Set(), expired: ['Begun.jpg'] });
  expect(listUnfinished('in-transit')).toEqual([]);
});

it('begins the fifteen minutes anew when the clock was a year ahead as a file left', () => {
  vi.useFakeTimers();
  const now = Date.now();
  vi.setSystemTime(now + 365 * 86_400_000);
  memory.recordLeaving('ahead', '/p/a.jpg');
  vi.setSystemTime(now);
  expect(memory.rememberedKeys('ahead').keys).toEqual(new Set(['a.jpg']));
  vi.advanceTimersByTime(memory.LATE_ARRIVAL_WINDOW_MS);
  expect(memory.rememberedKeys('ahead')).toEqual({ keys: new Set(), expired: ['a.jpg'] });
});

it('remembers an upload for fifteen minutes and an acceptance for two', () => {
  vi.useFakeTimers();
  memory.recordInFlight('adobe', ['A.jpg', 'again.jpg', 'settled.jpg']);
  memory.settle('adobe', ['SETTLED.jpg']);
  memory.recordAccepted('adobe', [{ name: 'A.jpg', id: 7 }]);
  expect([memory.acceptedFor('adobe', 'a.jpg'), memory.isRemembered('getty', 'a.jpg')]).toEqual([
    ['7'],
    false,
  ]);
  vi.advanceTimersByTime(120_000);
  expect([memory.acceptedFor('adobe', 'a.jpg'), memory.acceptedIds('adobe')]).toEqual([[], new Set(['7'])]);
  memory.recordInFlight('adobe', ['again.jpg']);
  vi.advanceTimersByTime(780_000);
  expect(memory.isRemembered('adobe', 'a.jpg')).toBe(false);
  expect(memory.rememberedKeys('adobe')).toEqual({ keys: new Set(['again.jpg']), expired: ['A.jpg'] });
  expect(memory.rememberedKeys('adobe').expired).toEqual([]);
});

it('counts the fifteen minutes from the end of a transfer that took longer', () => {
  vi.useFakeTimers();
  memory.recordLeaving('slow', '/p/clip.mp4');
  vi.advanceTimersByTime(memory.LATE_ARRIVAL_WINDOW_MS);
  memory.recordLeaving('slow', '/p/clip.mp4');
  vi.advanceTimersByTime(memory.LATE_ARRIVAL_WINDOW_MS - 1);
  expect(memory.isRemembered('slow', 'clip.mp4')).toBe(true);
});

it('does not key a key once more when it has arrived', () => {
  memory.recordInFlight('shutterstock', ['a.b.jpg', 'a.jpg', 'c.jpg'], shutterstockNameKey);
  memory.markArrived('shutterstock', ['a.b', 'C.png'], shutterstockNameKey);
  expect(memory.rememberedKeys('shutterstock').keys).toEqual(new Set(['a']));
});

it('tells of refused files, also when the history cannot be written', () => {
  const [summary, events] = [emptySummary(), [] as PipelineEvent[]];
  const refuse = () =>
    recordSameNameRefusals({
      refused: [{ name: 'a.jpg', absPath: '/w/a.jpg', kind: 'same-name-on-portal' }],
      agency: 'adobe',
      agencyName: 'Adobe Stock',
      emit: (event) => events.push(event),
      summary,
      folder: '/w',
      batchType: 'none',
      startedAt: '2026-08-15T10:00:00.000Z',
      runId: 'run',
    });
  openMemoryDatabase();
  refuse();
  expect(getHistoryByAgency('adobe')).toMatchObject([
    {
      failed: 1,
      duration_ms: 0,
      error: null,
      run_id: 'run',
      failure_reasons: '{"/w/a.jpg":{"kind":"same-name-on-portal"}}',
    },
  ]);
  closeDatabase();
  refuse();
  expect(summary.failed).toBe(2);
  expect(events[1]).toMatchObject({
    status: 'error',
    error: expect.stringMatching(/^Adobe Stock already has/),
  });
});
