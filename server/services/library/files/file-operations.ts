import { rename, stat, unlink } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type {
  FileDeleteResult,
  FileError,
  FileMoveResult,
  FileRename,
  FileRenameResult,
} from '../../../../common/library/operation-results';
import { errorText } from '../../../lib/error-text';
import { pathKey } from '../../../lib/path-key';
import { withFileLock } from '../../../lib/turns/file-lock';
import { repointFileUpdates } from '../../metadata/embedded/file-updates';
import { getCachedMetadataAny } from '../../metadata/metadata-index';
import { isHeld } from '../../sources/index-gate';
import { SOURCE_UNAVAILABLE_MESSAGE } from '../../sources/source-probe';
import { knownUnavailableSource } from '../../sources/source-read-gate';
import { broadcastFolderChanged } from '../../status-controller/broadcast';
import { getDb } from '../../storage/database';
import { beginMove, type OpenMove } from '../records/open-moves';
import { deleteFileRecordsFromDb, updateFilePathInDb } from '../records/rekey-file';
import { holdFolderIndexing, releaseFolderIndexing } from '../watch/folder-watcher';
import { maybeStampVideoDate } from './file-import';
import { carryOutRename, planRename } from './file-rename';
import { isSameEntry, isTaken, moveFile, pathExists, renameFile } from './file-transfer';

/**
 * What the user does to a selection of the grid. One file after the other; the failure of one is told and does
 * not stop the rest. All that is stored about a file follows it.
 *
 * Metadata that was just saved may still be on its way into the file, and that ends with a new file at the old
 * path. The lock lets it arrive before the file goes elsewhere.
 */

export async function moveFiles(files: readonly string[], destination: string): Promise<FileMoveResult> {
  const moved: string[] = [];
  const changed: string[] = [];
  const errors = await forEachFile(files, async (file) => {
    const target = await moveToFolder(file, resolve(destination));
    moved.push(target);
    changed.push(file, target);
  });
  announceFoldersOf(changed);
  return { moved, errors };
}

/** For good: there is no recycle bin. */
export async function deleteFiles(files: readonly string[]): Promise<FileDeleteResult> {
  const deleted: string[] = [];
  const errors = await forEachFile(files, async (file, asSent) => {
    await withFileLock(file, async () => {
      refuseWhileMoving(file);
      await unlink(file);
    });
    deleteFileRecordsFromDb(file);
    deleted.push(asSent);
  });
  announceFoldersOf(deleted);
  return { deleted, errors };
}

export async function renameFiles(
  renames: readonly { oldPath: string; newName: string }[],
): Promise<FileRenameResult> {
  const renamed: FileRename[] = [];
  const errors: FileRenameResult['errors'] = [];
  for (const { oldPath, newName } of renames) {
    try {
      const newPath = await giveName(resolve(oldPath), newName);
      if (newPath !== resolve(oldPath)) renamed.push({ oldPath, newPath });
    } catch (error) {
      errors.push({ oldPath, error: errorText(error) });
    }
  }
  announceFoldersOf(renamed.map(({ oldPath }) => oldPath));
  return { renamed, errors };
}

async function forEachFile(
  files: readonly string[],
  act: (file: string, asSent: string) => Promise<void>,
): Promise<FileError[]> {
  const errors: FileError[] = [];
  for (const file of files) {
    await act(resolve(file), file).catch((error) => errors.push({ file, error: errorText(error) }));
  }
  return errors;
}

async function moveToFolder(file: string, folder: string): Promise<string> {
  refuseUnavailable(file);
  const target = join(folder, basename(file));
  if (!(await stat(file)).isFile()) throw new Error('Not a file');
  // In its own folder already, however the two are spelled: "moving" it would end with deleting it.
  if (await isSameEntry(dirname(file), folder)) return target;

  if (await pathExists(target)) throw takenError(file);

  await relocate(file, target, async (move) => {
    try {
      if ((await moveFile(file, target, move.copying)) === 'moved') return 'moved';
    } catch (error) {
      throw isTaken(error) ? takenError(file) : error;
    }
    // A copy has today as its creation date, and the grid sorts videos by that.
    await maybeStampVideoDate(target);
    return 'copied';
  });
  return target;
}

/** The path that the file has afterwards. */
async function giveName(oldPath: string, newName: string): Promise<string> {
  refuseUnavailable(oldPath);
  const plan = await planRename(oldPath, newName);
  if (plan === 'unchanged') return oldPath;
  if ('error' in plan) throw new Error(plan.error);
  if (!(await stat(oldPath)).isFile()) throw new Error('Not a file');
  await relocate(oldPath, plan.newPath, async () => {
    await carryOutRename(oldPath, plan);
    return 'moved';
  });
  return plan.newPath;
}

/** A copied file still is at its old place, too. */
type Brought = 'moved' | 'copied';

/**
 * Brings a file to a free place and lets its rows follow it. When they cannot, the file goes back. Until they have,
 * the watcher must not register the new path: its empty row would win over the file's own.
 */
export function relocate(
  from: string,
  to: string,
  bring: (move: OpenMove) => Promise<Brought>,
): Promise<void> {
  return withFileLock(from, async () => {
    refuseWhileMoving(from);
    refuseWhileMoving(dirname(to));
    // Fails when the program is ending or its disk is full: no file may go where its rows cannot follow.
    const move = beginMove(from, to);
    const wasUnknown = getCachedMetadataAny(to) === null;
    holdFolderIndexing(to);
    try {
      const brought = await bring(move).catch(async (error) => {
        // The drive may have dropped out with a whole copy. Then the next start removes that.
        if (isTaken(error) || (await move.isStillThere('to'))) move.over();
        throw error;
      });
      try {
        getDb().transaction(() => {
          move.arrived();
          updateFilePathInDb(from, to, { wasUnknown });
          repointFileUpdates(from, to);
        })();
        if (brought === 'copied') await unlink(from);
      } catch (error) {
        await putBack(from, to, brought);
        move.over();
        throw error;
      }
      move.over();
    } finally {
      releaseFolderIndexing(to);
    }
  });
}

async function putBack(from: string, to: string, brought: Brought): Promise<void> {
  if (brought === 'copied') await unlink(to);
  else if (pathKey(from) === pathKey(to)) await rename(to, from);
  else await renameFile(to, from);
  getDb().transaction(() => {
    updateFilePathInDb(to, from);
    repointFileUpdates(to, from);
  })();
}

function takenError(file: string): Error {
  return Object.assign(new Error(`Destination already has a file named "${basename(file)}"`), {
    code: 'EEXIST',
  });
}

function refuseUnavailable(file: string): void {
  if (knownUnavailableSource(file)) throw new Error(SOURCE_UNAVAILABLE_MESSAGE);
}

/** To be called with the file's lock in hand, which a folder waits for before it moves. */
function refuseWhileMoving(path: string): void {
  if (isHeld(path)) throw new Error(`"${basename(path)}" is being moved`);
}

function announceFoldersOf(files: readonly string[]): void {
  for (const folder of new Set(files.map((file) => dirname(resolve(file))))) broadcastFolderChanged(folder);
}
