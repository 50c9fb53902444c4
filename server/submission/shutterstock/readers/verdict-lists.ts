/*
 * Reads the portal's verdicts in bulk. Every row is written, so that a real review time replaces a guessed one;
 * only ids that the store lacked count as new. What was written before a failure stays.
 */
import type { Page } from 'puppeteer-core';
import { createPacer } from '../../../lib/waits';
import {
  upsertApprovedWithDates,
  upsertRejectedIncremental,
} from '../../../services/status-controller/approvals/approval-writes';
import { shutterStoreRead } from '../../../services/status-controller/store-views';
import { fetchPagesRaw, LoginRequiredError, type RawPageResponse } from '../../browser/page-reads';
import { logSS } from '../portal/log';
import type { MediaType } from '../portal/media';
import { ensureShutterstockSession } from '../portal/session/sign-in-rules';
import { PORTAL_URLS } from '../portal/urls';
import { PUBLISHED_PER_PAGE, publishedItemsOf, publishedPath } from './published-page';
import { mapReviewListRows, REVIEW_LIST_PER_PAGE, readReviewListPage, rejectionDetailOf } from './review-api';

const PAGES_PER_BATCH = 5;
const BATCH_PAUSE = { minMs: 1000, maxMs: 2000 };
const REJECTED_PAUSE = { minMs: 250 };

export interface VerdictListOptions {
  /** The last page to read. */
  maxPages: number;
  startPage?: number;
  mediaType?: MediaType;
  /** Takes effect before the next request; what has been asked for is still written. */
  signal?: AbortSignal;
  onProgress?(event: { type: 'check:page'; agency: 'SS'; page: number; newCount: number }): void;
}

/** Gives the number of new ids. Throws `LoginRequiredError` when the session is lost. */
export async function scrapeShutterstockApproved(page: Page, options: VerdictListOptions): Promise<number> {
  const { maxPages, startPage = 1, mediaType = 'photo', signal } = options;
  const path = publishedPath(mediaType);
  logSS(`approved (${mediaType}): navigating to published portfolio`);
  await ensureShutterstockSession(page, PORTAL_URLS.portal + path);
  const tally = createTally('approved', options);

  /** Whether the list goes on. */
  const take = (answer: RawPageResponse, number: number) => {
    const items = publishedItemsOf(answer, mediaType, number, number === startPage);
    logSS(`approved: page ${number} → ${items.length} items`);
    const entries = items.map(({ id, reviewDatetime }) => ({ fileId: id, reviewDatetime }));
    tally.add(number, entries, (fresh, newCount) => upsertApprovedWithDates(fresh, newCount, mediaType));
    return items.length >= PUBLISHED_PER_PAGE;
  };

  const pacer = createPacer(BATCH_PAUSE);
  for (let first = startPage; first <= maxPages; first += PAGES_PER_BATCH) {
    if ((await pacer.next(signal)) === 'stopped') break;
    const length = Math.min(PAGES_PER_BATCH, maxPages - first + 1);
    logSS(`approved: fetching pages ${first}-${first + length - 1}`);
    const urls = Array.from({ length }, (_, index) => `${path}&page=${first + index}`);
    if (!(await fetchPagesRaw(page, urls)).every((answer, index) => take(answer, first + index))) break;
  }
  return tally.finish();
}

/** The same for the rejected list. Any other answer than a page of it fails the read. */
export async function scrapeShutterstockRejected(page: Page, options: VerdictListOptions): Promise<number> {
  const { maxPages, startPage = 1, mediaType = 'photo', signal } = options;
  logSS(`rejected (${mediaType}): starting review-list scrape`);
  // From a blank page no cookie would go along.
  if (!page.url().startsWith(PORTAL_URLS.portal)) await ensureShutterstockSession(page);
  const tally = createTally('rejected', options);

  const pacer = createPacer(REJECTED_PAUSE);
  for (let number = startPage; number <= maxPages; number++) {
    if ((await pacer.next(signal)) === 'stopped') break;
    const outcome = await readReviewListPage(page, mediaType, number);
    if (outcome.kind === 'login') throw new LoginRequiredError('SS');
    if (outcome.kind === 'error') throw new Error(outcome.message);
    const rows = mapReviewListRows(outcome.json);
    logSS(`rejected: page ${number} → ${rows.length} items`);
    const entries = rows.map((row) => ({ fileId: row.mediaId, detail: rejectionDetailOf(row) }));
    tally.add(number, entries, (fresh, newCount) => upsertRejectedIncremental(fresh, newCount, mediaType));
    if (rows.length < REVIEW_LIST_PER_PAGE) break;
  }
  return tally.finish();
}

/** A list shifts while it is read, and may serve a row twice. */
export function createTally(status: 'approved' | 'rejected', { onProgress }: VerdictListOptions) {
  const stored = shutterStoreRead.getAllIds(status);
  const seen = new Set<string>();
  let total = 0;
  return {
    seen: seen as ReadonlySet<string>,
    add<Entry extends { fileId: string }>(
      page: number,
      entries: readonly Entry[],
      write: (fresh: Entry[], newCount: number) => unknown,
    ) {
      if (entries.length === 0) return;
      const fresh = entries.filter(({ fileId }) => !seen.has(fileId) && seen.add(fileId));
      const newCount = fresh.filter(({ fileId }) => !stored.has(fileId)).length;
      write(fresh, newCount);
      total += newCount;
      onProgress?.({ type: 'check:page', agency: 'SS', page, newCount });
    },
    finish() {
      logSS(`${status}: total new=${total}`);
      return total;
    },
  };
}
