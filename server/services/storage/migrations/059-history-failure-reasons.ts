import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration059: Migration = {
  version: 59,
  description: 'Add failure_reasons to submission_history',
  up(db) {
    addMissingColumn(db, 'submission_history', 'failure_reasons', 'TEXT');
  },
};
