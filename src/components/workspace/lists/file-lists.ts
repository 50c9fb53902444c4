import { useDeferredValue, useLayoutEffect, useMemo, useRef } from 'react';
import type { EnrichedFile, MediaType } from '../../../../common/library/records';
import { type AgencyStatusCounts, countAgencyStatuses } from '../../../lib/agencies/statuses/status-facets';
import type { GridViewState } from '../../../lib/view/grid-view-state';
import {
  countMediaTypes,
  type FilterFacets,
  filterFiles,
  type GridFilter,
  type ListedFile,
  type MediaTypeCounts,
  useFilterFacets,
} from './filter';
import { hasSearchText, searchFiles } from './in-folder-search';
import { type OrderView, useSortedFiles } from './sorted-files';

/** How the user narrowed and ordered the files. The state of the screen has all of it. */
export interface ListView extends OrderView, Pick<GridViewState, 'searchScope' | 'mediaFilter'> {
  filter: GridFilter;
  searchText: string;
}

export interface NarrowedFiles<File> {
  /** What the grid shows, in its order. */
  files: File[];
  /** The same files for whoever works through them: sorted by process, they keep the server's order here. */
  filteredFiles: File[];
  /** How many pass the filter, whatever the search text. */
  shownCount: number;
  totalCount: number;
  /** Whether `files` is narrowed by a search text; it follows the box a moment later. */
  isSearched: boolean;
}

export interface FileCounts {
  mediaCounts: MediaTypeCounts;
  readyCount: number;
  /** Files whose metadata was never read are in neither count. */
  incompleteCount: number;
}

export interface FileLists<File> extends NarrowedFiles<File>, FileCounts {
  /** Undefined until the folder was read. */
  availableFilters: FilterFacets | undefined;
  agencyCounts: AgencyStatusCounts | undefined;
}

const NO_FILES: never[] = [];

/** The open folder's files as the screen shows them, and what the toolbar counts. */
export function useFileLists<File extends EnrichedFile>(
  files: File[] | undefined,
  view: ListView,
): FileLists<File> {
  const all = files ?? NO_FILES;
  return {
    ...useNarrowedFiles(all, view),
    ...useCounts(all),
    availableFilters: useFilterFacets(files),
    agencyCounts: useMemo(() => files && countAgencyStatuses(files), [files]),
  };
}

export function useCounts(files: readonly EnrichedFile[]): FileCounts {
  return useMemo(() => {
    const countOf = (isComplete: boolean) =>
      files.filter(({ metadataComplete }) => metadataComplete === isComplete).length;
    return {
      mediaCounts: countMediaTypes(files),
      readyCount: countOf(true),
      incompleteCount: countOf(false),
    };
  }, [files]);
}

/**
 * Sorting comes first: it keeps equal files in their order, so the result is the same as sorting what is left,
 * and typing in the search box only has to look through texts. The text follows at a lower priority, which
 * keeps the box itself ahead of a long list.
 */
export function useNarrowedFiles<File extends ListedFile>(all: File[], view: ListView): NarrowedFiles<File> {
  const { sortField, searchScope, chosenPaths } = view;
  const filter = useWithMediaFilter(view);
  const searchText = useDeferredValue(view.searchText);

  const sorted = useSortedFiles(all, view);
  const passing = useMemo(() => filterFiles(sorted, filter), [sorted, filter]);
  const found = useMemo(
    () => searchFiles(passing, searchText, searchScope),
    [passing, searchText, searchScope],
  );
  const question = useMemo(() => ({ filter, searchText, searchScope }), [filter, searchText, searchScope]);
  const files = useWithChosenFiles(found, sorted, chosenPaths, question);
  const filteredFiles = useMemo(() => {
    if (sortField !== 'process') return files;
    const shown = new Set(files);
    return all.filter((file) => shown.has(file));
  }, [all, files, sortField]);
  return {
    files,
    filteredFiles,
    shownCount: passing.length,
    totalCount: all.length,
    isSearched: hasSearchText(searchText),
  };
}

/**
 * An edit may be just what makes a file fail the filter. As long as it is chosen it stays in view, or its editor
 * would close under the user's hands and the next keys reach the page.
 */
function useWithChosenFiles<File extends ListedFile>(
  passing: File[],
  all: File[],
  chosenPaths: ReadonlySet<string>,
  question: unknown,
): File[] {
  const onScreen = useRef({ question, files: passing });
  const files = useMemo(() => {
    if (passing.length === all.length || question !== onScreen.current.question) return passing;
    const staying = onScreen.current.files.filter(({ path }) => chosenPaths.has(path));
    if (staying.length === 0) return passing;
    const kept = new Set([...passing, ...staying].map(({ path }) => path));
    return kept.size === passing.length ? passing : all.filter(({ path }) => kept.has(path));
  }, [passing, all, chosenPaths, question]);
  useLayoutEffect(() => {
    onScreen.current = { question, files };
  }, [question, files]);
  return files;
}

/** Earlier versions saved a single media type, which holds until one is chosen in the filter. */
function useWithMediaFilter({ filter, mediaFilter }: ListView): GridFilter {
  return useMemo(() => {
    if (filter.mediaTypes.size > 0 || !isMediaType(mediaFilter)) return filter;
    return { ...filter, mediaTypes: new Set([mediaFilter]) };
  }, [filter, mediaFilter]);
}

function isMediaType(value: string): value is MediaType {
  return value === 'photo' || value === 'video' || value === 'raw';
}
