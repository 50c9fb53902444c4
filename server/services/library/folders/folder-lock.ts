import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type Entry, isCompanion, readEntries } from '../../../lib/entries';

/*
 * Guards around moving and renaming folders. One such change runs at a time in the whole process: others are
 * refused rather than queued, since a queued one would act on a tree that the first is changing.
 */

let isLocked = false;

/** True when the caller now holds the lock, and must release it on every way out. */
export function tryAcquireFolderMutationLock(): boolean {
  if (isLocked) return false;
  isLocked = true;
  return true;
}

export function releaseFolderMutationLock(): void {
  isLocked = false;
}

/**
 * Fails unless the copy holds as many files and bytes as its source; to be asked before the source is
 * deleted. Files that reached the source while it was copied are found here.
 */
export async function assertFolderCopyComplete(source: string, dest: string): Promise<void> {
  const [original, copy] = await Promise.all([measure(source), measure(dest)]);
  if (original.fileCount === copy.fileCount && original.totalSize === copy.totalSize) return;
  throw new Error(
    `copy verification failed: source has ${describe(original)}, destination has ${describe(copy)}`,
  );
}

/** The regular files anywhere below the folder; what cannot be read counts as empty. */
export async function countFolderFiles(dir: string): Promise<number> {
  const entries = await readEntries(dir).catch(() => []);
  let count = 0;
  for (const entry of entries) {
    if (entry.isDirectory()) count += await countFolderFiles(join(dir, entry.name));
    else if (isContent(entry)) count += 1;
  }
  return count;
}

function isContent(entry: Entry): boolean {
  return entry.isFile() && !isCompanion(entry.name);
}

interface TreeSize {
  fileCount: number;
  totalSize: number;
}

/** Links and devices count for nothing. */
async function measure(dir: string): Promise<TreeSize> {
  const total: TreeSize = { fileCount: 0, totalSize: 0 };
  for (const entry of await readEntries(dir)) {
    const path = join(dir, entry.name);
    if (entry.isDirectory()) {
      const below = await measure(path);
      total.fileCount += below.fileCount;
      total.totalSize += below.totalSize;
    } else if (isContent(entry)) {
      total.fileCount += 1;
      total.totalSize += (await stat(path)).size;
    }
  }
  return total;
}

function describe({ fileCount, totalSize }: TreeSize): string {
  return `${fileCount} file(s) / ${totalSize} byte(s)`;
}
