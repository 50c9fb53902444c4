import { getMediaType } from '../../../common/library/media-types';
import type { AdvancedSearchListResponse, FolderGroup } from '../../../common/library/search';
import { fileNameOf, parentFolderOf } from '../../lib/files/paths';
import type { GridFile } from '../workspace/lists/grid-file';

/** What of the hits is shown, and in which order. A search may find the whole library: no step here is slow. */

/** Everything that was found. The lists beside `paths` belong to it and are never narrowed with what is shown. */
export type Hits = Pick<
  AdvancedSearchListResponse,
  'paths' | 'folderGroups' | 'sortKeys' | 'metadataComplete' | 'submitEligibility' | 'numbers'
>;

/** Hits by date come in that order across all pages; else as the server found them. */
export type HitOrder = 'newest' | 'oldest' | 'found';

/** The hits, and how the user looks at them. */
export interface HitsView {
  hits: Hits;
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
}

type Shown = Pick<HitsView, 'hits' | 'selectedFolders' | 'missingPaths' | 'order'>;

const byText = new Intl.Collator().compare;

/** Places in the full list of paths. */
export function visibleHits({ hits, selectedFolders, missingPaths, order }: Shown): number[] {
  const { paths, sortKeys } = hits;
  let visible = [...paths.keys()];
  if (selectedFolders.size > 0) {
    visible = visible.filter((at) => selectedFolders.has(parentFolderOf(paths[at]!)));
  }
  if (missingPaths.size > 0) visible = visible.filter((at) => !missingPaths.has(paths[at]!));
  if (order !== 'found') {
    const newestFirst = order === 'newest' ? 1 : -1;
    const timeOf = (at: number) => sortKeys?.[at] ?? 0;
    return visible.sort((a, b) => newestFirst * (timeOf(b) - timeOf(a)));
  }
  if (selectedFolders.size === 0) return visible;
  return visible
    .map((at) => ({ at, name: fileNameOf(paths[at]!) }))
    .sort((a, b) => byText(a.name, b.name))
    .map(({ at }) => at);
}

export function pageCount(hitCount: number, pageSize: number): number {
  return pageSize === 0 ? 1 : Math.max(1, Math.ceil(hitCount / pageSize));
}

type Page = Pick<HitsView, 'hits' | 'visible' | 'renderPage' | 'renderPageSize' | 'details' | 'unreadable'>;

/** The files of the current page, with as much as is known of each. */
export function pageFiles(page: Page): GridFile[] {
  const { hits, visible, renderPage, renderPageSize, details, unreadable } = page;
  const start = (renderPage - 1) * renderPageSize;
  const places = renderPageSize === 0 ? visible : visible.slice(start, start + renderPageSize);
  return places.map((at) => {
    const path = hits.paths[at]!;
    const file = details.get(path) ?? listedFile(hits, at);
    return unreadable.has(path) && file.__state === 'pending' ? { ...file, __state: 'error' } : file;
  });
}

const listedFiles = new WeakMap<Hits, GridFile[]>();

/** A file of which only the list is known. The same object every time, so that its tile does not render again. */
function listedFile(hits: Hits, at: number): GridFile {
  const known = listedFiles.get(hits) ?? [];
  listedFiles.set(hits, known);
  known[at] ??= {
    ...NOTHING_KNOWN,
    path: hits.paths[at]!,
    name: fileNameOf(hits.paths[at]!),
    mediaType: mediaTypeOf(hits.paths[at]!),
    modifiedTime: hits.sortKeys?.[at] ?? 0,
    createdTime: hits.sortKeys?.[at] ?? 0,
    ...listedFacts(hits, at),
    __state: 'pending',
  };
  return known[at];
}

/** What the list tells of a hit: enough to filter it, count it, and decide where it may be sent. */
export function listedFacts(hits: Hits, at: number): Partial<GridFile> & Pick<GridFile, 'metadataComplete'> {
  const metadataComplete = hits.metadataComplete?.[at] ?? null;
  const lists = hits.submitEligibility;
  if (lists?.adobeStatus.length !== hits.paths.length) return { metadataComplete };
  const adobeStatus = lists.adobeStatus[at] ?? 0;
  const shutterstockStatus = lists.shutterstockStatus[at] ?? 0;
  const gettyStatus = lists.gettyStatus[at] ?? 0;
  return {
    number: hits.numbers?.[at],
    metadataComplete,
    adobeStatus,
    shutterstockStatus,
    gettyStatus,
    msStatus: Math.max(adobeStatus, shutterstockStatus, gettyStatus),
    adobeApproval: lists.adobeApproval[at] ?? null,
    shutterstockApproval: lists.shutterstockApproval[at] ?? null,
    gettyApproval: lists.gettyApproval[at] ?? null,
    ssDataCatalogMediaType: lists.ssDataCatalogMediaType[at] ?? undefined,
    editorial: lists.editorial[at] ?? false,
    aiGenerated: lists.aiGenerated[at] ?? false,
    illustration: lists.illustration[at] ?? false,
    scheduled: lists.scheduled[at] ?? undefined,
    untrackedUploads: lists.untrackedUploads[at] ?? undefined,
    ftpUploads: lists.ftpUploads[at] ?? undefined,
    agencyDates: lists.agencyDates[at] ?? undefined,
  };
}

function mediaTypeOf(path: string) {
  return getMediaType(path.slice(path.lastIndexOf('.'))) ?? 'photo';
}

const NOTHING_KNOWN = {
  size: 0,
  editorial: false,
  aiGenerated: false,
  illustration: false,
  title: '',
  description: '',
  keywords: [],
  keywordCount: 0,
  captureDate: null,
  msStatus: 0,
  adobeStatus: 0,
  shutterstockStatus: 0,
  gettyStatus: 0,
  adobeApproval: null,
  shutterstockApproval: null,
  gettyApproval: null,
  adobeFileId: null,
  shutterstockFileId: null,
  gettyFileId: null,
  gettyBatchId: null,
  processingState: null,
  processingAgency: null,
} satisfies Partial<GridFile>;

// The folders in which the hits lie

/** One content type after the other, each where its first folder stands. */
export function orderFolderGroups(groups: readonly FolderGroup[], byPath: boolean): FolderGroup[] {
  const sorted = byPath ? groups.toSorted((a, b) => byText(a.folder, b.folder)) : groups;
  const types = [...new Set(sorted.map(({ contentType }) => contentType))];
  return types.flatMap((type) => sorted.filter(({ contentType }) => contentType === type));
}

/** The folders from the one clicked first to the one clicked with Shift, both included, but none that is ignored. */
export function rangeSelectFolderGroups(
  anchor: string,
  target: string,
  groups: readonly { folder: string }[],
  ignored: ReadonlySet<string>,
): Set<string> {
  const folders = groups.map(({ folder }) => folder);
  const isOffered = (folder: string) => folders.includes(folder) && !ignored.has(folder);
  if (!isOffered(anchor)) return new Set(isOffered(target) ? [target] : []);
  if (!folders.includes(target)) return new Set([anchor]);
  const [from, to] = [folders.indexOf(anchor), folders.indexOf(target)].sort((a, b) => a - b);
  return new Set(folders.slice(from, to! + 1).filter(isOffered));
}
