import { dirname } from 'node:path';
import type { FileRecord, FolderFlags, IndexedMetadata } from '../../../common/library/records';
import { inTurns } from '../../lib/turns/in-turns';
import { createDriveSlots } from '../sources/drive-slots';
import { sourceReadGate } from '../sources/source-read-gate';
import { storedForm } from '../storage/stored-paths';
import { readMetadataToEdit } from './embedded/embedded-import';
import { getFolderFlags, resolveImageFlagsFromData } from './folder-flags';
import { batchGetEditableMetadata } from './metadata-index';

const imports = createDriveSlots(16);

/**
 * The records of files that are to be edited together. The index is the truth for all that can be edited, so only
 * files that it does not know are opened. Those of them that cannot be read are left out.
 */
export async function readRecords(filePaths: readonly string[]): Promise<FileRecord[]> {
  const recordOf = recordMaker();
  const records: FileRecord[] = [];
  for await (const paths of inTurns(filePaths)) {
    const rows = batchGetEditableMetadata(paths);
    const found = await Promise.all(
      paths.map((path, at) => rows[at] ?? imports.run(path, () => importRecord(path))),
    );
    for (const [at, metadata] of found.entries()) {
      if (metadata) records.push(recordOf(paths[at]!, metadata));
    }
  }
  return records;
}

/** Adds what the types of the folders make of the files. Each folder is asked once. */
export function recordMaker(): (path: string, metadata: IndexedMetadata) => FileRecord {
  const flagsOfFolders = new Map<string, FolderFlags>();
  return (path, metadata) => {
    const folder = dirname(storedForm(path));
    const flags = flagsOfFolders.get(folder) ?? getFolderFlags(folder);
    flagsOfFolders.set(folder, flags);
    return { path, metadata: { ...metadata, ...resolveImageFlagsFromData(metadata, flags) } };
  };
}

async function importRecord(path: string): Promise<IndexedMetadata | null> {
  if (await sourceReadGate(path)) return null;
  return readMetadataToEdit(path).catch(() => null);
}
