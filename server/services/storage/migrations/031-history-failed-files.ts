/*
 * Adds a text column for failed files to the history, NULL in older rows.
 */
import type { Migration } from '../migrate';

export const migration031: Migration = {
  version: 31,
  description: 'Add failed_files column to submission_history',
  up(db) {
    db.exec('ALTER TABLE submission_history ADD COLUMN failed_files TEXT');
  },
};
