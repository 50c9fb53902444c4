/* The contributor's batches, newest first, and for each page of them Getty's counts beside our own. */
import type {
  GettyBatchPageCount,
  GettyBatchPageSummary,
  Verdict,
} from '../../../../common/agencies/approvals';
import { isRecord } from '../../../../common/json';
import { gettyStoreRead } from '../../../services/status-controller';
import { type BatchRecord, batchListPath } from '../portal/api/batch-list';
import type { EspAccess } from '../portal/api/esp-request';
import { apiFetch } from './api-client';
import { keepBatchPages } from './batch-page-cache';

const PAGE_SIZE = 10;
const OVERVIEW_PAGES_AT_ONCE = 10;

type StoredCounts = ReadonlyMap<string, Record<Verdict, number>>;

/** Of the chosen pages, or of all when none is chosen. A page that `listed` holds is not asked for again. */
export async function fetchGettyBatches(
  access: EspAccess,
  chosen: readonly number[],
  listed: readonly BatchRecord[][],
): Promise<BatchRecord[]> {
  if (chosen.length === 0) return (await listAllPages(access, 1)).pages.flat();
  const batches: BatchRecord[] = [];
  for (const page of chosen) batches.push(...(listed[page - 1] ?? (await listPage(page, access)).batches));
  return batches;
}

/** Gives nothing when the contributor has no such batch. */
export type BatchFinder = (batchId: string, access: EspAccess) => Promise<BatchRecord | undefined>;

/**
 * Asks for each page of the list once, however many batches are looked for: old ones stand far down, and one that gives
 * no answer takes a minute.
 */
export function batchFinder(): BatchFinder {
  const pages: ReturnType<typeof listPage>[] = [];
  return async (batchId, access) => {
    for (let page = 1; ; page++) {
      pages[page - 1] ??= listPage(page, access);
      const { batches, totalItems } = await pages[page - 1]!;
      const batch = batches.find(({ id }) => String(id) === batchId);
      if (batch || page * PAGE_SIZE >= totalItems) return batch;
    }
  };
}

/** Always lists afresh: it is how the user learns that there is something new. */
export async function fetchGettyBatchPageCount(access: EspAccess): Promise<GettyBatchPageCount> {
  const { pages, totalItems } = await listAllPages(access, OVERVIEW_PAGES_AT_ONCE);
  keepBatchPages(pages);
  const stored = gettyStoreRead.getBatchSubmissionInfo(pages.flat().map(({ id }) => String(id)));
  return {
    totalItems,
    totalPages: pages.length,
    pageSize: PAGE_SIZE,
    pageSummaries: pages.map((batches, index) => summarizeBatchPage(index + 1, batches, stored)),
  };
}

/** A missing count is 0. */
export function countIn(batch: BatchRecord, name: string): number {
  return Number(batch[name]) || 0;
}

function summarizeBatchPage(
  page: number,
  batches: BatchRecord[],
  stored: StoredCounts,
): GettyBatchPageSummary {
  const tracked = batches.filter(({ id }) => stored.has(String(id)));
  const sum = (of: BatchRecord[], name: string) =>
    of.reduce((total, batch) => total + countIn(batch, name), 0);
  const rejected = (of: BatchRecord[]) => sum(of, 'rejected_contributions_count');
  const accepted = (of: BatchRecord[]) => sum(of, 'reviewed_contributions_count') - rejected(of);
  const revisable = (of: BatchRecord[]) => sum(of, 'revisable_contributions_count');
  const ours = (verdict: Verdict) =>
    tracked.reduce((total, { id }) => total + (stored.get(String(id))?.[verdict] ?? 0), 0);
  return {
    page,
    batches: batches.length,
    accepted: accepted(batches),
    rejected: rejected(batches),
    needsRevision: revisable(batches),
    inReview: sum(batches, 'contributions_awaiting_review_count'),
    notSubmitted: sum(batches, 'pending_contributions_count'),
    trackedAccepted: accepted(tracked),
    trackedRejected: rejected(tracked) + revisable(tracked),
    dbApproved: ours('approved'),
    dbRejected: ours('rejected'),
  };
}

async function listAllPages(access: EspAccess, atOnce: number) {
  const { batches, totalItems } = await listPage(1, access);
  const totalPages = Math.ceil(totalItems / PAGE_SIZE);
  const pages = batches.length > 0 ? [batches] : [];
  for (let first = 2; first <= totalPages; first += atOnce) {
    const length = Math.min(atOnce, totalPages - first + 1);
    const read = await Promise.all(Array.from({ length }, (_, index) => listPage(first + index, access)));
    pages.push(...read.map((page) => page.batches));
  }
  return { pages, totalItems };
}

async function listPage(page: number, access: EspAccess) {
  const answer = await apiFetch(batchListPath(page), access);
  if (!isRecord(answer) || !Array.isArray(answer.items)) {
    throw new Error(`Getty's answer for page ${page} of the batches holds no list`);
  }
  return {
    batches: answer.items.filter((item): item is BatchRecord => isRecord(item) && Boolean(item.id)),
    totalItems: (isRecord(answer.meta) && Number(answer.meta.total_items)) || 0,
  };
}
