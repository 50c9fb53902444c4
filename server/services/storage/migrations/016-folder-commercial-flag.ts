/*
 * Adds a commercial flag to the folder flags, 0 for existing folders.
 */
import type { Migration } from '../migrate';

export const migration016: Migration = {
  version: 16,
  description: 'Add commercial column to folder_flags table',
  up(db) {
    db.exec('ALTER TABLE folder_flags ADD COLUMN commercial INTEGER NOT NULL DEFAULT 0');
  },
};
