import { useMemo, useState } from 'react';
import type { FileNumbers } from '../../../../common/library/file-numbers';
import { normalizePath } from '../../../../common/paths';
import { hasNormalizedPath, toNormalizedPathSet, withoutNormalizedPaths } from '../../../lib/files/paths';
import { SourceUnavailableError } from '../../../lib/files/sources';
import { isGridEditLocked } from '../../../lib/view/grid-edit-lock';
import type { GridFile, SelectModifiers } from '../lists/grid-file';
import { tabShowsGrid } from './panel-tabs';
import { guarded } from './questions';
import { type Place, type ScreenState, screen, useScreen } from './screen-state';

type Selection = ReadonlySet<string>;

interface Selected {
  selection: Selection;
  activeFile: GridFile | null;
}

const NO_FILES: readonly GridFile[] = [];

/** Clicks, ranges and single files that are added or taken away. */
function selectionAfterClick(
  { selection, activeFile }: Selected,
  files: readonly GridFile[],
  file: GridFile,
  { ctrlKey, shiftKey }: SelectModifiers,
): Selected {
  if (shiftKey && activeFile) {
    const [from, to] = [activeFile, file]
      .map(({ path }) => files.findIndex((candidate) => candidate.path === path))
      .sort((a, b) => a - b) as [number, number];
    if (from >= 0) {
      const range = files.slice(from, to + 1).map(({ path }) => path);
      return { selection: new Set([...selection, ...range]), activeFile: file };
    }
  }
  if (ctrlKey) {
    const without = withoutNormalizedPaths(selection, [file.path]);
    const wasSelected = without.size < selection.size;
    return { selection: wasSelected ? without : new Set([...selection, file.path]), activeFile: file };
  }
  const isOnlyOne = selection.size === 1 && selection.has(file.path);
  return isOnlyOne ? NOTHING_SELECTED : { selection: new Set([file.path]), activeFile: file };
}

const NOTHING_SELECTED: Selected = { selection: new Set(), activeFile: null };

/** The records of the selected files, in the order of the list, each with the number that it was chosen with. */
function selectedIn(
  files: readonly GridFile[],
  { selection, chosenNumbers }: Pick<ScreenState, 'selection' | 'chosenNumbers'>,
): GridFile[] {
  if (selection.size === 0) return [];
  const asChosen = (file: GridFile) => withNumber(file, chosenNumbers.get(file.path));
  const sameSpelling = files.filter(({ path }) => selection.has(path));
  // Nearly always all of them; only then is it worth comparing what differs in letter case.
  if (sameSpelling.length === selection.size) return sameSpelling.map(asChosen);
  const keys = toNormalizedPathSet(selection);
  return files.filter(({ path }) => hasNormalizedPath(keys, path)).map(asChosen);
}

/** The newest record of a path, for a press that is meant for the file that was chosen there. */
export function withNumber(file: GridFile, chosen: number | undefined): GridFile {
  return chosen === undefined || chosen === file.number ? file : { ...file, number: chosen };
}

/** The active file is the one next to the old one, held within the list. */
export function steppedFile(
  files: readonly GridFile[],
  activeFile: GridFile | null,
  offset: number,
  lastPlace: Place | null = null,
): GridFile | undefined {
  if (!activeFile) return lastPlace ? steppedFrom(lastPlace, files, offset) : files[0];
  const at = files.findIndex(({ path }) => path === activeFile.path) + offset;
  return heldWithin(files, at);
}

/** The next file has taken the place of one that is gone, so a step forward leads to it. */
function steppedFrom(place: Place, files: readonly GridFile[], offset: number): GridFile | undefined {
  const positions = new Map(files.map(({ path }, at) => [path, at]));
  // The next page of a search has nothing to do with the place on the last one.
  if (!place.files.some(({ path }) => positions.has(path))) return files[0];
  const left = place.files.slice(place.at);
  const next = left.find(({ path }) => positions.has(path));
  const at = next ? positions.get(next.path)! : place.at;
  return heldWithin(files, next === left[0] || offset < 0 ? at + offset : at + offset - 1);
}

const heldWithin = (files: readonly GridFile[], at: number) =>
  files[Math.max(0, Math.min(at, files.length - 1))];

/** Where the active file stands. Once there is none, where the last one stood, until other files are shown. */
export function currentPlace(): Place | null {
  const { shownFiles, activeFile, lastPlace } = screen.get();
  if (!shownFiles) return null;
  const at = activeFile ? shownFiles.findIndex(({ path }) => path === activeFile.path) : -1;
  return at < 0 ? lastPlace : { files: shownFiles, at };
}

/**
 * The one way to change the selection. Files that are being edited together stay selected. Who was selected before is
 * still the file that it was then.
 */
