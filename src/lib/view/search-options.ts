import type { AdvancedSearchListRequest } from '../../../common/library/search';
import { fileNameOf } from '../files/paths';
import { readStored, writeStored } from '../shell/page-storage';

/* What the search tab starts with, and how this browser remembers to show its results. */

type SentAsTheyAre = Omit<
  AdvancedSearchListRequest,
  'folder' | 'folderPaths' | 'includeSortKeys' | 'includeMetadataStatus' | 'includeSubmitEligibility'
>;

export interface AdvancedSearchFilters extends SentAsTheyAre {
  /** Empty for all workspaces, the path of one, or "type:" and the id of a content-type group. */
  folder: string;
  /** Takes the place of `folder` unless it is empty. */
  folderScope: string[];
}

export const DEFAULT_SEARCH_FILTERS: Readonly<AdvancedSearchFilters> = {
  query: '',
  folder: '',
  folderScope: [],
  includeSubfolders: true,
  agency: null,
  status: null,
  scheduled: null,
  metaStatus: null,
  mediaType: null,
  searchIn: ['filename', 'keywords'],
  caseSensitive: false,
  regex: false,
  exactMatch: false,
  wholeWord: false,
};

export const [readSearchGroupByFolder, writeSearchGroupByFolder] = storedSwitch('groupByFolder', true);
export const [readSearchAutoRefresh, writeSearchAutoRefresh] = storedSwitch('autoRefresh', false);
export const [readSearchSortFoldersByPath, writeSearchSortFoldersByPath] = storedSwitch(
  'sortFoldersByPath',
  true,
);

function storedSwitch(name: string, fallback: boolean): [() => boolean, (on: boolean) => void] {
  const key = `cvo:advancedSearch:${name}`;
  const read = () => {
    const stored = readStored(key);
    return stored === null ? fallback : stored === 'true';
  };
  return [read, (on) => writeStored(key, String(on))];
}

/** Every result on one page. */
const SEARCH_PAGE_SIZE_ALL = 0;
export const SEARCH_RENDER_PAGE_SIZES: readonly number[] = [500, 1000, 3000, 5000, SEARCH_PAGE_SIZE_ALL];
export const DEFAULT_SEARCH_RENDER_PAGE_SIZE = 1000;

const PAGE_SIZE_KEY = 'cvo:advancedSearch:renderPageSize';

export function readSearchRenderPageSize(): number {
  const size = Number.parseInt(readStored(PAGE_SIZE_KEY) ?? '', 10);
  return SEARCH_RENDER_PAGE_SIZES.includes(size) ? size : DEFAULT_SEARCH_RENDER_PAGE_SIZE;
}

export function writeSearchRenderPageSize(size: number): void {
  writeStored(PAGE_SIZE_KEY, String(size));
}

/** How many results are read again with one request. */
export const SEARCH_REREAD_CHUNK = 50_000;

/** An upload reports only the names of its files; these are the results that it may have changed. */
export function searchPathsTouched(paths: readonly string[], names: Iterable<string>): string[] {
  const touched = new Set(names);
  return touched.size === 0 ? [] : paths.filter((path) => touched.has(fileNameOf(path)));
}
