/* The portal's list of rejected files, and its rows as they are stored. */
import type { Page } from 'puppeteer-core';
import { isRecord, textOf } from '../../../../common/json';
import type { ShutterRejection } from '../../../services/status-controller/approvals/shutter-approvals';
import { fetchPagesRaw, type RawPageResponse } from '../../browser/page-reads';
import type { MediaType } from '../portal/media';
import { type JsonAnswer, jsonAnswerOf } from '../portal/requests';
import { PORTAL_URLS } from '../portal/urls';

export const REVIEW_LIST_PER_PAGE = 100;

export interface ReviewListItem {
  mediaId: string;
  /** The codes, joined by commas. Null and never empty, which would overwrite a stored reason. */
  rejectionReason: string | null;
  dateSubmitted: string;
  dateReviewed: string;
}

/** A page of the list, or why there is none. */
export async function readReviewListPage(
  page: Page,
  mediaType: MediaType,
  number: number,
  perPage = REVIEW_LIST_PER_PAGE,
): Promise<JsonAnswer> {
  const url = `${PORTAL_URLS.portal}/api/next/media/review/list?status=rejected&mediaType=${mediaType}&page=${number}&perPage=${perPage}&normalize=true&includeMediumThumb=false`;
  const [answer] = await fetchPagesRaw(page, [url]);
  return jsonAnswerOf(answer as RawPageResponse, `Shutterstock review-list ${mediaType} page ${number}`);
}

/** A row's `id` and `uploadId` are not the media id. */
export function mapReviewListRows(json: unknown): ReviewListItem[] {
  const rows = isRecord(json) && Array.isArray(json.data) ? json.data.filter(isRecord) : [];
  return rows
    .map((row) => {
      const reasons = Array.isArray(row.reasons) ? row.reasons.filter(isRecord) : [];
      const codes = reasons.map(({ reason }) => textOf(reason)).filter(Boolean);
      return {
        mediaId: String(row.mediaId ?? ''),
        rejectionReason: codes.join(',') || null,
        dateSubmitted: textOf(row.uploadedDate),
        dateReviewed: textOf(row.reviewDatetime) || textOf(row.verdictTime),
      };
    })
    .filter(({ mediaId }) => mediaId !== '');
}

/** What the row does not say is left out, so that the store keeps what it has. */
export function rejectionDetailOf(item: ReviewListItem): ShutterRejection['detail'] {
  const { rejectionReason: reason, dateSubmitted, dateReviewed } = item;
  return {
    ...(reason !== null && { reason }),
    ...(dateSubmitted && { dateSubmitted }),
    ...(dateReviewed && { dateReviewed }),
  };
}
