import { useMemo } from 'react';
import { resolveVideoDurationLimits } from '../../../../common/agencies/video-duration';
import { useSettings } from '../../../lib/settings/settings';
import type { SortField } from '../../../lib/view/grid-view-state';
import type { ListView } from '../lists/file-lists';
import { gridGeometry } from '../lists/grid-rows';
import { nextSortSeed } from '../lists/sort';
import { guarded } from '../state/questions';
import { type SearchTextName, screen, setterOf, useScreen } from '../state/screen-state';
import {
  clearSelection,
  clickFile,
  deselect,
  lassoFiles,
  selectAllFiles,
  useSelectedFiles,
} from '../state/selection';
import { isRowClamped, mostColumns, toggleGridLock } from './row-size';

/* What the open folder and the search results have in common: how files are narrowed, ordered, sized and chosen. */

// A change of what is in view could take files away from under an edit, so these ask first.
const setSearchText = {
  searchText: guarded(setterOf('searchText')),
  searchTextInResults: guarded(setterOf('searchTextInResults')),
};
const setSearchScope = guarded(setterOf('searchScope'));
export const setFilter = guarded(setterOf('filter'));
export const setSortDirection = guarded((sortDirection: ListView['sortDirection']) =>
  screen.set({ sortDirection, ownOrder: null }),
);
export const setSortField = guarded((sortField: SortField, sortDirection?: ListView['sortDirection']) =>
  screen.set({
    // Work has turned the direction, not the user.
    ...screen.get().ownOrder,
    ...(sortDirection && { sortDirection }),
    sortField,
    randomSeed: nextSortSeed(sortField, screen.get().randomSeed),
    ownOrder: null,
  }),
);
const selectAll = guarded(selectAllFiles);
const deselectAll = guarded(deselect);
const clickBesideFiles = guarded(clearSelection);
const setThumbSize = setterOf('thumbSize');
const setLockedCount = (count: number) => screen.set({ gridLockedCount: Math.max(1, count) });

/** For the lists of `useFileLists` and `useSearchLists`, which `orderedFor` puts in their order anew. */
export function useListView(orderedFor: unknown, textName: SearchTextName = 'searchText'): ListView {
  const selection = useScreen('selection');
  const activePath = useScreen('activeFile')?.path;
  const shownOrder = { sortField: useScreen('sortField'), sortDirection: useScreen('sortDirection') };
  const ownOrder = useScreen('ownOrder');
  return {
    orderedFor,
    chosenPaths: useMemo(
      () => (activePath === undefined ? selection : new Set([...selection, activePath])),
      [selection, activePath],
    ),
    filter: useScreen('filter'),
    mediaFilter: useScreen('mediaFilter'),
    searchText: useScreen(textName),
    searchScope: useScreen('searchScope'),
    // The photos around those in work stay where the user looks at them.
    ...(ownOrder ?? shownOrder),
    workFirst: ownOrder !== null,
    randomSeed: useScreen('randomSeed'),
  };
}

/** For the toolbar above the files. Their grid reports its width, 0 until it is on the page. */
export function useToolbarControls(gridWidth: number, textName: SearchTextName = 'searchText') {
  const gridLocked = useScreen('gridLocked');
  const gridLockedCount = useScreen('gridLockedCount');
  const thumbSize = useScreen('thumbSize');
  const { columns } = gridGeometry(gridWidth, thumbSize, gridLocked ? gridLockedCount : undefined);
  const measure = { columns: gridWidth > 0 ? columns : 0, width: gridWidth };
  return {
    filter: useScreen('filter'),
    onFilterChange: setFilter,
    searchText: useScreen(textName),
    onSearchTextChange: setSearchText[textName],
    searchScope: useScreen('searchScope'),
    onSearchScopeChange: setSearchScope,
    sortField: useScreen('sortField'),
    onSortFieldChange: setSortField,
    sortDirection: useScreen('sortDirection'),
    onSortDirectionChange: setSortDirection,
    thumbSize,
    onThumbSizeChange: setThumbSize,
    columns: measure.columns,
    gridWidth,
    locked: gridLocked,
    lockedCount: gridLockedCount,
    maxLockedCount: mostColumns(gridWidth),
    onLockedCountChange: setLockedCount,
    clamped: isRowClamped({ gridLocked, gridLockedCount }, measure.columns),
    onToggleLock: () => screen.set(toggleGridLock(screen.get(), measure)),
    onSelectAll: selectAll,
    onDeselect: deselectAll,
  };
}

/** For tiles and rows alike. */
export function useSelectionControls() {
  const selectedFiles = useSelectedFiles();
  return {
    selectedPaths: useMemo(() => new Set(selectedFiles.map(({ path }) => path)), [selectedFiles]),
    onSelectFile: clickFile,
    onDeselectAll: clickBesideFiles,
  };
}

/** For tiles. */
export function useTileControls() {
  const { settings } = useSettings();
  // All agencies take the same lengths.
  const { minSec, maxSec } = resolveVideoDurationLimits(
    settings.videoMinSeconds,
    settings.videoMaxSeconds,
  ).adobe;
  return {
    activePath: useScreen('activeFile')?.path,
    thumbSize: useScreen('thumbSize'),
    locked: useScreen('gridLocked'),
    lockedCount: useScreen('gridLockedCount'),
    videoMinSec: minSec,
    videoMaxSec: maxSec,
    onLassoSelect: lassoFiles,
  };
}
