/*
 * Adds category, country and five flags to the cached metadata. SQLite adds a NOT NULL column only
 * with a default that is not NULL, so the existing rows read as empty text and 0.
 */
import type { Migration } from '../migrate';

export const migration002: Migration = {
  version: 2,
  description: 'Add category, country, and stock flags to image_metadata',
  up(db) {
    db.exec(`
      ALTER TABLE image_metadata ADD COLUMN category TEXT NOT NULL DEFAULT '';
      ALTER TABLE image_metadata ADD COLUMN country TEXT NOT NULL DEFAULT '';
      ALTER TABLE image_metadata ADD COLUMN illustration INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN editorial INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN mature INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN ai_generated INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN render_3d INTEGER NOT NULL DEFAULT 0;
    `);
  },
};
