import type { Migration } from '../migrate';
import { migration015 } from './015-per-agency-tables';

export const steps001: readonly Migration[] = [
  {
    version: 1,
    description: 'Initial schema: settings, workspaces, image_metadata, thumbnails',
    // The desktop shell may have created the settings table already, to keep the port it chose.
    up: `
      CREATE TABLE IF NOT EXISTS settings (
        key TEXT PRIMARY KEY,
        value TEXT NOT NULL
      );
      CREATE TABLE IF NOT EXISTS workspaces (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        path TEXT NOT NULL UNIQUE,
        name TEXT NOT NULL,
        added_at TEXT NOT NULL DEFAULT (datetime('now')),
        sort_order INTEGER NOT NULL DEFAULT 0
      );
      CREATE TABLE IF NOT EXISTS image_metadata (
        file_path TEXT PRIMARY KEY,
        file_mtime REAL NOT NULL,
        title TEXT NOT NULL DEFAULT '',
        description TEXT NOT NULL DEFAULT '',
        keywords TEXT NOT NULL DEFAULT '[]',
        width INTEGER,
        height INTEGER,
        date_created TEXT,
        copyright TEXT,
        creator TEXT,
        cached_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_image_metadata_mtime ON image_metadata (file_mtime);
      CREATE TABLE IF NOT EXISTS thumbnails (
        source_path TEXT PRIMARY KEY,
        source_mtime REAL NOT NULL,
        thumb_path TEXT NOT NULL
      );
    `,
  },
  {
    version: 2,
    description: 'Add category, country, and stock flags to image_metadata',
    up: `
      ALTER TABLE image_metadata ADD COLUMN category TEXT NOT NULL DEFAULT '';
      ALTER TABLE image_metadata ADD COLUMN country TEXT NOT NULL DEFAULT '';
      ALTER TABLE image_metadata ADD COLUMN illustration INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN editorial INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN mature INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN ai_generated INTEGER NOT NULL DEFAULT 0;
      ALTER TABLE image_metadata ADD COLUMN render_3d INTEGER NOT NULL DEFAULT 0;
    `,
  },
  {
    version: 3,
    description: 'Add category2 column to image_metadata',
    up: "ALTER TABLE image_metadata ADD COLUMN category2 TEXT NOT NULL DEFAULT ''",
  },
  {
    version: 4,
    description: 'Clear cached metadata with empty country for GPS re-parse',
    up: "DELETE FROM image_metadata WHERE country = ''",
  },
  {
    version: 5,
    description: 'Clear cached country for geo-rev re-parse',
    // A modification time of 0 marks a row stale: the file is read again when it is next needed.
    up: "UPDATE image_metadata SET country = '', file_mtime = 0",
  },
  {
    version: 6,
    description: 'Create submission_status table for DB-first batch operations',
    up: `
      CREATE TABLE IF NOT EXISTS submission_status (
        file_path TEXT NOT NULL,
        agency TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'new',
        ai_generated INTEGER NOT NULL DEFAULT 0,
        updated_at TEXT NOT NULL DEFAULT (datetime('now')),
        PRIMARY KEY (file_path, agency)
      );
    `,
  },
  {
    version: 7,
    description: 'Clear cached metadata with empty title for XP-field re-parse',
    up: "DELETE FROM image_metadata WHERE title = ''",
  },
  {
    version: 8,
    description: 'Clear thumbnail cache for sharded directory structure',
    up: 'DELETE FROM thumbnails',
  },
  {
    version: 9,
    description: 'Add ms_file_id column to submission_status table',
    up: 'ALTER TABLE submission_status ADD COLUMN ms_file_id TEXT',
  },
  {
    version: 10,
    description: 'Clear cached metadata with "None" title for Headline re-parse',
    up: "DELETE FROM image_metadata WHERE title = 'None'",
  },
  {
    version: 11,
    description: 'Create folder_flags table for per-folder boolean flags',
    up: `
      CREATE TABLE IF NOT EXISTS folder_flags (
        folder_path TEXT PRIMARY KEY,
        editorial INTEGER NOT NULL DEFAULT 0,
        ai_generated INTEGER NOT NULL DEFAULT 0,
        illustration INTEGER NOT NULL DEFAULT 0
      );
    `,
  },
  {
    version: 12,
    description: 'Create ms_submission_queue table for in-flight Adobe submissions',
    up: `
      CREATE TABLE IF NOT EXISTS ms_submission_queue (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        batch_id TEXT NOT NULL,
        platform TEXT NOT NULL DEFAULT 'adobe',
        folder TEXT NOT NULL,
        original_name TEXT NOT NULL,
        sanitized_name TEXT NOT NULL,
        title TEXT NOT NULL,
        keywords TEXT NOT NULL,
        category TEXT NOT NULL,
        content_type TEXT NOT NULL DEFAULT 'none',
        status TEXT NOT NULL DEFAULT 'sftp_uploaded',
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_msq_batch ON ms_submission_queue (batch_id);
      CREATE INDEX IF NOT EXISTS idx_msq_sanitized ON ms_submission_queue (batch_id, sanitized_name);
    `,
  },
  {
    version: 13,
    description: 'Create agency_approval table for tracking approved/rejected file IDs',
    up: `
      CREATE TABLE IF NOT EXISTS agency_approval (
        agency TEXT NOT NULL,
        file_id TEXT NOT NULL,
        status TEXT NOT NULL,
        checked_at TEXT NOT NULL DEFAULT (datetime('now')),
        PRIMARY KEY (agency, file_id)
      );
      CREATE INDEX IF NOT EXISTS idx_approval_status ON agency_approval (agency, status);
    `,
  },
  {
    version: 14,
    description: 'Add index on submission_status.ms_file_id for global search',
    up: 'CREATE INDEX IF NOT EXISTS idx_submission_ms_file_id ON submission_status (ms_file_id)',
  },
  migration015,
  {
    version: 16,
    description: 'Add commercial column to folder_flags table',
    up: 'ALTER TABLE folder_flags ADD COLUMN commercial INTEGER NOT NULL DEFAULT 0',
  },
  {
    version: 17,
    description: 'Add Getty submission and approval tables',
    up: `
      CREATE TABLE IF NOT EXISTS getty_submissions (
        file_path TEXT PRIMARY KEY,
        status TEXT NOT NULL DEFAULT 'completed',
        file_id TEXT,
        uploaded_at TEXT,
        submitted_at TEXT,
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_getty_sub_file_id ON getty_submissions (file_id);

      CREATE TABLE IF NOT EXISTS getty_approval (
        file_id TEXT PRIMARY KEY,
        status TEXT NOT NULL,
        checked_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE INDEX IF NOT EXISTS idx_getty_appr_status ON getty_approval (status);
    `,
  },
  {
    version: 18,
    description: 'Add rejection detail columns to shutter_approval',
    up: `
      ALTER TABLE shutter_approval ADD COLUMN rejection_reason TEXT;
      ALTER TABLE shutter_approval ADD COLUMN date_submitted TEXT;
      ALTER TABLE shutter_approval ADD COLUMN date_reviewed TEXT;
    `,
  },
  {
    version: 19,
    description: 'Add batch_id column to getty_submissions',
    up: `
      ALTER TABLE getty_submissions ADD COLUMN batch_id TEXT;
      CREATE INDEX IF NOT EXISTS idx_getty_sub_batch_id ON getty_submissions (batch_id);
    `,
  },
  {
    version: 20,
    description: 'Add rejection detail columns to adobe_approval',
    up: `
      ALTER TABLE adobe_approval ADD COLUMN rejection_reason TEXT;
      ALTER TABLE adobe_approval ADD COLUMN date_checked TEXT;
    `,
  },
];
