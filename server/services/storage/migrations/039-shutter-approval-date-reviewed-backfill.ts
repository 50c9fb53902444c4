import type { Migration } from '../migrate';

export const migration039: Migration = {
  version: 39,
  description:
    'Backfill shutter_approval.date_reviewed = submitted_at for approved rows with matching submission',
  up(db) {
    // The day of submission stands in for the review date in every matching row, so that all approvals are
    // dated alike: what stood there before gives way, even to NULL.
    db.exec(`
      UPDATE shutter_approval
      SET date_reviewed = (
        SELECT s.submitted_at FROM shutter_submissions s WHERE s.file_id = shutter_approval.file_id LIMIT 1
      )
      WHERE status = 'approved'
        AND file_id <> ''
        AND EXISTS (SELECT 1 FROM shutter_submissions s WHERE s.file_id = shutter_approval.file_id)
    `);
  },
};
