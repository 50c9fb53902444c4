import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Database } from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { localDay } from '../../../common/local-time';
import { reportMediaType } from '../../../common/reports/report';
import { outwaitMidnight } from '../../../tests/midnight';
import { closeDatabase, initDatabase } from '../storage/database';
import { runMigrations } from '../storage/migrate';
import { allMigrations } from '../storage/migrations';
import { buildMicrostockReport, incrementSubmitted, rebuildReportDaily, todayLocalKey } from './daily-report';
import { resolveApprovalDayCounts, resolveMediaTypeCounts } from './report-lookups';
import { sqlLocalDayExpr, sqlReportMediaTypeExpr } from './report-rules';

await outwaitMidnight();

let db: Database;

// In a file, since a rebuild opens it a second time.
beforeEach(() => {
  db = initDatabase({ dbPath: join(mkdtempSync(join(tmpdir(), 'corvalo-report-')), 'library.db') });
  db.transaction(() => runMigrations(db, allMigrations))();
});
afterEach(() => {
  closeDatabase();
  rmSync(dirname(db.name), { recursive: true });
});

const dayOf = (utc: string) => localDay(new Date(`${utc}Z`));
const cells = () => buildMicrostockReport().daily.map(Object.values);

test('SQL and code agree on media types and on local days', () => {
  const ask = (expression: string, value: string) =>
    db.prepare(`SELECT ${expression}`).pluck().get({ value });
  const types = { video: ['a.MP4', 'a.wmv', 'a.MKV'], photo: ['a.CR2', 'a.mp4.zip', 'mp4', ''] };
  for (const [type, paths] of Object.entries(types)) {
    for (const path of paths)
      expect([reportMediaType(path), ask(sqlReportMediaTypeExpr('@value'), path)]).toEqual([type, type]);
  }
  for (const time of ['2026-03-01 23:30:00', '2026-03-08 00:30:00', '2026-11-01 04:30:00']) {
    expect(ask(sqlLocalDayExpr('@value'), time)).toBe(dayOf(time));
  }
});

test('a rebuild counts each verdict once, on its day, and only what went through a run', async () => {
  const [sent, reviewed, checked] = ['2026-03-01 23:30:00', '2026-03-05T00:30:00', '2026-03-09 23:30:00'];
  db.exec(`
    INSERT INTO ms_report_daily VALUES ('adobe', '1999-01-01', 'photo', 9, 9, 9);
    INSERT INTO adobe_submissions (file_path, status, file_id, submitted_at) VALUES
      ('/b.mp4', 'submitted', 'A1', '${sent}'), ('/a.jpg', 'completed', 'A1', '${sent}'),
      ('/byhand.jpg', 'submitted', NULL, '${sent}'), ('/c.jpg', 'uploaded', 'A2', '${sent}');
    INSERT INTO adobe_approval (file_id, status, checked_at) VALUES
      ('A1', 'approved', '${sent}'), ('A2', 'pending', '${sent}'), ('elsewhere', 'approved', '${sent}');
    INSERT INTO shutter_submissions (file_path, file_id) VALUES ('/a.jpg', 'S1'), ('/b.mp4', 'S2');
    INSERT INTO shutter_approval (file_id, status, checked_at, date_reviewed) VALUES
      ('S1', 'rejected', '${checked}', 'March 5, 2026'), ('S2', 'approved', '${checked}', '${reviewed}');
    INSERT INTO getty_submissions (file_path, file_id) VALUES ('/a.jpg', 'G1'), ('/b.jpg', 'G2'), ('/c.jpg', 'G3');
    INSERT INTO getty_approval (file_id, status, checked_at, reviewed_date) VALUES
      ('G1', 'approved', '${checked}', '${reviewed}Z'), ('G2', 'rejected', '${checked}', NULL),
      ('G3', 'approved', '${checked}', '2026-03-01T10:00:00+0000');
  `);
  await rebuildReportDaily();
  expect(cells()).toEqual([
    ['adobe', dayOf(sent), 'photo', 1, 1, 0],
    ['adobe', dayOf(sent), 'video', 1, 0, 0],
    ['getty', dayOf(reviewed), 'photo', 0, 1, 0],
    ['shutter', dayOf(reviewed), 'video', 0, 1, 0],
    ['getty', dayOf(checked), 'photo', 0, 1, 1],
    ['shutter', dayOf(checked), 'photo', 0, 0, 1],
  ]);
  const ids = ['A1', 'A1', 'elsewhere'];
  expect(resolveApprovalDayCounts('adobe', ids)).toEqual([
    { day: dayOf(sent), mediaType: 'photo', approved: 1, rejected: 0 },
  ]);
  expect(resolveMediaTypeCounts('adobe', ids)).toEqual({ photo: 1, video: 0 });
});

function submit(agency: string, from: number, to: number): void {
  db.exec(`
    WITH RECURSIVE file(n) AS (SELECT ${from} UNION ALL SELECT n + 1 FROM file WHERE n < ${to})
    INSERT INTO ${agency}_submissions (file_path, status, file_id, submitted_at)
    SELECT '/' || n || '.jpg', 'submitted', n, datetime('now') FROM file`);
}

test('a batch that is committed during a rebuild counts exactly once', async () => {
  submit('adobe', 1, 3500);
  db.exec('DELETE FROM adobe_submissions WHERE rowid BETWEEN 900 AND 2099');
  const rebuild = rebuildReportDaily();
  submit('getty', 1, 5);
  incrementSubmitted('getty', 'photo', 5);
  await rebuild;
  expect(cells()).toEqual([
    ['adobe', todayLocalKey(), 'photo', 2300, 0, 0],
    ['getty', todayLocalKey(), 'photo', 5, 0, 0],
  ]);
});

test('a rebuild that fails leaves the report as it was', async () => {
  submit('adobe', 1, 2);
  incrementSubmitted('getty', 'video', 1);
  db.exec("CREATE TRIGGER full BEFORE INSERT ON ms_report_daily BEGIN SELECT raise(ABORT, 'disk full'); END");
  await expect(rebuildReportDaily()).rejects.toThrow('disk full');
  expect(cells()).toEqual([['getty', todayLocalKey(), 'video', 1, 0, 0]]);
});
