/*
 * Creates two tables for earnings. The history holds one row per agency and period, so a plain
 * second insert for the same pair fails instead of counting twice. The live table holds a single
 * row per agency, so newer figures must replace the older.
 */
import type { Migration } from '../migrate';

export const migration034: Migration = {
  version: 34,
  description: 'Create ms_earnings_history + ms_earnings_live tables',
  up(db) {
    db.exec(`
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
    `);
  },
};
