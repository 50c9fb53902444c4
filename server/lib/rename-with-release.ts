import fs from 'node:fs/promises';
import { blockPaths, unblockPaths } from './stream-registry';
import { sleep } from './waits';

export const RENAME_MAX_ATTEMPTS = 5;
const RENAME_RETRY_DELAY_MS = 200;

/**
 * Moves `from` over `to`, a file that the user may be previewing. Its previews are ended first; the retries
 * cover the time they take to let go. A lock that lasts longer fails with the message "file_in_use".
 */
export async function renameWithRelease(from: string, to: string): Promise<void> {
  blockPaths([to]);
  try {
    for (let attempt = 1; ; attempt++) {
      try {
        await fs.rename(from, to);
        return;
      } catch (error) {
        if (!isLockError(error)) throw error;
        if (attempt === RENAME_MAX_ATTEMPTS) throw new Error('file_in_use');
      }
      await sleep(RENAME_RETRY_DELAY_MS);
    }
  } finally {
    unblockPaths([to]);
  }
}

function isLockError(error: unknown): boolean {
  const code = (error as NodeJS.ErrnoException).code;
  return code === 'EPERM' || code === 'EBUSY';
}
