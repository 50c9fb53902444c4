import type { ReactElement } from 'react';
import type { EnrichedFile } from '../../../../common/library/records';
import { fileNameOf } from '../../../lib/files/paths';
import { useBreadcrumbs } from '../../../lib/folders/breadcrumbs';
import { folderContentTypeLabel } from '../../../lib/folders/content-type-colors';
import { useToolbarControls } from '../../workspace/grid/list-controls';
import type { FileLists } from '../../workspace/lists/file-lists';
import { guarded } from '../../workspace/state/questions';
import { setterOf, useScreen } from '../../workspace/state/screen-state';
import { useAgencyRowActions } from '../../workspace/toolbar/agency-row-actions';
import { FileGridToolbar } from '../../workspace/toolbar/FileGridToolbar';
import type { FolderViewProps } from './folder-props';

interface FolderToolbarProps extends FolderViewProps {
  lists: FileLists<EnrichedFile>;
  gridWidth: number;
}

const setViewMode = setterOf('viewMode');

/** The bars above the open folder's files. */
export function FolderToolbar(props: FolderToolbarProps): ReactElement {
  const { lists, gridWidth, workspaces, navigation, actions, fileActions } = props;
  const { flags, colors } = props.folderTypes;
  const folder = useScreen('selectedFolder');
  return (
    <FileGridToolbar
      {...useToolbarControls(gridWidth)}
      folderName={folder === null ? undefined : fileNameOf(folder)}
      csvFolder={folder ?? undefined}
      folderColor={folderContentTypeLabel(flags.data[folder ?? ''], colors).color}
      breadcrumbs={useBreadcrumbs(folder, workspaces)}
      onNavigateToFolder={navigation.openBreadcrumb}
      mediaCounts={lists.mediaCounts}
      readyCount={lists.readyCount}
      incompleteCount={lists.incompleteCount}
      agencyCounts={lists.agencyCounts}
      isLoading={props.folder.isLoading}
      statusUpdateActions={useAgencyRowActions(props.folder.contents?.files)}
      availableFilters={lists.availableFilters}
      searchInputRef={props.searchInputRef}
      onReplace={guarded(actions.replaceInFolder)}
      viewMode={useScreen('viewMode')}
      onViewModeChange={setViewMode}
      selectedCount={useScreen('selection').size}
      hasClipboard={useScreen('copiedFiles').length > 0}
      refreshing={useScreen('refreshing')}
      onCopy={guarded(actions.copySelection)}
      onPaste={guarded(() => void actions.pasteFiles())}
      onRename={fileActions.renameSelection}
      onDelete={fileActions.deleteSelection}
      onRefresh={guarded(() => void actions.refreshFolder())}
    />
  );
}
