import { basename, dirname } from 'node:path';
import { renameThumbnailSource } from '../../media/thumbnails';
import { getDb, prepared } from '../../storage/database';
import { repointFileNotes } from '../../storage/file-notes';
import { placeOfDeleted, rememberDeletion } from '../../storage/moved-files';
import { FILE_PATH_TABLES, LARGE_THUMBNAILS, type PathTable, QUEUE_TABLE } from './path-tables';
import { rebaser, repointJobs, repointQueue } from './rekey-jobs';

/**
 * Lets all that is stored about a file follow it to its new path. A row that is there already stays, and the
 * file's own one goes: nobody has made sure that it is only a leftover. With `wasUnknown`, the index had no row there
 * before the file came. Then whoever looked at the folder since has stored what the file itself says, which is less.
 */
export function updateFilePathInDb(oldPath: string, newPath: string, { wasUnknown = false } = {}): void {
  if (oldPath === newPath) return;
  getDb().transaction(() => {
    if (wasUnknown) {
      prepared(
        `DELETE FROM image_metadata WHERE file_path = @newPath AND file_path <> @oldPath
         AND EXISTS (SELECT 1 FROM image_metadata WHERE file_path = @oldPath)`,
      ).run({ oldPath, newPath });
    }
    for (const table of FILE_PATH_TABLES) {
      deleteWhereTaken(table, oldPath, newPath);
      if (table.name === 'thumbnails') renameThumbnailSource(oldPath, newPath);
      else {
        const { name, column } = table;
        prepared(`UPDATE ${name} SET ${column} = ? WHERE ${column} = ?`).run(newPath, oldPath);
      }
    }
    deleteLargeThumbnails(oldPath);
    prepared(
      `UPDATE ${QUEUE_TABLE} SET folder = @newFolder, original_name = @newName, sanitized_name = @newName
       WHERE folder = @oldFolder AND original_name = @oldName`,
    ).run({
      oldFolder: dirname(oldPath),
      oldName: basename(oldPath),
      newFolder: dirname(newPath),
      newName: basename(newPath),
    });
    repointJobs(oldPath, newPath);
  })();
  repointQueue(oldPath, newPath);
}

/** Forgets a file that is gone. */
export function deleteFileRecordsFromDb(filePath: string): void {
  // The watcher also reports the old path of a file that has moved; that one has no row any more.
  const isThere = prepared('SELECT 1 FROM image_metadata WHERE file_path = ?').get(filePath) !== undefined;
  if (isThere) rememberDeletion(filePath);
  getDb().transaction(() => {
    if (isThere) repointFileNotes(rebaser(filePath, placeOfDeleted(filePath)));
    for (const { name, column } of FILE_PATH_TABLES) {
      prepared(`DELETE FROM ${name} WHERE ${column} = ?`).run(filePath);
    }
    deleteLargeThumbnails(filePath);
    prepared(`DELETE FROM ${QUEUE_TABLE} WHERE folder = ? AND original_name = ?`).run(
      dirname(filePath),
      basename(filePath),
    );
  })();
}

/** Deletes the file's own row where another one is at the new path. When only letter case changes, it is its own. */
function deleteWhereTaken({ name, column, perAgency }: PathTable, oldPath: string, newPath: string): void {
  prepared(
    `DELETE FROM ${name} AS mine WHERE ${column} = @oldPath AND EXISTS (
       SELECT 1 FROM ${name} AS other WHERE other.${column} = @newPath AND other.${column} <> @oldPath
         ${perAgency ? 'AND other.agency = mine.agency' : ''}
     )`,
  ).run({ oldPath, newPath });
}

/** Left behind, they would pass for pictures of the next file of that path. They are made again when shown. */
function deleteLargeThumbnails(filePath: string): void {
  prepared(`DELETE FROM thumbnails WHERE ${LARGE_THUMBNAILS}`).run({ filePath });
}
