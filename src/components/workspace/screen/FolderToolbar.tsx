import type { ReactElement, RefObject } from 'react';
import type { EnrichedFile, WorkspaceListEntry } from '../../../../common/library';
import { fileNameOf } from '../../../lib/files/paths';
import { useBreadcrumbs } from '../../../lib/folders/breadcrumbs';
import { folderContentTypeLabel } from '../../../lib/folders/content-type-colors';
import type { SortField } from '../../../lib/view/grid-view-state';
import type { FileActions } from '../files/file-actions';
import { FileGridToolbar } from '../toolbar/FileGridToolbar';
import type { FileLists } from '../toolbar/file-lists';
import { type GridMeasure, isRowClamped, mostColumns, toggleGridLock } from '../toolbar/row-size';
import { nextSortSeed } from '../toolbar/sort';
import type { Navigation } from './navigation';
import { guarded } from './questions';
import type { ScreenActions } from './screen-actions';
import { screen, setterOf, useScreen } from './screen-state';
import { clearSelection, selectAllFiles } from './selection';
import type { FolderTypes } from './tree-surroundings';

export interface FolderToolbarProps {
  lists: FileLists<EnrichedFile>;
  /** What the grid reports of itself. */
  measure: GridMeasure;
  workspaces: readonly WorkspaceListEntry[];
  folderTypes: FolderTypes;
  navigation: Navigation;
  actions: ScreenActions;
  fileActions: Omit<FileActions, 'dialogs'>;
  searchInputRef: RefObject<HTMLInputElement | null>;
}

// A change of what is in view could take files away from under an edit, so these ask first.
const setSearchText = guarded(setterOf('searchText'));
const setSearchScope = guarded(setterOf('searchScope'));
export const setFilter = guarded(setterOf('filter'));
export const setSortDirection = guarded(setterOf('sortDirection'));
export const setSortField = guarded((sortField: SortField) =>
  screen.set({ sortField, randomSeed: nextSortSeed(sortField, screen.get().randomSeed) }),
);
const selectAll = guarded(selectAllFiles);
const deselect = guarded(clearSelection);
const setThumbSize = setterOf('thumbSize');
const setViewMode = setterOf('viewMode');
const setLockedCount = (count: number) => screen.set({ gridLockedCount: Math.max(1, count) });

/** The bars above the open folder's files. */
export function FolderToolbar(props: FolderToolbarProps): ReactElement {
  const { lists, measure, workspaces, navigation, actions, fileActions } = props;
  const { flags, colors } = props.folderTypes;
  const folder = useScreen('selectedFolder');
  const gridLocked = useScreen('gridLocked');
  const gridLockedCount = useScreen('gridLockedCount');
  const thumbSize = useScreen('thumbSize');

  return (
    <FileGridToolbar
      folderName={folder === null ? undefined : fileNameOf(folder)}
      folderColor={folderContentTypeLabel(flags.data[folder ?? ''], colors).color}
      breadcrumbs={useBreadcrumbs(folder, workspaces)}
      onNavigateToFolder={navigation.openBreadcrumb}
      mediaCounts={lists.mediaCounts}
      readyCount={lists.readyCount}
      incompleteCount={lists.incompleteCount}
      availableFilters={lists.availableFilters}
      filter={useScreen('filter')}
      onFilterChange={setFilter}
      searchText={useScreen('searchText')}
      onSearchTextChange={setSearchText}
      searchInputRef={props.searchInputRef}
      searchScope={useScreen('searchScope')}
      onSearchScopeChange={setSearchScope}
      onReplace={guarded(actions.replaceInFolder)}
      sortField={useScreen('sortField')}
      onSortFieldChange={setSortField}
      sortDirection={useScreen('sortDirection')}
      onSortDirectionChange={setSortDirection}
      viewMode={useScreen('viewMode')}
      onViewModeChange={setViewMode}
      thumbSize={thumbSize}
      onThumbSizeChange={setThumbSize}
      columns={measure.columns}
      gridWidth={measure.width}
      locked={gridLocked}
      lockedCount={gridLockedCount}
      maxLockedCount={mostColumns(measure.width)}
      onLockedCountChange={setLockedCount}
      clamped={isRowClamped({ gridLocked, gridLockedCount, thumbSize }, measure.columns)}
      onToggleLock={() => screen.set(toggleGridLock(screen.get(), measure))}
      selectedCount={useScreen('selection').size}
      hasClipboard={useScreen('copiedFiles').length > 0}
      refreshing={useScreen('refreshing')}
      onSelectAll={selectAll}
      onDeselect={deselect}
      onCopy={guarded(actions.copySelection)}
      onPaste={guarded(() => void actions.pasteFiles())}
      onRename={fileActions.renameSelection}
      onDelete={fileActions.deleteSelection}
      onRefresh={guarded(() => void actions.refreshFolder())}
    />
  );
}
