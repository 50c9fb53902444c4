import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration051: Migration = {
  version: 51,
  description: 'Add scheduled_submissions.job_id for durable fire→job correlation',
  up(db) {
    // No foreign key: the coordinator may delete a finished job before the schedule has read its outcome.
    addMissingColumn(db, 'scheduled_submissions', 'job_id', 'TEXT');
  },
};
