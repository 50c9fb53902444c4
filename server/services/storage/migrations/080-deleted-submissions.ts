import type { Migration } from '../migrate';

export const migration080: Migration = {
  version: 80,
  description: 'Keep which deleted files an agency has',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS deleted_submissions (
        file_path TEXT NOT NULL COLLATE NOCASE,
        agency TEXT NOT NULL,
        file_id TEXT,
        second TEXT NOT NULL,
        PRIMARY KEY (file_path, agency)
      ) WITHOUT ROWID;
      CREATE INDEX IF NOT EXISTS idx_deleted_submissions_second ON deleted_submissions (second);
    `);
  },
};
