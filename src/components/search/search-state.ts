import type { SourceUnavailableError } from '../../lib/files/sources';
import {
  type AdvancedSearchFilters,
  DEFAULT_SEARCH_FILTERS,
  readSearchAutoRefresh,
  readSearchGroupByFolder,
  readSearchRenderPageSize,
  readSearchSortFoldersByPath,
} from '../../lib/view/search-options';
import { createStore, type Store } from '../../lib/view/store';
import { type Hits, type HitsView, pageCount, visibleHits } from './hits';

export interface SearchState extends HitsView {
  filters: Readonly<AdvancedSearchFilters>;
  isLoading: boolean;
  /** The hits answer a question, be it with none. */
  hasSearched: boolean;
  /** Why the last search failed. */
  error: string | null;
  /** Something has changed since the hits were found. */
  isStale: boolean;

  /** A folder that is gone from the disk; the user is asked whether to forget its files. */
  missingFolder: string | null;
  unavailableFolder: SourceUnavailableError | null;

  groupByFolder: boolean;
  sortFoldersByPath: boolean;
  autoRefresh: boolean;
}

const NO_HITS: Hits = { paths: [], folderGroups: [] };

/** What goes with the hits. */
export const NOTHING_SHOWN = {
  hits: NO_HITS,
  hasSearched: false,
  error: null,
  details: new Map(),
  unreadable: new Set(),
  missingPaths: new Set(),
  missingFolder: null,
  unavailableFolder: null,
  renderPage: 1,
} satisfies Partial<SearchState>;

const VISIBLE_DEPENDS_ON = ['hits', 'selectedFolders', 'missingPaths', 'order'] as const;

export function createSearchStore(): Store<SearchState> {
  const store = createStore<SearchState>({
    ...NOTHING_SHOWN,
    filters: DEFAULT_SEARCH_FILTERS,
    isLoading: false,
    isStale: false,
    selectedFolders: new Set(),
    ignoredFolders: new Set(),
    order: 'found',
    visible: [],
    renderPageSize: readSearchRenderPageSize(),
    groupByFolder: readSearchGroupByFolder(),
    sortFoldersByPath: readSearchSortFoldersByPath(),
    autoRefresh: readSearchAutoRefresh(),
  });
  return {
    ...store,
    set(patch) {
      const last = store.get();
      const next = { ...last, ...patch };
      const isOther = VISIBLE_DEPENDS_ON.some((name) => next[name] !== last[name]);
      const visible = isOther ? visibleHits(next) : last.visible;
      const lastPage = pageCount(visible.length, next.renderPageSize);
      const renderPage = Math.max(1, Math.min(next.renderPage, lastPage));
      store.set({ ...patch, visible, renderPage });
    },
  };
}
