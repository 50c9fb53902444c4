/*
 * Deletes the cached metadata rows whose country is empty and keeps the rest.
 */
import type { Migration } from '../migrate';

export const migration004: Migration = {
  version: 4,
  description: 'Clear cached metadata with empty country for GPS re-parse',
  up(db) {
    db.exec("DELETE FROM image_metadata WHERE country = ''");
  },
};
