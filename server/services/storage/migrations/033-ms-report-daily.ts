/*
 * Creates a table of daily counts and fills it from the submissions and approvals that exist.
 * Three passes for each agency fill one column each: the first to meet a day creates its row, the
 * later ones add to it.
 */
import type { Database } from 'better-sqlite3';
import type { Migration } from '../migrate';

export const migration033: Migration = {
  version: 33,
  description: 'Create ms_report_daily table + backfill from existing data',
  up(db) {
    db.exec(`
      CREATE TABLE ms_report_daily (
        agency TEXT NOT NULL,
        day TEXT NOT NULL,
        submitted INTEGER NOT NULL DEFAULT 0,
        approved INTEGER NOT NULL DEFAULT 0,
        rejected INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (agency, day)
      );
    `);
    for (const agency of ['adobe', 'shutter', 'getty']) {
      const submissions = `${agency}_submissions`;
      const approvals = `${agency}_approval`;
      countPerDay(db, agency, 'submitted', submissions, 'submitted_at', ['completed', 'submitted']);
      countPerDay(db, agency, 'approved', approvals, 'checked_at', ['approved']);
      countPerDay(db, agency, 'rejected', approvals, 'checked_at', ['rejected']);
    }
  },
};

/**
 * Table and column names go into the SQL as text, so they must be fixed names from the code;
 * agency and statuses are bound. For a day with 5 submitted and 2 approved, the first call inserts
 * the 5; the second conflicts on the key and sets `approved` to 0 + 2, leaving the 5.
 */
function countPerDay(
  db: Database,
  agency: string,
  column: 'submitted' | 'approved' | 'rejected',
  source: string,
  timeColumn: string,
  statuses: string[],
): void {
  // DATE() is NULL for a text that is no time; such a row belongs to no day and must not stop the upgrade.
  db.prepare(
    `INSERT INTO ms_report_daily (agency, day, ${column})
     SELECT ?, DATE(${timeColumn}), COUNT(*) FROM ${source}
     WHERE status IN (${statuses.map(() => '?').join(', ')}) AND DATE(${timeColumn}) IS NOT NULL
     GROUP BY DATE(${timeColumn})
     ON CONFLICT (agency, day) DO UPDATE SET ${column} = ${column} + excluded.${column}`,
  ).run(agency, ...statuses);
}
