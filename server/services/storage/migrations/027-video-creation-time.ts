/*
 * Adds a creation time for videos to the thumbnails, NULL in existing rows.
 */
import type { Migration } from '../migrate';

export const migration027: Migration = {
  version: 27,
  description: 'Add video_creation_time to thumbnails table',
  up(db) {
    db.exec('ALTER TABLE thumbnails ADD COLUMN video_creation_time TEXT');
  },
};
