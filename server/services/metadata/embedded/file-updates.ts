import { toWritableMetadata, type WritableMetadata } from '../../../../common/library/writable-metadata';
import { errorText } from '../../../lib/error-text';
import { inParallel } from '../../../lib/in-parallel';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import { isAtOrBelow, pathKey } from '../../../lib/path-key';
import { isVideoFile } from '../../sources/scanner';
import { checkSourcesFor } from '../../sources/source-probe';
import { resolveSourceRoots } from '../../sources/workspaces';
import { getDb } from '../../storage/database';
import { storedForm } from '../../storage/stored-paths';
import { forgetUnfinished, listUnfinished, noteUnfinished } from '../../storage/unfinished-work';
import { getEditableMetadata, type MetadataEntry, saveMetadataCacheBatch } from '../metadata-index';
import { getExifTool, writeMetadata } from './exiftool';

/**
 * Brings saved metadata into the files, for which nobody waits. After a large edit that takes minutes, in which the
 * program may end or a drive drop out. So each file is noted until it is written, and the next start goes on.
 */

/** Saves records whose texts go into the files as well. `updateFile` has to follow for each. */
export function saveForFiles(entries: readonly MetadataEntry[]): void {
  const save = getDb().transaction(() => {
    saveMetadataCacheBatch(entries);
    for (const { filePath } of entries) {
      if (!isVideoFile(filePath)) noteUnfinished('write-back', pathKey(filePath), storedForm(filePath));
    }
  });
  // Waits for another program that writes at this moment, instead of failing half-way.
  save.immediate();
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

/**
 * Lets the notes follow a file or folder to its new place; to be called in the transaction that moves the rows. Edits
 * that were saved while it moved find no file at the old one, so they are brought into the files afterwards.
 */
export function repointFileUpdates(from: string, to: string): void {
  const moved = listUnfinished('write-back').filter(({ value }) => isAtOrBelow(value, from));
  for (const { id, value } of moved) {
    const newPath = to + value.slice(from.length);
    forgetUnfinished('write-back', id);
    noteUnfinished('write-back', pathKey(newPath), newPath);
  }
  if (moved.length > 0) setImmediate(() => void resumeFileUpdates().catch(() => {}));
}

const WRITES_AT_ONCE = 4;

/**
 * Writes what is noted and nobody is writing: what the last run did not get to. A file that cannot be written now
 * either is given up.
 */
export async function resumeFileUpdates(): Promise<void> {
  const notes = listUnfinished('write-back').filter(({ id }) => !openUpdates.has(id));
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
