/*
 * Seeds the enabled flags of three agencies with `true`; a value that is already stored stays.
 */
import type { Migration } from '../migrate';

export const migration035: Migration = {
  version: 35,
  description: 'Seed adobe_enabled / shutter_enabled / getty_enabled flags in settings',
  up(db) {
    db.exec(`
      INSERT OR IGNORE INTO settings (key, value)
      VALUES ('adobe_enabled', 'true'), ('shutter_enabled', 'true'), ('getty_enabled', 'true');
    `);
  },
};
