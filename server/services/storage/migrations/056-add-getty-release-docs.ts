import type { Migration } from '../migrate';

export const migration056: Migration = {
  version: 56,
  description:
    'Add getty_release_docs to image_metadata — Getty keeps no release library of its own, so the app has to remember which of its own release documents belong to a photo, and a photo may need several',
  up(db) {
    db.exec("ALTER TABLE image_metadata ADD COLUMN getty_release_docs TEXT NOT NULL DEFAULT '[]'");
  },
};
