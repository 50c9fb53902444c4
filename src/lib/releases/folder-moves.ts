/* A renamed model takes its folder along. The server repoints what is stored; the editors, what they hold. */
import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { type FolderMove, repointDocuments } from '../../../common/releases/documents';
import { subscribeServerEvents } from '../client/event-bus';
import { GETTY_RELEASE_DOCS_QUERY_KEY } from './release-lists';

const listeners = new Set<(move: FolderMove) => void>();

export function onFolderMove(listener: (move: FolderMove) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** The server has rewritten the paths in the files' records; a save from a cached one would bring the old back. */
export function followFolderMove(queryClient: QueryClient, move: FolderMove): void {
  for (const listener of listeners) listener(move);
  const queryKey = ['metadata'];
  for (const [key, record] of queryClient.getQueriesData<{ gettyReleaseDocs?: string[] }>({ queryKey })) {
    const moved = record && afterFolderMove(record, move);
    if (moved !== record) queryClient.setQueryData(key, moved);
  }
  // A read that is on its way may have begun before the move.
  void queryClient.invalidateQueries({ queryKey });
  void queryClient.invalidateQueries({ queryKey: GETTY_RELEASE_DOCS_QUERY_KEY });
}

/** Follows a model that is renamed in another window or on another device. Once for a page. */
export function useReleaseFolderMoves(): void {
  const queryClient = useQueryClient();
  useEffect(
    () =>
      subscribeServerEvents('status', (event) => {
        if (event?.type === 'releases:folder-moved') followFolderMove(queryClient, event);
      }),
    [queryClient],
  );
}

/** The very same fields when none of their documents has moved. */
export function afterFolderMove<Fields extends { gettyReleaseDocs?: string[] }>(
  fields: Fields,
  move: FolderMove,
): Fields {
  const chosen = fields.gettyReleaseDocs ?? [];
  const gettyReleaseDocs = repointDocuments(chosen, move);
  return gettyReleaseDocs.every((path, at) => path === chosen[at]) ? fields : { ...fields, gettyReleaseDocs };
}
