import type { Migration } from '../migrate';

export const migration063: Migration = {
  version: 63,
  description:
    'Add shutter_releases to image_metadata — a Shutterstock asset with several people needs one portal release per person, and the 054 id/name pair could only ever hold one',
  up(db) {
    // The two old columns keep what they hold; nothing reads them from here on.
    db.exec(`
      ALTER TABLE image_metadata ADD COLUMN shutter_releases TEXT NOT NULL DEFAULT '[]';
      UPDATE image_metadata
      SET shutter_releases = json_array(json_object('id', trim(shutter_release_id), 'name', shutter_release_name))
      WHERE trim(shutter_release_id) <> '';
    `);
  },
};
