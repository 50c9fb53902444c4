import type { Migration } from '../migrate';
import { migration041 } from './041-remove-applefile-sidecar-rows';
import { migration049 } from './049-sanitize-metadata-text';
import { addMissingColumn } from './add-missing-column';

export const steps041: readonly Migration[] = [
  migration041,
  {
    version: 42,
    description: 'Clear thumbnails table so portrait shots regenerate with EXIF auto-orient',
    up: 'DELETE FROM thumbnails',
  },
  {
    version: 43,
    description: 'Create scheduled_submissions table + index; seed autoSubmitExpired default',
    up: `
      CREATE TABLE IF NOT EXISTS scheduled_submissions (
        file_path TEXT NOT NULL COLLATE NOCASE,
        agency TEXT NOT NULL,
        scheduled_at TEXT NOT NULL,
        status TEXT NOT NULL DEFAULT 'pending',
        last_error TEXT,
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        PRIMARY KEY (file_path, agency)
      );
      CREATE INDEX IF NOT EXISTS idx_sched_status_at ON scheduled_submissions (status, scheduled_at);

      INSERT OR IGNORE INTO settings (key, value) VALUES ('autoSubmitExpired', 'false');
    `,
  },
  {
    version: 44,
    description: 'Add idx_sched_file_path_status + idx_sched_agency_status for scheduled-state lookups',
    up: `
      CREATE INDEX IF NOT EXISTS idx_sched_file_path_status ON scheduled_submissions (file_path, status);
      CREATE INDEX IF NOT EXISTS idx_sched_agency_status ON scheduled_submissions (agency, status);
    `,
  },
  {
    version: 45,
    description: "Pad hour-only scheduled_at rows to 'YYYY-MM-DD HH:MM' (append ':00')",
    // Due rows are found by comparing text, which only works while every value has the same length.
    up: `
      UPDATE scheduled_submissions SET scheduled_at = scheduled_at || ':00'
      WHERE length(scheduled_at) = length('YYYY-MM-DD HH')
    `,
  },
  {
    version: 46,
    description: 'Add batch_id column to getty_approval and backfill it from getty_submissions',
    up: `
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
    `,
  },
  {
    version: 47,
    description: 'Widen ms_report_daily primary key to (agency, day, media_type); rebuild repopulates',
    // The old counts do not say whether they stood for photos or videos, so none is carried over; the report
    // derives them again from the agency tables.
    up: `
      CREATE TABLE ms_report_daily_new (
        agency TEXT NOT NULL,
        day TEXT NOT NULL,
        media_type TEXT NOT NULL,
        submitted INTEGER NOT NULL DEFAULT 0,
        approved INTEGER NOT NULL DEFAULT 0,
        rejected INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (agency, day, media_type)
      );
      DROP TABLE ms_report_daily;
      ALTER TABLE ms_report_daily_new RENAME TO ms_report_daily;
    `,
  },
  {
    version: 48,
    description: 'Add limit_hit marker to submission_history',
    up: (db) => addMissingColumn(db, 'submission_history', 'limit_hit', 'INTEGER'),
  },
  migration049,
  {
    version: 50,
    description: 'Force single-model + single-pass AI path (exempting the Ollama preset)',
    up: `
      UPDATE settings SET value = 'false'
      WHERE key = 'extractSeparateModel'
        AND NOT EXISTS (SELECT 1 FROM settings WHERE key = 'aiLocalPreset' AND value = 'ollama-preset');
      UPDATE settings SET value = 'true' WHERE key = 'simplePrompt';
    `,
  },
  {
    version: 51,
    description: 'Add scheduled_submissions.job_id for durable fire→job correlation',
    // No foreign key: the coordinator may delete a finished job before the schedule has read its outcome.
    up: (db) => addMissingColumn(db, 'scheduled_submissions', 'job_id', 'TEXT'),
  },
  {
    version: 52,
    description: 'Add deferred_files to submission_history',
    up: (db) => addMissingColumn(db, 'submission_history', 'deferred_files', 'TEXT'),
  },
  {
    version: 53,
    description: 'Add scheduled_submissions.defer_count for the bounded quota-deferral cycle',
    up: (db) => addMissingColumn(db, 'scheduled_submissions', 'defer_count', 'INTEGER NOT NULL DEFAULT 0'),
  },
  {
    version: 54,
    description:
      'Add shutter_release_id and shutter_release_name to image_metadata — Shutterstock identifies a release by id, so release_name (an Adobe release NAME) cannot serve both',
    up: `
      ALTER TABLE image_metadata ADD COLUMN shutter_release_id TEXT NOT NULL DEFAULT '';
      ALTER TABLE image_metadata ADD COLUMN shutter_release_name TEXT NOT NULL DEFAULT '';
    `,
  },
  {
    version: 55,
    description:
      'Add models and model_releases — Getty forgets a release once its batch closes, and a Getty release record IS a person, so the person data has to live here',
    up: `
      CREATE TABLE IF NOT EXISTS models (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        full_legal_name TEXT NOT NULL,
        folder_name TEXT NOT NULL UNIQUE,
        date_of_birth TEXT NOT NULL DEFAULT '',
        gender TEXT NOT NULL DEFAULT '',
        gender_other TEXT NOT NULL DEFAULT '',
        ethnicities TEXT NOT NULL DEFAULT '[]',
        address TEXT NOT NULL DEFAULT '',
        town TEXT NOT NULL DEFAULT '',
        state_province TEXT NOT NULL DEFAULT '',
        country TEXT NOT NULL DEFAULT '',
        zip TEXT NOT NULL DEFAULT '',
        phone TEXT NOT NULL DEFAULT '',
        email TEXT NOT NULL DEFAULT '',
        profile_image TEXT NOT NULL DEFAULT '',
        typed_signature TEXT NOT NULL DEFAULT '',
        guardian_enabled INTEGER NOT NULL DEFAULT 0,
        guardian_name TEXT NOT NULL DEFAULT '',
        guardian_relationship TEXT NOT NULL DEFAULT '',
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        updated_at TEXT NOT NULL DEFAULT (datetime('now'))
      );
      CREATE TABLE IF NOT EXISTS model_releases (
        id INTEGER PRIMARY KEY AUTOINCREMENT,
        model_id INTEGER NOT NULL,
        purpose TEXT NOT NULL,
        shoot_date TEXT NOT NULL,
        shoot_country TEXT NOT NULL DEFAULT '',
        date_signed TEXT NOT NULL,
        file_name TEXT NOT NULL,
        format TEXT NOT NULL DEFAULT 'pdf',
        storage_scope TEXT NOT NULL DEFAULT 'model',
        created_at TEXT NOT NULL DEFAULT (datetime('now')),
        FOREIGN KEY (model_id) REFERENCES models (id) ON DELETE CASCADE
      );
      CREATE INDEX IF NOT EXISTS idx_model_releases_model ON model_releases (model_id, shoot_date DESC);
    `,
  },
  {
    version: 56,
    description:
      'Add getty_release_docs to image_metadata — Getty keeps no release library of its own, so the app has to remember which of its own release documents belong to a photo, and a photo may need several',
    up: "ALTER TABLE image_metadata ADD COLUMN getty_release_docs TEXT NOT NULL DEFAULT '[]'",
  },
  {
    version: 57,
    description:
      "Add origin to model_releases — the app can now import a release it did not produce, so 'a row exists' no longer means 'we generated it, therefore it carries the enhanced terms'",
    up: "ALTER TABLE model_releases ADD COLUMN origin TEXT NOT NULL DEFAULT 'generated'",
  },
  {
    version: 58,
    description: 'Add log to submission_history',
    up: (db) => addMissingColumn(db, 'submission_history', 'log', 'TEXT'),
  },
  {
    version: 59,
    description: 'Add failure_reasons to submission_history',
    up: (db) => addMissingColumn(db, 'submission_history', 'failure_reasons', 'TEXT'),
  },
  {
    version: 60,
    description: 'Add run_id to submission_history',
    up: (db) => addMissingColumn(db, 'submission_history', 'run_id', 'TEXT'),
  },
];
