import { useLayoutEffect } from 'react';
import { isFolderNotFoundError } from '../../../lib/folders/listing/folder-contents';
import type { GridFile } from '../lists/grid-file';
import { type AwaitedFile, screen, useScreen } from './screen-state';
import { clearSelection, currentPlace, select, selectAnew, withNumber } from './selection';
import { NO_FILTER } from './view-state';

/** The grid needs a moment to lay out a folder that has just been read. */
const SCROLL_DELAY_MS = 100;

interface FollowedFolder {
  /** Undefined until they are known. */
  contents?: { files: readonly GridFile[] };
  error: Error | null;
}

const NO_FILES: readonly GridFile[] = [];

/**
 * Keeps selection and active file true to what the server says of the open folder.
 * `shownFiles` are those that the filters leave.
 */
export function useFollowFolder(
  { contents, error }: FollowedFolder,
  shownFiles: readonly GridFile[] | null,
): void {
  // Those on a drive that is away stay; those of a folder that is gone do not.
  const files = isFolderNotFoundError(error) ? NO_FILES : contents?.files;
  const awaitedFile = useScreen('awaitedFile');
  // Before the browser paints, so that no frame shows the old selection over the new files.
  useLayoutEffect(() => showFiles(shownFiles), [shownFiles]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a file may be asked for in a folder that is open already
  useLayoutEffect(() => {
    if (files) followFiles(files);
  }, [files, shownFiles, awaitedFile]);
}

export function showFiles(shownFiles: readonly GridFile[] | null): void {
  // A new search begins with none.
  screen.set({ shownFiles, lastPlace: shownFiles?.length ? currentPlace() : null });
  // A search that finds nothing yet is still being typed.
  if (!shownFiles?.length) return;
  const { selection, chosenNumbers } = screen.get();
  if (selection.size === 0) return;
  const shownPaths = new Set(shownFiles.map(({ path }) => path));
  const gone = [...selection].filter((path) => !shownPaths.has(path));
  if (gone.length === 0) return;
  // Somebody else may have renamed them.
  const goneNumbers = new Set(gone.map((path) => chosenNumbers.get(path) ?? Number.NaN));
  const kept = shownFiles.filter(({ path, number = 0 }) => selection.has(path) || goneNumbers.has(number));
  select(new Set(kept.map(({ path }) => path)));
}

export function followFiles(files: readonly GridFile[]): void {
  const { activeFile, awaitedFile } = screen.get();
  if (awaitedFile) takeUp(awaitedFile, files);
  else if (files.length === 0) clearSelection();
  else if (activeFile) {
    // The record says when the file was last written, which decides whether its preview is still true.
    const newest = files.find(({ path }) => path === activeFile.path);
    screen.set({ activeFile: newest ? withNumber(newest, activeFile.number) : null });
  }
}

function takeUp(awaitedFile: AwaitedFile, files: readonly GridFile[]): void {
  if ('path' in awaitedFile) {
    const activeFile = files.find(({ path }) => path === awaitedFile.path);
    screen.set({ awaitedFile: null, ...(activeFile && { activeFile }) });
    return;
  }
  const file = files.find(({ name }) => name === awaitedFile.name);
  const isHidden = file && screen.get().shownFiles?.every(({ path }) => path !== file.path);
  if (isHidden) {
    // Whoever asks for a file wants to see it. Until it shows, it would only fall out of the selection again.
    screen.set({ filter: NO_FILTER, mediaFilter: 'all', searchText: '' });
    return;
  }
  screen.set({ awaitedFile: null });
  if (!file) return;
  selectAnew([file.path]);
  screen.set({ activeFile: file });
  setTimeout(
    () => window.dispatchEvent(new CustomEvent('scroll-to-file', { detail: file.path })),
    SCROLL_DELAY_MS,
  );
}
