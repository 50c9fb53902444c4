/*
 * Rewrites the status `completed` to `submitted` in the rows of three agencies; other statuses
 * stay as they are.
 */
import type { Migration } from '../migrate';

export const migration032: Migration = {
  version: 32,
  description: 'Normalize submission status: completed → submitted in per-agency tables',
  up(db) {
    for (const table of ['adobe_submissions', 'shutter_submissions', 'getty_submissions']) {
      db.exec(`UPDATE ${table} SET status = 'submitted' WHERE status = 'completed'`);
    }
  },
};
