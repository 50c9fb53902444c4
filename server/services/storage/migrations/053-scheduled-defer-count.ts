import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration053: Migration = {
  version: 53,
  description: 'Add scheduled_submissions.defer_count for the bounded quota-deferral cycle',
  up(db) {
    addMissingColumn(db, 'scheduled_submissions', 'defer_count', 'INTEGER NOT NULL DEFAULT 0');
  },
};
