/* The portal's list of rejected files: the request, what an answer means, and its rows as they are stored. */
import { isRecord, textOf } from '../../../../common/json';
import type { ShutterRejection } from '../../../services/status-controller/approvals/shutter-approvals';
import { isSignedOutAnswer } from '../../browser/login-page';
import type { RawPageResponse } from '../../browser/page-reads';
import { isOk } from '../../browser/portal-request';
import type { MediaType } from '../portal/media';
import { PORTAL_URLS } from '../portal/urls';

export const REVIEW_LIST_PER_PAGE = 100;
const QUOTED_BODY_LENGTH = 300;

export interface ReviewListItem {
  mediaId: string;
  mediaType: MediaType;
  /** The codes, joined by commas. Null and never empty, which would overwrite a stored reason. */
  rejectionReason: string | null;
  dateSubmitted: string;
  dateReviewed: string;
  originalFilename?: string;
}

type ReviewListOutcome =
  { kind: 'ok'; json: unknown } | { kind: 'login' } | { kind: 'error'; message: string };

export function buildReviewListUrl(
  mediaType: MediaType,
  page: number,
  perPage = REVIEW_LIST_PER_PAGE,
): string {
  return `${PORTAL_URLS.portal}/api/next/media/review/list?status=rejected&mediaType=${mediaType}&page=${page}&perPage=${perPage}&normalize=true&includeMediumThumb=false`;
}

/** A 403 is no lost session here: it is as likely throttling or a firewall. */
export function classifyReviewListResponse(
  answer: Pick<RawPageResponse, 'status' | 'redirected' | 'finalUrl' | 'text'>,
  mediaType: MediaType,
  pageNumber: number,
): ReviewListOutcome {
  const { status, text } = answer;
  if (isSignedOutAnswer(answer)) return { kind: 'login' };
  const what = `Shutterstock review-list ${mediaType} page ${pageNumber}`;
  const body = text.slice(0, QUOTED_BODY_LENGTH);
  if (!isOk(answer)) return { kind: 'error', message: `${what} failed with HTTP ${status}. Body: ${body}` };
  try {
    return { kind: 'ok', json: JSON.parse(text) };
  } catch {
    return { kind: 'error', message: `${what} returned HTTP ${status} with a non-JSON body: ${body}` };
  }
}

/** A row's `id` and `uploadId` are not the media id. */
export function mapReviewListRows(json: unknown, mediaType: MediaType): ReviewListItem[] {
  const rows = isRecord(json) && Array.isArray(json.data) ? json.data.filter(isRecord) : [];
  return rows
    .map((row) => {
      const reasons = Array.isArray(row.reasons) ? row.reasons.filter(isRecord) : [];
      const codes = reasons.map(({ reason }) => textOf(reason)).filter(Boolean);
      const originalFilename = textOf(row.originalFilename);
      return {
        mediaId: String(row.mediaId ?? ''),
        mediaType,
        rejectionReason: codes.join(',') || null,
        dateSubmitted: textOf(row.uploadedDate),
        dateReviewed: textOf(row.reviewDatetime) || textOf(row.verdictTime),
        ...(originalFilename && { originalFilename }),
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
