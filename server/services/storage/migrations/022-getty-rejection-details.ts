/*
 * Adds a rejection reason and a rejection date to `getty_approval`, NULL in existing rows.
 */
import type { Migration } from '../migrate';

export const migration022: Migration = {
  version: 22,
  description: 'Add rejection detail columns to getty_approval',
  up(db) {
    db.exec(`
      ALTER TABLE getty_approval ADD COLUMN rejection_reason TEXT;
      ALTER TABLE getty_approval ADD COLUMN rejection_date TEXT;
    `);
  },
};
