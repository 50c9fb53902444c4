/*
 * Ties the folder tree to the rest of the screen: it gathers the content types of folders shown
 * elsewhere, brings a folder's row or a new workspace's group into view, and keeps paths right
 * when folders move. A finished move and a rename both rewrite selectedFolder in the screen state
 * and then pass the old and new place on to the recent folders, the history and the watch marks.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { ContentTypeGroup, WorkspaceListEntry } from '../../../../common/library/records';
import { rebasePath } from '../../../lib/files/paths';
import { useContentTypeColors } from '../../../lib/folders/content-type-colors';
import type { ContentTypeColors } from '../../../lib/folders/folder-types';
import { useSettings } from '../../../lib/settings/settings';
import { followMovedWatchMarks } from '../../../processing/ai/watch-marks';
import { useProcessingPaths } from '../../../processing/tasks/use-tasks';
import { type KnownFolderFlags, useFolderFlags } from '../folders/folder-flags';
import type { FolderHistory, RecentFolders } from '../folders/folder-history';
import { type FolderMove, useFolderMove, useFollowMovedFolder } from '../folders/moves/folder-move';
import { useConfirmExitEditBeforeMove } from '../folders/moves/move-consent';
import { openFolder } from '../state/navigation';
import { confirmExitEdit } from '../state/questions';
import { screen, setterOf, useScreen } from '../state/screen-state';
import type { FolderMoveHandle } from '../tree/folder-moves';
import { useRevealFolder } from '../tree/reveal-folder';
import { openLeftTab } from './search-tab';

export interface FolderTypes {
  flags: KnownFolderFlags;
  colors: ContentTypeColors;
}

/** The content types of the folders that the screen shows outside the tree. */
export function useFolderTypes(
  workspaces: readonly WorkspaceListEntry[],
  recentFolders: readonly string[],
): FolderTypes {
  const openPath = useScreen('selectedFolder');
  const { settings } = useSettings();
  const colors = useContentTypeColors(settings);
  // The open folder is left out when there is none. A path may occur twice, for example when the
  // open folder is also a workspace.
  const paths = useMemo(
    () => [...(openPath ? [openPath] : []), ...recentFolders, ...workspaces.map(({ path }) => path)],
    [openPath, recentFolders, workspaces],
  );
  const { data, isLoading } = useFolderFlags(paths);
  // Built from data and isLoading and not from the query's whole result, so that flags keeps its
  // identity until one of the two changes.
  return useMemo(() => ({ flags: { data, isLoading }, colors }), [data, isLoading, colors]);
}

const setActiveTab = setterOf('activeTab');
const setHiddenGroups = setterOf('hiddenGroups');
const setExpandedGroups = setterOf('expandedGroups');
const setExpandedPaths = setterOf('expandedPaths');
/**
 * Goes through openLeftTab, so leaving the search for the tree asks about an open edit first and
 * brings back what was chosen in the folder.
 */
const showTree = () => openLeftTab('workspaces');

/** Shows a folder's row in the tree. */
export function useRevealInTree(
  workspaces: readonly WorkspaceListEntry[],
  { data: flags, isLoading: flagsLoading }: KnownFolderFlags,
): (folder: string) => void {
  const { settings } = useSettings();
  // The two settings are texts, and only 'false' turns them off: a missing value counts as on.
  return useRevealFolder({
    workspacePaths: workspaces.map(({ path }) => path),
    flags,
    flagsLoading,
    activeTab: useScreen('activeTab'),
    hiddenGroups: useScreen('hiddenGroups'),
    expandedGroups: useScreen('expandedGroups'),
    showGroupHeaders: settings.showGroupHeaders !== 'false',
    soloMode: settings.soloMode !== 'false',
    onActiveTabChange: setActiveTab,
    onHiddenGroupsChange: setHiddenGroups,
    onExpandedGroupsChange: setExpandedGroups,
    setExpandedPaths,
    showTree,
  });
}

/** Opens the group that a new workspace stands in, also when the tree was showing others only. */
export function showWorkspaceGroup(group: ContentTypeGroup, soloMode: boolean): void {
  // The tab 'all' stays, any other one gives way to the group's own. If groups a and b are
  // expanded and c is shown, the result is a, b and c, or c alone in solo mode.
  const { expandedGroups, hiddenGroups, activeTab } = screen.get();
  screen.set({
    activeTab: activeTab === 'all' ? 'all' : group,
    hiddenGroups: new Set([...hiddenGroups].filter((hidden) => hidden !== group)),
    expandedGroups: new Set(soloMode ? [group] : [...expandedGroups, group]),
  });
}

interface ScreenFolderMove extends FolderMove {
  /** Changes only when a move begins or ends, not with its progress. */
  handle: FolderMoveHandle;
}

/** The open folder is still the same one, and what is chosen in it stays chosen. */
function followOpenFolder(oldPath: string, newPath: string): void {
  // Writes the path and nothing else, which is what leaves the selection alone. A null result is
  // not stored.
  const selectedFolder = rebasePath(screen.get().selectedFolder, oldPath, newPath);
  if (selectedFolder !== null) screen.set({ selectedFolder });
}

/** Moves folders, and goes along when the open one is among them: `reveal` shows where it lies now. */
export function useScreenFolderMove(
  recent: RecentFolders,
  history: FolderHistory,
  reveal: (folder: string) => void,
): ScreenFolderMove {
  const openPath = useScreen('selectedFolder');
  // Unlike followOpenFolder, the callback given here opens the folder through the navigation and
  // reveals its row; the other three arguments let the expanded paths, the recent folders and the
  // history follow.
  const onFolderMoved = useFollowMovedFolder(
    openPath,
    (folder) => {
      openFolder(folder);
      reveal(folder);
    },
    setExpandedPaths,
    recent.followMove,
    history.followMove,
  );
  const confirmBeforeMove = useConfirmExitEditBeforeMove(openPath, confirmExitEdit);
  const queryClient = useQueryClient();
  const folderMove = useFolderMove({
    onFolderMoved: (result) => {
      void followMovedWatchMarks(queryClient, result.source);
      // The new path is in the state before onFolderMoved runs, which may open and reveal the
      // folder there.
      followOpenFolder(result.source, result.newPath);
      onFolderMoved(result);
    },
    confirmBeforeMove,
    processingPaths: useProcessingPaths(),
  });
  // Taken out one by one so that the memo below depends on these functions and values alone. With
  // folderMove itself in the list, any new object from the hook would make a new handle.
  const { startFolderMove, movingFolder, reportDivergence } = folderMove;
  const followRecent = recent.followMove;
  const followHistory = history.followMove;
  const handle = useMemo(
    () => ({
      startFolderMove,
      movingFolder,
      reportDivergence,
      // Does for a rename what has to follow a path, but opens and reveals nothing.
      followRename: (oldPath: string, newPath: string) => {
        followOpenFolder(oldPath, newPath);
        followRecent(oldPath, newPath);
        followHistory(oldPath, newPath);
        void followMovedWatchMarks(queryClient, oldPath);
      },
    }),
    [startFolderMove, movingFolder, reportDivergence, followRecent, followHistory, queryClient],
  );
  // The dialogs need the whole move with its progress; the tree gets by with the handle.
  return { ...folderMove, handle };
}
