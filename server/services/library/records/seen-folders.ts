import { readdir, stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { inParallel } from '../../../lib/turns/in-parallel';
import { findFolder } from '../../sources/scanner';

const LOOKS_AT_ONCE = 8;

/** What a scan has seen on disk. Each folder was looked at once, however many files it should hold. */
export interface ExistenceCache {
  folderExists(folder: string): boolean;
  /** False also for a folder that is there but keeps its contents to itself: then nothing is known of its files. */
  isListable(folder: string): boolean;
  /** Letter case plays no part. */
  fileExists(filePath: string): boolean;
}

/** May take long: some of the folders may lie on a slow share. */
export async function lookAtFolders(folders: Iterable<string>): Promise<ExistenceCache> {
  const seen = new Map<string, ReadonlySet<string> | 'closed' | 'gone'>();
  await inParallel(folders, LOOKS_AT_ONCE, async (folder) => {
    seen.set(folder, await lookAt(folder));
  });
  const namesIn = (folder: string) => {
    const names = seen.get(folder);
    return names instanceof Set ? names : undefined;
  };
  return {
    folderExists: (folder) => seen.get(folder) !== 'gone',
    isListable: (folder) => namesIn(folder) !== undefined,
    fileExists: (filePath) => namesIn(dirname(filePath))?.has(basename(filePath).toLowerCase()) ?? false,
  };
}

/** Only a clear "not found" counts as gone; a folder that may not be looked at is there. */
async function lookAt(folder: string): Promise<ReadonlySet<string> | 'closed' | 'gone'> {
  try {
    return new Set((await readdir(folder)).map((name) => name.toLowerCase()));
  } catch {
    const code = await stat(folder).then(
      () => undefined,
      (error: NodeJS.ErrnoException) => error.code,
    );
    if (code !== 'ENOENT' && code !== 'ENOTDIR') return 'closed';
    const found = await findFolder(folder);
    return found === undefined ? 'gone' : lookAt(found);
  }
}
