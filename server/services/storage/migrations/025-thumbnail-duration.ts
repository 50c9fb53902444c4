/*
 * Adds a duration in seconds to the thumbnails, NULL in existing rows.
 */
import type { Migration } from '../migrate';

export const migration025: Migration = {
  version: 25,
  description: 'Add duration_secs column to thumbnails table for video files',
  up(db) {
    db.exec('ALTER TABLE thumbnails ADD COLUMN duration_secs REAL');
  },
};
