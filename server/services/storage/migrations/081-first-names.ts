import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration081: Migration = {
  version: 81,
  description: 'Keep the names that files had before their first renaming',
  up(db) {
    addMissingColumn(db, 'image_metadata', 'first_name', 'TEXT');
    addMissingColumn(db, 'deleted_submissions', 'first_name', 'TEXT');
  },
};
