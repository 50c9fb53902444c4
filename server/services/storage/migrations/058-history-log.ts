import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration058: Migration = {
  version: 58,
  description: 'Add log to submission_history',
  up(db) {
    addMissingColumn(db, 'submission_history', 'log', 'TEXT');
  },
};
