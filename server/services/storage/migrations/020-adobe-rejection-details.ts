/*
 * Adds a rejection reason and a date of checking to `adobe_approval`, NULL in existing rows.
 */
import type { Migration } from '../migrate';

export const migration020: Migration = {
  version: 20,
  description: 'Add rejection detail columns to adobe_approval',
  up(db) {
    db.exec(`
      ALTER TABLE adobe_approval ADD COLUMN rejection_reason TEXT;
      ALTER TABLE adobe_approval ADD COLUMN date_checked TEXT;
    `);
  },
};
