import type { Migration } from '../migrate';

export const migration046: Migration = {
  version: 46,
  description: 'Add batch_id column to getty_approval and backfill it from getty_submissions',
  up(db) {
    db.exec(`
      ALTER TABLE getty_approval ADD COLUMN batch_id TEXT;
      CREATE INDEX IF NOT EXISTS idx_getty_appr_batch_status ON getty_approval (batch_id, status);

      UPDATE getty_approval
      SET batch_id = (
        SELECT s.batch_id FROM getty_submissions s
        WHERE s.file_id = getty_approval.file_id AND s.file_id <> '' AND s.batch_id <> ''
        ORDER BY s.updated_at DESC, s.file_path
        LIMIT 1
      )
      WHERE batch_id IS NULL;
    `);
  },
};
