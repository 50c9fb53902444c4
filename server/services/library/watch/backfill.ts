import { errorText } from '../../../lib/error-text';
import { debugLog } from '../../../lib/logger/debug-log';
import { readMetadataGroup } from '../../metadata/embedded/embedded-import';
import { scanFolderRecursive } from '../../sources/scanner';

/** Files read at the same time. */
const BATCH = 16;
/** A file that takes longer is left behind, and registered when its read ends. */
const FILE_TIMEOUT_MS = 10_000;

/** Makes sure that the index knows these files as they are now. With `onFailure` it goes on after a failure. */
export async function registerFiles(
  paths: readonly string[],
  onFailure?: (path: string, error: unknown) => void,
): Promise<void> {
  for (let start = 0; start < paths.length; start += BATCH) {
    const group = paths.slice(start, start + BATCH);
    await readMetadataGroup(group, { timeoutMs: FILE_TIMEOUT_MS, inBackground: true }).catch((error) => {
      if (!onFailure) throw error;
      // A group is stored as a whole, or not at all.
      for (const path of group) onFailure(path, error);
    });
  }
}

/**
 * Registers all media in these folders and below. Gives the number of files, and nothing when it was called off.
 * Never fails.
 */
export async function backfillFolders(
  folders: readonly string[],
  isCalledOff: () => boolean = () => false,
): Promise<number | undefined> {
  let count = 0;
  for (const folder of folders) {
    try {
      for await (const { files } of scanFolderRecursive(folder)) {
        if (isCalledOff()) return undefined;
        await registerFiles(files);
        count += files.length;
      }
    } catch (error) {
      debugLog('FolderBackfill', `backfill failed for ${folder}: ${errorText(error)}`);
    }
  }
  if (count > 0) {
    debugLog('FolderBackfill', `backfilled ${count} file(s) across ${folders.length} folder(s)`);
  }
  return count;
}
