import type { Migration } from '../migrate';
import { migration033 } from './033-ms-report-daily';
import { migration036 } from './036-dedupe-image-metadata-by-path';
import { migration037 } from './037-recreate-tables-collate-nocase';
import { migration038 } from './038-seed-default-settings';

export const steps021: readonly Migration[] = [
  {
    version: 21,
    description: 'Add jobs and job_steps tables for server-side job coordinator',
    // Jobs created within one millisecond are told apart by their row number, so `jobs` keeps its rowid.
    // `depends_on` is no foreign key: a step may outlive the one it waited for.
    up: `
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
    `,
  },
  {
    version: 22,
    description: 'Add rejection detail columns to getty_approval',
    up: `
      ALTER TABLE getty_approval ADD COLUMN rejection_reason TEXT;
      ALTER TABLE getty_approval ADD COLUMN rejection_date TEXT;
    `,
  },
  {
    version: 23,
    description: 'Add file_name column to getty_approval',
    up: 'ALTER TABLE getty_approval ADD COLUMN file_name TEXT',
  },
  {
    version: 24,
    description: 'Rename rejection_date to reviewed_date in getty_approval',
    up: 'ALTER TABLE getty_approval RENAME COLUMN rejection_date TO reviewed_date',
  },
  {
    version: 25,
    description: 'Add duration_secs column to thumbnails table for video files',
    up: 'ALTER TABLE thumbnails ADD COLUMN duration_secs REAL',
  },
  {
    version: 26,
    description: 'Add video metadata columns to thumbnails and image_metadata tables',
    up: `
      ALTER TABLE thumbnails ADD COLUMN video_width INTEGER;
      ALTER TABLE thumbnails ADD COLUMN video_height INTEGER;
      ALTER TABLE thumbnails ADD COLUMN video_codec TEXT;
      ALTER TABLE thumbnails ADD COLUMN video_fps REAL;
      ALTER TABLE thumbnails ADD COLUMN video_bitrate REAL;
      ALTER TABLE image_metadata ADD COLUMN shot_speed TEXT;
    `,
  },
  {
    version: 27,
    description: 'Add video_creation_time to thumbnails table',
    up: 'ALTER TABLE thumbnails ADD COLUMN video_creation_time TEXT',
  },
  {
    version: 29,
    description: 'Backfill submitted_at from updated_at for submitted records',
    up(db) {
      for (const table of ['adobe_submissions', 'shutter_submissions', 'getty_submissions']) {
        db.exec(`
          UPDATE ${table} SET submitted_at = updated_at
          WHERE status IN ('completed', 'stamped', 'submitted') AND submitted_at IS NULL
        `);
      }
    },
  },
  {
    version: 30,
    description: 'Add submission_history table for persistent batch result records',
    up: `
      CREATE TABLE IF NOT EXISTS submission_history (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        agency TEXT NOT NULL,
        batch_type TEXT NOT NULL,
        folder TEXT NOT NULL,
        file_count INTEGER NOT NULL DEFAULT 0,
        submitted INTEGER NOT NULL DEFAULT 0,
        failed INTEGER NOT NULL DEFAULT 0,
        skipped INTEGER NOT NULL DEFAULT 0,
        duration_ms INTEGER,
        error TEXT,
        started_at TEXT NOT NULL,
        completed_at TEXT NOT NULL
      );
      CREATE INDEX IF NOT EXISTS idx_submission_history_agency ON submission_history (agency);
    `,
  },
  {
    version: 31,
    description: 'Add failed_files column to submission_history',
    up: 'ALTER TABLE submission_history ADD COLUMN failed_files TEXT',
  },
  {
    version: 32,
    description: 'Normalize submission status: completed → submitted in per-agency tables',
    up(db) {
      for (const table of ['adobe_submissions', 'shutter_submissions', 'getty_submissions']) {
        db.exec(`UPDATE ${table} SET status = 'submitted' WHERE status = 'completed'`);
      }
    },
  },
  migration033,
  {
    version: 34,
    description: 'Create ms_earnings_history + ms_earnings_live tables',
    up: `
      CREATE TABLE ms_earnings_history (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        agency TEXT NOT NULL,
        period TEXT NOT NULL,
        amount REAL NOT NULL,
        downloads INTEGER DEFAULT 0,
        payment_date TEXT,
        status TEXT,
        raw_data TEXT,
        fetched_at TEXT NOT NULL DEFAULT (datetime('now')),
        UNIQUE (agency, period)
      );

      CREATE TABLE ms_earnings_live (
        agency TEXT PRIMARY KEY,
        total_earnings REAL,
        available_earnings REAL,
        total_downloads INTEGER,
        period_earnings REAL,
        period_label TEXT,
        fetched_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
    `,
  },
  {
    version: 35,
    description: 'Seed adobe_enabled / shutter_enabled / getty_enabled flags in settings',
    up: `
      INSERT OR IGNORE INTO settings (key, value)
      VALUES ('adobe_enabled', 'true'), ('shutter_enabled', 'true'), ('getty_enabled', 'true');
    `,
  },
  migration036,
  migration037,
  migration038,
  {
    version: 39,
    description:
      'Backfill shutter_approval.date_reviewed = submitted_at for approved rows with matching submission',
    // The day of submission stands in for the review date in every matching row, so that all approvals are
    // dated alike: what stood there before gives way, even to NULL.
    up: `
      UPDATE shutter_approval
      SET date_reviewed = (
        SELECT s.submitted_at FROM shutter_submissions s WHERE s.file_id = shutter_approval.file_id LIMIT 1
      )
      WHERE status = 'approved'
        AND file_id <> ''
        AND EXISTS (SELECT 1 FROM shutter_submissions s WHERE s.file_id = shutter_approval.file_id)
    `,
  },
  {
    version: 40,
    description:
      'Add model_release flag and release_name column to image_metadata for per-image release tracking',
    up: `
      ALTER TABLE image_metadata ADD COLUMN model_release INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN release_name TEXT NOT NULL DEFAULT '';
    `,
  },
];
