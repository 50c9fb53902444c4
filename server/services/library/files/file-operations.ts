import { stat, unlink } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type {
  FileDeleteResult,
  FileError,
  FileMoveResult,
  FileRename,
  FileRenameResult,
} from '../../../../common/library/operation-results';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { pathKey } from '../../../lib/path-key';
import { untilReleased } from '../../../lib/rename-with-release';
import { withFileLock } from '../../../lib/turns/file-lock';
import { isDriveAway } from '../../sources/absent-drives';
import { isHeld } from '../../sources/index-gate';
import { SOURCE_UNAVAILABLE_MESSAGE } from '../../sources/source-probe';
import { knownUnavailableSource } from '../../sources/source-read-gate';
import { broadcastFolderChanged } from '../../status-controller/broadcast';
import { getDb } from '../../storage/database';
import { createDepartureTest } from '../../storage/moved-files';
import { rowForm } from '../../storage/stored-paths';
import { type CaseTwins, type CaseTwinTest, createCaseTwinTest, hasCaseTwin } from '../records/case-twins';
import { listedPath } from '../records/listed-names';
import { beginMove, type OpenMove } from '../records/open-moves';
import { deleteFileRecordsFromDb, repointFileQueue, updateFileRows } from '../records/rekey-file';
import { forgetInJobs } from '../records/rekey-jobs';
import { isKnown } from '../records/unseen-files';
import { maybeStampVideoDate } from './file-import';
import { carryOutRename, planRename } from './file-rename';
import {
  deleteFile,
  isSameEntry,
  isTaken,
  moveFile,
  removeOriginal,
  renameEntry,
  renameFile,
} from './file-transfer';
import {
  findAvailablePath,
  isTakenPlace,
  letOthersLeave,
  numberedPath,
  refuseLostDrive,
  reserving,
  takenError,
} from './free-places';
import { letRawEditsFollow } from './raw-edits';

/*
 * What the user does to a selection of the grid. One file after the other; the failure of one is told and does
 * not stop the rest. All that is stored about a file follows it.
 *
 * Metadata that was just saved may still be on its way into the file, and that ends with a new file at the old
 * path. The lock lets it arrive before the file goes elsewhere.
 */

export async function moveFiles(files: readonly string[], destination: string): Promise<FileMoveResult> {
  const moved: string[] = [];
  const changed: string[] = [];
  const isShared = createCaseTwinTest();
  const errors = await forEachFile(files, async (file) => {
    const target = await moveToFolder(file, resolve(destination), isShared);
    moved.push(target);
    changed.push(file, target);
  });
  announceFoldersOf(changed);
  return { moved, errors };
}

/** For good: there is no recycle bin. */
export async function deleteFiles(files: readonly string[]): Promise<FileDeleteResult> {
  const deleted: string[] = [];
  const gone: string[] = [];
  const isShared = createCaseTwinTest();
  const errors = await forEachFile(files, async (file, asSent) => {
    await withFileLock(file, async () => {
      refuseWhileMoving(file);
      const rowsStay = await isShared(file);
      await deleteFile(file);
      if (!rowsStay) gone.push(file);
      deleteFileRecordsFromDb(file, rowsStay);
    });
    deleted.push(asSent);
  });
  await forgetInJobs(gone).catch((error) => {
    debugError('files', `Jobs or the history still name ${gone.length} deleted file(s):`, error);
  });
  announceFoldersOf(deleted);
  return { deleted, errors };
}

export async function renameFiles(renames: readonly NewName[]): Promise<FileRenameResult> {
  const renamed: FileRename[] = [];
  const errors: FileRenameResult['errors'] = [];
  const waiting = holdersOf(renames);
  const aside = new Map<NewName, string>();
  const isShared = createCaseTwinTest();
  for (const rename of freeingFirst(renames)) {
    const { oldPath, newName } = rename;
    waiting.delete(pathKey(oldPath));
    const place = aside.get(rename) ?? resolve(oldPath);
    try {
      // Two that change their names with each other, or more in a ring: one of them makes room.
      const holder = waiting.get(wantedKey(rename));
      if (holder) aside.set(holder, await stepAside(resolve(holder.oldPath), isShared));
      waiting.delete(wantedKey(rename));
      const newPath = await giveName(place, newName, isShared);
      if (newPath !== resolve(oldPath)) renamed.push({ oldPath, newPath });
    } catch (error) {
      errors.push({ oldPath, error: errorText(error) });
      if (aside.has(rename)) await giveName(place, basename(oldPath), isShared).catch(() => {});
    }
  }
  announceFoldersOf(renamed.map(({ oldPath }) => oldPath));
  return { renamed, errors };
}

interface NewName {
  oldPath: string;
  newName: string;
}

const wantedKey = ({ oldPath, newName }: NewName) => pathKey(join(dirname(oldPath), newName));

const holdersOf = (renames: readonly NewName[]) =>
  new Map(renames.map((rename) => [pathKey(rename.oldPath), rename]));

/** To a name that the index knows in no letter case, or the file would share what is stored about another. */
async function stepAside(file: string, isShared: CaseTwinTest): Promise<string> {
  const placeOf = (count: number) => numberedPath(dirname(file), basename(file), count);
  let count = 1;
  while (isKnown(placeOf(count)) || (await isTakenPlace(placeOf(count)))) count++;
  return giveName(file, basename(placeOf(count)), isShared);
}

