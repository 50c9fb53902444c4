import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration048: Migration = {
  version: 48,
  description: 'Add limit_hit marker to submission_history',
  up(db) {
    addMissingColumn(db, 'submission_history', 'limit_hit', 'INTEGER');
  },
};
