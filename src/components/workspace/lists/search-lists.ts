import { useMemo } from 'react';
import { parentFolderOf } from '../../../lib/files/paths';
import {
  type FileCounts,
  type ListView,
  type NarrowedFiles,
  useCounts,
  useNarrowedFiles,
} from './file-lists';
import type { GridFile } from './grid-file';
import type { FileGroup } from './grid-rows';

/** What the search tab adds to the view. */
export interface SearchListView {
  /** Folders whose files are left out. */
  ignoredFolders: ReadonlySet<string>;
  groupByFolder: boolean;
  /** The folders of the search's answer, in its order. */
  folderGroups: readonly { folder: string }[];
  sortFoldersByPath: boolean;
  /** Only their groups are shown, unless there are none. */
  selectedFolders: ReadonlySet<string>;
}

export interface SearchLists extends NarrowedFiles<GridFile>, FileCounts {
  /** Undefined while the results are not grouped. */
  groups: FileGroup[] | undefined;
}

/** The results as the search tab shows them. `files` has them in the order on screen, group after group. */
export function useSearchLists(results: GridFile[], view: ListView, search: SearchListView): SearchLists {
  const { ignoredFolders, groupByFolder, folderGroups, sortFoldersByPath, selectedFolders } = search;
  const kept = useMemo(
    () =>
      ignoredFolders.size === 0
        ? results
        : results.filter(({ path }) => !ignoredFolders.has(parentFolderOf(path))),
    [results, ignoredFolders],
  );
  const narrowed = useNarrowedFiles(kept, view);
  const groups = useMemo(() => {
    if (!groupByFolder || narrowed.files.length === 0) return undefined;
    const folders = folderGroups.map(({ folder }) => folder);
    const inOrder = groupFiles(narrowed.files, sortFoldersByPath ? folders.sort(byPath) : folders);
    return selectedFolders.size === 0 ? inOrder : inOrder.filter(({ folder }) => selectedFolders.has(folder));
  }, [narrowed.files, groupByFolder, folderGroups, sortFoldersByPath, selectedFolders]);
  const files = useMemo(
    () => (groups ? groups.flatMap((group) => group.files) : narrowed.files),
    [groups, narrowed.files],
  );
  return { ...narrowed, ...useCounts(files), files, groups };
}

const byPath = new Intl.Collator().compare;

/** The given folders first; those that the search did not name follow as they turn up. */
function groupFiles(files: readonly GridFile[], folders: readonly string[]): FileGroup[] {
  const filesOf = new Map<string, GridFile[]>(folders.map((folder) => [folder, []]));
  for (const file of files) {
    const folder = parentFolderOf(file.path);
    const group = filesOf.get(folder);
    if (group) group.push(file);
    else filesOf.set(folder, [file]);
  }
  return [...filesOf]
    .filter(([, group]) => group.length > 0)
    .map(([folder, group]) => ({ folder, count: group.length, files: group }));
}
