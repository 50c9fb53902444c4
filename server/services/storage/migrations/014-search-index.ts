/*
 * Indexes the file ids of submissions, so that a search by exact id need not scan the table.
 */
import type { Migration } from '../migrate';

export const migration014: Migration = {
  version: 14,
  description: 'Add index on submission_status.ms_file_id for global search',
  up(db) {
    db.exec('CREATE INDEX IF NOT EXISTS idx_submission_ms_file_id ON submission_status (ms_file_id)');
  },
};
