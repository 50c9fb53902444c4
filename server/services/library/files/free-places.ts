import { rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { splitExtension } from '../../../../common/library/file-names';
import { pathKey } from '../../../lib/path-key';
import { hasLostDrive, isDriveAway } from '../../sources/absent-drives';
import { isHeld } from '../../sources/index-gate';
import { SOURCE_UNAVAILABLE_MESSAGE } from '../../sources/source-probe';
import { rowForm } from '../../storage/stored-paths';
import { hasCaseTwin } from '../records/case-twins';
import { keepDeleted } from '../records/deleted-outside';
import { forgetLeftover } from '../records/rekey-file';
import { indexedSpelling, isKnown } from '../records/unseen-files';
import { followAtOnce } from '../watch/file-changes';
import { holdFolderIndexing, releaseFolderIndexing } from '../watch/folder-watcher';
import { pathExists } from './file-transfer';
import { isSameShot } from './same-shot';

/**
 * Where a new file may go. The index can still know a file at a path at which nothing is: one that was deleted while
 * nobody watched, or one on a drive that is away. The first is forgotten, or the new file would pass for it; the second
 * keeps its path.
 */

/** By path key: those that a file is coming to or leaving at this moment. */
const busy = new Set<string>();

export async function isTakenPlace(path: string, mover?: string): Promise<boolean> {
  return busy.has(pathKey(path)) || (await fileAt(path, mover)) !== undefined;
}

/**
 * The file that has this name, perhaps in another letter case: the index would take the two for one. The folder is not
 * read for that, which takes minutes when many files come to a large one.
 */
export async function fileAt(path: string, mover?: string): Promise<string | undefined> {
  if (await pathExists(path)) return path;
  const other = indexedSpelling(path);
  return other !== undefined && other !== mover && (await pathExists(other)) ? other : undefined;
}

/** `mover` is the file that would go there, if it is in the library already. */
export async function isFreePlace(path: string, mover?: string): Promise<boolean> {
  if (await isTakenPlace(path, mover)) return false;
  // When only letter case changes, what is known there is its own.
  if (!isKnown(path) || (mover !== undefined && rowForm(path) === rowForm(mover))) return true;
  return !isHeld(dirname(path)) && !(await isDriveAway(dirname(path)));
}

/** The first free path in the folder: the name itself, then with "_01", "_02" and so on. */
export async function findAvailablePath(folder: string, name: string, mover?: string): Promise<string> {
  let count = 0;
  while (!(await isFreePlace(numberedPath(folder, name, count), mover))) count++;
  return numberedPath(folder, name, count);
}

/** The path of a file beside that many others of its name. */
export function numberedPath(folder: string, name: string, count: number): string {
  const { base, extension } = splitExtension(name);
  return join(folder, count === 0 ? name : `${base}_${String(count).padStart(2, '0')}${extension}`);
}

/**
 * What is stored about a free place may be of a file that another program has just moved, or is still moving. To be called
 * before the place is reserved, for nothing can follow from there then.
 */
export async function letOthersLeave(path: string): Promise<void> {
  if (!isKnown(path)) return;
  await followAtOnce([path]);
  keepDeleted(path);
}

/**
 * To be called before a file comes to this path, and again when it has come: if its drive has gone meanwhile, it has to go
 * back. Unless nothing is to be seen there, for then it was on the drive before that went.
 */
export async function refuseLostDrive(path: string, file: 'is coming' | 'has come'): Promise<void> {
  if (!(await hasLostDrive(dirname(path)))) return;
  if (file === 'is coming' || (await pathExists(path))) throw new Error(SOURCE_UNAVAILABLE_MESSAGE);
}

/** Brings a file that is new to the library to a free place. */
export async function arriveAt<Result>(path: string, bring: () => Promise<Result>): Promise<Result> {
  await letOthersLeave(path);
  return reserving(path, undefined, async () => {
    await refuseLostDrive(path, 'is coming');
    if (isKnown(path) && (await isDriveAway(dirname(path)))) throw takenError(path);
    const isShared = isKnown(path) && (await hasCaseTwin(path));
    // Asked last, so that nothing can come in between.
    if ((await pathExists(path)) || (isHeld(dirname(path)) && isKnown(path))) throw takenError(path);
    forgetLeftover(path, isShared);
    const result = await bring();
    await refuseLostDrive(path, 'has come').catch(async (error) => {
      await rm(path, { force: true });
      throw error;
    });
    return result;
  });
}

/**
 * The same for a new version of a file, which `draft` holds. It replaces an earlier one, and what is known of that counts
 * on. Another shot of that name stays, for cameras begin each card with the same ones: then the next free name is taken.
 * Gives the path.
 */
export async function replaceAt(
  wanted: string,
  draft: string,
  bring: (path: string) => Promise<unknown>,
): Promise<string> {
  for (let count = 0; ; count++) {
    const path = numberedPath(dirname(wanted), basename(wanted), count);
    if (await isFreePlace(path)) {
      await arriveAt(path, () => bring(path));
      return path;
    }
    const earlier = await fileAt(path);
    if (earlier && (await isSameShot(draft, earlier))) {
      await bring(earlier);
      return earlier;
    }
  }
}

/**
 * Keeps everybody else away from the place of a file that comes, and from the one that it leaves, whose rows have yet to
 * follow it. Fails as for a name that is taken when another file was faster.
 */
export async function reserving<Result>(
  to: string,
  from: string | undefined,
  work: () => Promise<Result>,
): Promise<Result> {
  const keys = new Set([to, from ?? to].map(pathKey));
  if ([...keys].some((key) => busy.has(key))) throw takenError(to);
  for (const key of keys) busy.add(key);
  holdFolderIndexing(to);
  try {
    return await work();
  } finally {
    for (const key of keys) busy.delete(key);
    releaseFolderIndexing(to);
  }
}

export function takenError(path: string): Error {
  return Object.assign(new Error(`Destination already has a file named "${basename(path)}"`), {
    code: 'EEXIST',
  });
}
