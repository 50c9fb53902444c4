import type { Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { AGENCY_KEYS } from '../../../../common/agencies/agencies';
import { isDraft } from '../../../lib/drafts';
import { readEntries } from '../../../lib/entries';
import { errorText } from '../../../lib/error-text';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import { pathKey } from '../../../lib/path-key';
import { within } from '../../../lib/waits';
import { storedFilesAt } from '../../metadata/dates/stored-date-tags';
import { forgetFolderFlags } from '../../metadata/folder-flags';
import { collectMediaFilesRecursive } from '../../sources/scanner';
import { checkSourceFor } from '../../sources/source-probe';
import { invalidateSourceRoots, repointWorkspaces } from '../../sources/workspaces';
import { getDb, prepared } from '../../storage/database';
import { createCaseTwinTest, hasCaseTwin } from '../records/case-twins';
import { listedPath } from '../records/listed-names';
import { isAlike } from '../records/moved-outside';
import { type End, type InterruptedMove, listInterruptedMoves } from '../records/open-moves';
import { copyRows, deleteFileRecordsFromDb, updateFilePathInDb } from '../records/rekey-file';
import { countFolderPathRows, updateFolderPathInDb } from '../records/rekey-folder';
import { findReplaced, isKnown } from '../records/unseen-files';
import { followLast, queueFileAdd, queueFileDelete } from '../watch/file-changes';
import { holdFolderIndexing, releaseFolderIndexing } from '../watch/folder-watcher';
import { isContent, sharesType } from './folder-edits';
import { releaseFolderMutationLock, tryAcquireFolderMutationLock } from './folder-lock';
import { type CopiedTree, findCopied, isCopyOf, look, removeCopy, removeOriginals } from './tree-copy';

/** Start-up waits for the rows to be put right, so it waits this long at most for a workspace. */
const MAX_WAIT_MS = 3000;

/**
 * Completes the moves in which the program was killed. The rows are right when this returns; files that are at both
 * places are removed from one of them afterwards. Moves from or to a drive that is away stay for a later start.
 */
export async function completeInterruptedMoves(): Promise<void> {
  const atBothPlaces: InterruptedMove[] = [];
  const waiting: InterruptedMove[] = [];
  await forEach(listInterruptedMoves(), async (move) => {
    if (await isAway([move.from, move.to], MAX_WAIT_MS)) return void waiting.push(move);
    // The system may remember a share that has fallen silent.
    const looks = await within(MAX_WAIT_MS, Promise.all([look(move.from), look(move.to)]));
    if (looks.outcome !== 'done') return log(move, 'no answer');
    const [original, moved] = looks.value;
    log(move, `old place ${original ? 'there' : 'empty'}, new place ${moved ? 'there' : 'empty'}`);
    // Nothing removes an original before its copy has arrived, and the copy may be half of it.
    const isHalf = move.copiedBetween && !original && !move.hasArrived && !move.isWhole;
    if (isHalf || (await missesDrive(move))) return void waiting.push(move);
    // Where only the letter case changed, both are the same, and so are the rows.
    if (pathKey(move.from) === pathKey(move.to)) move.over();
    else if (original && moved) {
      const current = { ...move, hasArrived: move.hasArrived || (await finish(move)) };
      atBothPlaces.push(current);
      // The watcher starts next, and would register what is about to be removed.
      holdFolderIndexing(move.from);
      holdFolderIndexing(move.to);
    } else await putRowsRight(move, original, moved);
  });
  // Whoever finds the folder at both places after this start may begin to work in either.
  for (const move of listInterruptedMoves()) if (move.isWhole) move.copied(false);
  // Nobody else can have it yet.
  tryAcquireFolderMutationLock();
  void forEach(atBothPlaces, removeOne).finally(releaseFolderMutationLock);
  void forEach(waiting, markLeft);
}

/** One after the other, since one may lie in the other. */
async function forEach(
  moves: readonly InterruptedMove[],
  work: (move: InterruptedMove) => Promise<void>,
): Promise<void> {
  for (const move of moves) await work(move).catch((error) => logFailure(move, error));
}

/** What a drive leaves behind that is not mounted is an empty folder, or none. */
async function missesDrive(move: InterruptedMove): Promise<boolean> {
  const isUnmounted = async (end: End) =>
    !(await move.isStillThere(end)) && (await readdir(dirname(move[end])).catch(() => [])).length === 0;
  return (await isUnmounted('from')) || (await isUnmounted('to'));
}

/** Lets the rows follow a whole copy, unless a photo of theirs is only at the old place. Tells whether they did. */
async function finish({ from, to, isWhole, arrived }: InterruptedMove): Promise<boolean> {
  if (!isWhole) return false;
  const looks = await within(MAX_WAIT_MS, Promise.all([findReplaced(from, from), findReplaced(to, from)]));
  if (looks.outcome !== 'done') return false;
  const [originals, copies] = looks.value;
  const isCopied = new Set(copies);
  if (!originals.every((way) => isCopied.has(way))) return false;
  await repoint(from, to, true, arrived);
  return true;
}

async function putRowsRight(move: InterruptedMove, original?: Stats, moved?: Stats): Promise<void> {
  const { from, to, hasArrived } = move;
  if (moved && !hasArrived) await repoint(from, to, moved.isDirectory());
  if (original && hasArrived) await repoint(to, from, original.isDirectory());
  move.over();
}

async function repoint(from: string, place: string, isFolder: boolean, note = () => {}): Promise<void> {
  const to = await listedPath(place);
  const isTypeShared = !isFolder || (await sharesType(from, to));
  const caseTwins = { atOld: await hasCaseTwin(from, to), atNew: await hasCaseTwin(to, from) };
  getDb().transaction(() => {
    // When a drive that was away at the last start came back later, all has followed already, and would be deleted.
    if (hasRows(from) || !hasRows(to)) {
      if (!isTypeShared) forgetFolderFlags(to);
      if (isFolder) updateFolderPathInDb(from, to, { caseTwins });
      else updateFilePathInDb(from, to, caseTwins);
    }
    repointWorkspaces(from, to);
    note();
  })();
  invalidateSourceRoots();
}

/** Of a file, or of files in a folder. */
function hasRows(path: string): boolean {
  return isKnown(path) || countFolderPathRows(path).perTable.image_metadata! > 0;
}

/** Where the rows are, and where the same files are once more. */
function placesOf({ from, to, hasArrived }: InterruptedMove) {
  const [home, second] = hasArrived ? [to, from] : [from, to];
  return { home, second, twinOf: (path: string) => join(home, relative(second, path)) };
}

/** Before the rows had moved the copy goes, afterwards the original; of each file one is there at any time. */
async function removeOne(move: InterruptedMove): Promise<void> {
  const { home, second } = placesOf(move);
  const isDone = await removeTwins(move).then(
    () => true,
    (error) => void logFailure(move, error),
  );
  // What is known of a file whose twin is deleted, now or later, follows to it as if it had just come.
  (await collectMediaFilesRecursive(second)).forEach(queueFileAdd);
  releaseFolderIndexing(home);
  releaseFolderIndexing(second);
  const isPulled = await missesDrive(move);
  if (!isPulled) {
    queueFileDelete(home);
    await followLast();
  }
  if (isDone && !isPulled) move.over();
  else await markLeft(move);
}

const MARKS = ['untracked_uploads', ...AGENCY_KEYS.map((agency) => `${agency}_submissions`)];

async function removeTwins(move: InterruptedMove): Promise<void> {
  const { twinOf } = placesOf(move);
  const copied = await findLeftover(move);
  log(move, `${copied.files.length} file(s) to remove from the ${move.hasArrived ? 'old' : 'new'} place`);
  const isShared = createCaseTwinTest();
  await (move.hasArrived ? removeOriginals : removeCopy)(copied, async (path) => {
    const rowsStay = await isShared(path);
    const twin = await look(twinOf(path));
    // The user may take the other folder for the leftover, and delete it now, or work in this one.
    if (twin ? !isCopyOf(await lstat(path), twin) : !isDraft(path))
      throw Object.assign(new Error(), { code: 'ENOENT' });
    // It may have been registered, and what was submitted from there is the same photo.
    copyOwnRows(path, twinOf(path), twin);
    // Forgotten with the rest, these would tell of a deleted photo that was sent, too.
    for (const table of rowsStay ? [] : MARKS) prepared(`DELETE FROM ${table} WHERE file_path = ?`).run(path);
    deleteFileRecordsFromDb(path, rowsStay);
    // The last look: his deletion may have come this far meanwhile.
    if (twin) await lstat(twinOf(path));
  });
}

/** Unmarked, they would be sent again. */
async function markLeft(move: InterruptedMove): Promise<void> {
  const { second, twinOf } = placesOf(move);
  // A silent share would never answer, and hold up the other moves.
  if (await isAway([second])) return;
  for (const path of await collectMediaFilesRecursive(second)) {
    copyOwnRows(twinOf(path), path, await look(path));
  }
}

/** Not those of an earlier file, which may have had the same path. */
function copyOwnRows(path: string, twin: string, file?: Stats): void {
  if (file && storedFilesAt(path).every((known) => isAlike(known, file))) copyRows(path, twin);
}

/**
 * Only a part of a folder is surely a leftover. A whole copy may be the user's own, made after the move had failed, and
 * he may trust it and delete the originals.
 */
async function findLeftover({ from, to, hasArrived }: InterruptedMove): Promise<CopiedTree> {
  const copied = await findCopied(from, to);
  const isFolder = copied.folders.length > 0;
  if (hasArrived || !isFolder || !(await hasAllOf(from, to))) return copied;
  return { folders: [], files: copied.files.filter((file) => isDraft(file.to)) };
}

/** By the names: the originals may have got their texts since they were copied. */
async function hasAllOf(from: string, to: string): Promise<boolean> {
  // What a share only remembers cannot be listed, nor what somebody has just deleted.
  if (!(await look(from))) return true;
  for (const entry of await readEntries(from)) {
    if (!isContent(entry) || isDraft(entry.name)) continue;
    const [original, copy] = [join(from, entry.name), join(to, entry.name)];
    if (!(entry.isDirectory() ? await hasAllOf(original, copy) : await look(copy))) return false;
  }
  return true;
}

/** What moved may be a whole workspace, so the folders around it are asked. */
async function isAway(places: string[], maxWaitMs?: number): Promise<boolean> {
  const check = (path: string) => checkSourceFor(dirname(path), { fresh: true, maxWaitMs });
  const checks = await Promise.all(places.map(check));
  return checks.some((found) => found && found.state !== 'ok');
}

function logFailure({ from, to }: InterruptedMove, error: unknown): void {
  debugError('Folders', `interrupted move "${from}" -> "${to}" not completed: ${errorText(error)}`);
}

function log({ from, to }: InterruptedMove, message: string): void {
  debugLog('Folders', `interrupted move "${from}" -> "${to}": ${message}`);
}
