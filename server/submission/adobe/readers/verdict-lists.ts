/*
 * The portfolio and the rejected uploads. A page is stored before it is told, so a stop or a failure loses none.
 * The range is read in full: a known id proves nothing of the pages behind it, which an earlier check may have missed.
 */
import type { Page } from 'puppeteer-core';
import type { Verdict } from '../../../../common/agencies/approvals';
import { debugLog } from '../../../lib/logger/debug-log';
import { adobeStoreRead, setApproval } from '../../../services/status-controller';
import { LoginRequiredError } from '../../browser/page-reads';
import type { CheckRun } from '../../core/verdict-readers';
import {
  type AdobeListItem,
  AdobeListReadError,
  AdobeListThrottledError,
  adobeListBatchSize,
  buildAdobeListUrl,
  ensureAdobeContributorOrigin,
  fetchAdobeJsonPages,
  parseAdobeListPage,
  waitBeforeAdobeListBatch,
} from '../portal/session/list-pages';
import { adobeDateChecked, causeReasonOf, fetchAdobeContentHistories } from './content-history';
import { createRejectedLinker, keepFromLinking } from './rejected-linker';

const PER_PAGE = 100;
const REASON_CONCURRENCY = 10;

export async function scrapeAdobeApproved(page: Page, run: CheckRun): Promise<void> {
  for await (const { number, items, newItems } of readPages(page, 'approved', run)) {
    keepFromLinking(items);
    if (newItems.length > 0) setApproval('adobe', idsOf(newItems), 'approved');
    run.onPage({ page: number, newCount: newItems.length });
  }
}

export async function scrapeAdobeRejected(page: Page, run: CheckRun): Promise<void> {
  const link = createRejectedLinker();
  for await (const { number, lastPage, newItems } of readPages(page, 'rejected', run)) {
    const ids = idsOf(newItems);
    const reasons = (await fetchAdobeContentHistories(page, ids, REASON_CONCURRENCY)).map(causeReasonOf);
    if (run.signal.aborted) return;
    const dateChecked = adobeDateChecked();
    adobeStoreRead.batchUpsertRejectedWithDetails(
      ids.map((fileId, index) => ({ fileId, reason: reasons[index], dateChecked })),
    );
    link(newItems);
    run.onPage({ page: number, totalPages: lastPage, newCount: ids.length });
  }
}

/** Each page, and those of its files that did not have this verdict yet. */
async function* readPages(page: Page, verdict: Verdict, { startPage, endPage, signal }: CheckRun) {
  const log = (line: string) => debugLog('AdobeStock', `${verdict}: ${line}`);
  await ensureAdobeContributorOrigin(page);
  const known = adobeStoreRead.getAllIds(verdict);
  log(`pages ${startPage}-${endPage}, ${known.size} ids known`);

  let lastPage = endPage;
  for (let number = startPage; number <= lastPage; ) {
    if (number > startPage) await waitBeforeAdobeListBatch(number, signal);
    if (signal.aborted) return;
    const length = adobeListBatchSize(number, lastPage);
    const urls = Array.from({ length }, (_, index) => buildAdobeListUrl(verdict, number + index));
    for (const answer of await fetchAdobeJsonPages(page, urls)) {
      if (signal.aborted || number > lastPage) return;
      const outcome = parseAdobeListPage(answer, number, number === startPage);
      if (outcome.kind === 'login') throw new LoginRequiredError('AS');
      if (outcome.kind === 'throttled') throw new AdobeListThrottledError(number, outcome.reason);
      if (outcome.kind === 'error') throw new AdobeListReadError(number, outcome.reason);
      if (outcome.kind !== 'ok') return;

      if (Number.isFinite(outcome.contentPages)) lastPage = Math.min(lastPage, outcome.contentPages);
      // A list shifts while it is read, and may serve a file twice.
      const newItems = outcome.items.filter(({ fileId }) => !known.has(fileId) && known.add(fileId));
      log(`page ${number}/${lastPage} → ${outcome.items.length} items, ${newItems.length} new`);
      yield { number, lastPage, items: outcome.items, newItems };
      if (outcome.items.length < PER_PAGE) return;
      number++;
    }
  }
}

function idsOf(items: readonly AdobeListItem[]): string[] {
  return items.map(({ fileId }) => fileId);
}
