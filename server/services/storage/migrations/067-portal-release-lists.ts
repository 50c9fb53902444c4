import type { Migration } from '../migrate';

export const migration067: Migration = {
  version: 67,
  description: 'Create portal_release_lists (saved Adobe / Shutterstock release list per agency)',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS portal_release_lists (
        agency TEXT PRIMARY KEY CHECK (agency IN ('adobe', 'shutterstock')),
        releases TEXT NOT NULL DEFAULT '[]',
        fetched_at INTEGER NOT NULL
      );
    `);
  },
};
