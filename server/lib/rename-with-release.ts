import fs from 'node:fs/promises';
import { blockPaths, unblockPaths } from './stream-registry';
import { sleep } from './waits';

export const RENAME_MAX_ATTEMPTS = 5;
const RENAME_RETRY_DELAY_MS = 200;

/** Moves `from` over `to`, a file that the user may be previewing. */
export async function renameWithRelease(from: string, to: string): Promise<void> {
  await withRelease(to, () => fs.rename(from, to));
}

/**
 * Replaces a file in a way of its own. Its previews are ended first; the retries cover the time they take to let go. A
 * lock that lasts longer fails with the message "file_in_use".
 */
export async function withRelease<Result>(file: string, replace: () => Promise<Result>): Promise<Result> {
  blockPaths([file]);
  try {
    return await untilReleased(replace);
  } catch (error) {
    throw isLockError(error) ? new Error('file_in_use') : error;
  } finally {
    unblockPaths([file]);
  }
}

/**
 * Repeats what Windows refuses while a program has the file open. Virus scanners, previews and our own ExifTool let go
 * soon; after that the refusal is the answer.
 */
export async function untilReleased<Result>(change: () => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await change();
    } catch (error) {
      if (!isLockError(error) || attempt === RENAME_MAX_ATTEMPTS) throw error;
    }
    await sleep(RENAME_RETRY_DELAY_MS);
  }
}

export function isLockError(error: unknown): boolean {
  const code = (error as NodeJS.ErrnoException).code;
  return code === 'EPERM' || code === 'EBUSY';
}
