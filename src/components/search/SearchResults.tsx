import {
  memo,
  type ReactElement,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import type { WorkspaceListEntry } from '../../../common/library/records';
import { SEARCH_FIELDS } from '../../../common/library/search';
import { markUnavailableFiles } from '../../lib/files/sources';
import type { ContentTypeColors } from '../../lib/folders/folder-types';
import { SourceUnavailableResultsBanner } from '../common/source-unavailable';
import { SelectionLockBanner } from '../editor/SelectionLockBanner';
import { Button } from '../ui/button';
import { EmptyState } from '../ui/display';
import { Spinner } from '../ui/spinner';
import type { FileActions } from '../workspace/files/file-actions';
import { FileGrid } from '../workspace/grid/FileGrid';
import {
  setFilter,
  useListView,
  useSelectionControls,
  useTileControls,
} from '../workspace/grid/list-controls';
import type { ListView } from '../workspace/lists/file-lists';
import type { GridFile } from '../workspace/lists/grid-file';
import { hasSearchText } from '../workspace/lists/in-folder-search';
import { type SearchLists, useSearchLists } from '../workspace/lists/search-lists';
import { needsDetails } from '../workspace/lists/sort';
import { showFiles } from '../workspace/state/follow-folder';
import { screen, useScreen } from '../workspace/state/screen-state';
import { ActiveFilterBar } from '../workspace/toolbar/ActiveFilterBar';
import { type OpenFolderActions, useBackgroundAction } from '../workspace/toolbar/background-actions';
import { GridBackgroundMenu } from '../workspace/toolbar/GridBackgroundMenu';
import { NoSearchMatch } from '../workspace/toolbar/NoSearchMatch';
import { type AdvancedSearch, canSearch, useSearchField } from './advanced-search';
import { pageFiles } from './hits';
import { SearchToolbar } from './SearchToolbar';

interface SearchResultsProps {
  search: AdvancedSearch;
  workspaces: readonly WorkspaceListEntry[];
  colors: ContentTypeColors;
  fileActions: FileActions;
  actions: OpenFolderActions;
  searchInputRef: RefObject<HTMLInputElement | null>;
  /** Looks again which drives are there. */
  checkSources: () => void;
}

/** What the search has found, in place of the open folder's files. */
export const SearchResults = memo(function SearchResults(props: SearchResultsProps): ReactElement {
  const { search, workspaces } = props;
  const hits = useSearchField(search, 'hits');
  const view = useListView(hits, 'searchTextInResults');
  const results = usePageFiles(search, workspaces);
  const lists = useSearchLists(results, view, {
    ignoredFolders: useSearchField(search, 'ignoredFolders'),
    groupByFolder: useSearchField(search, 'groupByFolder'),
    folderGroups: hits.folderGroups,
    sortFoldersByPath: useSearchField(search, 'sortFoldersByPath'),
    selectedFolders: useSearchField(search, 'selectedFolders'),
  });
  useHitOrder(search, view);
  useFollowResults(results, lists.files);
  return hits.paths.length > 0 ? (
    <FoundFiles {...props} view={view} results={results} lists={lists} />
  ) : (
    <NothingFound search={search} />
  );
});

interface FoundFilesProps extends SearchResultsProps {
  view: ListView;
  results: readonly GridFile[];
  lists: SearchLists;
}

function FoundFiles(props: FoundFilesProps): ReactElement {
  const { search, view, results, lists, colors, fileActions, checkSources } = props;
  const { t } = useTranslation('workspace');
  const [gridWidth, setGridWidth] = useState(0);
  const [pathsInView, setPathsInView] = useState<readonly string[]>([]);
  useWantedDetails(search, pathsInView, dependsOnDetails(view) ? results : NONE);
  const selection = useSelectionControls();
  const tiles = useTileControls();
  const hasClipboard = useScreen('copiedFiles').length > 0;
  return (
    <>
      <SearchToolbar {...props} gridWidth={gridWidth} />
      <ActiveFilterBar
        filter={view.filter}
        onFilterChange={setFilter}
        shownCount={lists.shownCount}
        totalCount={lists.totalCount}
      />
      <GridBackgroundMenu
        hasClipboard={hasClipboard}
        onAction={useBackgroundAction(props.actions, fileActions.pickFilesForImport)}
      >
        <div className="flex min-h-0 flex-1 flex-col bg-background">
          <SelectionLockBanner />
          <SourceUnavailableResultsBanner files={lists.files} onRetry={checkSources} />
          {lists.files.length > 0 ? (
            <div className="min-h-0 flex-1">
              <FileGrid
                {...selection}
                {...tiles}
                files={lists.files}
                groups={lists.groups}
                hasClipboard={hasClipboard}
                flagColors={colors}
                onContextAction={fileActions.handleContextAction}
                onWidthChange={setGridWidth}
                onVisiblePathsChange={setPathsInView}
              />
            </div>
          ) : lists.isSearched ? (
            <NoSearchMatch />
          ) : (
            <EmptyState title={t('grid.activeFilter.noMatch')} />
          )}
        </div>
      </GridBackgroundMenu>
    </>
  );
}

function NothingFound({ search }: { search: AdvancedSearch }): ReactElement {
  const { t } = useTranslation('search');
  const isLoading = useSearchField(search, 'isLoading');
  const hasSearched = useSearchField(search, 'hasSearched');
  const error = useSearchField(search, 'error');
  const filters = useSearchField(search, 'filters');
  if (isLoading && !hasSearched) {
    return (
      <EmptyState
        // Most searches end before anybody could read it.
        className="[animation:appear_200ms_400ms_both]"
        icon={<Spinner size={24} />}
        title={t('results.searching')}
        description={t('results.slow')}
      />
    );
  }
  if (error !== null) {
    const message = t('advanced.searchFailed', { message: error });
    return <EmptyState title={<span role="alert">{message}</span>} className="select-text" />;
  }
  if (!canSearch(filters)) return <EmptyState title={t('results.hint')} />;
  const searchEverywhere = () => {
    search.setFilters({ searchIn: [...SEARCH_FIELDS] });
    search.search();
  };
  return (
    <EmptyState title={t('results.none')}>
      {filters.query.trim() !== '' && filters.searchIn.length < SEARCH_FIELDS.length && (
        <Button onClick={searchEverywhere}>{t('results.everywhere')}</Button>
      )}
    </EmptyState>
  );
}

function usePageFiles(search: AdvancedSearch, workspaces: readonly WorkspaceListEntry[]): GridFile[] {
  const hits = useSearchField(search, 'hits');
  const visible = useSearchField(search, 'visible');
  const renderPage = useSearchField(search, 'renderPage');
  const renderPageSize = useSearchField(search, 'renderPageSize');
  const details = useSearchField(search, 'details');
  const unreadable = useSearchField(search, 'unreadable');
  return useMemo(() => {
    const files = pageFiles({ hits, visible, renderPage, renderPageSize, details, unreadable });
    return markUnavailableFiles(files, workspaces);
  }, [hits, visible, renderPage, renderPageSize, details, unreadable, workspaces]);
}

/** The grid orders a page; which hits are on the page must follow from the same order. */
function useHitOrder(search: AdvancedSearch, { sortField, sortDirection }: ListView): void {
  const isByDate = sortField === 'date';
  useLayoutEffect(() => {
    if (isByDate) search.set({ order: sortDirection === 'desc' ? 'newest' : 'oldest' });
    else search.set({ order: 'found' });
  }, [search, isByDate, sortDirection]);
}

/** No key press or menu may reach files that are not in view. */
function useFollowResults(results: readonly GridFile[], shownFiles: readonly GridFile[]): void {
  useLayoutEffect(() => showFiles(shownFiles), [shownFiles]);
  useLayoutEffect(() => {
    const { activeFile } = screen.get();
    if (activeFile) screen.set({ activeFile: results.find(({ path }) => path === activeFile.path) ?? null });
  }, [results]);
}

const NONE: readonly GridFile[] = [];

/** Whether files must be known in full before it is clear which are shown, and where. */
function dependsOnDetails({ sortField, searchText, searchScope }: ListView): boolean {
  const { filename: _, ...detailedScope } = searchScope;
  const looksIntoDetails = hasSearchText(searchText) && Object.values(detailedScope).some(Boolean);
  return looksIntoDetails || needsDetails(sortField);
}

/** What is in view comes first. */
function useWantedDetails(
  search: AdvancedSearch,
  pathsInView: readonly string[],
  others: readonly GridFile[],
): void {
  useEffect(() => {
    search.want([...pathsInView, ...others.map(({ path }) => path)]);
  }, [search, pathsInView, others]);
}
