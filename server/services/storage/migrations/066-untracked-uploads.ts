import type { Migration } from '../migrate';

export const migration066: Migration = {
  version: 66,
  description: 'Create untracked_uploads (per-file uploaded record for Pond5/Dreamstime/Depositphotos)',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS untracked_uploads (
        file_path TEXT NOT NULL COLLATE NOCASE,
        agency TEXT NOT NULL CHECK (agency IN ('pond5', 'dreamstime', 'depositphotos')),
        source TEXT NOT NULL CHECK (source IN ('run', 'manual')),
        uploaded_at INTEGER NOT NULL,
        PRIMARY KEY (file_path, agency)
      );
    `);
  },
};
