import type { Database } from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { busEmit } from '../../../lib/http/event-bus';
import { closeDatabase } from '../../storage/database';
import * as StatusController from '..';

vi.mock('../../../lib/http/event-bus');

const { setStatus, commitBatch, adobeStoreRead, gettyStoreRead } = StatusController;

let db: Database;

beforeEach(() => {
  db = openMemoryDatabase();
  vi.clearAllMocks();
});
afterEach(closeDatabase);

const told = () => vi.mocked(busEmit).mock.calls.map(([, { payload }]) => payload);
const report = () => db.prepare('SELECT agency, media_type, submitted FROM ms_report_daily').raw().all();

test('a row keeps its first spelling, is found in any other, and is stamped only by a submitted status', () => {
  const LONG_AGO = '2020-01-01 00:00:00';
  setStatus('adobe', ['D:\\Photos\\Ä.jpg'], 'submitted');
  expect(told()).toMatchObject([
    { type: 'status:changed' },
    { type: 'folder:changed', folder: 'D:\\Photos' },
  ]);
  db.prepare('UPDATE adobe_submissions SET submitted_at = ?').run(LONG_AGO);
  const respelt = 'd:\\photos\\Ä.JPG';
  setStatus('adobe', [respelt], 'failed');

  const found = adobeStoreRead.getStatusForFiles([respelt, 'D:/Photos/Ä.jpg']);
  expect([...found.keys()]).toEqual(['D:\\Photos\\Ä.jpg']);
  expect(found.get(respelt)).toEqual({ status: 'failed', submittedAt: LONG_AGO });
  expect(found.has('D:\\Photos\\ä.jpg')).toBe(false);

  setStatus('adobe', [respelt], 'submitted');
  expect(adobeStoreRead.getStatusForFiles([respelt]).get(respelt)?.submittedAt).not.toBe(LONG_AGO);
});

test("a folder's statuses are those of its own files", () => {
  const own = ['/w/2024_01/a.jpg', '\\w\\2024_01\\b.jpg'];
  setStatus('adobe', [...own, '/w/2024-01/a.jpg', '/w/2024_01/sub/a.jpg', '/w/2024_010/a.jpg'], 'submitted');
  expect([...adobeStoreRead.getStatusForFolder('/w/2024_01/').keys()].sort()).toEqual(own);
});

test('a committed batch is stored, told in order, counted, and no longer shows as being submitted', () => {
  const filePaths = ['/p/a.jpg', '/p/b.MOV'];
  const task = StatusController.addTask({ type: 'getty', folder: '/p', files: [...filePaths, '/p/c.jpg'] });
  StatusController.claimTask(task.id);
  vi.clearAllMocks();
  const fileIdEntries = [
    { filePath: '/p/a.jpg', fileId: 'G1' },
    { filePath: '/p/unknown.jpg', fileId: 'G2' },
  ];
  const result = commitBatch({
    agency: 'getty',
    filePaths,
    status: 'submitted',
    fileIdEntries,
    batchId: 'B1',
  });
  expect(result).toEqual({ statusCount: 2, fileIdCount: 1 });
  expect(told()).toMatchObject([{ type: 'status:changed' }, { type: 'status:fileids' }, { folder: '/p' }]);
  const statuses = StatusController.enrichFileStatuses(['/p/a.jpg', '/p/c.jpg']);
  expect([...statuses.values()]).toMatchObject([
    { gettyStatus: 3, gettyFileId: 'G1', processingState: null },
    { gettyStatus: 0, processingState: 'submitting', processingAgency: 'getty' },
  ]);

  commitBatch({ agency: 'getty', filePaths, status: 'uploaded', batchId: '' });
  expect(gettyStoreRead.getStatusForFiles(filePaths).get('/p/a.jpg')).toMatchObject({
    fileId: 'G1',
    batchId: 'B1',
  });
  expect(report()).toEqual([
    ['getty', 'photo', 1],
    ['getty', 'video', 1],
  ]);
  expect([gettyStoreRead.findByFileId('G1'), gettyStoreRead.getFileIdCount()]).toEqual(['/p/a.jpg', 1]);
});

test('a batch that cannot be stored whole leaves nothing and tells nothing; a broken report does not hinder it', () => {
  const batch = { agency: 'adobe' as const, filePaths: ['/p/a.jpg'], status: 'submitted' };
  db.exec(`DROP TABLE ms_report_daily;
    CREATE TRIGGER full BEFORE UPDATE OF file_id ON adobe_submissions BEGIN SELECT RAISE(ABORT, 'full'); END`);
  const fileIdEntries = [{ filePath: '/p/a.jpg', fileId: '1' }];
  expect(() => commitBatch({ ...batch, fileIdEntries })).toThrow('full');
  expect([adobeStoreRead.findPathsByOriginalName('', true), told()]).toEqual([[], []]);
  expect(commitBatch(batch).statusCount).toBe(1);
  expect(StatusController.clearStatus('adobe', ['/P/a.jpg', '/p/b.jpg'])).toBe(1);
});

test('a write over a whole tree gives way between its transactions and tells once', async () => {
  const paths = Array.from({ length: 5001 }, (_, index) => `/p/${index}.jpg`);
  const between = new Promise((resolve) =>
    setImmediate(() => resolve(adobeStoreRead.getStatusForFolder('/p').size)),
  );
  expect(await StatusController.setStatusAsync('adobe', paths, 'submitted')).toBe(5001);
  expect(await between).toBe(5000);
  expect(told().filter((event) => 'paths' in event)).toHaveLength(1);
  expect(await StatusController.clearStatusAsync('adobe', [...paths, '/p/none.jpg'])).toBe(5001);
});
