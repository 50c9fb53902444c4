import type { Migration } from '../migrate';

export const migration068: Migration = {
  version: 68,
  description:
    'Add enabled to model_releases (signed-release-enable-toggle) — a release switched off is no longer offered in Manage release',
  up(db) {
    db.exec('ALTER TABLE model_releases ADD COLUMN enabled INTEGER NOT NULL DEFAULT 1');
  },
};
