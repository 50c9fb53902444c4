import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration052: Migration = {
  version: 52,
  description: 'Add deferred_files to submission_history',
  up(db) {
    addMissingColumn(db, 'submission_history', 'deferred_files', 'TEXT');
  },
};
