/*
 * Adds the size, codec, frame rate and bit rate of videos to the thumbnail rows and a shot speed
 * to the metadata rows, all NULL at first.
 */
import type { Migration } from '../migrate';

export const migration026: Migration = {
  version: 26,
  description: 'Add video metadata columns to thumbnails and image_metadata tables',
  up(db) {
    db.exec(`
      ALTER TABLE thumbnails ADD COLUMN video_width INTEGER;
      ALTER TABLE thumbnails ADD COLUMN video_height INTEGER;
      ALTER TABLE thumbnails ADD COLUMN video_codec TEXT;
      ALTER TABLE thumbnails ADD COLUMN video_fps REAL;
      ALTER TABLE thumbnails ADD COLUMN video_bitrate REAL;
      ALTER TABLE image_metadata ADD COLUMN shot_speed TEXT;
    `);
  },
};
