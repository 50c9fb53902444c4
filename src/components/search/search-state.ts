import type { AdvancedSearchListResponse } from '../../../common/library/search';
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
import type { GridFile } from '../workspace/grid/grid-file';
import { pageCount, visibleHits } from './hits';

/** Everything that was found. The lists beside `paths` belong to it and are never narrowed with what is shown. */
export type Hits = Pick<
  AdvancedSearchListResponse,
  'paths' | 'folderGroups' | 'sortKeys' | 'metadataComplete'
>;

/** Hits by date come in that order across all pages; else as the server found them. */
export type HitOrder = 'newest' | 'oldest' | 'found';

export interface SearchState {
  filters: Readonly<AdvancedSearchFilters>;
  hits: Hits;
  isLoading: boolean;
  /** Why the last search failed. */
  error: string | null;
  /** Something has changed since the hits were found. */
  isStale: boolean;

  /** The full records of the hits that were on screen, by path. */
  details: ReadonlyMap<string, GridFile>;
  /** Hits whose records could not be read. */
  unreadable: ReadonlySet<string>;

  /** Only their hits are shown, unless there are none. */
  selectedFolders: ReadonlySet<string>;
  /** Their hits count, but are left out of the grid. */
  ignoredFolders: ReadonlySet<string>;
  /** Hits that are gone from the disk. */
  missingPaths: ReadonlySet<string>;
  order: HitOrder;
  /** Places in `hits.paths`, in the order shown. Follows from the fields above. */
  visible: readonly number[];
  renderPage: number;
  /** 0 for all hits on one page. */
  renderPageSize: number;

  /** A folder that is gone from the disk; the user is asked whether to forget its files. */
  missingFolder: string | null;
  unavailableFolder: SourceUnavailableError | null;

  groupByFolder: boolean;
  sortFoldersByPath: boolean;
  autoRefresh: boolean;
}

export const NO_HITS: Hits = { paths: [], folderGroups: [] };

/** What goes with the hits. */
export const NOTHING_SHOWN = {
  hits: NO_HITS,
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
