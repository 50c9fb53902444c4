import type { Migration } from '../migrate';

export const migration055: Migration = {
  version: 55,
  description:
    'Add models and model_releases — Getty forgets a release once its batch closes, and a Getty release record IS a person, so the person data has to live here',
  up(db) {
    db.exec(`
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
    `);
  },
};
