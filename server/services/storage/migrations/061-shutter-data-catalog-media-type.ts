import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration061: Migration = {
  version: 61,
  description: 'Add data_catalog_media_type to shutter_approval',
  up(db) {
    addMissingColumn(db, 'shutter_approval', 'data_catalog_media_type', 'TEXT');
  },
};
