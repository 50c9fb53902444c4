import type { MetadataReadiness, TreeScanRecord } from '../../../common/library/records';
import { fetchJson } from '../client/api';
import { streamRecords } from '../client/ndjson';

/* What the server does with the metadata of many files at once. */

/** Has the files read, and tells of each whether its metadata is complete. */
export function streamReadiness(
  paths: readonly string[],
  signal: AbortSignal,
  onFile: (readiness: MetadataReadiness) => void,
  onAnswer?: (status: number) => void,
): Promise<void> {
  return streamRecords('/api/metadata/scan', { paths }, signal, onFile, onAnswer);
}

/** Has every file in and below the folder read. */
export function scanTree(
  path: string,
  signal: AbortSignal,
  onRecord: (record: TreeScanRecord) => void,
): Promise<void> {
  return streamRecords('/api/metadata/scan-all', { path }, signal, onRecord);
}

export async function refreshFolderMetadata(path: string): Promise<void> {
  await fetchJson('/api/metadata/refresh-folder', { method: 'POST', body: { path } });
}

interface Replacement {
  folder: string;
  find: string;
  replace: string;
  /** The fields to look in. */
  scope: string[];
  caseSensitive: boolean;
}

export function replaceInMetadata(replacement: Replacement): Promise<{ updatedCount: number }> {
  return fetchJson('/api/metadata/search-replace', { method: 'POST', body: replacement });
}
