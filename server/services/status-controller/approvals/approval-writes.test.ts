import type { Database } from 'better-sqlite3';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { localDay } from '../../../../common/local-time';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { outwaitMidnight } from '../../../../tests/midnight';
import { busEmit } from '../../../lib/http/event-bus';
import { todayLocalKey } from '../../reports/daily-report';
import { closeDatabase } from '../../storage/database';
import { noteUnfinished } from '../../storage/unfinished-work';
import {
  adobeStoreRead,
  bumpReportOnRecordedDays,
  clearApproval,
  gettyStoreRead,
  setApproval,
  shutterStoreRead,
  upsertApprovedWithDates,
  upsertDataCatalog,
  upsertRejectedIncremental,
} from '..';

await outwaitMidnight();

vi.mock('../../../lib/http/event-bus');

let db: Database;

const SENT = '2020-01-01 08:00:00';
const BEFORE = '2020-02-02 12:00:00';
const REVIEW = { given: '2026-03-01T23:30:15.9+02:00', stored: '2026-03-01 21:30:15' };

beforeEach(() => {
  vi.clearAllMocks();
  db = openMemoryDatabase();
  for (const agency of ['adobe', 'shutter', 'getty']) {
    db.exec(`INSERT INTO ${agency}_submissions (file_path, file_id, submitted_at)
      VALUES ('/p/old.jpg', 'old', '${SENT}'), ('C:\\p\\new.MP4', 'new', '${SENT}')`);
  }
  db.exec(`
    INSERT INTO adobe_approval (file_id, status, checked_at, ${DETAILS.adobe}) VALUES ('old', 'rejected', '${BEFORE}', 'why', 'when');
    INSERT INTO shutter_approval (file_id, status, checked_at, ${DETAILS.shutter})
      VALUES ('old', 'rejected', '${BEFORE}', 'why', 'sent', 'when', 'sound');
    INSERT INTO getty_approval (file_id, status, checked_at, ${DETAILS.getty})
      VALUES ('old', 'rejected', '${BEFORE}', 'why', 'when', 'name', 'B1');
  `);
});
afterEach(closeDatabase);

const DETAILS = {
  adobe: 'rejection_reason, date_checked',
  shutter: 'rejection_reason, date_submitted, date_reviewed, data_catalog_media_type',
  getty: 'rejection_reason, reviewed_date, file_name, batch_id',
};

const IDS = ['old', 'new'];
const both = <Rest>(rest: Rest) => IDS.map((fileId) => ({ fileId, ...rest }));
const report = () => db.prepare('SELECT * FROM ms_report_daily ORDER BY 1, 2, 3').raw().all();

// Each writer overwrites in its own way, on purpose: the row that was there, then the new one.
test.each<[string, keyof typeof DETAILS, () => number, unknown[], unknown[]]>([
  [
    'by id',
    'adobe',
    () => setApproval('adobe', IDS, 'approved'),
    ['approved', null, null],
    ['approved', null, null],
  ],
  [
    'rejected',
    'adobe',
    () => adobeStoreRead.batchUpsertRejectedWithDetails(both({ reason: 'noise' })),
    ['rejected', 'noise', 'when'],
    ['rejected', 'noise', null],
  ],
  [
    'approved by id',
    'shutter',
    () => setApproval('shutterstock', IDS, 'approved'),
    ['approved', 'why', 'sent', SENT, 'sound'],
    ['approved', null, null, SENT, null],
  ],
  [
    'rejected by id',
    'shutter',
    () => setApproval('shutterstock', IDS, 'rejected'),
    ['rejected', 'why', 'sent', 'when', 'sound'],
    ['rejected', null, null, null, null],
  ],
  [
    'approved with a time',
    'shutter',
    () => upsertApprovedWithDates(both({ reviewDatetime: REVIEW.given })),
    ['approved', 'why', 'sent', REVIEW.stored, 'sound'],
    ['approved', null, null, REVIEW.stored, null],
  ],
  [
    'approved with no readable time',
    'shutter',
    () => upsertApprovedWithDates(both({ reviewDatetime: 'soon' })),
    ['approved', 'why', 'sent', 'when', 'sound'],
    ['approved', null, null, SENT, null],
  ],
  [
    'rejected',
    'shutter',
    () => upsertRejectedIncremental(both({ detail: { dateReviewed: REVIEW.given } })),
    ['rejected', 'why', 'sent', REVIEW.stored, 'sound'],
    ['rejected', null, null, REVIEW.stored, null],
  ],
  [
    'data catalog',
    'shutter',
    () => upsertDataCatalog(both({ mediaType: 'video' as const })),
    ['approved', 'why', 'sent', 'when', 'video'],
    ['approved', null, null, null, 'video'],
  ],
  [
    'by id',
    'getty',
    () => setApproval('getty', IDS, 'approved'),
    ['approved', null, 'when', 'name', 'B1'],
    ['approved', null, null, null, null],
  ],
  [
    'rejected',
    'getty',
    () => gettyStoreRead.batchUpsertRejectedWithDetails(both({ reason: 'logo', date: null })),
    ['rejected', 'logo', null, null, 'B1'],
    ['rejected', 'logo', null, null, null],
  ],
])('%s at %s', (_, agency, write, oldRow, newRow) => {
  expect(write()).toBe(2);
  const rows = db.prepare(
    `SELECT status, ${DETAILS[agency]} FROM ${agency}_approval WHERE checked_at > ? ORDER BY file_id DESC`,
  );
  expect(rows.raw().all(BEFORE)).toEqual([oldRow, newRow]);
});

