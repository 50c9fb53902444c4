import { basename, dirname, join } from 'node:path';
import { keepUploadsOfDeleted } from '../../status-controller/upload-records';
import { getDb, prepared } from '../../storage/database';
import { isPlaceOfDeleted } from '../../storage/moved-files';
import { type FolderBounds, underFolder } from '../../storage/stored-paths';
import { FOLDER_PATH_TABLES, LARGE_THUMBNAILS, type PathTable, QUEUE_TABLE } from './path-tables';

/** How many rows each table has of one file. */
export type FileRows = Record<string, number>;

/** What a missing file does not make worthless: folders have types of their own, and a schedule tells of its file. */
const KEPT_TABLES = ['folder_flags', 'scheduled_submissions'];

const UPLOADS = 'untracked_uploads';

/** The tables in which rows can outlive their file. Old databases lack some. */
export function orphanTables(): PathTable[] {
  const present = prepared<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'").all();
  const names = new Set(present.map((table) => table.name));
  return FOLDER_PATH_TABLES.filter(({ name }) => names.has(name) && !KEPT_TABLES.includes(name));
}

/** The rows of every file that any of the tables knows, by its path as it is stored. */
export function readFileRows(): Map<string, FileRows> {
  const found = new Map<string, FileRows>();
  for (const { name, column } of orphanTables()) {
    for (const path of readPaths(name, column)) {
      const rows = found.get(path) ?? {};
      rows[name] = (rows[name] ?? 0) + 1;
      found.set(path, rows);
    }
  }
  return found;
}

/** Deletes one table's rows of one file; tells how many there were. */
export function deleteFileRows({ name, column }: PathTable, filePath: string): number {
  if (name === UPLOADS) return keepUploadsOfDeleted(filePath);
  if (name === QUEUE_TABLE) {
    const remove = prepared(`DELETE FROM ${name} WHERE folder = ? AND original_name = ?`);
    return remove.run(dirname(filePath), basename(filePath)).changes;
  }
  const largeToo = name === 'thumbnails' ? `OR (${LARGE_THUMBNAILS})` : '';
  return prepared(`DELETE FROM ${name} WHERE ${column} = @filePath ${largeToo}`).run({ filePath }).changes;
}

/** Deletes one table's rows of the folder and of everything below it. An empty text names no folder. */
export function deleteFolderRows({ name, column }: PathTable, folder: string): number {
  if (folder === '') return 0;
  const base = folder.replace(/[\\/]+$/, '');
  // Of what is stored under one folder, some may follow it with a slash and some with a backslash.
  const bounds: FolderBounds = {
    slashForm: `${base}/`,
    slashEnd: `${base}0`,
    backslashForm: `${base}\\`,
    backslashEnd: `${base}]`,
  };
  // The root of a drive is stored with its separator, every other folder without one.
  const isFolder = `${column} IN (@base, @slashForm, @backslashForm)`;
  const which = `${name} WHERE ${isFolder} OR ${underFolder(column)}`;
  if (name !== UPLOADS) return prepared(`DELETE FROM ${which}`).run({ base, ...bounds }).changes;
  const rows = prepared<{ path: string }>(`SELECT DISTINCT ${column} AS path FROM ${which}`).all({
    base,
    ...bounds,
  });
  const uploaded = rows.filter(({ path }) => !isPlaceOfDeleted(path));
  return uploaded.reduce((count, { path }) => count + keepUploadsOfDeleted(path), 0);
}

function readPaths(table: string, column: string): string[] {
  if (table === QUEUE_TABLE) {
    const queued = prepared<{ folder: string; original_name: string }>(
      `SELECT folder, original_name FROM ${QUEUE_TABLE}`,
    ).all();
    return queued.map(({ folder, original_name }) => join(folder, original_name));
  }
  const paths = getDb().prepare<[], string>(`SELECT ${column} FROM ${table}`).pluck().all();
  // A thumbnail of another size than the grid's belongs to the file before the "::".
  if (table === 'thumbnails') return paths.map((path) => path.replace(/::\d+$/, ''));
  return paths.filter((path) => !isPlaceOfDeleted(path));
}
