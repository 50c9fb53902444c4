import type { Migration } from '../migrate';

export const migration078: Migration = {
  version: 78,
  description: 'Read the dates of files anew that tell their offset',
  up(db) {
    // `date_tags_of` stays, by which the index tells whether it is still the same file.
    db.exec(`
      UPDATE image_metadata SET date_tags = NULL
      WHERE date_tags LIKE '%+__:__"%' OR date_tags LIKE '%-__:__"%';
    `);
  },
};
