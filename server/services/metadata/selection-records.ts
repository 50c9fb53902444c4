import { dirname } from 'node:path';
import type { FileRecord, FolderFlags, ImageMetadata, ReadMark } from '../../../common/library/records';
import { normalizePath } from '../../../common/paths';
import { createSlotPool } from '../../../common/slot-pool';
import { inTurns } from '../../lib/turns/in-turns';
import { sourceReadGate } from '../sources/source-read-gate';
import { moveMark } from '../storage/moved-files';
import { storedForm } from '../storage/stored-paths';
import { readMetadataToEdit } from './embedded/embedded-import';
import { getFolderFlags, resolveImageFlagsFromData } from './folder-flags';
import { batchGetEditableMetadata } from './metadata-index';

const imports = createSlotPool(16);

/**
 * The records of files that are to be edited together. The index is the truth for all that can be edited, so only
 * files that it does not know are opened. Those of them that cannot be read are left out.
 */
export async function readRecords(filePaths: readonly string[]): Promise<FileRecord[]> {
  const recordOf = recordMaker();
  const records: FileRecord[] = [];
  for await (const paths of inTurns(filePaths)) {
    const marks = paths.map(moveMark);
    const rows = batchGetEditableMetadata(paths);
    const found = await Promise.all(
      paths.map((path) => rows.get(normalizePath(path)) ?? imports.run(() => importRecord(path))),
    );
    for (const [at, metadata] of found.entries()) {
      if (metadata) records.push(recordOf(paths[at]!, metadata, marks[at]!));
    }
  }
  return records;
}

/** Adds what the types of the folders make of the files. Each folder is asked once. */
export function recordMaker(): (path: string, metadata: ImageMetadata, readAt: ReadMark) => FileRecord {
  const flagsOfFolders = new Map<string, FolderFlags>();
  return (path, metadata, readAt) => {
    const folder = dirname(storedForm(path));
    const flags = flagsOfFolders.get(folder) ?? getFolderFlags(folder);
    flagsOfFolders.set(folder, flags);
    return { path, metadata: { ...metadata, ...resolveImageFlagsFromData(metadata, flags), readAt } };
  };
}

async function importRecord(path: string): Promise<ImageMetadata | null> {
  if (await sourceReadGate(path)) return null;
  return readMetadataToEdit(path).catch(() => null);
}
