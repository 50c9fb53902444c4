/*
 * Lays down the first tables: settings, workspaces, and two caches keyed by file path, one for
 * metadata and one for thumbnails. Both caches hold a modification time beside the path, which is
 * required and has no default, so whoever writes a row must supply it. Each table and index is
 * created only if absent, so a table that is already there keeps its rows. Keywords are text and
 * default to an empty JSON list.
 */
import type { Migration } from '../migrate';

export const migration001: Migration = {
  version: 1,
  description: 'Initial schema: settings, workspaces, image_metadata, thumbnails',
  up(db) {
    // The desktop shell may have created the settings table already, to keep the port it chose.
    db.exec(`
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
    `);
  },
};
