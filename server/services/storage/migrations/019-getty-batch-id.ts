/*
 * Adds a batch id to the Getty submissions and indexes it; existing rows have NULL there.
 */
import type { Migration } from '../migrate';

export const migration019: Migration = {
  version: 19,
  description: 'Add batch_id column to getty_submissions',
  up(db) {
    db.exec(`
      ALTER TABLE getty_submissions ADD COLUMN batch_id TEXT;
      CREATE INDEX IF NOT EXISTS idx_getty_sub_batch_id ON getty_submissions (batch_id);
    `);
  },
};
