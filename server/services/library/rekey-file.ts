import { basename, dirname } from 'node:path';
import { renameThumbnailSource } from '../media/thumbnails';
import { getDb, prepared } from '../storage/database';
import { repointJobs } from './rekey-jobs';

const SUBMISSION_TABLES = ['adobe_submissions', 'shutter_submissions', 'getty_submissions'] as const;
const PER_AGENCY_TABLES = ['scheduled_submissions', 'untracked_uploads'] as const;

/**
 * Lets all that is stored about a file follow it to its new path. A row that is there already stays, and the
 * file's own one goes: nobody has made sure that it is only a leftover.
 */
export function updateFilePathInDb(oldPath: string, newPath: string): void {
  if (oldPath === newPath) return;
  getDb().transaction(() => {
    moveRow('image_metadata', oldPath, newPath);
    moveThumbnails(oldPath, newPath);
    for (const table of SUBMISSION_TABLES) moveRow(table, oldPath, newPath);
    for (const table of PER_AGENCY_TABLES) {
      prepared(
        `DELETE FROM ${table} WHERE file_path = @oldPath AND agency IN (
           SELECT agency FROM ${table} WHERE file_path = @newPath AND file_path <> @oldPath
         )`,
      ).run({ oldPath, newPath });
      prepared(`UPDATE ${table} SET file_path = @newPath WHERE file_path = @oldPath`).run({
        oldPath,
        newPath,
      });
    }
    prepared(
      `UPDATE ms_submission_queue SET folder = @newFolder, original_name = @newName, sanitized_name = @newName
       WHERE folder = @oldFolder AND original_name = @oldName`,
    ).run({
      oldFolder: dirname(oldPath),
      oldName: basename(oldPath),
      newFolder: dirname(newPath),
      newName: basename(newPath),
    });
    repointJobs(oldPath, newPath);
  })();
}

/** Forgets a file that is gone. */
export function deleteFileRecordsFromDb(filePath: string): void {
  getDb().transaction(() => {
    for (const table of ['image_metadata', ...SUBMISSION_TABLES, ...PER_AGENCY_TABLES]) {
      prepared(`DELETE FROM ${table} WHERE file_path = ?`).run(filePath);
    }
    prepared('DELETE FROM thumbnails WHERE source_path = ?').run(filePath);
    deleteLargeThumbnails(filePath);
    prepared('DELETE FROM ms_submission_queue WHERE folder = ? AND original_name = ?').run(
      dirname(filePath),
      basename(filePath),
    );
  })();
}

/** Whether another file's row is at the new path. When only the letter case changes, it is the file's own. */
function isTaken(table: string, column: string, oldPath: string, newPath: string): boolean {
  const sql = `SELECT 1 FROM ${table} WHERE ${column} = @newPath AND ${column} <> @oldPath`;
  return prepared(sql).get({ oldPath, newPath }) !== undefined;
}

function moveRow(table: string, oldPath: string, newPath: string): void {
  if (isTaken(table, 'file_path', oldPath, newPath)) {
    prepared(`DELETE FROM ${table} WHERE file_path = ?`).run(oldPath);
  } else {
    prepared(`UPDATE ${table} SET file_path = ? WHERE file_path = ?`).run(newPath, oldPath);
  }
}

function moveThumbnails(oldPath: string, newPath: string): void {
  if (isTaken('thumbnails', 'source_path', oldPath, newPath)) {
    prepared('DELETE FROM thumbnails WHERE source_path = ?').run(oldPath);
  } else {
    renameThumbnailSource(oldPath, newPath);
  }
  deleteLargeThumbnails(oldPath);
}

/**
 * Larger pictures are stored under the path, "::" and their size. Left behind, they would pass for pictures of
 * an older file that comes to the same path. They are made again when they are shown.
 */
function deleteLargeThumbnails(filePath: string): void {
  prepared('DELETE FROM thumbnails WHERE source_path > ? AND source_path < ?').run(
    `${filePath}::`,
    `${filePath}:;`,
  );
}
