import { isRecord } from '../../../common/json';
import type { ContentTypeGroup, MediaType } from '../../../common/library/records';
import { FOLDER_TYPE_GROUPS, isFolderTypeGroup } from '../folders/folder-types';
import { readStoredRecord, writeStored } from '../shell/page-storage';

const SORT_FIELDS = [
  'date',
  'capture_date',
  'size',
  'ready',
  'ms_status',
  'keyword_count',
  'process',
  'random',
  'name',
  'type',
  'duration',
  'adobe_status',
  'ss_status',
  'getty_status',
] as const;

export type SortField = (typeof SORT_FIELDS)[number];

/** One agency (A, S or G) and what became of a file there. */
const STATUS_FACET_CODES = [
  ...(['AN', 'AU', 'AS', 'AP', 'AR', 'A-SCHED', 'A-UNSCHED'] as const),
  ...(['SN', 'SU', 'SS', 'SP', 'SR', 'S-SCHED', 'S-UNSCHED'] as const),
  ...(['GN', 'GU', 'GS', 'GP', 'GR', 'G-SCHED', 'G-UNSCHED'] as const),
] as const;

export type StatusFacetCode = (typeof STATUS_FACET_CODES)[number];

/** The grid's filter as lists. Frame rate and bit rate are saved but start empty with every page load. */
export interface SavedGridFilter {
  mediaTypes: MediaType[];
  metadataStatus: ('ready' | 'incomplete')[];
  microstockStatus: StatusFacetCode[];
  scheduledStatus: ('scheduled' | 'unscheduled')[];
  videoFps?: string[];
  videoBitrate?: string[];
}

/** The fields that the grid's search box looks at. */
export interface GridSearchScope {
  filename: boolean;
  adobeFileId: boolean;
  shutterstockFileId: boolean;
  gettyFileId?: boolean;
  title: boolean;
  description: boolean;
  keywords: boolean;
}

/** How the user left the workspace. Lengths are in px. */
export interface GridViewState {
  selectedFolder: string | null;
  expandedPaths: string[];
  activeFilePath: string | null;
  thumbSize: number;
  /** An older single filter that still applies while `filter` selects no media type. */
  mediaFilter: string;
  sortField: SortField;
  sortDirection: 'asc' | 'desc';
  randomSeed: number;
  viewMode: 'tiles' | 'table';
  leftTab: string;
  rightTab: string;
  /** Null leaves the widths of the side panels to the screen. */
  panelLayout: { left: number; right: number } | null;
  previewHeightPct: number;
  filter: SavedGridFilter;
  searchScope: GridSearchScope;
  gridLocked: boolean;
  gridLockedCount: number;
  activeTab: 'all' | ContentTypeGroup;
  expandedGroups: ContentTypeGroup[];
  hiddenGroups: ContentTypeGroup[];
  groupHeights: Partial<Record<ContentTypeGroup, number>>;
  columnWidths: Record<string, number>;
  scrollTop: number;
}

export const GRID_VIEW_DEFAULTS: Readonly<GridViewState> = {
  selectedFolder: null,
  expandedPaths: [],
  activeFilePath: null,
  thumbSize: 180,
  mediaFilter: 'all',
  sortField: 'date',
  sortDirection: 'desc',
  randomSeed: 0,
  viewMode: 'tiles',
  leftTab: 'workspaces',
  rightTab: 'metadata',
  panelLayout: null,
  previewHeightPct: 35,
  filter: { mediaTypes: [], metadataStatus: [], microstockStatus: [], scheduledStatus: [] },
  searchScope: {
    filename: true,
    adobeFileId: false,
    shutterstockFileId: false,
    title: false,
    description: false,
    keywords: false,
  },
  gridLocked: false,
  gridLockedCount: 6,
  activeTab: 'all',
  expandedGroups: [...FOLDER_TYPE_GROUPS],
  hiddenGroups: [],
  groupHeights: {},
  columnWidths: {},
  scrollTop: 0,
};

/** The start script of index.html looks here for the open folder, to ask for its files before anything has loaded. */
const STORAGE_KEY = 'cvo:grid-view-state';
const LEGACY_STORAGE_KEY = 'microstock:grid-view-state';

/** Always a complete record, whatever an older version or a damaged storage left behind. */
export function loadGridViewState(): GridViewState {
  const stored = readStoredRecord(STORAGE_KEY) ?? readStoredRecord(LEGACY_STORAGE_KEY);
  return stored ? restore(stored) : structuredClone(GRID_VIEW_DEFAULTS);
}

