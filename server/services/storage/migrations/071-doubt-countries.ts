import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration071: Migration = {
  version: 71,
  description: 'Mark the countries that may be those of a neighbour, for a later look at their files',
  up(db) {
    addMissingColumn(db, 'image_metadata', 'doubts_country', 'INTEGER NOT NULL DEFAULT 0');
    db.exec(`
      UPDATE image_metadata SET doubts_country = 1 WHERE country <> '';
      CREATE INDEX IF NOT EXISTS idx_image_metadata_doubts ON image_metadata (doubts_country)
      WHERE doubts_country = 1;
    `);
  },
};
