import { resolve } from 'node:path';
import type { Database } from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase } from '../storage/database';
import { broadcastFolderChanged } from './broadcast';
import {
  batchGetUploadRecords,
  countDestinationRecords,
  deleteDestinationRecords,
  deleteUntrackedUploads,
  insertUntrackedUploads,
  recordDestinationUploads,
  recordProvenUploads,
  sentUnderName,
} from './upload-records';

vi.mock('./broadcast', () => ({ broadcastFolderChanged: vi.fn() }));

let db: Database;
const at = (path: string) => resolve(path);

beforeEach(() => {
  vi.clearAllMocks();
  db = openMemoryDatabase();
});
afterEach(closeDatabase);

const stored = () => db.prepare('SELECT file_path, agency, source FROM untracked_uploads').raw().all();

test('the first record of a file counts, until it is cleared', () => {
  recordProvenUploads('pond5', at('/p'), ['a.jpg', 'sub/b.jpg', 'c.jpg']);
  expect(vi.mocked(broadcastFolderChanged).mock.calls).toEqual([[at('/p')], [at('/p/sub')]]);
  recordProvenUploads('pond5', at('/p'), ['A.jpg']);
  expect(broadcastFolderChanged).toHaveBeenCalledTimes(2);

  expect(
    insertUntrackedUploads(db, 'pond5', [at('/p/a.jpg'), at('/p/new.jpg'), at('/p/new.jpg')], 'manual'),
  ).toEqual([at('/p/new.jpg')]);
  expect(deleteUntrackedUploads(db, 'pond5', [at('/p/A.jpg'), at('/p/unknown.jpg')])).toEqual([
    at('/p/A.jpg'),
  ]);
  insertUntrackedUploads(db, 'pond5', [at('/p/a.jpg')], 'manual');
  expect(stored()).toEqual([
    [at('/p/sub/b.jpg'), 'pond5', 'run'],
    [at('/p/c.jpg'), 'pond5', 'run'],
    [at('/p/new.jpg'), 'pond5', 'manual'],
    [at('/p/a.jpg'), 'pond5', 'manual'],
  ]);
});

test('a destination takes only its own records with it', () => {
  recordDestinationUploads('0123456789', at('/p'), ['a.jpg', 'b.jpg']);
  recordDestinationUploads('abcdefghij', at('/p'), ['a.jpg']);
  recordProvenUploads('dreamstime', at('/p'), ['a.jpg']);
  expect(countDestinationRecords(db, '0123456789')).toBe(2);
  expect(deleteDestinationRecords(db, '0123456789').sort()).toEqual([at('/p/a.jpg'), at('/p/b.jpg')]);
  const { untracked, destinations } = batchGetUploadRecords(db, [at('/P/a.jpg'), at('/p/b.jpg')]);
  expect([...untracked]).toEqual([
    [at('/P/a.jpg'), { agencies: ['dreamstime'], uploadedAt: { dreamstime: expect.any(Number) } }],
  ]);
  expect([...destinations]).toEqual([[at('/P/a.jpg'), ['abcdefghij']]]);
});

test.each([
  ['caf\u00e9.mp4', 1],
  ['cafe\u0301.MP4', 1],
  ['cafe.mp4', 0],
  ['\u00e9.mp4', 0],
])('a server may take %s for a file that was sent to it: %i', (name, count) => {
  recordDestinationUploads('0123456789', at('/p'), ['CAF\u00c9.mp4']);
  expect(sentUnderName('0123456789', name)).toHaveLength(count);
});

test('a run goes on when its record cannot be stored', () => {
  recordDestinationUploads('NotAnId', at('/p'), ['a.jpg']);
  expect([stored(), vi.mocked(broadcastFolderChanged).mock.calls]).toEqual([[], []]);
});
