/* The verdicts of one batch, put together from its contributions and its reviews. */
import { isRecord } from '../../../../common/json';
import { gettyStoreRead } from '../../../services/status-controller';
import { contributionsPath } from '../portal/api/contributions';
import type { EspAccess } from '../portal/api/esp-request';
import { apiFetch, GettyHttpError, log } from './api-client';

export interface GettyContributionResult {
  batchId: string;
  /** Empty while Getty has given the file none. */
  fileId: string;
  fileName: string | null;
  /** "approved", "rejected", or Getty's own word for a file without a verdict. */
  status: string;
  reason: string | null;
  date: string | null;
}

type Ruling = Pick<GettyContributionResult, 'status' | 'reason' | 'date'>;

/** Any other, such as "cleared", is a step on the way and may be dated after the verdict. */
const DECIDING = new Set<unknown>(['approved', 'rejected', 'revise']);

export async function fetchBatchResults(
  batchId: string,
  access: EspAccess,
): Promise<GettyContributionResult[]> {
  const id = encodeURIComponent(batchId);
  const [contributions, reviews] = await Promise.all([
    apiFetch(contributionsPath(id), access),
    apiFetch(`/api/review/v1/submission_batches/${id}/reviews`, access),
  ]);
  return batchResultsOf(batchId, contributions, reviews);
}

/** A file that was sent back for revision counts as rejected. */
function batchResultsOf(
  batchId: string,
  contributions: unknown,
  reviews: unknown,
): GettyContributionResult[] {
  const rulings = latestRulings(recordsIn(reviews));
  return recordsIn(contributions).map(({ id, master_id, file_name, status }) => ({
    batchId,
    fileId: asText(master_id),
    fileName: asText(file_name) || null,
    ...(rulings.get(asText(id)) ?? {
      status: status === 'revisable' ? 'rejected' : asText(status),
      reason: null,
      date: null,
    }),
  }));
}

/** Whether this failure of a batch's read means that the batch no longer exists. */
export function isBatchGone(error: unknown): boolean {
  return error instanceof GettyHttpError && (error.status === 404 || error.status === 410);
}

/** Gives the ids that had a verdict. Announces nothing, and leaves the report alone. */
export function storeVerdicts(results: readonly GettyContributionResult[]): string[] {
  const having = (verdict: string) => results.filter(({ fileId, status }) => fileId && status === verdict);
  const [approved, rejected] = [having('approved'), having('rejected')];
  gettyStoreRead.batchUpsertApproval(approved, 'approved');
  gettyStoreRead.batchUpsertRejectedWithDetails(rejected);
  return [...approved, ...rejected].map(({ fileId }) => fileId);
}

function latestRulings(reviews: Record<string, unknown>[]): Map<string, Ruling> {
  const rulings = new Map<string, Ruling>();
  for (const review of reviews) {
    if (!DECIDING.has(review.status)) {
      log(`review ${review.id} (${review.status}) decides nothing`);
      continue;
    }
    const reasons =
      review.status === 'revise' ? review.review_revision_reasons : review.review_rejection_reasons;
    const titles = recordsIn(reasons).map(({ title }) => asText(title));
    const date = asText(review.updated_at);
    const ruling = {
      status: review.status === 'approved' ? 'approved' : 'rejected',
      reason: titles.filter(Boolean).join('; ') || null,
      date: date || null,
    };
    for (const id of [review.contribution_ids ?? []].flat().map(asText)) {
      if (date >= (rulings.get(id)?.date ?? '')) rulings.set(id, ruling);
    }
  }
  return rulings;
}

function recordsIn(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

function asText(value: unknown): string {
  return String(value ?? '');
}
