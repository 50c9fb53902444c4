import { type Query, type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { StatusEvent } from '../../../common/events';
import { subscribeServerEvents } from '../client/event-bus';
import { readHistorySoon } from '../folders/listing/folder-refresh';
import { useLatest } from '../view/use-latest';
import { noteOwnWrites } from './own-writes';
import { hasNormalizedPath, parentFolderOf, toNormalizedPathSet } from './paths';
import { tellSaved } from './stored-metadata';

type Listener = (paths: readonly string[]) => void;
const listeners = new Set<Listener>();

/** For views that hold records outside the query cache. Hears also of what this page has saved. */
export function onMetadataNews(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Shows what other pages and the AI save. What is being edited here stays, for it lies over the stored record. */
export function useMetadataNews(): void {
  const queryClient = useQueryClient();
  useEffect(() => subscribeServerEvents('status', (event) => takeNews(queryClient, event)), [queryClient]);
}

function takeNews(queryClient: QueryClient, event: StatusEvent | undefined): void {
  if (event?.type === 'files:left') forgetRecords(queryClient, event.paths);
  if (event?.type === 'files:rewritten') noteOwnWrites(event.paths);
  if (event?.type === 'hints:changed') {
    for (const key of ['folder-data', 'shoot-date']) void queryClient.invalidateQueries({ queryKey: [key] });
  }
  if (event?.type !== 'metadata:saved' && event?.type !== 'files:came') return;
  noteOwnWrites(event.paths, event.type === 'files:came');
  if (event.type === 'files:came') void readHistorySoon(queryClient);
  void queryClient.invalidateQueries(recordsOf(event.paths));
  for (const listener of listeners) listener(event.paths);
  tellSaved(event.paths);
}

/** The next photo of that path must not show up with the texts of this one. */
function forgetRecords(queryClient: QueryClient, paths: readonly string[]): void {
  const records = recordsOf(paths);
  queryClient.removeQueries({ ...records, type: 'inactive' });
  // An open editor keeps what it shows until it closes: somebody may be typing.
  void queryClient.invalidateQueries({ ...records, refetchType: 'none' });
}

/**
 * For a question about files, which is to go when one of them leaves its path or another file comes there: the answer
 * would concern that one.
 */
export function useFileMoves(
  type: 'files:left' | 'files:came',
  files: readonly { path: string }[] | undefined,
  onMove: () => void,
): void {
  const latest = useLatest(onMove);
  useEffect(() => {
    if (!files) return;
    return subscribeServerEvents('status', (event) => {
      if (event?.type !== type) return;
      const isNamed = isNamedBy(event.paths);
      if (files.some(({ path }) => isNamed(path))) latest.current();
    });
  }, [type, files]);
}

/** Tells of a file whether it is one of these, or lies in one of these folders. */
function isNamedBy(paths: readonly string[]): (path: string) => boolean {
  const named = toNormalizedPathSet(paths);
  return function isNamed(path): boolean {
    const folder = parentFolderOf(path);
    return hasNormalizedPath(named, path) || (folder !== path && isNamed(folder));
  };
}

/** The cached ones of these files, and of all in these folders. */
function recordsOf(paths: readonly string[]) {
  const isNamed = isNamedBy(paths);
  return {
    queryKey: ['metadata'],
    predicate: ({ queryKey: [, path] }: Query) => typeof path === 'string' && isNamed(path),
  };
}
