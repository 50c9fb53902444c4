import type { Migration } from '../migrate';

export const migration064: Migration = {
  version: 64,
  description:
    'Drop storage_scope from model_releases — the combined output mode it distinguished is gone, so the column could only ever hold one value',
  up(db) {
    db.exec('ALTER TABLE model_releases DROP COLUMN storage_scope');
  },
};
