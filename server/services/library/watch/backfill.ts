import { errorText } from '../../../lib/error-text';
import { debugLog } from '../../../lib/logger/debug-log';
import { readMetadataGroup } from '../../metadata/embedded/embedded-import';
import { scanFolderRecursive } from '../../sources/scanner';

/** Files read at the same time. */
const BATCH = 16;
/** A file that takes longer is left behind, and registered when its read ends. */
const FILE_TIMEOUT_MS = 10_000;

/** Makes sure that the index knows these files as they are now. */
export async function registerFiles(paths: readonly string[]): Promise<void> {
  for (let start = 0; start < paths.length; start += BATCH) {
    await readMetadataGroup(paths.slice(start, start + BATCH), { timeoutMs: FILE_TIMEOUT_MS });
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
