import type { FileRecord } from '../../../common/library/records';
import { fetchJson } from '../client/api';

/** Files that cannot be read are left out. */
export async function fetchRecords(paths: readonly string[], signal: AbortSignal): Promise<FileRecord[]> {
  const options = { method: 'POST', body: { paths }, signal } as const;
  return (await fetchJson<{ results: FileRecord[] }>('/api/metadata/read', options)).results;
}
