import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration072: Migration = {
  version: 72,
  description: 'Keep what files say of when they were taken',
  up(db) {
    addMissingColumn(db, 'image_metadata', 'date_tags', 'TEXT');
    addMissingColumn(db, 'image_metadata', 'date_tags_of', 'TEXT');
  },
};
