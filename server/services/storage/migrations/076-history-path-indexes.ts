import type { Migration } from '../migrate';

export const migration076: Migration = {
  version: 76,
  description: 'Find the paths that the submission history names without reading its logs',
  up(db) {
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_submission_history_folder ON submission_history (folder);
      CREATE INDEX IF NOT EXISTS idx_submission_history_unsent
        ON submission_history (id, folder, failed_files, deferred_files)
        WHERE failed_files <> '[]' OR deferred_files <> '[]';
    `);
  },
};
