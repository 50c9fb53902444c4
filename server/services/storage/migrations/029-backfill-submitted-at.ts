/*
 * Gives submitted rows without a submission time that of their last update; rows with a time or
 * another status stay as they are.
 */
import type { Migration } from '../migrate';

export const migration029: Migration = {
  version: 29,
  description: 'Backfill submitted_at from updated_at for submitted records',
  up(db) {
    for (const table of ['adobe_submissions', 'shutter_submissions', 'getty_submissions']) {
      db.exec(`
        UPDATE ${table} SET submitted_at = updated_at
        WHERE status IN ('completed', 'stamped', 'submitted') AND submitted_at IS NULL
      `);
    }
  },
};
