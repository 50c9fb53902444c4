import { useEffect, useState } from 'react';
import type { StatusEvent } from '../../../common/events';
import { errorMessageOf } from '../../lib/client/api';
import { getClientLogger } from '../../lib/client/client-log';
import { onServerEventsResumed, subscribeServerEvents } from '../../lib/client/event-bus';
import { fileNameOf } from '../../lib/files/paths';
import { onMetadataSaved } from '../../lib/files/stored-metadata';
import { FOLDER_REFETCH_EVENT_TYPES } from '../../lib/folders/listing/folder-refresh';
import { type Library, ListRefusal, listRequestOf, requestHits } from '../../lib/search/list-request';
import { isEditing } from '../../lib/view/grid-edit-lock';
import {
  type AdvancedSearchFilters,
  DEFAULT_SEARCH_RENDER_PAGE_SIZE,
  SEARCH_RENDER_PAGE_SIZES,
  writeSearchAutoRefresh,
  writeSearchGroupByFolder,
  writeSearchRenderPageSize,
  writeSearchSortFoldersByPath,
} from '../../lib/view/search-options';
import { addToSearchScope, hasActiveSearchFilters, type ScopeChange } from '../../lib/view/search-scope';
import { type Store, useField } from '../../lib/view/store';
import { useLatest } from '../../lib/view/use-latest';
import { onAiFilesChanged } from '../../processing/ai/file-news';
import { registerRunRefresh } from '../../processing/runs/run-refresh';
import { guarded } from '../workspace/state/questions';
import { createFolderCheck, type FolderCheck } from './folder-check';
import { createHitDetails, detailsKept, type HitDetails } from './hit-details';
import { createSearchStore, NOTHING_SHOWN, type SearchState } from './search-state';

/**
 * The search through everything that the library knows, whatever folder is open. What changes the files in view
 * asks first when some of them are being edited together.
 */
export interface AdvancedSearch
  extends FolderCheck,
    Pick<HitDetails, 'want' | 'reread'>,
    Pick<Store<SearchState>, 'get' | 'set' | 'subscribe'> {
  /** Does not search yet. */
  setFilters: (changes: Partial<AdvancedSearchFilters>) => void;
  addFolderToScope: (folder: string) => ScopeChange;
  search: () => void;
  searchWithQuery: (query: string) => void;
  /** Searches again and keeps the selected folders. */
  refresh: () => void;
  /** The same for hits that the user has just changed elsewhere. It waits until no edit could lose its files. */
  refreshSoon: () => void;
  clearResults: () => void;
  selectFolders: (folders: Iterable<string>) => void;
  /** Shows only the hits of this folder, and looks whether it is still there; null shows them all. */
  openFolder: (folder: string | null) => void;
  goToPage: (page: number) => void;
  setRenderPageSize: (size: number) => void;
  setGroupByFolder: (on: boolean) => void;
  setSortFoldersByPath: (on: boolean) => void;
  setAutoRefresh: (on: boolean) => void;
  /** Keeps the hits true to what happens to the files. Returns the way out. */
  follow: () => () => void;
}

/** Changes often come in bursts. */
const AUTO_REFRESH_DELAY_MS = 300;

