import { useEffect, useMemo, useRef } from 'react';
import { onOwnWrites } from '../../../lib/files/own-writes';
import { hasNormalizedPath, toNormalizedPathSet } from '../../../lib/files/paths';
import { useGridEditLock } from '../../../lib/view/grid-edit-lock';
import type { GridViewState } from '../../../lib/view/grid-view-state';
import type { ListedFile } from './filter';
import { fileComparator, isMovedByEdits } from './sort';

export interface OrderView extends Pick<GridViewState, 'sortField' | 'sortDirection' | 'randomSeed'> {
  /** The selection and the active file. */
  chosenPaths: ReadonlySet<string>;
  /** Whatever it is, its change moves all files to where they now belong. */
  orderedFor: unknown;
  /** Files that are in hand come before the others, each as long as it is. */
  workFirst?: boolean;
}

const NO_PATHS: ReadonlySet<string> = new Set();

/**
 * The files in their order. Those in the editor keep their places, or each save would take them out of sight, and so does
 * what Corvalo has written into since: else a file would come under a click that is meant for another.
 */
export function useSortedFiles<File extends ListedFile>(all: File[], view: OrderView): File[] {
  const { sortField, sortDirection, randomSeed, chosenPaths, orderedFor, workFirst } = view;
  const { locked } = useGridEditLock();
  const isMovable = isMovedByEdits(sortField);
  const edited = (locked || chosenPaths.size === 1) && isMovable ? chosenPaths : NO_PATHS;

  const sorted = useMemo(
    () => all.toSorted(fileComparator(sortField, sortDirection, randomSeed)),
    [all, sortField, sortDirection, randomSeed],
  );
  /** The edited files as they were when the edit began, and the written ones as they were before. */
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change begins a new order
  const before = useMemo(
    () => ({ edit: new Map<string, File>(), write: new Map<string, File>() }),
    [sortField, sortDirection, orderedFor],
  );
  useWrittenFiles(all, before);

  const files = useMemo(() => {
    for (const path of before.edit.keys()) if (!edited.has(path)) before.edit.delete(path);
    const files = edited.size === 0 ? [] : all.filter((file) => edited.has(file.path) && isRead(file));
    for (const file of files) if (!before.edit.has(file.path)) before.edit.set(file.path, file);
    if (isMovable && before.write.size > 0) files.push(...all.filter(({ path }) => before.write.has(path)));

    const compare = fileComparator(sortField, sortDirection, randomSeed);
    const placedAs = (file: File) => before.write.get(file.path) ?? before.edit.get(file.path) ?? file;
    if (files.every((file) => compare(file, placedAs(file)) === 0)) return sorted;
    return all.toSorted((a, b) => compare(placedAs(a), placedAs(b)));
  }, [all, sorted, edited, before, isMovable, sortField, sortDirection, randomSeed]);
  return useMemo(
    () => (workFirst ? files.toSorted((a, b) => Number(isInHand(b)) - Number(isInHand(a))) : files),
    [files, workFirst],
  );
}

/** What only waits stays in its place: else each file that is done would move all others. */
export function isInHand({ processingState }: Pick<ListedFile, 'processingState'>): boolean {
  return processingState === 'processing' || processingState === 'submitting';
}

interface Before<File> {
  edit: Map<string, File>;
  write: Map<string, File>;
}

/** Hears of a write before a listing shows it. */
function useWrittenFiles<File extends ListedFile>(all: File[], before: Before<File>): void {
  const latest = useRef({ all, before });
  useEffect(() => {
    latest.current = { all, before };
  }, [all, before]);
  useEffect(
    () =>
      onOwnWrites((paths, isAnotherFile) => {
        const { all, before } = latest.current;
        const written = toNormalizedPathSet(paths);
        if (isAnotherFile) {
          for (const places of [before.edit, before.write])
            for (const path of places.keys()) if (hasNormalizedPath(written, path)) places.delete(path);
          return;
        }
        for (const file of all) {
          if (before.write.has(file.path) || !hasNormalizedPath(written, file.path) || !isRead(file))
            continue;
          before.write.set(file.path, before.edit.get(file.path) ?? file);
        }
      }),
    [],
  );
}

/** Until then its place is not its own. */
function isRead({ metadataComplete, __state }: ListedFile): boolean {
  return metadataComplete != null && __state !== 'pending';
}
