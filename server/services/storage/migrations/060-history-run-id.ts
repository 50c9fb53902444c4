import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration060: Migration = {
  version: 60,
  description: 'Add run_id to submission_history',
  up(db) {
    addMissingColumn(db, 'submission_history', 'run_id', 'TEXT');
  },
};
