import { type QueryClient, queryOptions, useQuery } from '@tanstack/react-query';
import type { FolderContents, FolderEntry } from '../../../common/library/records';
import { folderKey } from '../../../common/paths';
import { callServer, fetchJson } from '../client/api';
import { ALL_FOLDER_CONTENTS } from '../client/queries';
import { isPathWithin } from '../files/paths';
import { parseSourceUnavailable, retryUnlessSourceUnavailable } from '../files/sources';

/** The folders directly in one. A folder that is gone has none; an unplugged drive throws. */
export async function fetchSubfolders(path: string, signal?: AbortSignal): Promise<FolderEntry[]> {
  const address = `/api/folders?path=${encodeURIComponent(path)}&only=folders`;
  const answer = await callServer<Pick<FolderContents, 'folders'>>(address, { signal });
  if (answer.ok) return answer.body?.folders ?? [];
  const unavailable = parseSourceUnavailable(answer, path);
  if (unavailable) throw unavailable;
  return [];
}

/** The paths of the folder and of those down to `depth` levels below it. */
export async function fetchFolderTree(folder: string, depth: number): Promise<string[]> {
  const url = `/api/folder-tree?path=${encodeURIComponent(folder)}&depth=${depth}`;
  return (await fetchJson<{ paths: string[] }>(url)).paths;
}

const subfoldersQuery = (path: string) =>
  queryOptions({
    queryKey: ['subfolders', path],
    queryFn: ({ signal }) => fetchSubfolders(path, signal),
    staleTime: 60_000,
    retry: retryUnlessSourceUnavailable,
  });

export function useSubfolders(path: string, enabled = false) {
  return useQuery({ ...subfoldersQuery(path), enabled: enabled && path !== '' });
}

/**
 * Nobody tells what other computers make on a share, so the tree takes over what the listing of the open folder has met.
 * What it has read itself since `askedAt`, when that listing was asked for, may be newer.
 */
export function noteSubfolders(
  queryClient: QueryClient,
  folder: string,
  subfolders: FolderEntry[],
  askedAt: number,
): void {
  const { queryKey } = subfoldersQuery(folder);
  const readAt = queryClient.getQueryState(queryKey)?.dataUpdatedAt ?? 0;
  if (readAt < askedAt) queryClient.setQueryData(queryKey, subfolders);
}

/** Closed branches of the tree keep their lists; after a move those of the given folders must be right again. */
export function refetchStaleSubfolders(queryClient: QueryClient, folders: readonly string[]): void {
  const keys = new Set(folders.map(folderKey));
  const cached = queryClient.getQueryCache().findAll({ queryKey: ['subfolders'], type: 'inactive' });
  for (const { queryKey, state } of cached) {
    const folder = String(queryKey[1]);
    if (state.data === undefined || !keys.has(folderKey(folder))) continue;
    queryClient.fetchQuery({ ...subfoldersQuery(folder), staleTime: 0 }).catch(() => {});
  }
}

/** Forgets the listings below a folder that has changed, except those on screen. */
export function dropNestedFolderContentsQueries(queryClient: QueryClient, path: string): void {
  queryClient.removeQueries({
    queryKey: ALL_FOLDER_CONTENTS,
    type: 'inactive',
    predicate: ({ queryKey }) => {
      const folder = String(queryKey[1]);
      return isPathWithin(folder, path) && folderKey(folder) !== folderKey(path);
    },
  });
}
