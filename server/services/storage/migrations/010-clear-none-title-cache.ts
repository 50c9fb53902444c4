/*
 * Deletes the cached metadata rows whose title is exactly the text `None`.
 */
import type { Migration } from '../migrate';

export const migration010: Migration = {
  version: 10,
  description: 'Clear cached metadata with "None" title for Headline re-parse',
  up(db) {
    db.exec("DELETE FROM image_metadata WHERE title = 'None'");
  },
};
