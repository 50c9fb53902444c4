import type { Migration } from '../migrate';

/**
 * For each table: what makes two rows the same file or folder, and which of them to keep (the first in this
 * order). The next step gives these tables keys that ignore case, which no two such rows would survive.
 */
const TABLES: [table: string, sameKey: string, keepFirst: string][] = [
  ['image_metadata', 'LOWER(file_path)', 'cached_at DESC, rowid DESC'],
  ['thumbnails', 'LOWER(source_path)', 'rowid DESC'],
  ['adobe_submissions', 'LOWER(file_path)', "COALESCE(submitted_at, '') DESC, rowid DESC"],
  ['shutter_submissions', 'LOWER(file_path)', "COALESCE(submitted_at, '') DESC, rowid DESC"],
  ['getty_submissions', 'LOWER(file_path)', "COALESCE(submitted_at, '') DESC, rowid DESC"],
  ['ms_submission_queue', 'LOWER(folder), LOWER(original_name)', "COALESCE(created_at, '') DESC, id DESC"],
  ['folder_flags', 'LOWER(folder_path)', 'rowid DESC'],
];

export const migration036: Migration = {
  version: 36,
  description: 'Dedupe rows that share the same path under case-insensitive comparison (prepares for 037)',
  up(db) {
    for (const [table, sameKey, keepFirst] of TABLES) {
      db.exec(`
        DELETE FROM ${table} WHERE rowid IN (
          SELECT row FROM (
            SELECT rowid AS row, ROW_NUMBER() OVER (PARTITION BY ${sameKey} ORDER BY ${keepFirst}) AS place
            FROM ${table}
          ) WHERE place > 1
        )
      `);
    }
  },
};
