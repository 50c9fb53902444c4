import type { Database } from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase } from '../storage/database';
import { sqliteUtcToEpochMs } from './agency-dates';
import { enrichFileStatuses, enrichFolderStatuses } from './file-status';

let db: Database;

beforeEach(() => {
  db = openMemoryDatabase();
});
afterEach(closeDatabase);

const NOTHING = {
  adobeFileId: null,
  shutterstockFileId: null,
  gettyFileId: null,
  gettyBatchId: null,
  adobeStatus: 0,
  shutterstockStatus: 0,
  gettyStatus: 0,
  adobeApproval: null,
  shutterstockApproval: null,
  gettyApproval: null,
  msStatus: 0,
  processingState: null,
  processingAgency: null,
};

test('joins what all agencies know of a file, and is silent about the rest', () => {
  db.exec(`
    INSERT INTO adobe_submissions (file_path, status, file_id, submitted_at)
      VALUES ('/p/a.jpg', 'submitted', 'A1', '2024-02-29 10:00:00'), ('/p/byhand.jpg', 'submitted', NULL, '2024-02-29 10:00:00');
    INSERT INTO shutter_submissions (file_path, status, file_id) VALUES ('/p/a.jpg', 'uploaded', 'S1');
    INSERT INTO getty_submissions (file_path, status, file_id, batch_id) VALUES ('/p/a.jpg', 'new', 'G1', 'B1');
    INSERT INTO adobe_approval (file_id, status, rejection_reason, date_checked) VALUES ('A1', 'rejected', 'Focus', '2024-03-01');
    INSERT INTO shutter_approval (file_id, status, date_reviewed, data_catalog_media_type) VALUES ('S1', 'approved', '2024-03-02', 'sound');
    INSERT INTO getty_approval (file_id, status, reviewed_date) VALUES ('G2', 'approved', '2024-03-03');
    INSERT INTO scheduled_submissions (file_path, agency, scheduled_at, status, created_at, updated_at)
      VALUES ('/p/a.jpg', 'getty', '2030-01-01 08:00', 'pending', '', ''), ('/p/a.jpg', 'adobe', '2024-01-01 08:00', 'done', '', '');
    INSERT INTO untracked_uploads (file_path, agency, source, uploaded_at) VALUES ('/p/a.jpg', 'depositphotos', 'run', 500), ('/p/a.jpg', 'pond5', 'manual', 0),
      ('/p/a.jpg', 'ftp:zzzzzzzzzz', 'run', 1), ('/p/a.jpg', 'ftp:0000000000', 'run', 1);
  `);
  const statuses = enrichFileStatuses(['/P/A.jpg', '/p/byhand.jpg', '/p/none.jpg', '/p/a.jpg']);
  expect(statuses.get('/P/A.jpg')).toEqual({
    ...NOTHING,
    adobeFileId: 'A1',
    shutterstockFileId: 'S1',
    gettyFileId: 'G1',
    gettyBatchId: 'B1',
    adobeStatus: 3,
    shutterstockStatus: 2,
    gettyStatus: 1,
    msStatus: 3,
    adobeApproval: 'rejected',
    adobeRejectionReason: 'Focus',
    adobeRejectionDate: '2024-03-01',
    shutterstockApproval: 'approved',
    ssRejectionDateReviewed: '2024-03-02',
    scheduled: { getty: { scheduledAt: '2030-01-01 08:00', status: 'pending' } },
    untrackedUploads: ['pond5', 'depositphotos'],
    ftpUploads: ['0000000000', 'zzzzzzzzzz'],
    agencyDates: { adobe: Date.UTC(2024, 1, 29, 10), depositphotos: 500 },
  });
  expect(statuses.get('/p/a.jpg')).toEqual(statuses.get('/P/A.jpg'));
  expect(statuses.get('/p/byhand.jpg')).toEqual({ ...NOTHING, adobeStatus: 3, msStatus: 3 });
  expect(statuses.get('/p/none.jpg')).toEqual(NOTHING);
  expect([...enrichFolderStatuses('/p').keys()].sort()).toEqual(['/p/a.jpg', '/p/byhand.jpg']);
  expect(enrichFolderStatuses('/').size).toBe(0);
});

test('answers for more files than one statement can ask about', () => {
  const paths = Array.from({ length: 1201 }, (_, index) => `/p/${index}.jpg`);
  const insert = db.prepare(
    "INSERT INTO getty_submissions (file_path, status, file_id) VALUES (?, 'submitted', ?)",
  );
  for (const path of paths) insert.run(path, path);
  const statuses = enrichFileStatuses(paths);
  expect(paths.every((path) => statuses.get(path)?.gettyFileId === path)).toBe(true);
});

test.each([
  ['2024-02-29 23:59:59', Date.UTC(2024, 1, 29, 23, 59, 59)],
  ['2023-02-29 00:00:00', undefined],
  ['2024-04-31 00:00:00', undefined],
  ['2024-13-01 00:00:00', undefined],
  ['2024-01-01 24:00:00', undefined],
  ['2024-01-01T00:00:00', undefined],
  ['2024-01-01 00:00', undefined],
  [null, undefined],
])('reads the time %s as UTC', (text, time) => {
  expect(sqliteUtcToEpochMs(text)).toBe(time);
});