export function select(selection: Selection, before = screen.get().chosenNumbers): void {
  if (isGridEditLocked()) return;
  const files = screen.get().shownFiles ?? NO_FILES;
  const chosenNumbers = new Map<string, number>();
  for (const { path, number } of files) {
    const chosen = selection.has(path) ? (before.get(path) ?? number) : undefined;
    if (chosen !== undefined) chosenNumbers.set(path, chosen);
  }
  // The editor opens for a single file, and the preview above it must not show another one.
  const [only] = selection.size === 1 ? selectedIn(files, { selection, chosenNumbers }) : [];
  const hasChosen = selection.size > 0 || screen.get().hasChosen;
  screen.set({ selection, chosenNumbers, hasChosen, ...(only && { activeFile: only }) });
}

/** For a choice that does not build on the last one: each file is meant as it is listed now. */
export function selectAnew(paths: Iterable<string>): void {
  select(new Set(paths), new Map());
}

/** The user has said that these files are new ones. Whoever was chosen with the number before is meant with its new one. */
export function renumber(before: FileNumbers, now: FileNumbers): void {
  const { chosenNumbers, activeFile } = screen.get();
  const renumbered = (path: string, chosen?: number) =>
    chosen === before[path] ? (now[path] ?? chosen) : chosen;
  const numbers = Array.from(chosenNumbers, ([path, chosen]) => [path, renumbered(path, chosen)!] as const);
  screen.set({
    chosenNumbers: new Map(numbers),
    activeFile: activeFile && withNumber(activeFile, renumbered(activeFile.path, activeFile.number)),
  });
}

/**
 * Whether another file has the place of the only selected one by now. A click on it chooses the new file, as the user is
 * asked to. Taken back, it would leave no selection, and the next press would mean the whole folder.
 */
export function isOnlyOneReplaced(path: string): boolean {
  const { selection, chosenNumbers, shownFiles } = screen.get();
  const chosen = chosenNumbers.get(path);
  if (selection.size !== 1 || chosen === undefined) return false;
  return shownFiles?.find((file) => file.path === path)?.number !== chosen;
}

export const clickFile = guarded((file: GridFile, modifiers: SelectModifiers) => {
  if (!modifiers.shiftKey && isOnlyOneReplaced(file.path)) return selectAnew([file.path]);
  const state = screen.get();
  const next = selectionAfterClick(state, state.shownFiles ?? NO_FILES, file, modifiers);
  screen.set({ activeFile: next.activeFile, lastPlace: currentPlace() });
  if (modifiers.ctrlKey || modifiers.shiftKey) select(next.selection);
  else selectAnew(next.selection);
});

export const lassoFiles = guarded((paths: Set<string>, additive: boolean) => {
  const { selection, shownFiles } = screen.get();
  if (additive) select(new Set([...selection, ...paths]));
  else selectAnew(paths);
  const [first] = paths;
  const activeFile = shownFiles?.find(({ path }) => path === first);
  if (activeFile) screen.set({ activeFile });
});

export function selectAllFiles(): void {
  const { shownFiles } = screen.get();
  if (shownFiles?.length) selectAnew(shownFiles.map(({ path }) => path));
}

/** Everything in view from the first selected file to the last. */
export function selectRange(): void {
  const shown = screen.get().shownFiles ?? NO_FILES;
  const selected = getSelectedFiles();
  const [first, last] = [selected[0], selected.at(-1)];
  if (!first || !last) return;
  const paths = shown.map(({ path }) => path);
  select(new Set(paths.slice(paths.indexOf(first.path), paths.indexOf(last.path) + 1)));
}

/** What was selected when the file picker took the page away waits for a listing that has it. */
export function restoreSelection(files: readonly GridFile[]): void {
  const { selectedAtPick } = screen.get();
  if (selectedAtPick.length === 0) return;
  const keys = toNormalizedPathSet(selectedAtPick);
  const paths = files.map(({ path }) => path).filter((path) => hasNormalizedPath(keys, path));
  if (paths.length === 0) return;
  selectAnew(paths);
  screen.set({ selectedAtPick: [] });
}

export function clearSelection(): void {
  select(NOTHING_SELECTED.selection);
  screen.set({ activeFile: null, lastPlace: currentPlace() });
}

/** For who says so in words: the next press is meant for all files. */
export function deselect(): void {
  clearSelection();
  screen.set({ hasChosen: false });
}

