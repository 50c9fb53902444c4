/*
 * Creates a log with one row per batch: its counts, duration, error and times. The start and the
 * end are both required and have no default, so the writer must know both when it inserts the row.
 */
import type { Migration } from '../migrate';

export const migration030: Migration = {
  version: 30,
  description: 'Add submission_history table for persistent batch result records',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS submission_history (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        agency TEXT NOT NULL,
        batch_type TEXT NOT NULL,
        folder TEXT NOT NULL,
        file_count INTEGER NOT NULL DEFAULT 0,
        submitted INTEGER NOT NULL DEFAULT 0,
        failed INTEGER NOT NULL DEFAULT 0,
        skipped INTEGER NOT NULL DEFAULT 0,
        duration_ms INTEGER,
        error TEXT,
        started_at TEXT NOT NULL,
        completed_at TEXT NOT NULL
      );
      CREATE INDEX IF NOT EXISTS idx_submission_history_agency ON submission_history (agency);
    `);
  },
};