export function saveGridViewState(state: GridViewState): void {
  writeStored(STORAGE_KEY, JSON.stringify(state));
}

type Stored = Record<string, unknown>;

function restore({ selectedFilePath, selectedFilePaths: _, ...stored }: Stored): GridViewState {
  const hiddenGroups = groupsIn(stored.hiddenGroups);
  const activeTab = isFolderTypeGroup(stored.activeTab) ? stored.activeTab : 'all';
  return {
    ...structuredClone(GRID_VIEW_DEFAULTS),
    ...withoutMisfits(stored),
    activeFilePath: textOrNull(stored.activeFilePath) ?? textOrNull(selectedFilePath),
    sortField: oneOf(SORT_FIELDS, stored.sortField) ?? 'date',
    sortDirection: stored.sortDirection === 'asc' ? 'asc' : 'desc',
    randomSeed: isNumber(stored.randomSeed) ? stored.randomSeed : 0,
    viewMode: stored.viewMode === 'table' || stored.viewMode === 'list' ? 'table' : 'tiles',
    filter: filterIn(stored.filter),
    panelLayout: panelLayoutIn(stored.panelLayout),
    expandedGroups:
      stored.expandedGroups === undefined ? [...FOLDER_TYPE_GROUPS] : groupsIn(stored.expandedGroups),
    hiddenGroups,
    groupHeights: sizesIn(stored.groupHeights, isFolderTypeGroup),
    columnWidths: sizesIn(stored.columnWidths),
    activeTab: activeTab !== 'all' && hiddenGroups.includes(activeTab) ? 'all' : activeTab,
    scrollTop: isNumber(stored.scrollTop) && stored.scrollTop >= 0 ? stored.scrollTop : 0,
  };
}

/** Drops known fields whose kind is wrong: a list that is none would break the screen at every start. */
function withoutMisfits(stored: Stored): Stored {
  const defaults: Stored = { ...GRID_VIEW_DEFAULTS };
  const fits = ([name, value]: [string, unknown]) => {
    if (!Object.hasOwn(defaults, name)) return true;
    return defaults[name] === null ? textOrNull(value) === value : kindOf(defaults[name]) === kindOf(value);
  };
  return Object.fromEntries(Object.entries(stored).filter(fits));
}

const LEGACY_STATUS_CODES: Record<string, StatusFacetCode> = {
  'AS-approved': 'AP',
  'AS-rejected': 'AR',
  'SS-approved': 'SP',
  'SS-rejected': 'SR',
};

function filterIn(value: unknown): SavedGridFilter {
  const stored = isRecord(value) ? value : {};
  const codes = listIn(stored.microstockStatus).map((code) => LEGACY_STATUS_CODES[String(code)] ?? code);
  return {
    mediaTypes: knownIn(['photo', 'video', 'raw'], stored.mediaTypes),
    metadataStatus: knownIn(['ready', 'incomplete'], stored.metadataStatus),
    microstockStatus: knownIn(STATUS_FACET_CODES, codes),
    scheduledStatus: knownIn(['scheduled', 'unscheduled'], stored.scheduledStatus),
  };
}

/** Older versions stored three shares in percent instead of two widths. */
function panelLayoutIn(value: unknown): GridViewState['panelLayout'] {
  if (!isRecord(value) || !isNumber(value.left) || !isNumber(value.right)) return null;
  const { left, right, center } = value;
  if (center === undefined) return { left, right };
  const sum = left + right + (isNumber(center) ? center : 0);
  if (sum < 95 || sum > 105) return null;
  const toPx = (percent: number) => Math.round((percent / 100) * window.innerWidth);
  return { left: toPx(left), right: toPx(right) };
}

function groupsIn(value: unknown): ContentTypeGroup[] {
  return [...new Set(listIn(value).filter(isFolderTypeGroup))];
}

function sizesIn(value: unknown, isKnown: (name: string) => boolean = () => true): Record<string, number> {
  if (!isRecord(value)) return {};
  const sizes = Object.entries(value).filter(
    (entry): entry is [string, number] => isKnown(entry[0]) && isNumber(entry[1]) && entry[1] > 0,
  );
  return Object.fromEntries(sizes);
}

function knownIn<Value>(known: readonly Value[], value: unknown): Value[] {
  return listIn(value).filter((item): item is Value => known.some((candidate) => candidate === item));
}

function oneOf<Value>(known: readonly Value[], value: unknown): Value | undefined {
  return known.find((candidate) => candidate === value);
}

function listIn(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

function isNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

function kindOf(value: unknown): string {
  if (value === null) return 'null';
  return Array.isArray(value) ? 'array' : typeof value;
}
