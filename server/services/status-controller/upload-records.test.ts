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
} from './upload-records';

vi.mock('./broadcast', () => ({ broadcastFolderChanged: vi.fn() }));

let db: Database;

beforeEach(() => {
  vi.clearAllMocks();
  db = openMemoryDatabase();
});
afterEach(closeDatabase);

const stored = () => db.prepare('SELECT file_path, agency, source FROM untracked_uploads').raw().all();

test('the first record of a file counts, until it is cleared', () => {
  recordProvenUploads('pond5', '/p', ['a.jpg', 'sub/b.jpg', 'c.jpg']);
  expect(vi.mocked(broadcastFolderChanged).mock.calls).toEqual([['/p'], ['/p/sub']]);
  recordProvenUploads('pond5', '/p', ['A.jpg']);
  expect(broadcastFolderChanged).toHaveBeenCalledTimes(2);

  expect(insertUntrackedUploads(db, 'pond5', ['/p/a.jpg', '/p/new.jpg', '/p/new.jpg'], 'manual')).toEqual([
    '/p/new.jpg',
  ]);
  expect(deleteUntrackedUploads(db, 'pond5', ['/p/A.jpg', '/p/unknown.jpg'])).toEqual(['/p/A.jpg']);
  insertUntrackedUploads(db, 'pond5', ['/p/a.jpg'], 'manual');
  expect(stored()).toEqual([
    ['/p/sub/b.jpg', 'pond5', 'run'],
    ['/p/c.jpg', 'pond5', 'run'],
    ['/p/new.jpg', 'pond5', 'manual'],
    ['/p/a.jpg', 'pond5', 'manual'],
  ]);
});

test('a destination takes only its own records with it', () => {
  recordDestinationUploads('0123456789', '/p', ['a.jpg', 'b.jpg']);
  recordDestinationUploads('abcdefghij', '/p', ['a.jpg']);
  recordProvenUploads('dreamstime', '/p', ['a.jpg']);
  expect(countDestinationRecords(db, '0123456789')).toBe(2);
  expect(deleteDestinationRecords(db, '0123456789').sort()).toEqual(['/p/a.jpg', '/p/b.jpg']);
  const { untracked, destinations } = batchGetUploadRecords(db, ['/P/a.jpg', '/p/b.jpg']);
  expect([...untracked]).toEqual([
    ['/P/a.jpg', { agencies: ['dreamstime'], uploadedAt: { dreamstime: expect.any(Number) } }],
  ]);
  expect([...destinations]).toEqual([['/P/a.jpg', ['abcdefghij']]]);
});

test('a run goes on when its record cannot be stored', () => {
  recordDestinationUploads('NotAnId', '/p', ['a.jpg']);
  expect([stored(), vi.mocked(broadcastFolderChanged).mock.calls]).toEqual([[], []]);
});
