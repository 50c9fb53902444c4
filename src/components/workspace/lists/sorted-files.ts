import { useMemo } from 'react';
import { useGridEditLock } from '../../../lib/view/grid-edit-lock';
import type { GridViewState } from '../../../lib/view/grid-view-state';
import type { ListedFile } from './filter';
import { fileComparator, isMovedByEdits } from './sort';

export interface OrderView extends Pick<GridViewState, 'sortField' | 'sortDirection' | 'randomSeed'> {
  /** The selection and the active file. */
  chosenPaths: ReadonlySet<string>;
  /** Whatever it is, its change moves also the files that are being edited to where they now belong. */
  orderedFor: unknown;
}

const NO_PATHS: ReadonlySet<string> = new Set();

/** The files in their order. Only those in the editor keep their places, or each save would take them out of sight. */
export function useSortedFiles<File extends ListedFile>(all: File[], view: OrderView): File[] {
  const { sortField, sortDirection, randomSeed, chosenPaths, orderedFor } = view;
  const { locked } = useGridEditLock();
  const edited = (locked || chosenPaths.size === 1) && isMovedByEdits(sortField) ? chosenPaths : NO_PATHS;

  const sorted = useMemo(
    () => all.toSorted(fileComparator(sortField, sortDirection, randomSeed)),
    [all, sortField, sortDirection, randomSeed],
  );
  /** The edited files as they were when the edit began. */
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change begins a new order
  const before = useMemo(() => new Map<string, File>(), [sortField, sortDirection, orderedFor]);

  return useMemo(() => {
    for (const path of before.keys()) if (!edited.has(path)) before.delete(path);
    const files = edited.size === 0 ? [] : all.filter((file) => edited.has(file.path) && isRead(file));
    for (const file of files) if (!before.has(file.path)) before.set(file.path, file);

    const compare = fileComparator(sortField, sortDirection, randomSeed);
    const placedAs = (file: File) => before.get(file.path) ?? file;
    if (files.every((file) => compare(file, placedAs(file)) === 0)) return sorted;
    return all.toSorted((a, b) => compare(placedAs(a), placedAs(b)));
  }, [all, sorted, edited, before, sortField, sortDirection, randomSeed]);
}

/** Until then its place is not its own. */
function isRead({ metadataComplete, __state }: ListedFile): boolean {
  return metadataComplete != null && __state !== 'pending';
}
