import { Activity, type ReactElement, useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import type { ContentTypeGroup } from '../../../../common/library/records';
import { useSettings } from '../../../lib/settings/settings';
import { useAdvancedSearch } from '../../search/advanced-search';
import { SearchResults } from '../../search/SearchResults';
import { SettingsHost } from '../../settings/SettingsHost';
import { DesktopLayout } from '../../shell/DesktopLayout';
import { Toolbar } from '../../shell/TitleBar';
import { useFileActions } from '../files/file-actions';
import { InterruptedPickBanner } from '../files/import/InterruptedPickBanner';
import { useScreenShortcuts } from '../files/shortcuts';
import { useAddWorkspaceFolder } from '../folders/add-workspace-folder';
import { useFolderHistory, useRecentFolders } from '../folders/folder-history';
import { useSubfolderInvalidation } from '../folders/listing/folder-refresh';
import { FolderMoveDialogs } from '../folders/moves/FolderMoveDialogs';
import { useMoveFilesPicker } from '../folders/moves/move-files-picker';
import { useNewFolderScanQueue } from '../folders/scans/new-folder-scans';
import { useSourceGuard } from '../folders/source-guard';
import { useWorkspaces } from '../folders/workspaces';
import { type Navigation, useNavigation } from './navigation';
import { useOpenFolder } from './open-folder';
import { QuestionDialog } from './QuestionDialog';
import { AddFolderMenu } from './regions/AddFolderMenu';
import { DetailsRegion } from './regions/DetailsRegion';
import { FolderView } from './regions/FolderView';
import { LeftPanel } from './regions/LeftPanel';
import { PreviewRegion } from './regions/PreviewRegion';
import { useScreenActions } from './screen-actions';
import { keepViewSaved, screen, setterOf, useScreen } from './screen-state';
import { openLeftTab, useSearchActions } from './search-tab';
import { useDesktopSettingsBridge } from './settings-request';
import {
  showWorkspaceGroup,
  useFolderTypes,
  useRevealInTree,
  useScreenFolderMove,
} from './tree-surroundings';

const setRightTab = setterOf('rightTab');
const setPanelLayout = setterOf('panelLayout');
const setPreviewHeight = setterOf('previewHeightPct');

/**
 * The main screen. What its regions share lies in the screen's state, where each reads what it shows; here
 * stands what there must be one of.
 */
export function WorkspaceScreen(): ReactElement {
  useEffect(() => keepViewSaved(), []);
  useDesktopSettingsBridge();
  useSubfolderInvalidation();

  const { workspaces, removeWorkspace, reorderWorkspaces, checkAccessibility } = useWorkspaces();
  const { blockAction, previewState } = useSourceGuard(workspaces, checkAccessibility);
  const folder = useOpenFolder();
  const { ui: newFolderScan } = useNewFolderScanQueue();

  const recent = useRecentFolders();
  const history = useFolderHistory();
  const folderTypes = useFolderTypes(workspaces, recent.recentFolders);
  const reveal = useRevealInTree(workspaces, folderTypes.flags);
  const navigation = useNavigation({ history, addRecent: recent.addRecent, reveal });
  const folderMove = useScreenFolderMove(recent, history, reveal);
  const { addFolder, dialogs: addFolderDialogs } = useAddFolder(navigation);

  const search = useAdvancedSearch({ workspaces, folderFlags: folderTypes.flags.data });
  const { searchFor, addFolderToSearch, forgetMovedFiles } = useSearchActions(search);
  const leftTab = useScreen('leftTab');
  const isSearching = leftTab === 'search';

  const actions = useScreenActions(folder.rescan);
  const refresh = () => (isSearching ? search.refresh() : void actions.refreshFolder());
  const { moveFiles, dialog: moveFilesDialog } = useMoveFilesPicker(workspaces, forgetMovedFiles);
  const { fileActions, dialogs: fileDialogs } = useFileActions({
    blockAction,
    moveFiles,
    pasteFiles: () => void actions.pasteFiles(),
    refreshFolder: refresh,
    forceRescanFolder: () => void actions.forceRescanFolder(),
  });
  const searchInputRef = useRef<HTMLInputElement>(null);
  useScreenShortcuts({
    onAction: fileActions.handleContextAction,
    renameFiles: fileActions.renameFiles,
    pasteFiles: () => {
      if (!isSearching) void actions.pasteFiles();
    },
    refreshFolder: refresh,
    focusSearch: () => searchInputRef.current?.select(),
    goBack: navigation.goBack,
    goForward: navigation.goForward,
  });

  const atStart = screen.get();
  return (
    <>
      <DesktopLayout
        titleBar={
          <>
            <InterruptedPickBanner />
            <Toolbar onSearchNavigate={navigation.openFolderAtFile} onRedirectToAdvancedSearch={searchFor} />
          </>
        }
        leftTab={leftTab}
        onLeftTabChange={openLeftTab}
        leftActions={
          leftTab === 'workspaces' && <AddFolderMenu colors={folderTypes.colors} onAddFolder={addFolder} />
        }
        left={
          <LeftPanel
            workspaces={workspaces}
            removeWorkspace={removeWorkspace}
            reorderWorkspaces={reorderWorkspaces}
            addFolder={addFolder}
            folderMove={folderMove.handle}
            navigation={navigation}
            pasteFiles={actions.pasteFiles}
            recentFolders={recent.recentFolders}
            clearRecent={recent.clearRecent}
            folderTypes={folderTypes}
            search={search}
            addFolderToSearch={addFolderToSearch}
          />
        }
        centre={
          <>
            {isSearching && (
              <SearchResults
                search={search}
                workspaces={workspaces}
                colors={folderTypes.colors}
                fileActions={fileActions}
                copySelection={actions.copySelection}
                searchInputRef={searchInputRef}
                checkSources={checkAccessibility}
              />
            )}
            {/* Whoever comes back from a search finds the folder scrolled to where it was. */}
            <Activity mode={isSearching ? 'hidden' : 'visible'}>
              <FolderView
                folder={folder}
                workspaces={workspaces}
                folderTypes={folderTypes}
                navigation={navigation}
                actions={actions}
                fileActions={fileActions}
                searchInputRef={searchInputRef}
                addFolder={addFolder}
                checkSources={checkAccessibility}
              />
            </Activity>
            {newFolderScan && <div className="absolute inset-x-0 bottom-0 z-10">{newFolderScan}</div>}
          </>
        }
        preview={<PreviewRegion previewState={previewState} />}
        rightTab={useScreen('rightTab')}
        onRightTabChange={setRightTab}
        right={<DetailsRegion />}
        initialWidths={atStart.panelLayout ?? undefined}
        onWidthsChange={setPanelLayout}
        initialPreviewHeightPct={atStart.previewHeightPct}
        onPreviewHeightChange={setPreviewHeight}
      />
      {addFolderDialogs}
      {fileDialogs}
      {moveFilesDialog}
      <FolderMoveDialogs folderMove={folderMove} />
      <QuestionDialog />
      <SettingsHost />
    </>
  );
}

interface AddFolder {
  addFolder: (group: ContentTypeGroup) => void;
  dialogs: ReactElement;
}

/** A new workspace shows in the tree; with nothing else open, it opens. */
function useAddFolder({ navigateToFolder }: Navigation): AddFolder {
  const { settings } = useSettings();
  const { addFolder, browserDialog, scanDialog } = useAddWorkspaceFolder({
    onSuccess: (path, group = 'default') => {
      showWorkspaceGroup(group, settings.soloMode !== 'false');
      if (screen.get().selectedFolder === null) navigateToFolder(path);
    },
  });
  const latest = useRef(addFolder);
  useLayoutEffect(() => {
    latest.current = addFolder;
  });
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
