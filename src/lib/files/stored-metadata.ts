import { type QueryClient, queryOptions } from '@tanstack/react-query';
import { isMetadataReady, parseMinKeywords } from '../../../common/library/metadata-text';
import type { EffectiveMetadata, FolderContents, PatchedFile } from '../../../common/library/records';
import type { ShootDateReport } from '../../../common/library/shoot-date';
import type { ReleaseChoices, WritableMetadata } from '../../../common/library/writable-metadata';
import { SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import { callServer, fetchJson, ServerError } from '../client/api';
import { folderContentsKey } from '../client/queries';
import { settingsQuery } from '../settings/settings';
import { invalidateFolderContentsOf } from './files';
import { parentFolderOf } from './paths';
import { parseSourceUnavailable } from './sources';

/** What the server keeps of a file, read and written. */

export const metadataQuery = (path: string) =>
  queryOptions({
    queryKey: ['metadata', path],
    queryFn: ({ signal }) => fetchFileMetadata(path, signal),
    staleTime: 60_000,
    // Who waits for a file that cannot be read should be told so, not after three more tries.
    retry: false,
    enabled: path !== '',
  });

async function fetchFileMetadata(path: string, signal?: AbortSignal): Promise<EffectiveMetadata> {
  const answer = await callServer<EffectiveMetadata>(`/api/metadata?path=${encodeURIComponent(path)}`, {
    signal,
  });
  if (answer.ok && answer.body) return answer.body;
  throw parseSourceUnavailable(answer, path) ?? new ServerError(answer, 'Failed to fetch metadata');
}

/** Of the record only the edited fields are stored: another page may have changed the others. */
export async function saveFileMetadata(
  path: string,
  fields: Omit<WritableMetadata, keyof ReleaseChoices>,
  edited: readonly (keyof WritableMetadata)[],
): Promise<EffectiveMetadata> {
  const answer = await callServer<EffectiveMetadata>('/api/metadata', {
    method: 'PUT',
    body: { path, ...fields, edited },
  });
  if (answer.ok && answer.body) return answer.body;
  throw parseSourceUnavailable(answer, path) ?? new ServerError(answer, 'Failed to save metadata');
}

/** For a page that goes away: nobody hears the answer. */
export function sendMetadataAndLeave(
  path: string,
  fields: WritableMetadata,
  edited: readonly (keyof WritableMetadata)[],
): void {
  const body = { path, ...fields, edited };
  callServer('/api/metadata', { method: 'PUT', body, keepalive: true }).catch(() => {});
}

/** Changes the named fields of all files, or of none when one of them fails. */
export async function patchFiles(
  paths: readonly string[],
  patch: Partial<WritableMetadata>,
): Promise<PatchedFile[]> {
  const answer = await callServer<{ results: PatchedFile[] }>('/api/metadata/batch', {
    method: 'PATCH',
    body: { paths, patch },
  });
  if (answer.ok && answer.body) return answer.body.results;
  throw parseSourceUnavailable(answer) ?? new ServerError(answer, 'Batch patch failed');
}

export async function saveShotSpeed(paths: readonly string[], shotSpeed: string): Promise<void> {
  await fetchJson('/api/metadata/shot-speed', { method: 'POST', body: { paths, shotSpeed } });
}

export function fetchShootDate(path: string, signal: AbortSignal): Promise<ShootDateReport> {
  return fetchJson(`/api/files/shoot-date?path=${encodeURIComponent(path)}`, { signal });
}

/** A read that began before a save ended would bring the old record back. Wait for this before showing the new one. */
export function cancelReads(queryClient: QueryClient, paths: Iterable<string>): Promise<void> {
  const stale = new Set<unknown>(paths);
  return queryClient.cancelQueries({
    queryKey: ['metadata'],
    predicate: ({ queryKey }) => stale.has(queryKey[1]),
  });
}

type SavedListener = (paths: string[]) => void;
const savedListeners = new Set<SavedListener>();

/** For views that hold records of their own, as search results do. Hears of every file that was saved. */
export function onMetadataSaved(listener: SavedListener): () => void {
  savedListeners.add(listener);
  return () => void savedListeners.delete(listener);
}

/** Shows one saved file wherever it is listed, without reading a listing of thousands again for each keyword. */
export function announceSavedRecord(queryClient: QueryClient, path: string, record: EffectiveMetadata): void {
  const key = folderContentsKey(parentFolderOf(path));
  const { data: listing, fetchStatus } = queryClient.getQueryState<FolderContents>(key) ?? {};
  const at = listing?.files.findIndex((file) => file.path === path) ?? -1;
  // A listing that is on its way would bring the old texts back.
  if (!listing || at < 0 || fetchStatus === 'fetching') {
    announceSaved(queryClient, [path]);
    return;
  }

  const { title, description, keywords, editorial, aiGenerated, illustration } = record;
  const stored = queryClient.getQueryData(settingsQuery.queryKey)?.readyMinKeywords ?? null;
  const minKeywords = parseMinKeywords(stored, Number(SETTINGS_DEFAULTS.readyMinKeywords));
  const files = listing.files.with(at, {
    ...listing.files[at]!,
    title,
    description,
    keywords,
    keywordCount: keywords.length,
    metadataComplete: isMetadataReady(record, minKeywords),
    editorial,
    aiGenerated,
    illustration,
  });
  queryClient.setQueryData(key, { ...listing, files });
  for (const listener of savedListeners) listener([path]);
}

/** Lets everybody who shows the files read them again. */
export function announceSaved(queryClient: QueryClient, paths: readonly string[]): void {
  invalidateFolderContentsOf(queryClient, paths);
  for (const listener of savedListeners) listener([...paths]);
}
