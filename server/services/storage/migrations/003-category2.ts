/*
 * Adds a second category column, empty in the rows that exist already.
 */
import type { Migration } from '../migrate';

export const migration003: Migration = {
  version: 3,
  description: 'Add category2 column to image_metadata',
  up(db) {
    db.exec("ALTER TABLE image_metadata ADD COLUMN category2 TEXT NOT NULL DEFAULT ''");
  },
};
