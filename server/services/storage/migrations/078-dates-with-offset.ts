import type { Migration } from '../migrate';

export const migration078: Migration = {
  version: 78,
  description: 'Read the dates of files anew that tell their offset',
  up(db) {
    // What tells which file it was stays.
    db.exec(`
      UPDATE image_metadata SET date_tags = NULL
      WHERE date_tags LIKE '%+__:__"%' OR date_tags LIKE '%-__:__"%';
    `);
  },
};
