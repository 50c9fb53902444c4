import type { FileNumbers } from '../../../common/library/file-numbers';
import type { QuickSearchResult, SearchEnrichResponse } from '../../../common/library/search';
import { type Answer, callServer, fetchJson } from '../client/api';

export function quickSearch(query: string, signal: AbortSignal): Promise<{ results?: QuickSearchResult[] }> {
  return fetchJson(`/api/search?q=${encodeURIComponent(query)}`, { signal });
}

/**
 * The full records of hits, in the order of the paths. With numbers, those that have left their path are missing.
 * What is to be submitted is read first, if the server does not know it yet.
 */
export function fetchHitRecords(
  paths: readonly string[],
  { numbers, toSubmit }: { numbers?: FileNumbers; toSubmit?: boolean } = {},
): Promise<SearchEnrichResponse> {
  return fetchJson('/api/search/enrich', { method: 'POST', body: { paths, numbers, toSubmit } });
}

interface Existence {
  folderExists: boolean;
  missingFiles: string[];
}

export function checkExistence(folder: string, files: readonly string[]): Promise<Answer<Existence>> {
  return callServer('/api/search/folder-existence', { method: 'POST', body: { folder, files } });
}
