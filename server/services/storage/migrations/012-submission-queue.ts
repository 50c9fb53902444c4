/*
 * Creates a queue whose rows each describe one file and are grouped by `batch_id`. The second
 * index finds a file within its batch by its sanitized name. Neither index is unique, so the
 * database itself does not stop the same name from standing twice in one batch.
 */
import type { Migration } from '../migrate';

export const migration012: Migration = {
  version: 12,
  description: 'Create ms_submission_queue table for in-flight Adobe submissions',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS ms_submission_queue (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        batch_id TEXT NOT NULL,
        platform TEXT NOT NULL DEFAULT 'adobe',
        folder TEXT NOT NULL,
        original_name TEXT NOT NULL,
        sanitized_name TEXT NOT NULL,
        title TEXT NOT NULL,
        keywords TEXT NOT NULL,
        category TEXT NOT NULL,
        content_type TEXT NOT NULL DEFAULT 'none',
        status TEXT NOT NULL DEFAULT 'sftp_uploaded',
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_msq_batch ON ms_submission_queue (batch_id);
      CREATE INDEX IF NOT EXISTS idx_msq_sanitized ON ms_submission_queue (batch_id, sanitized_name);
    `);
  },
};
