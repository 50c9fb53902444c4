import type { Migration } from '../migrate';

export const migration079: Migration = {
  version: 79,
  description: 'Find the files that were taken in a second',
  up(db) {
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_image_metadata_second ON image_metadata (substr(date_created, 1, 24));
      CREATE INDEX IF NOT EXISTS idx_thumbnails_second ON thumbnails (substr(video_creation_time, 1, 19));
    `);
  },
};
