import { lstat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { isKeyAtOrUnder } from '../../../../common/paths';
import { errorText } from '../../../lib/error-text';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import { isAtOrBelow, pathKey } from '../../../lib/path-key';
import { isLockError } from '../../../lib/rename-with-release';
import { fileLocksFree } from '../../../lib/turns/file-lock';
import { inTurns } from '../../../lib/turns/in-turns';
import { hasLostDrive, isDriveAway } from '../../sources/absent-drives';
import { renameEntry } from '../files/file-transfer';
import { createCaseTwinTest, hasCaseTwin } from '../records/case-twins';
import { keepDeleted } from '../records/deleted-outside';
import { findNewNames } from '../records/listed-names';
import { beginMove, type OpenMove } from '../records/open-moves';
import { countFolderPathRows } from '../records/rekey-folder';
import { findReplaced } from '../records/unseen-files';
import { followLast, repointVanished } from '../watch/file-changes';
import { holdFolderIndexing, releaseFolderIndexing, retractFolderIndexing } from '../watch/folder-watcher';
import { type FolderResult, refuse, refuseUnavailable, sharesType } from './folder-edits';
import {
  assertFolderCopyComplete,
  releaseFolderMutationLock,
  tryAcquireFolderMutationLock,
} from './folder-lock';
import { type FolderPaths, rewritePaths } from './folder-paths';
import { withFolderFree } from './free-folder';
import { type CopiedTree, copyTree, removeCopy, removeOriginals } from './tree-copy';

/**
 * Gives folders another place or name. All that the library knows of a file hangs on its path, so disk and
 * database change together, or both stay, or the user learns that they disagree.
 */

/** Moves a folder into another one. */
export function moveFolder(source: string, destination: string): Promise<FolderResult> {
  return alone(async () => {
    const from = resolve(source);
    const to = join(resolve(destination), basename(from));
    if (isAtOrBelow(to, from)) return refuse(400, 'folders.moveIntoSelf', 'Cannot move folder into itself');
    if (await statOf(to)) {
      const message = `Folder "${basename(to)}" already exists in destination`;
      return refuse(409, 'folders.alreadyExists', message);
    }
    return relocateFolder('move', from, to);
  });
}

/** Expects a clean name. A name that differs in nothing but letter case changes nothing. */
export function renameFolder(source: string, name: string): Promise<FolderResult> {
  return alone(async () => {
    const from = resolve(source);
    const parent = dirname(from);
    const to = join(parent, name);
    if (to.toLowerCase() === from.toLowerCase()) return { path: source };
    const obstacle = await statOf(to);
    // Windows may rename a folder over a file, and the file is lost.
    if (obstacle?.isFile()) {
      const message = `A file named "${name}" already exists in "${parent}" — rename or move that file first`;
      return refuse(409, 'folders.alreadyExistsAsFile', message);
    }
    if (obstacle) {
      return refuse(409, 'folders.alreadyExists', `Folder "${name}" already exists in "${parent}"`);
    }
    return relocateFolder('rename', from, to);
  });
}

type Operation = 'move' | 'rename';

async function alone(change: () => Promise<FolderResult>): Promise<FolderResult> {
  if (!tryAcquireFolderMutationLock()) {
    const message = 'Another folder move or rename is already in progress';
    return refuse(409, 'folders.moveInProgress', message);
  }
  try {
    return await change();
  } finally {
    releaseFolderMutationLock();
  }
}

function statOf(path: string) {
  return lstat(path).catch(() => undefined);
}

/** Asked before the folder moves, so that nothing can come between disk and database. */
type BeforeMove = Omit<FolderPaths, 'from' | 'to' | 'newNames'>;

async function relocateFolder(operation: Operation, from: string, to: string): Promise<FolderResult> {
  // What has left the folder, or an earlier one at its new place, would not be found again.
  await followLast();
  if (await hasLostDrive(dirname(to))) return refuseUnavailable();
  if (await isDriveAway(to)) {
    // The rows of another folder would give way to those of this one.
    if (countFolderPathRows(to).total > 0) {
      const message = `Another folder "${basename(to)}" may lie on a drive that is away`;
      return refuse(409, 'folders.mayBeAway', message);
    }
    // It would go to the place of the drive, which hides whatever lies there as soon as it is back.
    if (!(await isDriveAway(from))) return refuseUnavailable();
  }
  // The watcher must not announce files that may go back to where they were, and nobody may change them meanwhile.
  const held = [from, ...possibleSpellings(to)];
  for (const folder of held) holdFolderIndexing(folder);
  try {
    // A link is none either: across drives, the files that it leads to would move.
    if (!(await lstat(from)).isDirectory()) throw new Error(`"${from}" is not a folder`);
    const isTypeShared = await sharesType(from, to);
    // Metadata on its way into a file would not find it any more.
    const folderKey = pathKey(from);
    await fileLocksFree((key) => isKeyAtOrUnder(key, folderKey));
    // Where the disk ignores letter case, the folder may be asked for in another one than it is listed in.
    const caseTwins = { atOld: await createCaseTwinTest()(from), atNew: await hasCaseTwin(to, from) };
    const expect = countFolderPathRows(from, caseTwins.atOld);
    const replaced = await findReplaced(from, to);
    // Another program may have taken them away a moment ago, and may bring them back.
    for await (const ways of inTurns(replaced)) for (const way of ways) keepDeleted(join(to, way));
    const before = { isTypeShared, caseTwins, expect, replaced };
    log(`${operation} start: ${route(from, to)} expected ${expect.total} row(s)`, expect.perTable);
    const move = beginMove(from, to);
    const result = await withFolderFree(from, to, async () => {
      const isMoved = await renameOnDrive(from, to).catch((error) => {
        move.over();
        throw error;
      });
      return isMoved && rewriteDbOrCompensate(operation, from, to, before, move);
    });
    return result || (await moveAcrossDrives(from, to, before, move));
  } catch (error) {
    // Windows also answers so to whoever lacks the rights; the system's text goes along.
    if (process.platform === 'win32' && isLockError(error))
      return refuse(500, 'folders.inUse', errorText(error));
    const code = operation === 'move' ? 'folders.moveFailed' : 'folders.renameFailed';
    return refuse(500, code, errorText(error));
  } finally {
    for (const folder of held) releaseFolderIndexing(folder);
  }
}

/** Some disks list a new folder in the second form. */
function possibleSpellings(folder: string): string[] {
  return [folder, folder.normalize('NFD')];
}

/** False when the two places lie on different drives. */
async function renameOnDrive(from: string, to: string): Promise<boolean> {
  try {
    await renameEntry(from, to);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EXDEV') return false;
    throw error;
  }
}

/** The folder lies at its new place already, and goes back when the database cannot follow. */
async function rewriteDbOrCompensate(
  operation: Operation,
  from: string,
  to: string,
  before: BeforeMove,
  move: OpenMove,
): Promise<FolderResult> {
  try {
    const newNames = await findNewNames({ folders: [to] });
    return { path: rewrite(`${operation} ok (same-drive)`, { from, to, newNames, ...before }, move.over) };
  } catch (error) {
    const reason = errorText(error);
    try {
      await renameEntry(to, from);
      move.over();
    } catch (renameError) {
      // The note stays: the next start gives the rows their new paths.
      return reportDivergence(operation, from, to, reason, errorText(renameError));
    }
    logError(
      `${operation} failed (same-drive): ${route(from, to)} database rewrite failed: ${reason}; ` +
        `compensating rename back to "${from}" succeeded — disk and database both pre-move`,
    );
    return refuse(500, 'folders.moveFailed', reason);
  }
}

function reportDivergence(
  operation: Operation,
  from: string,
  to: string,
  reason: string,
  renameReason: string,
): FolderResult {
  logError(
    `${operation} DIVERGED: ${route(from, to)} database rewrite failed: ${reason}; compensating rename ` +
      `FAILED: ${renameReason} — files are at "${to}", database still references "${from}"`,
  );
  possibleSpellings(to).forEach(retractFolderIndexing);
  return refuse(
    500,
    'folders.moveDiverged',
    `Database rewrite failed (${reason}) and the folder could not be moved back (${renameReason}). ` +
      `The files are now at "${to}" but the database still references "${from}". Manual repair is required.`,
  );
}

/** The original stays until a complete copy is there and the database points at it. */
async function moveAcrossDrives(
  from: string,
  to: string,
  before: BeforeMove,
  move: OpenMove,
): Promise<FolderResult> {
  const copied: CopiedTree = { folders: [], files: [] };
  try {
    await move.copying();
    await copyTree(from, to, copied);
    move.copied(true);
    await assertFolderCopyComplete(from, to);
  } catch (error) {
    move.copied(false);
    try {
      await removeCopy(copied);
      // The drive may have dropped out with what was copied. Then the next start removes that. What others have put
      // there is none of it, however much it is like the originals.
      if (await move.isStillThere('to')) move.over();
    } catch (cleanupError) {
      logError(`cross-drive move: failed to clean partial copy at ${to}: ${errorText(cleanupError)}`);
    }
    logError(
      `move failed (cross-drive): ${route(from, to)}: ${errorText(error)}; no compensating rename needed — ` +
        'the destination copy was removed and the source is intact',
    );
    return refuse(500, 'folders.moveFailed', errorText(error));
  }
  return withFolderFree(from, to, () => replaceByCopy(from, to, copied, before, move));
}

/** The old place refuses to let them go. After any other failure the next start removes the rest. */
const KEEPS_ORIGINALS = new Set(['EROFS', 'EACCES', 'EPERM']);

async function replaceByCopy(
  from: string,
  to: string,
  copied: CopiedTree,
  before: BeforeMove,
  move: OpenMove,
): Promise<FolderResult> {
  let path: string;
  try {
    const pathsOf = (entries: { to: string }[]) => entries.map((entry) => entry.to);
    const newNames = await findNewNames({ folders: pathsOf(copied.folders), files: pathsOf(copied.files) });
    path = rewrite('move ok (cross-drive)', { from, to, newNames, ...before }, move.arrived);
  } catch (error) {
    move.over();
    return keepCopy(from, to, errorText(error));
  }

  try {
    await removeOriginals(copied);
    // On a drive that dropped out, every original seems gone already. The next start removes the rest.
    if (!(await move.isStillThere('from'))) throw new Error('its drive went away');
    move.over();
  } catch (error) {
    log(`cross-drive move: copied to ${to} but source delete failed: ${errorText(error)}`);
    // By the time that a locked card is unlocked, what it has kept may be the only backup.
    if (KEEPS_ORIGINALS.has((error as NodeJS.ErrnoException).code ?? '')) move.over();
    return { path, isSourceLeft: true };
  }
  return { path, ...((await statOf(from)) && { isSourceLeft: true }) };
}

/** Making the copy may have taken many minutes, so it is not thrown away. */
function keepCopy(from: string, to: string, reason: string): FolderResult {
  possibleSpellings(to).forEach(retractFolderIndexing);
  logError(
    `move failed (cross-drive, verified copy KEPT): ${route(from, to)} database rewrite failed: ${reason}; ` +
      `the copy at "${to}" passed verification and was left in place, the source is intact and the database ` +
      'still references it',
  );
  return refuse(
    500,
    'folders.moveFailed',
    `The database could not be updated (${reason}). The copy at "${to}" is complete and verified, and has ` +
      `been left in place; the original at "${from}" is untouched and the library still points at it. ` +
      `Moving to "${to}" again will be refused until that copy is removed.`,
  );
}

function rewrite(success: string, paths: FolderPaths, note: () => void): string {
  const { path, counts } = rewritePaths(paths, note);
  repointVanished(paths.from, path);
  const { repointedTotal, discardedTotal, perTable } = counts;
  log(
    `${success}: ${route(paths.from, paths.to)} repointed ${repointedTotal} row(s), ` +
      `discarded ${discardedTotal} stale row(s)`,
    perTable,
  );
  return path;
}

function route(from: string, to: string): string {
  return `"${from}" -> "${to}"`;
}

function log(message: string, counts?: object): void {
  debugLog('Folders', counts ? `${message} ${JSON.stringify(counts)}` : message);
}

function logError(message: string): void {
  debugError('Folders', message);
}
