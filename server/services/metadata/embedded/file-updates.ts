import { errorText } from '../../../lib/error-text';
import { inParallel } from '../../../lib/in-parallel';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import { pathKey } from '../../../lib/path-key';
import { isVideoFile } from '../../library/scanner';
import { checkSourcesFor } from '../../library/sources/source-probe';
import { resolveSourceRoots } from '../../library/sources/workspaces';
import { getDb } from '../../storage/database';
import { forgetUnfinished, listUnfinished, noteUnfinished } from '../../storage/unfinished-work';
import { getEditableMetadata, type MetadataEntry, saveMetadataCacheBatch } from '../metadata-index';
import { getExifTool, type WritableMetadata, writeMetadata } from './exiftool';
import { toWritableMetadata } from './write-back';

/**
 * Brings saved metadata into the files, for which nobody waits. After a large edit that takes minutes, in which the
 * program may end or a drive drop out. So each file is noted until it is written, and the next start goes on.
 */

/** Saves records whose texts go into the files as well. `updateFile` has to follow for each. */
export function saveForFiles(entries: readonly MetadataEntry[]): void {
  getDb().transaction(() => {
    saveMetadataCacheBatch(entries);
    for (const { filePath } of entries) {
      if (!isVideoFile(filePath)) noteUnfinished('write-back', pathKey(filePath), filePath);
    }
  })();
}

/** How many updates of each file have not ended, by path key. */
const openUpdates = new Map<string, number>();

export async function updateFile(filePath: string, metadata: WritableMetadata): Promise<void> {
  const key = pathKey(filePath);
  openUpdates.set(key, (openUpdates.get(key) ?? 0) + 1);
  try {
    await writeMetadata(filePath, metadata);
    // A later edit may wait already, and its note is the same.
    if (openUpdates.get(key) === 1) forgetUnfinished('write-back', key);
  } finally {
    const open = (openUpdates.get(key) ?? 1) - 1;
    if (open > 0) openUpdates.set(key, open);
    else openUpdates.delete(key);
  }
}

const WRITES_AT_ONCE = 4;

/** Writes what the last run did not get to. A file that still cannot be written is given up. */
export async function resumeFileUpdates(): Promise<void> {
  const notes = listUnfinished('write-back');
  if (notes.length === 0) return;
  const checkOf = await checkSourcesFor(resolveSourceRoots(notes.map(({ value }) => value)), { fresh: true });
  debugLog('exif', `${notes.length} file(s) have yet to receive their metadata`);
  await inParallel(notes, WRITES_AT_ONCE, async ({ id, value: filePath }) => {
    if ((checkOf.get(filePath)?.state ?? 'ok') !== 'ok') return;
    // Fails when the program is ending, and the notes that are left stay.
    getExifTool();
    try {
      const stored = getEditableMetadata(filePath);
      if (stored) await updateFile(filePath, toWritableMetadata(stored));
    } catch (error) {
      debugError('exif-write', `EXIF write failed ${filePath}: ${errorText(error)}`);
    }
    if (!openUpdates.has(id)) forgetUnfinished('write-back', id);
  });
}
