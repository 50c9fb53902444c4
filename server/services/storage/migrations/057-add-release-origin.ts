import type { Migration } from '../migrate';

export const migration057: Migration = {
  version: 57,
  description:
    "Add origin to model_releases — the app can now import a release it did not produce, so 'a row exists' no longer means 'we generated it, therefore it carries the enhanced terms'",
  up(db) {
    db.exec("ALTER TABLE model_releases ADD COLUMN origin TEXT NOT NULL DEFAULT 'generated'");
  },
};
