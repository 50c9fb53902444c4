import type { Migration } from '../migrate';

export const migration040: Migration = {
  version: 40,
  description:
    'Add model_release flag and release_name column to image_metadata for per-image release tracking',
  up(db) {
    db.exec(`
      ALTER TABLE image_metadata ADD COLUMN model_release INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN release_name TEXT NOT NULL DEFAULT '';
    `);
  },
};
