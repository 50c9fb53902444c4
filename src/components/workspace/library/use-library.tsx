/*
 * Sets up what the workspace screen works with and returns it as one object for a layout. The
 * hooks feed one another, so their order matters: workspaces and recent folders give the folder
 * types, these give reveal, and reveal goes into the navigation and the folder moves. The open
 * folder's rescan and the search's refresh go into the screen actions, which in turn supply
 * pasting and refreshing to the file actions. The dialogs of all of them end up in one element.
 */
import { type ReactElement, useCallback, useEffect } from 'react';
import type { ContentTypeGroup } from '../../../../common/library/records';
import { useMetadataNews } from '../../../lib/files/metadata-news';
import { useSubfolderInvalidation } from '../../../lib/folders/listing/folder-refresh';
import { useWorkspaces, type Workspaces } from '../../../lib/folders/workspaces';
import { useReleaseFolderMoves } from '../../../lib/releases/folder-moves';
import { useSettingNews, useSettings } from '../../../lib/settings/settings';
import { useLatest } from '../../../lib/view/use-latest';
import { useLostTextNews } from '../../../processing/edits/lost-texts';
import { type AdvancedSearch, useAdvancedSearch } from '../../search/advanced-search';
import { useCloseRequests } from '../../shell/close-requests';
import { useConnectionNotice } from '../../shell/connection-notice';
import { useUnwrittenFilesNotice } from '../../shell/unwritten-files-notice';
import { type FileActions, useFileActions } from '../files/file-actions';
import { useAddWorkspaceFolder } from '../folders/add-workspace-folder';
import { type RecentFolders, useFolderHistory, useRecentFolders } from '../folders/folder-history';
import { FolderMoveDialogs } from '../folders/moves/FolderMoveDialogs';
import { useMoveFilesPicker } from '../folders/moves/move-files-picker';
import { useNewFolderScanQueue } from '../folders/scans/new-folder-scans';
import { type SourceGuard, useSourceGuard } from '../folders/source-guard';
import { type Navigation, useNavigation } from '../state/navigation';
import { keepViewSaved, screen } from '../state/screen-state';
import type { FolderMoveHandle } from '../tree/folder-moves';
import { type OpenFolder, useOpenFolder } from './open-folder';
import { QuestionDialog } from './QuestionDialog';
import { type ScreenActions, useScreenActions } from './screen-actions';
import { useSearchActions } from './search-tab';
import {
  type FolderTypes,
  showWorkspaceGroup,
  useFolderTypes,
  useRevealInTree,
  useScreenFolderMove,
} from './tree-surroundings';

export interface Library extends Pick<Workspaces, 'workspaces' | 'removeWorkspace' | 'reorderWorkspaces'> {
  /** Looks again which drives are there. */
  checkSources: Workspaces['checkAccessibility'];
  previewState: SourceGuard['previewState'];
  addFolder: (group: ContentTypeGroup) => void;
  folder: OpenFolder;
  folderTypes: FolderTypes;
  folderMove: FolderMoveHandle;
  recent: RecentFolders;
  navigation: Navigation;
  search: AdvancedSearch;
  searchFor: (query: string) => void;
  addFolderToSearch: (folder: string) => void;
  actions: ScreenActions;
  fileActions: FileActions;
  /** Reads the open folder again. */
  refresh: () => void;
  /** The progress of scanning a folder that was just added, for the layout to place. */
  newFolderScan: ReactElement | null;
  /** What the actions ask and report. The layout must render it. */
  dialogs: ReactElement;
}

/**
 * What there must be one of, whichever layout is shown: its root calls this once. The object is new at every
 * render, so hand on its fields.
 */
