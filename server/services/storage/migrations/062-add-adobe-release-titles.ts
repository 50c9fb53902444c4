import type { Migration } from '../migrate';

export const migration062: Migration = {
  version: 62,
  description:
    'Add adobe_release_titles to image_metadata — an Adobe asset with several people needs one portal release title per person, and the single release_name column could only ever hold one',
  up(db) {
    // A comma in a name does not part two titles: what was one title stays one.
    db.exec(`
      ALTER TABLE image_metadata ADD COLUMN adobe_release_titles TEXT NOT NULL DEFAULT '[]';
      UPDATE image_metadata SET adobe_release_titles = json_array(trim(release_name))
      WHERE trim(release_name) <> '';
    `);
  },
};
