import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { updateFilePathInDb } from '../../../services/library/records/rekey-file';
import { getHistoryByAgency } from '../../../services/schedule/submission-history';
import { adobeStoreRead, clearStatus, setStatus } from '../../../services/status-controller';
import { closeDatabase } from '../../../services/storage/database';
import { emptySummary } from '../../core/run-voice';
import { isRemembered, recordInFlight, recordLeaving } from '../../core/same-name/portal-session-memory';
import { fetchAdobeContentHistories } from '../readers/content-history';
import type { AdobeRun, PlannedChunk } from './context';
import { noteSends, settleEarlierSends } from './open-sends';

vi.mock('../readers/content-history', { spy: true });

beforeEach(() => void openMemoryDatabase());
afterEach(() => {
  vi.useRealTimers();
  closeDatabase();
});

const DELETED = { status: 200, redirected: false, finalUrl: '', text: '{"status":6}' };

async function going(...names: string[]) {
  const { signal } = new AbortController();
  const run = {
    agency: 'adobe',
    folder: '/p',
    emit() {},
    signal,
    summary: emptySummary(),
    session: {},
    submittedBefore: new Set(),
  };
  const metas = names.map((file) => ({ file, absPath: `/p/${file}` }));
  const plan = [{ contentType: 'none', metas }] as PlannedChunk[];
  const left = await settleEarlierSends(run as unknown as AdobeRun, plan, false);
  return left?.flatMap((chunk) => chunk.metas.map(({ file }) => file));
}

it('holds back a file that was sent without an id, until its status is cleared', async () => {
  noteSends([{ name: 'sent.jpg', path: '/p/sent.jpg' }]);
  setStatus('adobe', ['/p/older.jpg'], 'uploaded');
  expect(await going('sent.jpg', 'older.jpg')).toEqual(['older.jpg']);
  clearStatus('adobe', ['/p/sent.jpg']);
  expect(await going('sent.jpg', 'older.jpg')).toEqual(['sent.jpg', 'older.jpg']);
});

it('still holds it back when it was renamed, and another was sent under its old name', async () => {
  noteSends([{ name: 'a.jpg', path: '/p/a.jpg' }]);
  updateFilePathInDb('/p/a.jpg', '/p/b.jpg');
  noteSends([{ name: 'a.jpg', path: '/p/a.jpg' }]);
  expect(await going('a.jpg', 'b.jpg')).toEqual([]);
});

it.each([
  ['can go at once', '/p/a.jpg', false],
  ['waits for a namesake that is on its way', '/p/more/a.jpg', true],
])('a file whose copy the user has deleted %s', async (_, leaving, isWaiting) => {
  vi.mocked(fetchAdobeContentHistories).mockResolvedValueOnce([DELETED]);
  noteSends([{ name: 'a.jpg', path: '/p/a.jpg', id: '7' }]);
  recordInFlight('adobe', ['a.jpg']);
  recordLeaving('adobe', leaving);
  expect(await going('a.jpg')).toEqual(['a.jpg']);
  expect(isRemembered('adobe', 'a.jpg')).toBe(isWaiting);
});

it('stores a file as submitted on which there is a verdict, though its owner has taken it off sale since', async () => {
  vi.mocked(fetchAdobeContentHistories).mockResolvedValueOnce([DELETED]);
  noteSends([{ name: 'sold.jpg', path: '/p/sold.jpg', id: '7' }]);
  adobeStoreRead.batchUpsertApproval(['7'], 'approved');
  expect(await going('sold.jpg')).toEqual([]);
  expect(adobeStoreRead.getStatusForFiles(['/p/sold.jpg']).get('/p/sold.jpg')?.status).toBe('submitted');
  expect(getHistoryByAgency('adobe')).toMatchObject([{ submitted: 1, file_count: 1 }]);
});

it('is told about every file that a run with Auto Submit off has left, however many they are', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.mocked(fetchAdobeContentHistories).mockImplementation(async (_, ids) => {
    await null;
    vi.advanceTimersByTime(ids.length * 900);
    return ids.map(() => DELETED);
  });
  const names = Array.from({ length: 250 }, (_, index) => `${index}.jpg`);
  noteSends(names.map((name) => ({ name, path: `/p/${name}`, id: name })));
  expect(await going(...names)).toEqual(names);
});
