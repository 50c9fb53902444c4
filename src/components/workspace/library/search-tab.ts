import { useCallback, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { setReleaseManagerOpener } from '../../../lib/releases/manager-link';
import { notify } from '../../../lib/shell/toast';
import type { AdvancedSearch } from '../../search/advanced-search';
import type { LeftTabId } from '../state/panel-tabs';
import { confirmExitEdit } from '../state/questions';
import { type ScreenState, screen } from '../state/screen-state';
import { clearSelection, deselect } from '../state/selection';

/** How the rest of the screen reaches the search. */

/** What was chosen on each side when the other one came. Forgotten, the next press would mean all files there. */
let inFolder: Partial<ScreenState> = {};
let inResults: Partial<ScreenState> = {};

/** The search shows its results in place of the open folder's files, which takes them away from under an edit. */
export function openLeftTab(leftTab: LeftTabId): void {
  const showsOtherFiles = (leftTab === 'search') !== (screen.get().leftTab === 'search');
  const open = () => {
    const { selectedFolder, selection, chosenNumbers, hasChosen, activeFile } = screen.get();
    const chosen = { selection, chosenNumbers, hasChosen, activeFile };
    // Neither the details nor a button may speak of files that are out of view, also while the results' code loads.
    if (showsOtherFiles) clearSelection();
    screen.set({ leftTab, ...(showsOtherFiles && { shownFiles: null, hasChosen: false }) });
    if (!showsOtherFiles) return;
    if (leftTab === 'search') {
      inFolder = { selectedFolder, ...chosen };
      screen.set(inResults);
    } else {
      inResults = chosen;
      if (inFolder.selectedFolder === selectedFolder) screen.set(inFolder);
    }
  };
  if (showsOtherFiles) confirmExitEdit(open);
  else open();
}

/** For a layout that has the tab of the releases: the pickers in the editors lead there. */
export function useReleaseManagerOpener(): void {
  useEffect(() => {
    setReleaseManagerOpener(() => openLeftTab('releases'));
    return () => setReleaseManagerOpener(null);
  }, []);
}

export function useSearchActions(search: AdvancedSearch) {
  const { t } = useTranslation('search');
  return {
    searchFor: useCallback(
      (query: string) =>
        confirmExitEdit(() => {
          openLeftTab('search');
          deselect();
          screen.set({ searchTextInResults: '' });
          search.searchWithQuery(query);
        }),
      [search],
    ),

    /** Limits the search to the folder, beside others that were added. */
    addFolderToSearch: useCallback(
      (folder: string) => {
        const change = search.addFolderToScope(folder);
        if (change.status === 'added') {
          notify.success(t('advanced.folderScope.added', { folder: change.addedLeaf }), { duration: 1000 });
          return;
        }
        const reason =
          change.status === 'duplicate'
            ? t('advanced.folderScope.alreadyAdded', { folder: change.existingLeaf })
            : t('advanced.folderScope.alreadyCovered', { folder: change.coveringLeaf });
        notify.info(reason, { duration: 3000 });
      },
      [search, t],
    ),
  };
}
