import { useMemo } from 'react';
import { folderPathPrefixes } from '../../../lib/files/paths';
import { isGridEditLocked } from '../../../lib/view/grid-edit-lock';
import { useLatest } from '../../../lib/view/use-latest';
import { guardFolderSwitch } from './questions';
import { screen } from './screen-state';
import { clearSelection, select } from './selection';

/** What remembers and shows the ways through the library. */
interface NavigationServices {
  history: {
    push: (folder: string) => void;
    back: () => string | undefined | null;
    forward: () => string | undefined | null;
  };
  addRecent: (folder: string) => void;
  /** Shows the folder's row in the tree. */
  reveal: (folder: string) => void;
}

/** Every way in which the user gets to a folder. Each asks first when files are being edited together. */
export interface Navigation {
  /** From the tree, or from a card of a folder. */
  navigateToFolder: (folder: string) => void;
  /** From the path above the files. */
  openBreadcrumb: (folder: string) => void;
  /** From the list of recent folders, which keeps its order. */
  openRecent: (folder: string) => void;
  /** From the folders that a search has found. */
  openInWorkspace: (folder: string) => void;
  /** From anywhere outside the tree, which then shows where the folder lies. */
  openAndRevealFolder: (folder: string) => void;
  openFolderAtFile: (folder: string, fileName: string) => void;
  goBack: () => void;
  goForward: () => void;
  /** Shows the folders of a content type, and makes sure that one of them is open. */
  showFolderGroup: (folders: readonly string[]) => void;
}

const NO_PATHS: ReadonlySet<string> = new Set();

/**
 * Opens a folder without asking. Nothing of the old one stays selected, or hidden by its filters, and the folders of a
 * content type give way to its files.
 */
export function openFolder(folder: string): void {
  const { selectedFolder, filter, keepsFilter, leftTab } = screen.get();
  if (folder !== selectedFolder) {
    // What is chosen among search results has nothing to do with the folder behind them.
    const isInView = leftTab !== 'search';
    if (isInView) select(NO_PATHS);
    screen.set({
      selectedFolder: folder,
      awaitedFile: null,
      ...(isInView && { activeFile: null, shownFiles: null, hasChosen: false }),
      filter: keepsFilter ? filter : { ...filter, microstockStatus: new Set(), scheduledStatus: new Set() },
    });
  }
  screen.set({ groupFolders: null });
}

export function createNavigation(services: () => NavigationServices): Navigation {
  const visit = (folder: string) => {
    openFolder(folder);
    services().history.push(folder);
    services().addRecent(folder);
  };

  const step = (way: 'back' | 'forward') => {
    const { history } = services();
    const folder = history[way]();
    if (!folder) return;
    // Who would rather go on editing has not gone anywhere.
    const undo = () => void history[way === 'back' ? 'forward' : 'back']();
    guardFolderSwitch(() => openFolder(folder), undo);
  };

  return {
    navigateToFolder: (folder) =>
      guardFolderSwitch(() => {
        visit(folder);
        expandTreeTo(folder);
      }),

    openBreadcrumb: (folder) => guardFolderSwitch(() => openFolder(folder)),

    openRecent: (folder) =>
      guardFolderSwitch(() => {
        openFolder(folder);
        services().history.push(folder);
      }),

    openInWorkspace: (folder) =>
      guardFolderSwitch(() => {
        openFolder(folder);
        services().reveal(folder);
      }),

    openAndRevealFolder: (folder) =>
      guardFolderSwitch(() => {
        visit(folder);
        services().reveal(folder);
      }),

    openFolderAtFile: (folder, fileName) =>
      guardFolderSwitch(() => {
        openFolder(folder);
        screen.set({ awaitedFile: { name: fileName } });
        services().reveal(folder);
      }),

    goBack: () => step('back'),
    goForward: () => step('forward'),

    showFolderGroup: (folders) => {
      const show = () => {
        // A key press must not reach files that are out of sight.
        if (!isGridEditLocked()) clearSelection();
        screen.set({ groupFolders: folders.length > 0 ? folders : null });
      };
      const [first] = folders;
      const { selectedFolder } = screen.get();
      show();
      if (first === undefined || (selectedFolder && folders.includes(selectedFolder))) return;
      guardFolderSwitch(() => {
        openFolder(first);
        show();
      });
    },
  };
}

/** The same functions at every render, whatever the services become. */
export function useNavigation(services: NavigationServices): Navigation {
  const latest = useLatest(services);
  return useMemo(() => createNavigation(() => latest.current), []);
}

export function expandTreeTo(folder: string): void {
  const { expandedPaths } = screen.get();
  const missing = folderPathPrefixes(folder).filter((path) => !expandedPaths.has(path));
  if (missing.length > 0) screen.set({ expandedPaths: new Set([...expandedPaths, ...missing]) });
}
