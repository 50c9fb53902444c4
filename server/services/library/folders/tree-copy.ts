import type { Stats } from 'node:fs';
import { lstat, mkdir, readdir, readlink, rm, rmdir, symlink, unlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isDraft } from '../../../lib/drafts';
import { isCompanion, isOnlyInCloud, readEntries } from '../../../lib/entries';
import { isGone } from '../../../lib/is-gone';
import { isLockError, untilReleased } from '../../../lib/rename-with-release';
import { assertReleased, copyFile } from '../files/file-transfer';

/**
 * Copies a folder to another drive and knows afterwards which entries it copied. The copy may take many minutes,
 * and phones go on uploading: whatever is removed later, here or there, must be what was copied and nothing else.
 */

/** Parents before what is in them. */
export interface CopiedTree {
  folders: CopiedEntry[];
  files: CopiedFile[];
}

/** Notes everything that it makes in `copied`, so that a copy that breaks off can be taken back. */
export async function copyTree(from: string, to: string, copied: CopiedTree): Promise<void> {
  // Fails for a folder that is there already, as the copies of files do: nothing may be overwritten or mixed.
  await mkdir(to, { mode: (await lstat(from)).mode | 0o700 });
  copied.folders.push({ from, to });
  const entries = await readEntries(from);
  const names = new Set(entries.map(({ name }) => name));
  for (const entry of entries) {
    // A Mac makes it anew beside the copy of its file, and removes it with the original. One without a file is like others.
    if (process.platform === 'darwin' && isCompanion(entry.name) && names.has(entry.name.slice(2))) continue;
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isDirectory()) await copyTree(source, target, copied);
    else copied.files.push({ from: source, to: target, original: await copyEntry(source, target) });
  }
}

/**
 * What a copy that nobody has kept account of has brought to the new place: the files that are the same here and
 * there, and beginnings of copies. `from` and `to` may also be single files.
 */
export async function findCopied(from: string, to: string): Promise<CopiedTree> {
  const found: CopiedTree = { folders: [], files: [] };
  const compare = async (source: string, target: string) => {
    const copy = await look(target);
    // Others work in the folders, too.
    if (!copy) return;
    if (copy.isDirectory()) {
      found.folders.push({ from: source, to: target });
      for (const name of await readdir(target)) await compare(join(source, name), join(target, name));
      return;
    }
    const original = await look(source);
    if (original ? isCopyOf(copy, original) : isDraft(target)) {
      found.files.push({ from: source, to: target, original: original ?? copy });
    }
  };
  await compare(from, to);
  return found;
}

/** Fails unless the disk says clearly whether something is there. */
export async function look(path: string): Promise<Stats | undefined> {
  try {
    const entry = await lstat(path);
    if (!(entry.isFile() || entry.isDirectory()) || (await isOnlyInCloud(path))) return entry;
    // Of two places one may only be remembered, and the other has the last copy of a photo.
    return (await isGone(path)) ? undefined : await lstat(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

/** Told of each file that is about to be removed. */
type BeforeRemoval = (path: string) => Promise<void>;

/** Takes the copy back. What others put there meanwhile stays, and so do the folders that hold it. */
export async function removeCopy(
  { files, folders }: CopiedTree,
  beforeRemoval?: BeforeRemoval,
): Promise<void> {
  await untilReleased(async () => {
    const removal = startRemoval();
    for (const { to } of files) {
      await removal.try(async () => {
        await beforeRemoval?.(to);
        await unlink(to);
      });
    }
    for (const { to } of folders.toReversed()) await removal.try(() => rmdir(to));
    removal.finish();
  });
}

/** Removes what was copied from its old place. What came or changed there since it was copied stays. */
export async function removeOriginals(
  { files, folders }: CopiedTree,
  beforeRemoval?: BeforeRemoval,
): Promise<void> {
  await untilReleased(async () => {
    const removal = startRemoval();
    for (const { from, original } of files) {
      await removal.try(async () => {
        const { size, mtimeMs } = await lstat(from);
        if (size !== original.size || mtimeMs !== original.mtimeMs) return;
        await beforeRemoval?.(from);
        await unlink(from);
        await removeCompanion(from);
      });
    }
    for (const { from } of folders.toReversed()) {
      await removal.try(async () => {
        await rmdir(from);
        await removeCompanion(from);
      });
    }
    removal.finish();
  });
}

/** It was not copied. A Mac removes it by itself, but not on a drive where it is a file like others. */
async function removeCompanion(path: string): Promise<void> {
  if (process.platform !== 'darwin') return;
  await rm(join(dirname(path), `._${basename(path)}`), { force: true });
}

interface CopiedEntry {
  from: string;
  to: string;
}

interface CopiedFile extends CopiedEntry {
  /** As it was when its copy began. */
  original: Stats;
}

/** Some file systems store times to the second, or to two. */
const TIME_PRECISION_MS = 2000;

export function isCopyOf(copy: Stats, original: Stats): boolean {
  // Two names of one file are both entries of the disk only when it counts them so.
  if (copy.ino === original.ino && copy.dev === original.dev) return copy.nlink > 1;
  if (copy.isSymbolicLink() && original.isSymbolicLink()) return copy.size === original.size;
  const isSameTime = Math.abs(copy.mtimeMs - original.mtimeMs) < TIME_PRECISION_MS;
  return copy.isFile() && original.isFile() && copy.size === original.size && isSameTime;
}

async function copyEntry(source: string, target: string): Promise<Stats> {
  const original = await lstat(source);
  // Word for word: made absolute, a link to a neighbour would lead back into the folder that is then removed.
  if (original.isSymbolicLink()) await symlink(await readlink(source), target);
  else {
    await assertReleased(source).catch((error) => {
      // Nobody could remove it afterwards, and the library would have it twice.
      if (isLockError(error)) throw error;
    });
    await copyFile(source, target);
  }
  return original;
}

/** Goes on after a failure, and reports the first one at the end. */
function startRemoval() {
  let failure: unknown;
  return {
    async try(remove: () => Promise<void>): Promise<void> {
      try {
        await remove();
      } catch (error) {
        if (!HARMLESS.has((error as NodeJS.ErrnoException).code ?? '')) failure ??= error;
      }
    },
    finish(): void {
      if (failure) throw failure;
    },
  };
}

/** Gone already, or a folder with something in it that is not ours to remove. */
const HARMLESS = new Set(['ENOENT', 'ENOTEMPTY', 'EEXIST']);
