import type { Migration } from '../migrate';

export const migration043: Migration = {
  version: 43,
  description: 'Create scheduled_submissions table + index; seed autoSubmitExpired default',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS scheduled_submissions (
        file_path TEXT NOT NULL COLLATE NOCASE,
        agency TEXT NOT NULL,
        scheduled_at TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'pending',
        last_error TEXT,
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        PRIMARY KEY (file_path, agency)
      );
      CREATE INDEX IF NOT EXISTS idx_sched_status_at ON scheduled_submissions (status, scheduled_at);

      INSERT OR IGNORE INTO settings (key, value) VALUES ('autoSubmitExpired', 'false');
    `);
  },
};
