/*
 * Empties the thumbnail table; the step touches no files on disk.
 */
import type { Migration } from '../migrate';

export const migration008: Migration = {
  version: 8,
  description: 'Clear thumbnail cache for sharded directory structure',
  up(db) {
    db.exec('DELETE FROM thumbnails');
  },
};
