import type { Page } from 'puppeteer-core';
import { createPacer } from '../../../lib/waits';
import { upsertDataCatalog } from '../../../services/status-controller';
import { fetchPagesRaw, LoginRequiredError, type RawPageResponse } from '../../browser/page-reads';
import { logSS } from '../portal/log';
import { ensureShutterstockSession } from '../portal/session/sign-in-rules';
import { PORTAL_URLS } from '../portal/urls';
import {
  buildDataCatalogUrl,
  classifyDataCatalogResponse,
  mapDataCatalogRows,
  readDataCatalogTotal,
} from './data-catalog-api';
import { createTally, type VerdictListOptions } from './verdict-lists';

const PAGE_DELAY_MS = 250;

/** Whatever the catalog lists is approved. Gives the number of new ids. */
export async function scrapeShutterstockDataCatalog(
  page: Page,
  options: VerdictListOptions,
): Promise<number> {
  const { maxPages, startPage = 1, mediaType = 'photo', signal } = options;
  const log = (line: string) => logSS(`data catalog (${mediaType}): ${line}`);
  log('starting scrape');
  if (!page.url().startsWith(PORTAL_URLS.portal)) await ensureShutterstockSession(page);
  const tally = createTally('approved', options);

  const pacer = createPacer({ minMs: PAGE_DELAY_MS });
  for (let number = startPage; number <= maxPages; number++) {
    if ((await pacer.next(signal)) === 'stopped') break;
    const [answer] = await fetchPagesRaw(page, [buildDataCatalogUrl(mediaType, number)]);
    const outcome = classifyDataCatalogResponse(
      answer as RawPageResponse,
      mediaType,
      number,
      number > startPage,
    );
    if (outcome.kind === 'login') throw new LoginRequiredError('SS');
    if (outcome.kind === 'error') throw new Error(outcome.message);
    if (outcome.kind === 'unavailable') {
      log(`HTTP ${answer?.status} — no catalog for this account`);
      break;
    }
    const rows = mapDataCatalogRows(outcome.json, mediaType);
    log(`page ${number} → ${rows.length} items`);
    tally.add(number, rows, (fresh, newCount) => upsertDataCatalog(fresh, newCount, mediaType));
    if (rows.length === 0 || tally.seen.size >= (readDataCatalogTotal(outcome.json) ?? Infinity)) break;
  }
  return tally.finish();
}
