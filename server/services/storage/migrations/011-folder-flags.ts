/*
 * Creates a table with one row of flags per folder path; a flag that is not given is 0.
 */
import type { Migration } from '../migrate';

export const migration011: Migration = {
  version: 11,
  description: 'Create folder_flags table for per-folder boolean flags',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS folder_flags (
        folder_path TEXT PRIMARY KEY,
        editorial INTEGER NOT NULL DEFAULT 0,
        ai_generated INTEGER NOT NULL DEFAULT 0,
        illustration INTEGER NOT NULL DEFAULT 0
      );
    `);
  },
};
