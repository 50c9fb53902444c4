/*
 * Creates a table with one status per file and agency: the key spans both columns, so a path may
 * appear once for each agency.
 */
import type { Migration } from '../migrate';

export const migration006: Migration = {
  version: 6,
  description: 'Create submission_status table for DB-first batch operations',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS submission_status (
        file_path TEXT NOT NULL,
        agency TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'new',
        ai_generated INTEGER NOT NULL DEFAULT 0,
        updated_at TEXT NOT NULL DEFAULT (datetime('now')),
        PRIMARY KEY (file_path, agency)
      );
    `);
  },
};
