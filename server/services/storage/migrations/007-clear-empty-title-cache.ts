/*
 * Deletes the cached metadata rows whose title is empty and keeps the rest.
 */
import type { Migration } from '../migrate';

export const migration007: Migration = {
  version: 7,
  description: 'Clear cached metadata with empty title for XP-field re-parse',
  up(db) {
    db.exec("DELETE FROM image_metadata WHERE title = ''");
  },
};
