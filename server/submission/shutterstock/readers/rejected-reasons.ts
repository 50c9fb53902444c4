/* The portal's answer about one rejected file tells neither reason nor time. Its list of recent rejections does. */
import type { Page } from 'puppeteer-core';
import { isRecord } from '../../../../common/json';
import { readList } from '../../browser/list-read';
import { logSS } from '../portal/log';
import type { MediaType } from '../portal/media';
import { mapReviewListRows, type ReviewListItem, readReviewListPage } from './review-api';

/** The largest page that the portal serves. */
const REASON_LIST_PER_PAGE = 500;
const REASON_LIST_MAX_PAGES = 10;
const PAGE_GAP_MS = 250;

/** By media id. Never throws: whatever ends the read, the rows up to there are kept. */
export async function readShutterstockRejectedReasons(
  page: Page,
  mediaType: MediaType,
  signal?: AbortSignal,
): Promise<Map<string, ReviewListItem>> {
  const list = await readList({
    maxPages: REASON_LIST_MAX_PAGES,
    gapMs: PAGE_GAP_MS,
    signal,
    async readPage(number) {
      const outcome = await readReviewListPage(page, mediaType, number, REASON_LIST_PER_PAGE);
      if (outcome.kind === 'login') throw new Error(`sign-in page at page ${number}`);
      if (outcome.kind === 'error') throw new Error(outcome.message);
      const { json } = outcome;
      const listed = isRecord(json) && Array.isArray(json.data) ? json.data.length : 0;
      return { items: mapReviewListRows(json), isLast: listed < REASON_LIST_PER_PAGE };
    },
  });
  // Backwards, so that an id's first row is the one that stays.
  const rows = new Map(list.items.reverse().map((row) => [row.mediaId, row]));
  if (!list.complete) logSS(`reason list (${mediaType}): ${list.reason} — keeping ${rows.size} rows`);
  return rows;
}
