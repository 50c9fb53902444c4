import { useMemo } from 'react';
import { TRACKED_AGENCIES } from '../../../../common/agencies/agencies';
import type { MediaFile, MediaType } from '../../../../common/library/records';
import { hasActiveSchedule } from '../../../lib/agencies/schedule-rules';
import {
  offeredStatusCodes,
  statusFacetLabel,
  statusTest,
} from '../../../lib/agencies/statuses/status-facets';
import { formatBitrateBucket } from '../../../lib/text/format';
import type { Translate } from '../../../lib/text/i18n';
import type { SavedGridFilter } from '../../../lib/view/grid-view-state';
import type { GridFile } from './grid-file';

/** What the lists read of a file. Search hits are listed before their details are known. */
export type ListedFile = MediaFile & Partial<Omit<GridFile, keyof MediaFile>>;

/** The chosen values of each dimension; an empty set does not filter. Every change makes a new record. */
export type GridFilter = {
  readonly [Dimension in keyof SavedGridFilter]-?: ReadonlySet<
    NonNullable<SavedGridFilter[Dimension]>[number]
  >;
};

/** The dimensions that files are filtered by, in the order in which their chips stand. */
const FILTER_DIMENSIONS = [
  'mediaTypes',
  'metadataStatus',
  'microstockStatus',
  'videoFps',
  'videoBitrate',
  'scheduledStatus',
] as const;
export type FilterDimension = (typeof FILTER_DIMENSIONS)[number];

const BITRATE_BUCKETS: readonly string[] = ['<50', '50-80', '80-110', '110+'];

/** A file has one value in these, but several statuses. */
type PlainDimension = Exclude<FilterDimension, 'microstockStatus'>;

/** Null where a dimension does not concern the file; a video that was not probed has the empty text. */
const VALUE_OF: Record<PlainDimension, (file: ListedFile) => string | null> = {
  mediaTypes: (file) => file.mediaType,
  metadataStatus: (file) => (file.metadataComplete === true ? 'ready' : 'incomplete'),
  scheduledStatus: (file) =>
    TRACKED_AGENCIES.some((agency) => hasActiveSchedule(file, agency)) ? 'scheduled' : 'unscheduled',
  videoFps: ({ mediaType, videoFps }) => (mediaType === 'video' ? frameRateText(videoFps) : null),
  videoBitrate: ({ mediaType, videoBitrate }) => {
    if (mediaType !== 'video') return null;
    return videoBitrate ? formatBitrateBucket(videoBitrate) : '';
  },
};

function frameRateText(framesPerSecond: number | undefined): string {
  return framesPerSecond ? String(Math.round(framesPerSecond * 100) / 100) : '';
}

/** The same list when nothing is chosen, so that nothing renders again. */
export function filterFiles<File extends ListedFile>(files: File[], filter: GridFilter): File[] {
  const narrowing = FILTER_DIMENSIONS.filter((dimension) => filter[dimension].size > 0);
  if (narrowing.length === 0) return files;
  const tests = narrowing.map((dimension) => testOf(dimension, valuesOf(filter, dimension)));
  return files.filter((file) => tests.every((passes) => passes(file)));
}

function testOf(dimension: FilterDimension, chosen: ReadonlySet<string>): (file: ListedFile) => boolean {
  if (dimension === 'microstockStatus') return statusTest(chosen);
  return (file) => {
    const value = VALUE_OF[dimension](file);
    return value === null || chosen.has(value);
  };
}

/** The values that the files have; what is missing here cannot be chosen. */
export type FilterFacets = Readonly<Record<FilterDimension, ReadonlySet<string>>>;

export function filterFacets(files: readonly ListedFile[]): FilterFacets {
  const valuesIn = (dimension: PlainDimension) => {
    const values = new Set(files.map(VALUE_OF[dimension]));
    return new Set([...values].filter((value): value is string => !!value));
  };
  return {
    mediaTypes: valuesIn('mediaTypes'),
    metadataStatus: valuesIn('metadataStatus'),
    microstockStatus: offeredStatusCodes(files),
    videoFps: valuesIn('videoFps'),
    videoBitrate: valuesIn('videoBitrate'),
    scheduledStatus: valuesIn('scheduledStatus'),
  };
}

export function useFilterFacets(files: readonly ListedFile[] | undefined): FilterFacets | undefined {
  return useMemo(() => files && filterFacets(files), [files]);
}

export type MediaTypeCounts = Record<MediaType, number>;

export function countMediaTypes(files: readonly ListedFile[]): MediaTypeCounts {
  const counts: MediaTypeCounts = { photo: 0, video: 0, raw: 0 };
  for (const { mediaType } of files) counts[mediaType] += 1;
  return counts;
}

// Choosing

export function toggleInSet<Value>(values: ReadonlySet<Value>, value: Value): Set<Value> {
  const toggled = new Set(values);
  if (!toggled.delete(value)) toggled.add(value);
  return toggled;
}

/** One chosen value. */
export interface FilterChoice {
  dimension: FilterDimension;
  value: string;
}

export function isChosen(filter: GridFilter, { dimension, value }: FilterChoice): boolean {
  return valuesOf(filter, dimension).has(value);
}

export function toggleChoice(filter: GridFilter, { dimension, value }: FilterChoice): GridFilter {
  return { ...filter, [dimension]: toggleInSet(valuesOf(filter, dimension), value) };
}

export function removeFilterChip(filter: GridFilter, chip: FilterChoice): GridFilter {
  return isChosen(filter, chip) ? toggleChoice(filter, chip) : filter;
}

export function activeFilterChips(filter: GridFilter): FilterChoice[] {
  return FILTER_DIMENSIONS.flatMap((dimension) =>
    inDisplayOrder(dimension, valuesOf(filter, dimension)).map((value) => ({ dimension, value })),
  );
}

export function inDisplayOrder(dimension: FilterDimension, values: ReadonlySet<string>): string[] {
  const sorted = [...values].sort();
  if (dimension === 'videoFps') return sorted.sort((a, b) => Number(a) - Number(b));
  if (dimension !== 'videoBitrate') return sorted;
  const placeOf = (value: string) => BITRATE_BUCKETS.indexOf(value) + 1 || Number.POSITIVE_INFINITY;
  return sorted.sort((a, b) => placeOf(a) - placeOf(b));
}

export function filterChipLabel({ dimension, value }: FilterChoice, t: Translate): string {
  if (dimension === 'microstockStatus') return statusFacetLabel(value, t);
  if (dimension === 'videoFps') return `${value} fps`;
  if (dimension === 'videoBitrate') return `${value} Mbps`;
  return t(`workspace:grid.filter.${value === 'unscheduled' ? 'notScheduled' : value}`);
}

/** Each dimension has its own few values; what handles them all alike sees texts. */
function valuesOf(filter: GridFilter, dimension: FilterDimension): ReadonlySet<string> {
  return filter[dimension];
}