/** A series that is numbered anew takes names that others of it still have. Those others go first. */
function freeingFirst(renames: readonly NewName[]): NewName[] {
  const holders = holdersOf(renames);
  const ordered = new Set<NewName>();
  for (const rename of renames) {
    const chain = new Set<NewName>();
    let next: NewName | undefined = rename;
    while (next && !ordered.has(next) && !chain.has(next)) {
      chain.add(next);
      next = holders.get(wantedKey(next));
    }
    for (const each of [...chain].reverse()) ordered.add(each);
  }
  return [...ordered];
}

async function forEachFile(
  files: readonly string[],
  act: (file: string, asSent: string) => Promise<void>,
): Promise<FileError[]> {
  const errors: FileError[] = [];
  const hasLeft = createDepartureTest();
  for (const file of files) {
    if (hasLeft(file)) errors.push({ file, error: 'renamed, moved or deleted meanwhile' });
    else await act(resolve(file), file).catch((error) => errors.push({ file, error: errorText(error) }));
  }
  return errors;
}

async function moveToFolder(file: string, folder: string, isShared: CaseTwinTest): Promise<string> {
  refuseUnavailable(file);
  const wanted = join(folder, basename(file));
  if (!(await stat(file)).isFile()) throw new Error('Not a file');
  // In its own folder already, however the two are spelled: "moving" it would end with deleting it.
  if (await isSameEntry(dirname(file), folder)) return wanted;

  if (await isTakenPlace(wanted, file)) throw takenError(file);
  // It would go to the place of the drive, which hides whatever lies there as soon as it is back. Asked after a look into
  // the folder, for which an automounter brings the drive.
  if ((await isDriveAway(folder)) && !(await isDriveAway(dirname(file)))) {
    throw new Error(SOURCE_UNAVAILABLE_MESSAGE);
  }
  const target = await findAvailablePath(folder, basename(file), file);
  const bring = async (move: OpenMove) => {
    try {
      if ((await moveFile(file, target, move.copying)) === 'moved') return 'moved';
    } catch (error) {
      throw isTaken(error) ? takenError(file) : error;
    }
    // A copy has today as its creation date, and the grid sorts videos by that.
    await maybeStampVideoDate(target);
    return 'copied';
  };
  return relocate(file, target, bring, isShared);
}

/** The path that the file has afterwards. */
async function giveName(oldPath: string, newName: string, isShared: CaseTwinTest): Promise<string> {
  refuseUnavailable(oldPath);
  const plan = await planRename(oldPath, newName);
  if (plan === 'unchanged') return oldPath;
  if ('error' in plan) throw new Error(plan.error);
  if (!(await stat(oldPath)).isFile()) throw new Error('Not a file');
  const bring = async () => {
    await carryOutRename(oldPath, plan);
    return 'moved' as const;
  };
  return relocate(oldPath, plan.newPath, bring, isShared);
}

/** A copied file still is at its old place, too. */
type Brought = 'moved' | 'copied';

/**
 * Brings a file to a free place and lets its rows follow it. When they cannot, the file goes back. Until they have,
 * nobody else may bring or register a file there. Gives the path at which it is listed.
 */
export function relocate(
  from: string,
  to: string,
  bring: (move: OpenMove) => Promise<Brought>,
  isShared: CaseTwinTest = hasCaseTwin,
): Promise<string> {
  return withFileLock(from, async () => {
    // Nobody may begin to move one of the folders after the next two questions.
    await letOthersLeave(to);
    refuseWhileMoving(from);
    refuseWhileMoving(dirname(to));
    return reserving(to, from, async () => {
      await refuseLostDrive(to, 'is coming');
      const atOld = await isShared(from);
      // When only letter case changes, the same others lie beside both names.
      const isSameName = dirname(from) === dirname(to) && rowForm(from) === rowForm(to);
      const atNew = isSameName ? atOld : isKnown(to) && (await hasCaseTwin(to, from));
      const caseTwins = { atOld, atNew };
      // Fails when the program is ending or its disk is full: no file may go where its rows cannot follow.
      const move = beginMove(from, to);
      const brought = await bring(move).catch(async (error) => {
        // The drive may have dropped out with a whole copy. Then the next start removes that.
        if (isTaken(error) || (await move.isStillThere('to'))) move.over();
        throw error;
      });
      const path = await listedPath(to);
      await letRowsFollow(from, path, brought, caseTwins, move);
      move.over();
      await letRawEditsFollow(from, path);
      return path;
    });
  });
}

async function letRowsFollow(
  from: string,
  to: string,
  brought: Brought,
  caseTwins: CaseTwins,
  move: OpenMove,
): Promise<void> {
  let haveFollowed = false;
  try {
    await refuseLostDrive(to, 'has come');
    getDb().transaction(() => {
      move.arrived();
      updateFileRows(from, to, caseTwins);
    })();
    haveFollowed = true;
    repointFileQueue(from, to, caseTwins);
    if (brought === 'copied') await removeOriginal(from);
  } catch (error) {
    await putBack(from, to, brought);
    if (haveFollowed) takeRowsBack(from, to, caseTwins);
    move.over();
    throw error;
  }
}

async function putBack(from: string, to: string, brought: Brought): Promise<void> {
  if (brought === 'copied') await untilReleased(() => unlink(to));
  else if (pathKey(from) === pathKey(to)) await renameEntry(to, from);
  else await renameFile(to, from);
}

function takeRowsBack(from: string, to: string, { atOld, atNew }: CaseTwins): void {
  const caseTwins = { atOld: atNew, atNew: atOld };
  updateFileRows(to, from, caseTwins);
  repointFileQueue(to, from, caseTwins);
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
