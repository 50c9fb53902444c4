import { unlinkSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { folderKey } from '../../../../common/paths';
import { renameThumbnailSource, thumbFileOf } from '../../media/thumbnails';
import { repointFileUpdates } from '../../metadata/embedded/file-updates';
import { forgetNote } from '../../metadata/embedded/write-notes';
import { takeNumber } from '../../metadata/metadata-upsert';
import { markReportStale } from '../../reports/daily-report';
import { keepSubmissionsOfDeleted } from '../../status-controller/copies';
import { keepUploadsOfDeleted } from '../../status-controller/upload-records';
import { getDb, prepared } from '../../storage/database';
import { repointFileNotes } from '../../storage/file-notes';
import { placeOfDeleted, rememberDeletion } from '../../storage/moved-files';
import { rowForm } from '../../storage/stored-paths';
import type { CaseTwins } from './case-twins';
import { FILE_PATH_TABLES, LARGE_THUMBNAILS, type PathTable, QUEUE_TABLE } from './path-tables';
import { jsonNameOf, type Rebase, rebaserOf } from './rebase';
import { repointJobs, repointQueue, repointTaskFiles } from './rekey-jobs';

/**
 * Lets all that is stored about a file follow it to its new path. Nothing was there, so a row that is found was left by
 * a deleted file and gives way; only a case twin keeps it.
 */
export function updateFilePathInDb(oldPath: string, newPath: string, caseTwins?: CaseTwins): void {
  if (oldPath === newPath) return;
  updateFileRows(oldPath, newPath, caseTwins);
  repointFileQueue(oldPath, newPath, caseTwins);
}

interface FileMove extends CaseTwins {
  /** The file itself was met at its new path before, so nothing there is a leftover: somebody may be at work on it. */
  isMet?: boolean;
}

/** The part of it that a rollback takes back, for a caller's own transaction. Next comes `repointFileQueue`. */
export function updateFileRows(
  oldPath: string,
  newPath: string,
  { atOld = false, atNew = false, isMet = false }: FileMove = {},
): void {
  const isSameRow = rowForm(oldPath) === rowForm(newPath);
  getDb().transaction(() => {
    if (!isSameRow && !isMet) forgetLeftoverRows(newPath, atNew);
    // Before its row leaves: a case twin at the new path keeps its own.
    if (basename(oldPath) !== basename(newPath)) keepFirstName(oldPath);
    if (!atOld) moveRows(oldPath, newPath);
    else if (!isSameRow) copyRows(oldPath, newPath);
    prepared(
      `UPDATE ${QUEUE_TABLE} SET folder = @newFolder, original_name = @newName, sanitized_name = @newName
       WHERE folder = @oldFolder AND original_name = @oldName`,
    ).run({
      oldFolder: dirname(oldPath),
      oldName: basename(oldPath),
      newFolder: dirname(newPath),
      newName: basename(newPath),
    });
    repointJobs(oldPath, rebaserOf(oldPath, newPath, atOld));
    repointFileUpdates(oldPath, newPath);
  })();
}

function keepFirstName(path: string): void {
  const sql = 'UPDATE image_metadata SET first_name = ? WHERE file_path = ? AND first_name IS NULL';
  prepared(sql).run(basename(path), path);
}

export function repointFileQueue(
  oldPath: string,
  newPath: string,
  { atOld = false, atNew = false, isMet = false }: FileMove = {},
): void {
  const isSameRow = rowForm(oldPath) === rowForm(newPath);
  if (!isSameRow && !isMet) repointTaskFiles(newPath, toDeleted(newPath, atNew));
  repointQueue(oldPath, newPath, rebaserOf(oldPath, newPath, atOld));
}

/** Forgets a file that is gone. */
export function deleteFileRecordsFromDb(filePath: string, hasCaseTwin = false): void {
  getDb().transaction(() => {
    const place = deleteRows(filePath, hasCaseTwin);
    if (place) repointFileNotes(jsonNameOf(filePath), rebaserOf(filePath, place, hasCaseTwin));
  })();
}

/** The same for many below a folder. A note may list thousands of files, so all notes are gone through only once. */
export function deleteRecordsBelow(folder: string, ways: readonly string[]): void {
  getDb().transaction(() => {
    const places = new Map<string, string | undefined>();
    for (const path of ways.map((way) => join(folder, way))) {
      const [key, place] = [folderKey(path), deleteRows(path, false)];
      // Tables may have a file in different letter cases. Then it comes twice, and is known the first time only.
      places.set(key, places.get(key) ?? place);
    }
    repointFileNotes(jsonNameOf(folder), (path) => places.get(folderKey(path)));
  })();
}

/** Gives the place of the deleted file, if the index knew it. */
function deleteRows(filePath: string, hasCaseTwin: boolean): string | undefined {
  // The watcher also reports the old path of a file that has moved; that one has no row any more.
  const sql = 'SELECT rowid AS number FROM image_metadata WHERE file_path = ?';
  const known = prepared<{ number: number }>(sql).get(filePath);
  if (known) rememberDeletion(filePath, known.number);
  if (!hasCaseTwin) {
    keepUploadsOfDeleted(filePath, known?.number);
    if (known) keepSubmissionsOfDeleted(filePath, known.number);
    deleteThumbnails(`source_path = @filePath OR (${LARGE_THUMBNAILS})`, { filePath });
    for (const { name, column } of FILE_PATH_TABLES) {
      // Its marks were counted.
      if (prepared(`DELETE FROM ${name} WHERE ${column} = ?`).run(filePath).changes > 0) markReportStale();
    }
    forgetNote(filePath);
  }
  prepared(`DELETE FROM ${QUEUE_TABLE} WHERE folder = ? AND original_name = ?`).run(
    dirname(filePath),
    basename(filePath),
  );
  return known && placeOfDeleted(filePath, known.number);
}

/** To be called before a new file comes to a path at which nothing is: it must not pass for the one that was there. */
export function forgetLeftover(path: string, hasCaseTwin: boolean): void {
  forgetLeftoverRows(path, hasCaseTwin);
  repointTaskFiles(path, toDeleted(path, hasCaseTwin));
}

function forgetLeftoverRows(path: string, hasCaseTwin: boolean): void {
  getDb().transaction(() => {
    deleteFileRecordsFromDb(path, hasCaseTwin);
    // A job that waits for the deleted file fails with it, and does not take the next one.
    repointJobs(path, toDeleted(path, hasCaseTwin));
  })();
}

function toDeleted(path: string, hasCaseTwin: boolean): Rebase {
  return rebaserOf(path, placeOfDeleted(path), hasCaseTwin);
}

function moveRows(oldPath: string, newPath: string): void {
  for (const table of FILE_PATH_TABLES) {
    const { name, column } = table;
    if (name === 'thumbnails') {
      deleteThumbnails(isTaken(table), { oldPath, newPath });
      renameThumbnailSource(oldPath, newPath);
    } else {
      prepared(`DELETE FROM ${name} WHERE ${isTaken(table)}`).run({ oldPath, newPath });
      prepared(`UPDATE ${name} SET ${column} = ? WHERE ${column} = ?`).run(newPath, oldPath);
    }
  }
  // Left behind, they would pass for pictures of the next file of that path. They are made again when shown.
  deleteThumbnails(LARGE_THUMBNAILS, { filePath: oldPath });
}

/** A schedule sends one file, and nobody knows of which of the two a picture is. */
const NOT_COPIED = ['scheduled_submissions', 'thumbnails'];

/** What is stored about the new path already stays. */
export function copyRows(oldPath: string, newPath: string): void {
  storeRows(rowsToCopy(oldPath), newPath, takeNumber());
}

export interface StoredRow {
  table: PathTable;
  row: Record<string, unknown>;
}

export function rowsToCopy(path: string): StoredRow[] {
  const tables = FILE_PATH_TABLES.filter(({ name }) => !NOT_COPIED.includes(name));
  return tables.flatMap((table) => {
    const sql = `SELECT * FROM ${table.name} WHERE ${table.column} = ?`;
    return prepared<StoredRow['row']>(sql)
      .all(path)
      .map((row) => ({ table, row }));
  });
}

export function storeRows(rows: readonly StoredRow[], path: string, number: number): void {
  for (const { table, row } of rows) {
    const { name, column } = table;
    const copy = { ...row, [column]: path, ...(name === 'image_metadata' && { rowid: number }) };
    const names = Object.keys(copy);
    prepared(
      `INSERT OR IGNORE INTO ${name} (${names.join(', ')}) VALUES (${names.map((key) => `@${key}`).join(', ')})`,
    ).run(copy);
  }
}

/** The file's own row where a case twin has one. When only letter case changes, it is its own. */
function isTaken({ name, column, perAgency }: PathTable): string {
  return `${column} = @oldPath AND EXISTS (
    SELECT 1 FROM ${name} AS other WHERE other.${column} = @newPath AND other.${column} <> @oldPath
      ${perAgency ? `AND other.agency = ${name}.agency` : ''}
  )`;
}

/** With their pictures, which nobody would find any more. */
function deleteThumbnails(condition: string, values: Record<string, string>): void {
  const sql = `DELETE FROM thumbnails WHERE ${condition} RETURNING thumb_path`;
  for (const { thumb_path } of prepared<{ thumb_path: string }>(sql).all(values)) {
    try {
      unlinkSync(thumbFileOf(thumb_path));
    } catch {
      // People delete caches, and Windows keeps what is just being read.
    }
  }
}
