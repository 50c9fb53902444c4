import type { Migration } from '../migrate';

export const migration050: Migration = {
  version: 50,
  description: 'Force single-model + single-pass AI path (exempting the Ollama preset)',
  up(db) {
    db.exec(`
      UPDATE settings SET value = 'false'
      WHERE key = 'extractSeparateModel'
        AND NOT EXISTS (SELECT 1 FROM settings WHERE key = 'aiLocalPreset' AND value = 'ollama-preset');
      UPDATE settings SET value = 'true' WHERE key = 'simplePrompt';
    `);
  },
};
