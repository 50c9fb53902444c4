/*
 * Renames the date column that step 22 added; the values in it are kept.
 */
import type { Migration } from '../migrate';

export const migration024: Migration = {
  version: 24,
  description: 'Rename rejection_date to reviewed_date in getty_approval',
  up(db) {
    db.exec('ALTER TABLE getty_approval RENAME COLUMN rejection_date TO reviewed_date');
  },
};