test('a Getty verdict whose time of review cannot be read keeps its day when it is read again', () => {
  gettyStoreRead.batchUpsertRejectedWithDetails([{ fileId: 'old', reason: 'why', date: 'when' }]);
  bumpReportOnRecordedDays('getty', ['old']);
  expect(report()).toEqual([['getty', localDay(new Date(`${BEFORE}Z`)), 'photo', 0, 0, 1]]);
});

test('a rejection that is read again changes and counts nothing, unless the file was approved meanwhile', () => {
  const entries = both({ detail: { reason: 'why' } });
  expect([upsertRejectedIncremental(entries), upsertRejectedIncremental(entries)]).toEqual([1, 0]);
  expect(db.prepare("SELECT checked_at FROM shutter_approval WHERE file_id = 'old'").pluck().get()).toBe(
    BEFORE,
  );
  upsertApprovedWithDates(both({}), 0);
  expect(upsertRejectedIncremental(entries, 3, 'video')).toBe(2);
  expect(report()).toEqual([
    ['shutter', todayLocalKey(), 'photo', 0, 0, 1],
    ['shutter', todayLocalKey(), 'video', 0, 0, 3],
  ]);
});

test('verdicts are told, and counted once for each of our files', () => {
  setApproval('adobe', ['old', 'new', 'new', 'elsewhere'], 'approved');
  expect(vi.mocked(busEmit).mock.calls.map(([, { payload }]) => payload)).toEqual([
    { type: 'approval:changed', agency: 'adobe' },
    { type: 'folder:changed', folder: '*' },
  ]);
  setApproval('shutterstock', IDS, 'pending');
  bumpReportOnRecordedDays('getty', ['old', 'old']);
  expect(clearApproval('adobe', 'approved')).toBe(3);
  expect(report()).toEqual([
    ['adobe', todayLocalKey(), 'photo', 0, 1, 0],
    ['adobe', todayLocalKey(), 'video', 0, 1, 0],
    ['getty', localDay(new Date(`${BEFORE}Z`)), 'photo', 0, 0, 1],
  ]);
  db.exec('DROP TABLE ms_report_daily');
  expect(setApproval('adobe', IDS, 'rejected')).toBe(2);
});

test('lists and counts leave out verdicts on no file of ours; look-ups do not', () => {
  setApproval('shutterstock', ['new', 'elsewhere'], 'rejected');
  const { getAllIds, getApprovalCount, getApprovalForFileIds, getApprovalList } = shutterStoreRead;
  expect([getAllIds('rejected').size, getApprovalCount('rejected')]).toEqual([3, 2]);
  const details = { reason: 'why', dateSubmitted: 'sent', dateReviewed: 'when' };
  expect(Object.fromEntries(getApprovalForFileIds(['old', 'elsewhere', 'none']))).toEqual({
    old: { status: 'rejected', ...details },
    elsewhere: { status: 'rejected' },
  });
  const old = { fileId: 'old', filePath: '/p/old.jpg', fileName: 'old.jpg', ...details };
  const recent = {
    fileId: 'new',
    filePath: 'C:\\p\\new.MP4',
    fileName: 'new.MP4',
    dateReviewed: expect.any(String),
  };
  expect(getApprovalList('rejected')).toEqual([old, recent]);
  expect(getApprovalList('rejected', { limit: 1, offset: 1 })).toEqual([recent]);
  expect(getApprovalList('rejected', { since: '2021' })).toEqual([recent]);
  expect(getApprovalList('rejected', { limit: 0 })).toEqual([]);
  expect(gettyStoreRead.getApprovalList('rejected', { since: '2021' })).toHaveLength(1);
  expect(adobeStoreRead.getApprovalList('rejected')).toMatchObject([{ dateChecked: 'when' }]);
});

test("Getty's batches are summed up only when they were submitted from here", () => {
  db.exec("UPDATE getty_submissions SET batch_id = iif(file_id = 'new', 'B1', 'B2')");
  gettyStoreRead.batchUpsertApproval(
    [
      { fileId: 'x', batchId: 'B1' },
      { fileId: 'y', batchId: 'B3' },
    ],
    'approved',
  );
  // Left to its user, who submits by hand.
  noteUnfinished('getty-submit', 'B4', '{}');
  expect(Object.fromEntries(gettyStoreRead.getBatchSubmissionInfo(['B1', 'B2', 'B3', 'B4']))).toEqual({
    B1: { approved: 1, rejected: 1 },
    B2: { approved: 0, rejected: 0 },
    B4: { approved: 0, rejected: 0 },
  });
});
