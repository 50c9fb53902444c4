import { shutterstockNameKey } from '../../core/files/collision-guard';

export type MediaType = 'photo' | 'video';

/** The portal refuses a file with more, and does not say so. */
export const MAX_KEYWORDS = 50;

/** A file in the portal's lists, as the portal sent it. Of no field is the shape certain. */
export interface PortalMediaRecord {
  /** Always compared as a text. */
  id: string | number;
  originalFilename?: unknown;
  description?: unknown;
  keywords?: unknown;
  categories?: unknown;
  releases?: unknown;
  isAdult?: unknown;
  isEditorial?: unknown;
  isIllustration?: unknown;
  uploadedAt?: unknown;
}

export type NamedRecord = PortalMediaRecord & { originalFilename: string };

/** What the run meant a file to carry. */
export interface CsvRow {
  description: string;
  keywords: readonly string[];
  categories: readonly string[];
  /** No column of the CSV: they are attached on the portal. */
  releaseIds: readonly string[];
  editorial: boolean;
  mature: boolean;
  illustration: boolean;
}

/** The rows of one chunk, by `shutterstockNameKey`. */
export type CsvRowMap = ReadonlyMap<string, CsvRow>;

export function mediaTypeOf(isVideo: boolean): MediaType {
  return isVideo ? 'video' : 'photo';
}

export function idOf(record: PortalMediaRecord): string {
  return String(record.id);
}

/** A record without a name can be tied to no file. */
export function namedRecords(records: readonly PortalMediaRecord[]): NamedRecord[] {
  return records.filter(
    (record): record is NamedRecord =>
      typeof record.originalFilename === 'string' && record.originalFilename !== '',
  );
}

export function groupByNameKey(records: readonly PortalMediaRecord[]): Map<string, NamedRecord[]> {
  const groups = new Map<string, NamedRecord[]>();
  for (const record of namedRecords(records)) {
    const key = shutterstockNameKey(record.originalFilename);
    groups.set(key, [...(groups.get(key) ?? []), record]);
  }
  return groups;
}

/** On the portal's clock. */
export function uploadTimeOf({ uploadedAt }: PortalMediaRecord): number | null {
  const time = typeof uploadedAt === 'string' ? Date.parse(uploadedAt) : uploadedAt;
  return typeof time === 'number' && Number.isFinite(time) ? time : null;
}
