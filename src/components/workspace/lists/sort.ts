import { useTranslation } from 'react-i18next';
import type { MediaType, ProcessingState } from '../../../../common/library/records';
import { isPlausibleShootDate, withoutZone } from '../../../../common/library/shoot-date';
import { agencySortRank, msStatusSortRank } from '../../../lib/agencies/statuses/file-status';
import type { GridViewState, SortField } from '../../../lib/view/grid-view-state';
import type { ListedFile } from './filter';

export type SortDirection = GridViewState['sortDirection'];

interface SortOrder {
  labelKey: string;
  /** Saving the metadata of a file may move it in this order. */
  isEdited: boolean;
  /** For this order, the details of all search results are read, also of those that are not in view. */
  needsDetails: boolean;
  rank?: (file: ListedFile, seed: number) => number;
  /** Decides where the ranks are equal, or alone. */
  compare?: (a: ListedFile, b: ListedFile) => number;
}

// Making a collator costs more than comparing thousands of names with it.
const { compare: compareText } = new Intl.Collator();
/** "10" comes after "9". */
const { compare: compareNumbered } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** In the order of the menu. */
// biome-ignore format: a table
const SORT_ORDERS: Record<SortField, SortOrder> = {
  date: { labelKey: 'sort.dateModified', isEdited: true, needsDetails: false, rank: (file) => file.modifiedTime },
  capture_date: { labelKey: 'sort.captureDate', isEdited: false, needsDetails: true, rank: captureTime },
  size: { labelKey: 'sort.size', isEdited: true, needsDetails: false, rank: (file) => file.size },
  ready: { labelKey: 'sort.readyStatus', isEdited: true, needsDetails: false, rank: (file) => Number(file.metadataComplete === true) },
  ms_status: { labelKey: 'sort.msStatus', isEdited: false, needsDetails: false, rank: msStatusSortRank },
  keyword_count: { labelKey: 'sort.keywordCount', isEdited: true, needsDetails: true, rank: (file) => file.keywordCount ?? 0 },
  process: { labelKey: 'sort.process', isEdited: false, needsDetails: false, rank: processingSortRank },
  random: { labelKey: 'sort.random', isEdited: false, needsDetails: false, rank: (file, seed) => seededFnv1a(seed, file.path), compare: (a, b) => compareText(a.path, b.path) },
  name: { labelKey: 'sort.name', isEdited: false, needsDetails: false, compare: (a, b) => compareNumbered(a.name, b.name) },
  type: { labelKey: 'sort.type', isEdited: true, needsDetails: true, rank: typeRank },
  duration: { labelKey: 'sort.duration', isEdited: false, needsDetails: false, rank: (file) => file.duration ?? -1 },
  adobe_status: { labelKey: 'sort.adobeStatus', isEdited: false, needsDetails: false, rank: (file) => agencySortRank(file, 'adobe') },
  ss_status: { labelKey: 'sort.shutterStatus', isEdited: false, needsDetails: false, rank: (file) => agencySortRank(file, 'shutterstock') },
  getty_status: { labelKey: 'sort.gettyStatus', isEdited: false, needsDetails: false, rank: (file) => agencySortRank(file, 'getty') },
};

export const OFFERED_SORT_FIELDS = Object.keys(SORT_ORDERS) as SortField[];

export function useSortOptionLabels(): Record<SortField, string> {
  const { t } = useTranslation('workspace');
  const labels = OFFERED_SORT_FIELDS.map((field) => [field, t(SORT_ORDERS[field].labelKey)]);
  return Object.fromEntries(labels) as Record<SortField, string>;
}

/** For one sort: what a file is ranked by is worked out once, not at each comparison. */
export function fileComparator(
  field: SortField,
  direction: SortDirection,
  seed = 0,
): (a: ListedFile, b: ListedFile) => number {
  const { rank, compare } = SORT_ORDERS[field];
  const currentRanks = new Map<ListedFile, number>();
  const rankOf = (file: ListedFile) => {
    let known = currentRanks.get(file);
    if (known === undefined) {
      known = rank?.(file, seed) ?? 0;
      currentRanks.set(file, known);
    }
    return known;
  };
  const ascending = (a: ListedFile, b: ListedFile) =>
    (rank ? rankOf(a) - rankOf(b) : 0) || (compare?.(a, b) ?? 0);
  return direction === 'asc' ? ascending : (a, b) => ascending(b, a);
}

export const isMovedByEdits = (field: SortField) => SORT_ORDERS[field].isEdited;
export const needsDetails = (field: SortField) => SORT_ORDERS[field].needsDetails;

/**
 * Clips have no stored date. Copying one makes it "created" today, but leaves it the time at which it was written. Some
 * archives and drives tell only the zero of their clock.
 */
function captureTime({ captureDate, createdTime, modifiedTime }: ListedFile): number {
  const taken = captureDate && Date.parse(withoutZone(captureDate));
  if (taken) return taken;
  const times = [createdTime, modifiedTime].filter((time) => isPlausibleShootDate(new Date(time)));
  return times.length > 0 ? Math.min(...times) : createdTime;
}

const PROCESSING_ORDER: readonly unknown[] = [
  'processing',
  'queued',
  'submitting',
  'submission-queued',
] satisfies ProcessingState[];

function processingSortRank({ processingState }: ListedFile): number {
  return PROCESSING_ORDER.indexOf(processingState) + 1 || PROCESSING_ORDER.length + 1;
}

const MEDIA_TYPE_SORT_ORDER: Readonly<Record<MediaType, number>> = { photo: 0, raw: 1, video: 2 };

/** Within a media type: made by AI, editorial, illustrations, everything else. */
function typeRank({ mediaType, editorial, aiGenerated, illustration }: ListedFile): number {
  const contentRank = editorial ? 1 : aiGenerated ? 0 : illustration ? 2 : 3;
  return MEDIA_TYPE_SORT_ORDER[mediaType] * 4 + contentRank;
}

// The random order: the same seed shuffles the same paths the same way, also after a restart.

function randomSortSeed(): number {
  return crypto.getRandomValues(new Uint32Array(1))[0]!;
}

/** Every choice of the random order shuffles anew; other fields leave the last order to come back to. */
export function nextSortSeed(field: SortField, seed: number): number {
  return field === 'random' ? randomSortSeed() : seed;
}

/** 32-bit FNV-1a over UTF-16 code units. */
export function seededFnv1a(seed: number, text: string): number {
  let hash = 0x811c9dc5 ^ seed;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return hash >>> 0;
}

/** The same for the same files in any order. */
export function fileListSignature(files: readonly { path: string }[]): string {
  const hash = files.reduce((sum, { path }) => sum ^ seededFnv1a(0, path), 0);
  return `${files.length}::${hash >>> 0}`;
}
