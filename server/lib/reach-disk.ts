import { open } from 'node:fs/promises';

/** A drive has failed, has no more room, or has gone. Others mean a share that knows no such request. */
const FAILURES = new Set(['EIO', 'EROFS', 'ENXIO', 'ENODEV', 'ENOSPC', 'EDQUOT', 'ENOENT']);

/**
 * Waits until a file is on the disk. Before that it lies in memory, and is lost with the power or when somebody pulls the
 * drive. So nothing else may be deleted or written over for its sake until then.
 */
export async function reachDisk(path: string): Promise<void> {
  try {
    // Windows, and some shares, do this only for who may write. A read-only file is opened as far as it goes.
    const file = await open(path, 'r+').catch((error) => {
      if (FAILURES.has(error.code)) throw error;
      return open(path);
    });
    try {
      await file.sync();
    } finally {
      await file.close();
    }
  } catch (error) {
    if (FAILURES.has((error as NodeJS.ErrnoException).code ?? '')) throw error;
  }
}