export function createAdvancedSearch(library: () => Library): AdvancedSearch {
  const store = createSearchStore();
  const hitDetails = createHitDetails(store);
  let request: AbortController | undefined;
  let refreshTimer: ReturnType<typeof setTimeout> | undefined;

  const run = async ({ keepsPage = false } = {}) => {
    const { filters } = store.get();
    if (!canSearch(filters)) return;
    stopRequest();
    const current = new AbortController();
    request = current;
    // What changes from now on may be missing in the answer.
    store.set({ isLoading: true, isStale: false });
    try {
      const { total: _, ...hits } = await requestHits(listRequestOf(filters, library()), current.signal);
      if (request !== current) return;
      const { details, selectedFolders, renderPage } = store.get();
      const found = hits.folderGroups.map(({ folder }) => folder);
      store.set({
        ...NOTHING_SHOWN,
        hits,
        hasSearched: true,
        details: detailsKept(details, hits),
        renderPage: keepsPage ? renderPage : 1,
        // One that has no hits any more is not in the list to be unselected.
        selectedFolders: new Set(found.filter((folder) => selectedFolders.has(folder))),
        isLoading: false,
      });
    } catch (error) {
      if (request !== current) return;
      logFailure(error);
      const message = errorMessageOf(error);
      store.set({ ...NOTHING_SHOWN, error: message, isLoading: false });
    }
  };

  const stopRequest = () => {
    request?.abort();
    request = undefined;
  };

  const refreshSoon = () => {
    clearTimeout(refreshTimer);
    refreshTimer = setTimeout(() => {
      // A list that is on its way may tell how things were before, and new hits could take files from under an edit.
      if (isEditing() || store.get().isLoading) refreshSoon();
      else if (store.get().hasSearched) void run({ keepsPage: true });
    }, AUTO_REFRESH_DELAY_MS);
  };

  const noteChange = () => {
    if (store.get().autoRefresh) refreshSoon();
    else store.set({ isStale: true });
  };

  const selectFolders = (folders: Iterable<string>) =>
    store.set({ selectedFolders: new Set(folders), renderPage: 1 });

  const setFilters = (changes: Partial<AdvancedSearchFilters>) =>
    store.set({ filters: { ...store.get().filters, ...changes } });

  const search = () => {
    if (!canSearch(store.get().filters)) return;
    // What was found for another question would be taken for the answer.
    store.set({ ...NOTHING_SHOWN, selectedFolders: new Set() });
    void run();
  };

  const folderCheck = createFolderCheck(store, () => run());

  return {
    ...store,
    ...folderCheck,
    want: hitDetails.want,
    reread: hitDetails.reread,
    setFilters,

    addFolderToScope(folder) {
      const change = addToSearchScope(store.get().filters.folderScope, folder);
      if (change.status === 'added') setFilters({ folderScope: change.scope });
      return change;
    },

    search: guarded(search),

    searchWithQuery: guarded((query) => {
      setFilters({ query });
      search();
    }),

    refresh: guarded(() => void run()),
    refreshSoon,

    clearResults: guarded(() => {
      stopRequest();
      store.set({ ...NOTHING_SHOWN, selectedFolders: new Set(), isLoading: false, isStale: false });
    }),

    selectFolders: guarded(selectFolders),

    openFolder: guarded((folder) => {
      selectFolders(folder === null ? [] : [folder]);
      if (folder !== null) void folderCheck.verifyFolderOnOpen(folder);
    }),

    goToPage: guarded((renderPage) => store.set({ renderPage })),

    setRenderPageSize: guarded((size) => {
      const renderPageSize = SEARCH_RENDER_PAGE_SIZES.includes(size) ? size : DEFAULT_SEARCH_RENDER_PAGE_SIZE;
      writeSearchRenderPageSize(renderPageSize);
      store.set({ renderPageSize, renderPage: 1 });
    }),

    setGroupByFolder(groupByFolder) {
      writeSearchGroupByFolder(groupByFolder);
      store.set({ groupByFolder });
    },

    setSortFoldersByPath(sortFoldersByPath) {
      writeSearchSortFoldersByPath(sortFoldersByPath);
      store.set({ sortFoldersByPath });
    },

    setAutoRefresh(autoRefresh) {
      writeSearchAutoRefresh(autoRefresh);
      store.set({ autoRefresh });
      if (!autoRefresh) clearTimeout(refreshTimer);
      else if (store.get().isStale) refreshSoon();
    },

    follow() {
      const unfollowStatus = subscribeServerEvents('status', (event) => {
        if (!FOLDER_REFETCH_EVENT_TYPES.has(event?.type)) return;
        const folder = event.type === 'folder:changed' ? event.folder : undefined;
        const isShown = store.get().hits.folderGroups.some((group) => group.folder === folder);
        if (isShown) void folderCheck.hideMissingFiles(String(folder));
        // A hit that kept its old status would be offered for submission a second time.
        void hitDetails.reread(filesWithNewStatus(event).map(fileNameOf));
        noteChange();
      });
      // What happened while the connection was gone is told to nobody.
      const unfollowConnection = onServerEventsResumed(() => {
        void hitDetails.reread([...store.get().details.keys()].map(fileNameOf));
        noteChange();
      });
      const unfollowSaves = onMetadataSaved((paths) => void hitDetails.reread(paths.map(fileNameOf)));
      const unfollowUploads = registerRunRefresh(hitDetails.reread);
      const unfollowAi = onAiFilesChanged((paths) => void hitDetails.reread(paths.map(fileNameOf)));
      return () => {
        unfollowStatus();
        unfollowConnection();
        unfollowAi();
        unfollowUploads();
        unfollowSaves();
        clearTimeout(refreshTimer);
      };
    },
  };
}

function filesWithNewStatus(event: StatusEvent): string[] {
  if ('paths' in event) return event.paths;
  return 'entries' in event ? event.entries.map(({ filePath }) => filePath) : [];
}

/** Without a query, a filter must say what to look for. */
export function canSearch(filters: Readonly<AdvancedSearchFilters>): boolean {
  return filters.query.trim() !== '' || hasActiveSearchFilters(filters);
}

function logFailure(error: unknown): void {
  const log = getClientLogger('files');
  if (error instanceof ListRefusal) {
    const { status, bodyText } = error;
    log.error('/list non-OK response', { op: 'list', status, bodyText });
  } else {
    log.error('/list fetch threw', { op: 'list', err: String(error) });
  }
}

/** The one search of the screen. It stays while other tabs are in front. */
export function useAdvancedSearch(library: Library): AdvancedSearch {
  const latest = useLatest(library);
  const [search] = useState(() => createAdvancedSearch(() => latest.current));
  useEffect(() => search.follow(), [search]);
  return search;
}

/** Renders only when this field changes. */
export function useSearchField<Name extends keyof SearchState>(
  search: AdvancedSearch,
  name: Name,
): SearchState[Name] {
  return useField(search, name);
}
