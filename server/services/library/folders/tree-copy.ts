import type { Stats } from 'node:fs';
import { lstat, mkdir, readdir, readlink, rmdir, symlink, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { copyFile } from '../files/file-transfer';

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
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isDirectory()) await copyTree(source, target, copied);
    else copied.files.push({ from: source, to: target, original: await copyEntry(source, target) });
  }
}

/** Takes the copy back. What others put there meanwhile stays, and so do the folders that hold it. */
export async function removeCopy({ files, folders }: CopiedTree): Promise<void> {
  const removal = startRemoval();
  for (const { to } of files) await removal.try(() => unlink(to));
  for (const { to } of folders.toReversed()) await removal.try(() => rmdir(to));
  removal.finish();
}

/** Removes what was copied from its old place. What came or changed there since it was copied stays. */
export async function removeOriginals({ files, folders }: CopiedTree): Promise<void> {
  const removal = startRemoval();
  for (const { from, original } of files) {
    await removal.try(async () => {
      const { size, mtimeMs } = await lstat(from);
      if (size === original.size && mtimeMs === original.mtimeMs) await unlink(from);
    });
  }
  for (const { from } of folders.toReversed()) await removal.try(() => rmdir(from));
  removal.finish();
}

interface CopiedEntry {
  from: string;
  to: string;
}

interface CopiedFile extends CopiedEntry {
  /** As it was when its copy began. */
  original: Stats;
}

async function copyEntry(source: string, target: string): Promise<Stats> {
  const original = await lstat(source);
  // Word for word: made absolute, a link to a neighbour would lead back into the folder that is then removed.
  if (original.isSymbolicLink()) await symlink(await readlink(source), target);
  else await copyFile(source, target);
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
