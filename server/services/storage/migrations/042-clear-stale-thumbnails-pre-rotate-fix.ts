import type { Migration } from '../migrate';

export const migration042: Migration = {
  version: 42,
  description: 'Clear thumbnails table so portrait shots regenerate with EXIF auto-orient',
  up(db) {
    db.exec('DELETE FROM thumbnails');
  },
};
