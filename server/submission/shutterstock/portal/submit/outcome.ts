/* The portal's review list, which alone can say under which id it has taken a file. */
import { isRecord, textOf } from '../../../../../common/json';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import type { MediaType } from '../media';

const OUTCOME_ENDPOINT = '/api/next/media/review/list';
/** The portal answers 400 to more. */
export const OUTCOME_PER_PAGE = 500;
export const READ_ORDER = ['pending', 'reviewed'] as const;

export type ListStatus = (typeof READ_ORDER)[number];

export interface Resolution {
  mediaId: string;
  status: 'pending' | 'rejected' | 'approved';
  reasons: string[];
  uploadedDate: string;
  reviewDate?: string;
}

export interface OutcomeRecord extends Resolution {
  filename: string;
  updatedTime: string;
}

export interface OutcomePage {
  kind: 'ok';
  records: OutcomeRecord[];
  totalCount: number;
  /** All rows, usable or not. */
  rawCount: number;
}

export function buildOutcomeUrl(mediaType: MediaType, status: ListStatus, page: number): string {
  const query = new URLSearchParams({
    mediaType,
    status,
    page: String(page),
    perPage: String(OUTCOME_PER_PAGE),
    normalize: 'true',
    includeMediumThumb: 'false',
  });
  return `${OUTCOME_ENDPOINT}?${query}`;
}

export function parseOutcomePage(
  json: unknown,
  isFirstPage = true,
): OutcomePage | { kind: 'shape-error'; message: string } {
  if (!isRecord(json)) return { kind: 'shape-error', message: 'response body is not an object' };
  if (!Array.isArray(json.data)) return { kind: 'shape-error', message: 'response has no `data` array' };
  const totalCount = typeof json.totalCount === 'number' ? json.totalCount : 0;
  const rows = json.data.filter(isRecord).filter(hasKnownShape);
  // Read as a list without our files, such a page would turn a whole submitted chunk into failures.
  if (isFirstPage && json.data.length > 0 && rows.length === 0) {
    const message = `portal reported ${totalCount} rows but none were usable — the payload shape has changed`;
    return { kind: 'shape-error', message };
  }
  return { kind: 'ok', records: rows.flatMap(recordOf), totalCount, rawCount: json.data.length };
}

function extractReasonCodes({ reasons }: Record<string, unknown>): string[] {
  if (!Array.isArray(reasons)) return [];
  return reasons.filter(isRecord).flatMap(({ reason }) => textOf(reason) || []);
}

/** The newest record of each name that has changed since the batch began, by the portal's clock. */
export function resolveTargets(
  targets: readonly string[],
  records: readonly OutcomeRecord[],
  batchStartedAt: string,
): Map<string, Resolution> {
  const start = Date.parse(batchStartedAt);
  const newest = new Map<string, Resolution>();
  for (const { filename, updatedTime, ...record } of records) {
    const isFresh = Number.isNaN(start) || Date.parse(updatedTime) >= start;
    const held = newest.get(sameNameKey(filename));
    if (isFresh && (!held || isGreaterId(record.mediaId, held.mediaId)))
      newest.set(sameNameKey(filename), record);
  }
  return new Map(
    targets.flatMap((name) => {
      const record = newest.get(sameNameKey(name));
      return record ? [[name, record] as const] : [];
    }),
  );
}

function hasKnownShape({ mediaId, originalFilename, status }: Record<string, unknown>): boolean {
  return String(mediaId ?? '') !== '' && textOf(originalFilename) !== '' && typeof status === 'string';
}

/** Nothing for another status, such as that of a returned asset. */
function recordOf(row: Record<string, unknown>): OutcomeRecord[] {
  const { status } = row;
  if (status !== 'pending' && status !== 'rejected' && status !== 'approved') return [];
  return [
    {
      mediaId: String(row.mediaId),
      filename: textOf(row.originalFilename),
      status,
      reasons: extractReasonCodes(row),
      uploadedDate: textOf(row.uploadedDate),
      updatedTime: textOf(row.updatedTime),
      reviewDate: textOf(row.reviewDatetime) || textOf(row.verdictTime) || undefined,
    },
  ];
}

function isGreaterId(id: string, other: string): boolean {
  return /^\d+$/.test(id) && /^\d+$/.test(other) ? BigInt(id) > BigInt(other) : id > other;
}
