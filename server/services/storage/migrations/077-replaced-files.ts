import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration077: Migration = {
  version: 77,
  description: 'Mark files that may be new ones under the names of others',
  up(db) {
    addMissingColumn(db, 'image_metadata', 'may_be_new', 'INTEGER NOT NULL DEFAULT 0');
  },
};
