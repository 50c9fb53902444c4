/* An unreadable review page is no verdict: every read gives null then, never an empty list. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { debugLog } from '../../../../lib/logger/debug-log';
import { sleep } from '../../../../lib/waits';
import { safeGoto } from '../../../browser/navigation';
import type { DomParent } from '../../../browser/page-dom';
import { matchReviewAssets, type ReviewAsset, type ReviewMatch, type ReviewTarget } from '../review-match';
import { PORTAL_URLS } from '../urls';

declare const document: DomParent;

const ATTEMPTS = 3;
const RETRY_MS = 3000;

const log = (line: string) => debugLog('adobe-review', line);

interface ReviewPageRead {
  assets: ReviewAsset[];
  page: number;
  totalPages: number;
}

/** The best match of a few reads, as the grid fills in after the send. A stop ends them with what was seen. */
export async function confirmOnReviewPage(
  page: Page,
  targets: readonly ReviewTarget[],
  signal?: AbortSignal,
): Promise<ReviewMatch | null> {
  let best: (ReviewMatch & { read: ReviewPageRead }) | null = null;
  for (let attempt = 1; attempt <= ATTEMPTS && best?.missing.length !== 0; attempt++) {
    if (attempt > 1 && (await sleep(RETRY_MS, signal)) === 'stopped') break;
    const read = await readReviewPage(page);
    if (!read) {
      log(`attempt ${attempt}/${ATTEMPTS}: the review data in the page's components was not reachable`);
      continue;
    }
    const match = matchReviewAssets(read.assets, targets);
    const confirmed = `${match.confirmed.size}/${targets.length} of this batch confirmed by id`;
    log(`review page ${read.page}/${read.totalPages}: ${read.assets.length} asset(s) listed, ${confirmed}`);
    if (!best || match.confirmed.size > best.confirmed.size) best = { ...match, read };
  }
  if (best) logConfirmationDetail(best, best.read);
  return best;
}

async function readReviewPage(page: Page): Promise<ReviewPageRead | null> {
  try {
    if (!page.url().includes('/uploads/review')) {
      await safeGoto(page, PORTAL_URLS.review, { timeout: 15_000 });
      await sleep(2000);
    }
    return await page.evaluate(readReviewPageInPage);
  } catch (error) {
    log(`review-page read threw: ${errorText(error)}`);
    return null;
  }
}

function logConfirmationDetail({ confirmed, missing }: ReviewMatch, read: ReviewPageRead): void {
  if (missing.length > 0 && read.totalPages > 1) {
    const where = `review page ${read.page} of ${read.totalPages}`;
    log(`${missing.length} name(s) not on ${where} — treated as unconfirmed, not as failed`);
  }
  log(`── review-page match detail (${confirmed.size}/${confirmed.size + missing.length} confirmed) ──`);
  for (const [name, id] of confirmed) log(`  review MATCH   ${name} -> ${id}`);
  for (const { name, id } of missing) {
    log(`  review MISSING ${name} -> ${id || '(no id)'} (not listed on the review page)`);
  }
}

interface ComponentNode {
  memoizedProps?: Record<string, unknown> | null;
  return?: ComponentNode | null;
}

/** The markup tells only of the selected tile. The whole list lies in the properties of a component above it. */
function readReviewPageInPage(): ReviewPageRead | null {
  for (const tile of document.querySelectorAll('.upload-tile, [class*="upload-tile"]')) {
    const own = Object.entries(tile).find(([key]) => /^__react(Fiber|InternalInstance)\$/.test(key));
    for (let node: ComponentNode | null | undefined = own?.[1]; node; node = node.return) {
      const { content, currentContentPage, contentPages } = node.memoizedProps ?? {};
      if (!Array.isArray(content) || typeof content[0]?.originalName !== 'string') continue;
      const assets = content
        .filter(
          (item) => typeof item?.originalName === 'string' && item.originalName && (item.id ?? null) !== null,
        )
        .map(({ id, originalName }) => ({ fileId: String(id), originalName }));
      return {
        assets,
        page: Number.isFinite(currentContentPage) ? Number(currentContentPage) : 1,
        totalPages: Number.isFinite(contentPages) ? Number(contentPages) : 1,
      };
    }
  }
  return null;
}
