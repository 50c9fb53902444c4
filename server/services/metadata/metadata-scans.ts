import { isMetadataReady } from '../../../common/library/metadata-text';
import type { MetadataReadiness, TreeScanRecord } from '../../../common/library/records';
import { normalizePath } from '../../../common/paths';
import { isOnlyInCloud } from '../../lib/entries';
import { debugLog } from '../../lib/logger/debug-log';
import { inTurns } from '../../lib/turns/in-turns';
import { createDriveSlots } from '../sources/drive-slots';
import { scanFolderRecursive } from '../sources/scanner';
import { readMetadataGroup } from './embedded/embedded-import';
import { batchCheckMetadataStatus, findEmptyFiles } from './metadata-index';
import { resolveReadyMinKeywords } from './readiness';

/* Both scans import the files that the index does not know yet, and store each group of them together. */

const READS_AT_ONCE = 8;
const TREE_READS_AT_ONCE = 16;
const TREE_READ_TIMEOUT_MS = 10_000;

/** A file that was empty may have its content by now. */
function readinessOfImported(filePaths: readonly string[]): Map<string, boolean> {
  const readiness = batchCheckMetadataStatus(filePaths);
  for (const key of findEmptyFiles(filePaths)) readiness.delete(key);
  return readiness;
}

/** Tells of every file whether its metadata is ready to submit, first of those that the index knows. */
export async function scanReadiness(
  filePaths: readonly string[],
  send: (records: readonly MetadataReadiness[]) => void,
): Promise<void> {
  debugLog('scan', `scan request: ${filePaths.length} paths`);
  const minKeywords = resolveReadyMinKeywords();
  const unknown: string[] = [];
  for await (const slice of inTurns(filePaths)) {
    const readiness = readinessOfImported(slice);
    const known: MetadataReadiness[] = [];
    for (const path of slice) {
      const complete = readiness.get(normalizePath(path));
      if (complete === undefined) unknown.push(path);
      else known.push({ path, complete });
    }
    send(known);
  }
  for await (const group of inTurns(unknown, READS_AT_ONCE)) {
    const records = await readMetadataGroup(group, { inBackground: true });
    const readinessOf = async (path: string, index: number) => {
      const isReady = isMetadataReady(records[index]!, minKeywords);
      return { path, complete: isReady || ((await isOnlyInCloud(path)) ? null : false) };
    };
    send(await Promise.all(group.map(readinessOf)));
  }
  debugLog('scan', `scan complete: ${filePaths.length} paths, ${unknown.length} read`);
}

/** Brings a whole folder tree into the index. A read that takes too long counts as an error, but goes on. */
export async function scanTree(
  folderPath: string,
  send: (records: readonly TreeScanRecord[]) => void,
): Promise<void> {
  debugLog('scan', `scan request: all of ${folderPath}`);
  const unknown: string[] = [];
  let skipped = 0;
  let folders = 0;
  for await (const { files } of scanFolderRecursive(folderPath)) {
    folders += 1;
    const known = readinessOfImported(files);
    for (const path of files) {
      if (known.has(normalizePath(path))) skipped += 1;
      else unknown.push(path);
    }
  }
  const total = unknown.length;
  send([{ type: 'count', total, skipped, folders }]);

  let scanned = 0;
  let errors = 0;
  // What is left behind keeps its slot, or a share that does not answer would soon hold all threads.
  const slots = createDriveSlots(TREE_READS_AT_ONCE);
  const options = { timeoutMs: TREE_READ_TIMEOUT_MS, inBackground: true, slots };
  for await (const group of inTurns(unknown, TREE_READS_AT_ONCE)) {
    const records = await readMetadataGroup(group, options);
    scanned += group.length;
    errors += records.filter((record) => record === null).length;
    send([{ type: 'progress', scanned, total, errors }]);
  }
  debugLog('scan', `scan complete: ${total} paths read, ${skipped} known`);
  send([{ type: 'done', total, skipped }]);
}
