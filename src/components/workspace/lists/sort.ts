import { useTranslation } from 'react-i18next';
import type { MediaType, ProcessingState } from '../../../../common/library/records';
import { agencySortRank, msStatusSortRank } from '../../../lib/agencies/statuses/file-status';
import type { GridViewState, SortField } from '../../../lib/view/grid-view-state';
import type { ListedFile } from './filter';

export type SortDirection = GridViewState['sortDirection'];

interface SortOrder {
  labelKey: string;
  rank?: (file: ListedFile, seed: number) => number;
  /** Saving the metadata of a file changes its rank. */
  isEdited?: boolean;
  /** Decides where the ranks are equal, or alone. */
  text?: (file: ListedFile) => string;
}

/** In the order of the menu. */
const SORT_ORDERS = {
  date: { labelKey: 'sort.dateModified', rank: (file) => file.modifiedTime, isEdited: true },
  capture_date: {
    labelKey: 'sort.captureDate',
    rank: ({ captureDate, createdTime }) => (captureDate && Date.parse(captureDate)) || createdTime,
  },
  size: { labelKey: 'sort.size', rank: (file) => file.size, isEdited: true },
  ready: {
    labelKey: 'sort.readyStatus',
    rank: (file) => Number(file.metadataComplete === true),
    isEdited: true,
  },
  ms_status: { labelKey: 'sort.msStatus', rank: msStatusSortRank },
  keyword_count: { labelKey: 'sort.keywordCount', rank: (file) => file.keywordCount ?? 0, isEdited: true },
  process: { labelKey: 'sort.process', rank: (file) => processingSortRank(file.processingState) },
  random: {
    labelKey: 'sort.random',
    rank: (file, seed) => seededFnv1a(seed, file.path),
    text: (file) => file.path,
  },
  name: { labelKey: 'sort.name', text: (file) => file.name },
  type: { labelKey: 'sort.type', rank: (file) => typeRank(file), isEdited: true },
  duration: { labelKey: 'sort.duration', rank: (file) => file.duration ?? -1 },
  adobe_status: { labelKey: 'sort.adobeStatus', rank: (file) => agencySortRank(file, 'adobe') },
  ss_status: { labelKey: 'sort.shutterStatus', rank: (file) => agencySortRank(file, 'shutterstock') },
  getty_status: { labelKey: 'sort.gettyStatus', rank: (file) => agencySortRank(file, 'getty') },
} as const satisfies Record<SortField, SortOrder>;

export const OFFERED_SORT_FIELDS = Object.keys(SORT_ORDERS) as SortField[];

export function useSortOptionLabels(): Record<SortField, string> {
  const { t } = useTranslation('workspace');
  const labels = OFFERED_SORT_FIELDS.map((field) => [field, t(SORT_ORDERS[field].labelKey)]);
  return Object.fromEntries(labels) as Record<SortField, string>;
}

// Making a collator costs more than comparing thousands of names with it.
const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });
const paths = new Intl.Collator();

/** For one sort: what a file is ranked by is worked out once, not at each comparison. */
export function fileComparator(
  field: SortField,
  direction: SortDirection,
  seed = 0,
): (a: ListedFile, b: ListedFile) => number {
  const { rank, text }: SortOrder = SORT_ORDERS[field];
  const { compare } = field === 'name' ? names : paths;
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
    (rank ? rankOf(a) - rankOf(b) : 0) || (text ? compare(text(a), text(b)) : 0);
  return direction === 'asc' ? ascending : (a, b) => ascending(b, a);
}

/** Whether saving a file's metadata may move it in this order. */
export function isMovedByEdits(field: SortField): boolean {
  const { isEdited = false }: SortOrder = SORT_ORDERS[field];
  return isEdited;
}

const PROCESSING_ORDER: readonly unknown[] = [
  'processing',
  'queued',
  'submitting',
  'submission-queued',
] satisfies ProcessingState[];

function processingSortRank(state?: ProcessingState | null): number {
  return PROCESSING_ORDER.indexOf(state) + 1 || PROCESSING_ORDER.length + 1;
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