/** From one full-size picture to the next. A video cannot be shown there, so the step ends before it. */
export function showNeighbourPicture(offset: 1 | -1): void {
  const { shownFiles, activeFile, selection } = screen.get();
  const at = shownFiles?.findIndex(({ path }) => path === activeFile?.path) ?? -1;
  const neighbour = at < 0 ? undefined : shownFiles?.[at + offset];
  if (!neighbour || neighbour.mediaType === 'video') return;
  // What is typed or deleted next is meant for the picture that was seen last.
  if (selection.size === 1) selectAnew([neighbour.path]);
  screen.set({ activeFile: neighbour });
  window.dispatchEvent(new CustomEvent('scroll-to-file', { detail: neighbour.path }));
}

/** Files that are gone from disk are neither selected nor shown any more. */
export function forgetFiles(paths: readonly string[]): void {
  const { selection, activeFile } = screen.get();
  const isGone = activeFile && hasNormalizedPath(toNormalizedPathSet(paths), activeFile.path);
  if (isGone) screen.set({ activeFile: null, lastPlace: currentPlace() });
  select(withoutNormalizedPaths(selection, paths));
  // Whoever has deleted all that was selected means the other files next.
  const left = screen.get();
  if (selection.size > 0 && left.selection.size === 0 && !left.activeFile) screen.set({ hasChosen: false });
}

export function getSelectedFiles(): GridFile[] {
  return selectedIn(screen.get().shownFiles ?? NO_FILES, screen.get());
}

export function useSelectedFiles(): GridFile[] {
  const files = useScreen('shownFiles') ?? NO_FILES;
  const selection = useScreen('selection');
  const chosenNumbers = useScreen('chosenNumbers');
  return useMemo(() => selectedIn(files, { selection, chosenNumbers }), [files, selection, chosenNumbers]);
}

/** What a button acts on while nothing is selected. Behind the releases the list goes on, but nobody sees it. */
export function getFilesInView(): readonly GridFile[] {
  const { leftTab, shownFiles } = screen.get();
  return (tabShowsGrid(leftTab) && shownFiles) || NO_FILES;
}

export function useFilesInView(): readonly GridFile[] {
  const shownFiles = useScreen('shownFiles');
  return (tabShowsGrid(useScreen('leftTab')) && shownFiles) || NO_FILES;
}

/**
 * Who edits a file while its drive goes away keeps it before their eyes, marked as out of reach. Nothing else may
 * act on it: it is in no list any more.
 */
export function useEditedFiles(folderError: Error | null): GridFile[] {
  const selected = useSelectedFiles();
  const selection = useScreen('selection');
  const chosenNumbers = useScreen('chosenNumbers');
  const isListed = useScreen('shownFiles') !== null;
  const [lastListed, setLastListed] = useState(selected);
  if (isListed && lastListed !== selected) setLastListed(selected);
  const away = folderError instanceof SourceUnavailableError ? folderError.state : undefined;
  return useMemo(
    () =>
      isListed || !away
        ? selected
        : selectedIn(lastListed, { selection, chosenNumbers }).map((file) => ({
            ...file,
            sourceUnavailable: away,
          })),
    [selected, selection, chosenNumbers, isListed, lastListed, away],
  );
}

/** The file to show large. One that a search or a filter hides comes back with it. */
export function useFileInFocus(): GridFile | null {
  const activeFile = useScreen('activeFile');
  const shownFiles = useScreen('shownFiles');
  return useMemo(() => inView(activeFile, shownFiles), [shownFiles, activeFile]);
}

/** The same for keys. A file that is in no list, as while its drive is away, is only looked at. */
export function getFileInFocus(): GridFile | null {
  const { activeFile, shownFiles } = screen.get();
  return inView(activeFile, shownFiles ?? NO_FILES);
}

function inView(file: GridFile | null, shownFiles: readonly GridFile[] | null): GridFile | null {
  const isHidden = shownFiles && file && !shownFiles.some(({ path }) => path === file.path);
  return isHidden ? null : file;
}

/** What a key, a menu or the phone's buttons act on: the selection, or else the one file in focus. */
export function getTargetFiles(): GridFile[] {
  return selectedOr(getFileInFocus(), getSelectedFiles());
}

export function useTargetFiles(): GridFile[] {
  const selected = useSelectedFiles();
  const files = useScreen('shownFiles') ?? NO_FILES;
  const activeFile = useScreen('activeFile');
  return useMemo(() => selectedOr(inView(activeFile, files), selected), [selected, files, activeFile]);
}

function selectedOr(file: GridFile | null, selected: GridFile[]): GridFile[] {
  return selected.length > 0 || !file ? selected : [file];
}

/** A menu opened on a selected file speaks of all selected ones. */
export function targetsOf(file: GridFile): GridFile[] {
  const selected = getSelectedFiles();
  const key = normalizePath(file.path);
  return selected.some(({ path }) => normalizePath(path) === key) ? selected : [file];
}
