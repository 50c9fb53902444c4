import { basename, dirname, join } from 'node:path';
import type { Database } from 'better-sqlite3';

/** The tables in which rows can outlive their file. */
export const FILE_PATH_TABLES = [
  ['image_metadata', 'file_path'],
  ['thumbnails', 'source_path'],
  ['adobe_submissions', 'file_path'],
  ['shutter_submissions', 'file_path'],
  ['getty_submissions', 'file_path'],
  ['untracked_uploads', 'file_path'],
] as const;

/** Names a file by its folder and name, and holds several rows for one file. */
export const QUEUE_TABLE = 'ms_submission_queue';

/** All rows of one file. */
export interface FileRows {
  /** How many there are in each table. */
  tables: Record<string, number>;
  queueIds: number[];
}

/** Which of the tables above this database has: old ones lack some. */
export function existingTables(db: Database): Set<string> {
  const names = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all() as string[];
  return new Set(names);
}

/** The rows of every file that any of the tables knows, by its path as it is stored. */
export function readFileRows(db: Database): Map<string, FileRows> {
  const tables = existingTables(db);
  const found = new Map<string, FileRows>();
  const add = (path: string, table: string): FileRows => {
    const rows = found.get(path) ?? { tables: {}, queueIds: [] };
    rows.tables[table] = (rows.tables[table] ?? 0) + 1;
    found.set(path, rows);
    return rows;
  };

  for (const [table, column] of FILE_PATH_TABLES) {
    if (!tables.has(table)) continue;
    const paths = db.prepare(`SELECT ${column} FROM ${table}`).pluck().all() as string[];
    // A thumbnail of another size than the grid's belongs to the file before the "::".
    for (const path of paths) add(table === 'thumbnails' ? path.replace(/::\d+$/, '') : path, table);
  }
  if (tables.has(QUEUE_TABLE)) {
    const queued = db
      .prepare<[], { id: number; folder: string; original_name: string }>(
        `SELECT id, folder, original_name FROM ${QUEUE_TABLE}`,
      )
      .all();
    for (const { id, folder, original_name } of queued) {
      add(join(folder, original_name), QUEUE_TABLE).queueIds.push(id);
    }
  }
  return found;
}

/** Deletes one table's rows of one file; tells how many there were. */
export function deleteFileRows(db: Database, table: string, filePath: string): number {
  if (table === QUEUE_TABLE) {
    return db
      .prepare(`DELETE FROM ${QUEUE_TABLE} WHERE folder = ? AND original_name = ?`)
      .run(dirname(filePath), basename(filePath)).changes;
  }
  if (table === 'thumbnails') {
    // ";" is the character after ":", so the range holds the thumbnails of every other size.
    return db
      .prepare('DELETE FROM thumbnails WHERE source_path = ? OR (source_path > ? AND source_path < ?)')
      .run(filePath, `${filePath}::`, `${filePath}:;`).changes;
  }
  return db.prepare(`DELETE FROM ${table} WHERE file_path = ?`).run(filePath).changes;
}
