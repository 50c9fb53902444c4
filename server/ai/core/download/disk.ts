import { rename, rm, stat, statfs } from 'node:fs/promises';
import { retry } from '../../../lib/waits';

export const BYTES_PER_GB = 1e9;

/** Windows holds a program's files for a moment after it has ended. */
const WHILE_LOCKED = { attempts: 5, delayMs: 250 };

/** Infinite when the file system does not tell, so that it never blocks a download. */
export async function freeSpaceBytes(directory: string): Promise<number> {
  try {
    const { bavail, bsize } = await statfs(directory);
    return bavail * bsize;
  } catch {
    return Infinity;
  }
}

/** Nothing for a file that is missing or cannot be examined. */
export async function fileSize(path: string): Promise<number | undefined> {
  return (await stat(path).catch(() => undefined))?.size;
}

/** A missing directory counts as removed. Rejects with the error of the last attempt. */
export async function removeDirWithRetry(directory: string): Promise<void> {
  await retry(() => rm(directory, { recursive: true, force: true }), WHILE_LOCKED);
}

/** Where a directory is assembled, so that its own name never stands for half a program. */
export function stagingDirOf(directory: string): string {
  return `${directory}.staging`;
}

/** Puts what was assembled for this directory in its place. */
export async function swapInStaged(directory: string): Promise<void> {
  await removeDirWithRetry(directory);
  // A virus scanner may still be reading the new program.
  await retry(() => rename(stagingDirOf(directory), directory), WHILE_LOCKED);
}
