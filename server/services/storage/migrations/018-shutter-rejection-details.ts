/*
 * Adds a rejection reason and the dates of submission and review to `shutter_approval`, all NULL
 * in existing rows.
 */
import type { Migration } from '../migrate';

export const migration018: Migration = {
  version: 18,
  description: 'Add rejection detail columns to shutter_approval',
  up(db) {
    db.exec(`
      ALTER TABLE shutter_approval ADD COLUMN rejection_reason TEXT;
      ALTER TABLE shutter_approval ADD COLUMN date_submitted TEXT;
      ALTER TABLE shutter_approval ADD COLUMN date_reviewed TEXT;
    `);
  },
};
