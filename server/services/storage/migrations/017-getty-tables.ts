/*
 * Creates the submissions and approval tables for Getty, with the same columns that step 15 gave
 * the other two agencies. No rows are copied into them from the shared tables which that step set
 * aside, so new tables start out empty.
 */
import type { Migration } from '../migrate';

export const migration017: Migration = {
  version: 17,
  description: 'Add Getty submission and approval tables',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS getty_submissions (
        file_path TEXT PRIMARY KEY,
        status TEXT NOT NULL DEFAULT 'completed',
        file_id TEXT,
        uploaded_at TEXT,
        submitted_at TEXT,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_getty_sub_file_id ON getty_submissions (file_id);

      CREATE TABLE IF NOT EXISTS getty_approval (
        file_id TEXT PRIMARY KEY,
        status TEXT NOT NULL,
        checked_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_getty_appr_status ON getty_approval (status);
    `);
  },
};