export function useLibrary({ isTouchLayout = false } = {}): Library {
  // What keepViewSaved returns becomes the effect's cleanup, so the saving is tied to the time the
  // layout is mounted.
  useEffect(() => keepViewSaved(), []);
  // From here to useSubfolderInvalidation the hooks are called for their effects alone. A second
  // caller of useLibrary would set each of them up twice.
  useCloseRequests();
  useConnectionNotice();
  useUnwrittenFilesNotice();
  useReleaseFolderMoves();
  useMetadataNews();
  useLostTextNews();
  useSettingNews();
  useSubfolderInvalidation();

  const { workspaces, removeWorkspace, reorderWorkspaces, checkAccessibility } = useWorkspaces();
  const { blockAction, previewState } = useSourceGuard(workspaces, checkAccessibility);
  const folder = useOpenFolder();
  const { ui: newFolderScan } = useNewFolderScanQueue();

  const recent = useRecentFolders();
  const history = useFolderHistory();
  // The flags that come out of this are used twice: to find a folder's row in the tree, and by the
  // search further down.
  const folderTypes = useFolderTypes(workspaces, recent.recentFolders);
  const reveal = useRevealInTree(workspaces, folderTypes.flags);
  // Shares history, recent and reveal with the folder moves in the next line, so that both work on
  // the same lists.
  const navigation = useNavigation({ history, addRecent: recent.addRecent, reveal });
  const folderMove = useScreenFolderMove(recent, history, reveal);
  const { addFolder, dialogs: addFolderDialogs } = useAddFolder(isTouchLayout, navigation);

  const search = useAdvancedSearch({ workspaces, folderFlags: folderTypes.flags.data });
  const { searchFor, addFolderToSearch } = useSearchActions(search);
  // The tab is looked up when a move or rename reports back, not at render, so a user who has left
  // the search by then causes no new search.
  const refreshShownHits = () => {
    // Out of view they are only marked as old: a search may find the whole library.
    if (screen.get().leftTab === 'search') search.refreshSoon();
  };

  // Both callbacks may change from render to render; the actions keep their identity and call the
  // newest ones.
  const actions = useScreenActions({ rescan: folder.rescan, onReplaced: search.refreshSoon });
  // The promise can be dropped because the action itself reports a failure to the user. A call
  // during a running refresh does nothing.
  const refresh = () => void actions.refreshFolder();
  const { moveFiles, dialog: moveFilesDialog } = useMoveFilesPicker(workspaces, refreshShownHits);
  const { fileActions, dialogs: fileDialogs } = useFileActions(
    {
      blockAction,
      moveFiles,
      // Wrapped so that no argument gets through: pasteFiles would take the first one for the
      // target folder, and without one it uses the open folder.
      pasteFiles: () => void actions.pasteFiles(),
      refreshFolder: refresh,
      forceRescanFolder: () => void actions.forceRescanFolder(),
      onRenamed: refreshShownHits,
    },
    isTouchLayout,
  );

  // Not memoized as a whole. Fields such as folder and actions are kept steady by their own hooks,
  // so a child that gets one of them is spared needless changes.
  return {
    workspaces,
    removeWorkspace,
    reorderWorkspaces,
    checkSources: checkAccessibility,
    previewState,
    addFolder,
    folder,
    folderTypes,
    folderMove: folderMove.handle,
    recent,
    navigation,
    search,
    searchFor,
    addFolderToSearch,
    actions,
    fileActions,
    refresh,
    newFolderScan,
    dialogs: (
      <>
        {addFolderDialogs}
        {fileDialogs}
        {moveFilesDialog}
        <FolderMoveDialogs folderMove={folderMove} />
        <QuestionDialog />
      </>
    ),
  };
}

interface AddFolder {
  addFolder: (group: ContentTypeGroup) => void;
  dialogs: ReactElement;
}

/** A new workspace shows in the tree. Where no folder is open, the desktop opens it. */
function useAddFolder(isTouchLayout: boolean, { navigateToFolder }: Navigation): AddFolder {
  const { settings } = useSettings();
  const { addFolder, browserDialog, scanDialog } = useAddWorkspaceFolder({
    skipNativePicker: isTouchLayout,
    // A missing group means 'default', the counterpart of addFolder below, which passes 'default'
    // on as undefined.
    onSuccess: (_path, group = 'default') => {
      // The group is made visible as soon as the workspace is added, while opening the folder has
      // to wait for onScanClosed.
      showWorkspaceGroup(group, settings.soloMode !== 'false');
    },
    // Not before: the thumbnails would take the disk from the scan.
    onScanClosed: (path) => {
      // Looks at the state when the scan closes and not when it began: a folder that the user
      // opened in the meantime stays open.
      if (!isTouchLayout && screen.get().selectedFolder === null) navigateToFolder(path);
    },
  });
  // Lets the callback below have no dependencies, and so one identity for good, while it still
  // calls the addFolder of the latest render.
  const latest = useLatest(addFolder);
  return {
    addFolder: useCallback(
      (group: ContentTypeGroup) => void latest.current(group === 'default' ? undefined : group),
      [],
    ),
    dialogs: (
      <>
        {browserDialog}
        {scanDialog}
      </>
    ),
  };
}
