/*
 * Creates a table with one verdict per agency and file id. The index serves queries for the files
 * of an agency that have a given status.
 */
import type { Migration } from '../migrate';

export const migration013: Migration = {
  version: 13,
  description: 'Create agency_approval table for tracking approved/rejected file IDs',
  up(db) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS agency_approval (
        agency TEXT NOT NULL,
        file_id TEXT NOT NULL,
        status TEXT NOT NULL,
        checked_at TEXT NOT NULL DEFAULT (datetime('now')),
        PRIMARY KEY (agency, file_id)
      );
      CREATE INDEX IF NOT EXISTS idx_approval_status ON agency_approval (agency, status);
    `);
  },
};
