import { memo, type ReactElement } from 'react';
import type { ContentTypeGroup, WorkspaceListEntry } from '../../../../common/library/records';
import { splitFolderAndName } from '../../../lib/agencies/schedule-rules';
import { useFolderWatch } from '../../../processing/ai/watch-marks';
import { useProcessingPaths } from '../../../processing/tasks/use-tasks';
import { atFirstUse } from '../../common/at-first-use';
import { ReleasesTabList } from '../../releases/ReleasesTab';
import type { AdvancedSearch } from '../../search/advanced-search';
import { FolderDataPanel } from '../../workspace/files/hints/FolderDataPanel';
import { FolderHistoryList } from '../../workspace/folders/FolderHistoryList';
import type { RecentFolders } from '../../workspace/folders/folder-history';
import { askToRemoveWorkspace, type ScreenActions } from '../../workspace/library/screen-actions';
import type { FolderTypes } from '../../workspace/library/tree-surroundings';
import type { Navigation } from '../../workspace/state/navigation';
import { guarded } from '../../workspace/state/questions';
import { setterOf, useScreen } from '../../workspace/state/screen-state';
import { useFileInFocus } from '../../workspace/state/selection';
import { FolderTree } from '../../workspace/tree/FolderTree';
import type { FolderMoveHandle } from '../../workspace/tree/folder-moves';

interface LeftPanelProps {
  workspaces: readonly WorkspaceListEntry[];
  removeWorkspace: (path: string) => void;
  reorderWorkspaces: (ids: number[]) => void;
  addFolder: (group: ContentTypeGroup) => void;
  folderMove: FolderMoveHandle;
  navigation: Navigation;
  pasteFiles: ScreenActions['pasteFiles'];
  recentFolders: RecentFolders['recentFolders'];
  clearRecent: () => void;
  folderTypes: FolderTypes;
  search: AdvancedSearch;
  addFolderToSearch: (folder: string) => void;
}

/** What the active left tab shows. */
export const LeftPanel = memo(function LeftPanel(props: LeftPanelProps): ReactElement {
  const tab = useScreen('leftTab');
  switch (tab) {
    case 'workspaces':
      return <WorkspacesTab {...props} />;
    case 'memo':
      return <HistoryTab {...props} />;
    case 'search':
      return <SearchTab {...props} />;
    case 'schedule':
      return <ScheduledTab {...props} />;
    case 'releases':
      return <ReleasesTabList />;
  }
});

const setExpandedPaths = setterOf('expandedPaths');
const setExpandedGroups = setterOf('expandedGroups');
const setHiddenGroups = setterOf('hiddenGroups');
const setActiveTab = setterOf('activeTab');
const setGroupHeights = setterOf('groupHeights');

function WorkspacesTab(props: LeftPanelProps): ReactElement {
  return (
    <div className="flex h-full min-h-0 flex-col">
      <div className="min-h-0 flex-1">
        <Tree {...props} />
      </div>
      <Hints />
    </div>
  );
}

function Tree({ navigation, pasteFiles, removeWorkspace, ...props }: LeftPanelProps): ReactElement {
  return (
    <FolderTree
      workspaces={props.workspaces}
      selectedPath={useScreen('selectedFolder')}
      onSelectFolder={navigation.navigateToFolder}
      onRemoveWorkspace={(path) => askToRemoveWorkspace(path, removeWorkspace)}
      onReorderWorkspaces={props.reorderWorkspaces}
      onAddWorkspace={props.addFolder}
      onSelectGroup={(_, folders) => navigation.showFolderGroup(folders)}
      folderMove={props.folderMove}
      processingPaths={useProcessingPaths()}
      watch={useFolderWatch()}
      expandedPaths={useScreen('expandedPaths')}
      onExpandedPathsChange={setExpandedPaths}
      expandedGroups={useScreen('expandedGroups')}
      onExpandedGroupsChange={setExpandedGroups}
      hiddenGroups={useScreen('hiddenGroups')}
      onHiddenGroupsChange={setHiddenGroups}
      activeTab={useScreen('activeTab')}
      onActiveTabChange={setActiveTab}
      groupHeights={useScreen('groupHeights')}
      onGroupHeightsChange={setGroupHeights}
      hasClipboard={useScreen('copiedFiles').length > 0}
      onPaste={guarded((folder: string) => void pasteFiles(folder))}
      onAddToAdvancedSearch={props.addFolderToSearch}
    />
  );
}

/** For itself, because it follows the file in focus and the tree does not. */
function Hints(): ReactElement {
  const selectedFilePath = useFileInFocus()?.path ?? null;
  return <FolderDataPanel folderPath={useScreen('selectedFolder')} selectedFilePath={selectedFilePath} />;
}

function HistoryTab({ recentFolders, clearRecent, folderTypes, navigation }: LeftPanelProps): ReactElement {
  return (
    <FolderHistoryList
      recentFolders={recentFolders}
      openFolder={useScreen('selectedFolder')}
      flags={folderTypes.flags.data}
      colors={folderTypes.colors}
      onOpen={navigation.openRecent}
      onClear={clearRecent}
    />
  );
}

const ScheduleTab = atFirstUse(async () => (await import('../../schedule/tab/ScheduleTab')).ScheduleTab);
const AdvancedSearchPanel = atFirstUse(
  async () => (await import('../../search/AdvancedSearchPanel')).AdvancedSearchPanel,
);

function ScheduledTab({ navigation }: LeftPanelProps): ReactElement {
  const revealScheduledFile = (path: string) => {
    const { folder, filename } = splitFolderAndName(path);
    navigation.openFolderAtFile(folder, filename);
  };
  return <ScheduleTab onRevealFile={revealScheduledFile} />;
}

function SearchTab({ search, workspaces, folderTypes, navigation }: LeftPanelProps): ReactElement {
  return (
    <AdvancedSearchPanel
      search={search}
      workspaces={workspaces}
      folderFlags={folderTypes.flags.data}
      onOpenInWorkspace={navigation.openInWorkspace}
    />
  );
}
