import { SETTINGS_DEFAULTS } from '../../../../common/settings-defaults';
import type { Migration } from '../migrate';

export const migration038: Migration = {
  version: 38,
  description: 'Seed default settings from registry (idempotent INSERT OR IGNORE)',
  up(db) {
    const insert = db.prepare('INSERT OR IGNORE INTO settings (key, value) VALUES (?, ?)');
    for (const [key, value] of Object.entries(SETTINGS_DEFAULTS)) insert.run(key, value);
  },
};
