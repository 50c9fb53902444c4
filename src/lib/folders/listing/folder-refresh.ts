import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { sleep } from '../../../../common/within';
import { onServerEventsResumed, subscribeServerEvents } from '../../client/event-bus';
import { ALL_FOLDER_CONTENTS, SUBMISSION_HISTORY } from '../../client/queries';
import { dropNestedFolderContentsQueries } from '../subfolders';

/** What changes elsewhere and shows in the open folder. */
export const FOLDER_REFETCH_EVENT_TYPES: ReadonlySet<unknown> = new Set([
  'folder:changed',
  'status:changed',
  'status:cleared',
  'status:fileids',
  'approval:changed',
]);

/** What changes together is read together. */
const GATHER_MS = 300;

/** After a read, rest this many times as long as it took: each has the page sort, filter and count the files again. */
const REST_FACTOR = 10;
const LONGEST_REST_MS = 3000;

/**
 * Has what is shown read again after news that may come many times a second, as while the AI describes a shoot. No read
 * is broken off for the next one, or none of a large folder would ever arrive.
 */
function soonReader(queryKey: readonly string[]): (queryClient: QueryClient) => Promise<void> {
  const withNews = new WeakSet<QueryClient>();
  const atWork = new WeakSet<QueryClient>();
  return async (queryClient) => {
    withNews.add(queryClient);
    if (atWork.has(queryClient)) return;
    atWork.add(queryClient);
    await sleep(GATHER_MS);
    while (withNews.delete(queryClient)) {
      // The read that is under way may have begun before the news.
      const isUnderWay = queryClient.isFetching({ queryKey, type: 'active' }) > 0;
      if (isUnderWay) withNews.add(queryClient);
      const begun = Date.now();
      await queryClient.invalidateQueries({ queryKey }, { cancelRefetch: false });
      const rest = Math.min((Date.now() - begun) * REST_FACTOR, LONGEST_REST_MS);
      await sleep(Math.max(GATHER_MS, rest));
    }
    atWork.delete(queryClient);
  };
}

export const readListingsSoon = soonReader(ALL_FOLDER_CONTENTS);
export const readHistorySoon = soonReader(SUBMISSION_HISTORY);

/** Reads the open folder again when the server tells of changes, and when the window comes back into view. */
export function useFolderStatusRefetch(folder: string | null): void {
  const queryClient = useQueryClient();
  useEffect(() => {
    if (!folder) return;
    return subscribeServerEvents('status', (event) => {
      if (FOLDER_REFETCH_EVENT_TYPES.has(event?.type)) void readListingsSoon(queryClient);
    });
  }, [queryClient, folder]);
  useEffect(() => {
    const onVisibility = () => {
      if (document.hidden) return;
      void queryClient.invalidateQueries({ queryKey: ALL_FOLDER_CONTENTS }, { cancelRefetch: false });
    };
    document.addEventListener('visibilitychange', onVisibility);
    return () => document.removeEventListener('visibilitychange', onVisibility);
  }, [queryClient]);
}

/** Reads the folder tree's lists again when folders come, go or move, and everything after a server's absence. */
export function useSubfolderInvalidation(): void {
  const queryClient = useQueryClient();
  useEffect(
    () =>
      subscribeServerEvents('folders', (event) => {
        if (event?.type !== 'folder:changed' || !event.parentPath) return;
        void queryClient.invalidateQueries({ queryKey: ['subfolders', event.parentPath] });
        dropNestedFolderContentsQueries(queryClient, event.parentPath);
      }),
    [queryClient],
  );
  useEffect(() => onServerEventsResumed(() => void queryClient.invalidateQueries()), [queryClient]);
}
