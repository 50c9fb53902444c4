import type { Migration } from '../migrate';

export const migration021: Migration = {
  version: 21,
  description: 'Add jobs and job_steps tables for server-side job coordinator',
  up(db) {
    // Jobs created within one millisecond are told apart by their row number, so `jobs` keeps its rowid.
    // `depends_on` is no foreign key: a step may outlive the one it waited for.
    db.exec(`
      CREATE TABLE jobs (
        id TEXT PRIMARY KEY,
        intent TEXT NOT NULL,
        agency TEXT,
        folder TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'running',
        options TEXT NOT NULL DEFAULT '{}',
        total_files INTEGER NOT NULL DEFAULT 0,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      );

      CREATE TABLE job_steps (
        id TEXT PRIMARY KEY,
        job_id TEXT NOT NULL REFERENCES jobs (id) ON DELETE CASCADE,
        type TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'pending',
        files TEXT NOT NULL DEFAULT '[]',
        depends_on TEXT,
        seq INTEGER NOT NULL,
        current_file TEXT,
        progress TEXT,
        error TEXT,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL
      );
      CREATE INDEX idx_job_steps_job_id ON job_steps (job_id);
      CREATE INDEX idx_job_steps_status ON job_steps (status);
    `);
  },
};
