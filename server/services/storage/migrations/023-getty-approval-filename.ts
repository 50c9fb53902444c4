/*
 * Adds a file name to `getty_approval`, NULL in existing rows.
 */
import type { Migration } from '../migrate';

export const migration023: Migration = {
  version: 23,
  description: 'Add file_name column to getty_approval',
  up(db) {
    db.exec('ALTER TABLE getty_approval ADD COLUMN file_name TEXT');
  },
};
