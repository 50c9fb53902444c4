/*
 * Adds a file id to the submission rows, NULL in those that exist.
 */
import type { Migration } from '../migrate';

export const migration009: Migration = {
  version: 9,
  description: 'Add ms_file_id column to submission_status table',
  up(db) {
    db.exec('ALTER TABLE submission_status ADD COLUMN ms_file_id TEXT');
  },
};
