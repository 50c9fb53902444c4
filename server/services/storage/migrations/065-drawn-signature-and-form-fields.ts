import type { Migration } from '../migrate';

export const migration065: Migration = {
  version: 65,
  description:
    'Add shoot_state_province and additional_descriptive_text, and rename models.typed_signature to signature_path — the signature is now a drawn path, not typed text',
  up(db) {
    db.exec(`
      ALTER TABLE model_releases ADD COLUMN shoot_state_province TEXT NOT NULL DEFAULT '';
      ALTER TABLE models ADD COLUMN additional_descriptive_text TEXT NOT NULL DEFAULT '';
      ALTER TABLE models RENAME COLUMN typed_signature TO signature_path;
    `);
  },
};
