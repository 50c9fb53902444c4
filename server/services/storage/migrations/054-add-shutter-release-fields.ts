import type { Migration } from '../migrate';

export const migration054: Migration = {
  version: 54,
  description:
    'Add shutter_release_id and shutter_release_name to image_metadata — Shutterstock identifies a release by id, so release_name (an Adobe release NAME) cannot serve both',
  up(db) {
    db.exec(`
      ALTER TABLE image_metadata ADD COLUMN shutter_release_id TEXT NOT NULL DEFAULT '';
      ALTER TABLE image_metadata ADD COLUMN shutter_release_name TEXT NOT NULL DEFAULT '';
    `);
  },
};
