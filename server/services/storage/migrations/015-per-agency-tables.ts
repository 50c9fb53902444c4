/*
 * Splits the two shared tables into a submissions and an approval table for each agency, copies
 * the rows over and then renames the old tables. The agency is now part of the table name, so the
 * path or the file id alone is the key.
 */
import type { Migration } from '../migrate';

/**
 * `prefix` becomes part of table names, which SQL cannot take as parameters. `sharedCode` is what
 * the old rows hold in `agency`: those with `AS` go to `adobe_submissions`.
 */
const AGENCIES = [
  { prefix: 'adobe', sharedCode: 'AS' },
  { prefix: 'shutter', sharedCode: 'SS' },
];

export const migration015: Migration = {
  version: 15,
  description: 'Replace shared submission_status and agency_approval with per-agency tables',
  up(db) {
    for (const { prefix, sharedCode } of AGENCIES) {
      db.exec(`
        CREATE TABLE ${prefix}_submissions (
          file_path TEXT PRIMARY KEY,
          status TEXT NOT NULL DEFAULT 'completed',
          file_id TEXT,
          uploaded_at TEXT,
          submitted_at TEXT,
          updated_at TEXT NOT NULL DEFAULT (datetime('now'))
        );
        CREATE INDEX idx_${prefix}_sub_file_id ON ${prefix}_submissions (file_id);

        CREATE TABLE ${prefix}_approval (
          file_id TEXT PRIMARY KEY,
          status TEXT NOT NULL,
          checked_at TEXT NOT NULL DEFAULT (datetime('now'))
        );
        CREATE INDEX idx_${prefix}_appr_status ON ${prefix}_approval (status);
      `);
      // `uploaded_at` and `submitted_at` have no source in the shared table and stay NULL.
      db.prepare(
        `INSERT INTO ${prefix}_submissions (file_path, status, file_id, updated_at)
         SELECT file_path, status, ms_file_id, updated_at FROM submission_status WHERE agency = ?`,
      ).run(sharedCode);
      db.prepare(
        `INSERT INTO ${prefix}_approval (file_id, status, checked_at)
         SELECT file_id, status, checked_at FROM agency_approval WHERE agency = ?`,
      ).run(sharedCode);
    }

    // Moved aside rather than dropped: rows of any other agency code live on only here.
    db.exec(`
      ALTER TABLE submission_status RENAME TO submission_status_old;
      ALTER TABLE agency_approval RENAME TO agency_approval_old;
    `);
  },
};
