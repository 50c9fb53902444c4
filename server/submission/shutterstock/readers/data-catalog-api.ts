/* Files accepted for data licensing are in no other list. The request, and what an answer means. */
import { isRecord, textOf } from '../../../../common/json';
import type { DataCatalogEntry } from '../../../services/status-controller';
import { isOk } from '../../browser/portal-request';
import type { LookupAnswer } from '../../checks/verdicts/in-browser';
import type { MediaType } from '../portal/media';
import { type JsonAnswer, jsonAnswerOf } from '../portal/requests';
import { PORTAL_URLS } from '../portal/urls';

const DATA_CATALOG_PER_PAGE = 100;

/** With the channel in lower case the catalog comes back empty; without the last switch, only its recent part. */
export function buildDataCatalogUrl(mediaType: MediaType, pageNumber: number): string {
  return `${PORTAL_URLS.portal}/api/next/data-catalog?page=${pageNumber}&perPage=${DATA_CATALOG_PER_PAGE}&sortOrder=NEWEST&channel=DATA_MARKETPLACE&mediaType=${mediaType}&addRecentlyReviewedDatelimit=false`;
}

/**
 * A refusal is what an account without data licensing gets. Only 429 plainly says that there is more to read, and
 * so does a refusal after the catalog `hasServed` a page.
 */
export function classifyDataCatalogResponse(
  answer: LookupAnswer,
  mediaType: MediaType,
  pageNumber: number,
  hasServed = false,
): JsonAnswer | { kind: 'unavailable' } {
  const { status } = answer;
  const what = `Shutterstock data-catalog ${mediaType} page ${pageNumber}`;
  const catalog = jsonAnswerOf(answer, what);
  if (catalog.kind === 'login' || isOk(answer)) return catalog;
  const isCutShort = status === 429 || (hasServed && (status === 403 || status >= 500));
  return isCutShort
    ? { kind: 'error', message: `${what} failed with HTTP ${status}.` }
    : { kind: 'unavailable' };
}

/** Unlike in the review list, a row's `id` is the media id here. */
export function mapDataCatalogRows(json: unknown, mediaType: MediaType): DataCatalogEntry[] {
  const rows = isRecord(json) && Array.isArray(json.data) ? json.data.filter(isRecord) : [];
  return rows.flatMap(({ id }) =>
    typeof id === 'number' || (typeof id === 'string' && id) ? { fileId: String(id), mediaType } : [],
  );
}

/** The media ids with the names under which the files were uploaded. */
export function namesInDataCatalog(json: unknown): { id: string; name: string }[] {
  const rows = isRecord(json) && Array.isArray(json.data) ? json.data.filter(isRecord) : [];
  return rows
    .filter(({ id }) => id)
    .map(({ id, normalizedProps }) => ({
      id: String(id),
      name: isRecord(normalizedProps) ? textOf(normalizedProps.displayName) : '',
    }));
}

export function readDataCatalogTotal(json: unknown): number | null {
  return isRecord(json) && typeof json.totalCount === 'number' ? json.totalCount : null;
}
