import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { FolderEntry, WorkspaceListEntry } from '../../../../../common/library/records';
import { fileNameOf, isPathWithin, parentFolderOf, segmentsOf } from '../../../../lib/files/paths';
import { fetchFolderTree, fetchSubfolders } from '../../../../lib/folders/subfolders';

type SubfolderLists = ReadonlyMap<string, readonly FolderEntry[]>;

/** Lists arrive by the dozen when many folders are open; the tree is laid out anew for all of them at once. */
const GATHER_MS = 16;

/**
 * Every list of subfolders that was ever loaded, by the path of its folder. The rows in view ask for the lists
 * (and ask again); those out of view keep theirs, or the tree would collapse above the reader.
 */
export function useSubfolderLists(): SubfolderLists {
  const queryClient = useQueryClient();
  const [lists, setLists] = useState(() => cachedLists(queryClient));
  useEffect(() => {
    const news = new Map<string, readonly FolderEntry[] | undefined>();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const takeOver = () => {
      timer = undefined;
      const changes = new Map(news);
      news.clear();
      setLists((previous) => withChanges(previous, changes));
    };
    const unsubscribe = queryClient.getQueryCache().subscribe((event) => {
      if (event.type !== 'updated' || event.query.queryKey[0] !== 'subfolders') return;
      const { query, action } = event;
      const list = query.state.data as FolderEntry[] | undefined;
      const hasArrived = action.type === 'success';
      // A closed folder that may no longer be empty must be possible to open again.
      const isDoubtful = action.type === 'invalidate' && !query.isActive() && list?.length === 0;
      if (!hasArrived && !isDoubtful) return;
      news.set(String(query.queryKey[1]), hasArrived ? list : undefined);
      timer ??= setTimeout(takeOver, GATHER_MS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [queryClient]);
  return lists;
}

function withChanges(
  lists: SubfolderLists,
  changes: ReadonlyMap<string, readonly FolderEntry[] | undefined>,
): SubfolderLists {
  if ([...changes].every(([path, list]) => lists.get(path) === list)) return lists;
  const next = new Map(lists);
  for (const [path, list] of changes) {
    if (list) next.set(path, list);
    else next.delete(path);
  }
  return next;
}

function cachedLists(queryClient: QueryClient): SubfolderLists {
  const lists = queryClient.getQueriesData<FolderEntry[]>({ queryKey: ['subfolders'] });
  return new Map(lists.flatMap(([[, path], list]) => (list ? [[String(path), list]] : [])));
}

const LEVELS = 4;

/**
 * The folder and what lies up to four levels below it. One answer stands for the lists of all of them; each row
 * asking for its own would keep the server busy for minutes.
 */
export async function loadFoldersBelow(queryClient: QueryClient, folder: string): Promise<string[]> {
  const paths = await fetchFolderTree(folder, LEVELS);
  const complete = paths.filter((path) => segmentsOf(path).length < segmentsOf(folder).length + LEVELS);
  const lists = new Map<string, FolderEntry[]>(complete.map((path) => [path, []]));
  for (const path of paths) {
    if (path !== folder) lists.get(parentFolderOf(path))?.push({ name: fileNameOf(path), path });
  }
  for (const [path, list] of lists) {
    queryClient.setQueryData(['subfolders', path], list.sort(byName));
  }
  return paths;
}

/** More single lists than this are slower than everything below the workspace in one answer. */
const MANY_LISTS = 100;

/**
 * Loads at once what stood open when the page was left; true when that is done. Only then is the tree as long as
 * it was, and a place in it can be found again.
 */
export function useOpenFoldersLoaded(
  workspaces: readonly WorkspaceListEntry[],
  openFolders: ReadonlySet<string>,
): boolean {
  const queryClient = useQueryClient();
  const [loaded, setLoaded] = useState(false);
  const known = workspaces.length > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: later the rows that are opened load their own
  useEffect(() => {
    if (!known) return;
    const roots = workspaces.filter(({ path, accessible }) => accessible && openFolders.has(path));
    const loads = roots.map(({ path }) => {
      const open = [...openFolders].filter((folder) => isPathWithin(folder, path));
      return open.length > MANY_LISTS ? loadFoldersBelow(queryClient, path) : loadLists(queryClient, open);
    });
    let timer: ReturnType<typeof setTimeout> | undefined;
    void Promise.allSettled(loads).then(() => {
      timer = setTimeout(() => setLoaded(true), 2 * GATHER_MS);
    });
    return () => clearTimeout(timer);
  }, [known]);
  return loaded;
}

function loadLists(queryClient: QueryClient, folders: readonly string[]): Promise<unknown> {
  const loads = folders.map((folder) =>
    queryClient.ensureQueryData({
      queryKey: ['subfolders', folder],
      queryFn: ({ signal }) => fetchSubfolders(folder, signal),
    }),
  );
  return Promise.allSettled(loads);
}

const collator = new Intl.Collator();

function byName(a: FolderEntry, b: FolderEntry): number {
  return collator.compare(a.name, b.name);
}
