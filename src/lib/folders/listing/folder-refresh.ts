import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { onServerEventsResumed, subscribeServerEvents } from '../../client/event-bus';
import { folderContentsKey } from '../../client/queries';
import { dropNestedFolderContentsQueries } from '../subfolders';

/** What changes elsewhere and shows in the open folder. */
export const FOLDER_REFETCH_EVENT_TYPES: ReadonlySet<unknown> = new Set([
  'folder:changed',
  'status:changed',
  'status:cleared',
  'status:fileids',
  'approval:changed',
]);

const QUIET_MS = 300;

/** Reads the open folder again when the server tells of changes, once for a burst of them. */
export function useFolderStatusRefetch(folder: string | null): void {
  const queryClient = useQueryClient();
  useEffect(() => {
    if (!folder) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const refetch = () => {
      // A listing that is on its way may arrive: news in quick succession would else keep a slow one from
      // ever being shown. What it misses comes with the next poll.
      void queryClient.invalidateQueries({ queryKey: folderContentsKey(folder) }, { cancelRefetch: false });
    };
    const unsubscribe = subscribeServerEvents('status', (event) => {
      if (!FOLDER_REFETCH_EVENT_TYPES.has(event?.type)) return;
      clearTimeout(timer);
      timer = setTimeout(refetch, QUIET_MS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [queryClient, folder]);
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
