/* The two pages on which Adobe Stock shows earnings. Each reader leads the page there itself. */
import type { Page } from 'puppeteer-core';
import type { EarningsHistoryInput, LiveEarningsInput } from '../../../../../common/reports/earnings';
import { pollUntil, sleep } from '../../../../lib/waits';
import { safeGoto } from '../../../browser/navigation';
import type { DomParent } from '../../../browser/page-dom';
import {
  type EarningsScrapeResult,
  parseDollarAmount,
  parseWholeNumber,
  SignedOut,
  scrape,
} from '../../../checks/earnings/scrape-result';
import { PORTAL_URLS } from '../../portal/urls';
import {
  assertBackfillSane,
  buildInsightsUrl,
  type FetchMode,
  isOfThisYear,
  parseAdobeInsightsTable,
  type ShownRow,
  type TableRow,
} from './insights-table';

declare const document: DomParent;
declare const HTMLSelectElement: { prototype: object };

export const TABLE_READY = { waitForSelector: 'table[data-t="insights-earnings-table"]', timeout: 15_000 };
export const DASHBOARD_READY = { waitForSelector: '.stats-earnings', timeout: 15_000 };

const LOGIN_REQUIRED = 'Adobe login required';
const SETTLE_MS = 500;
const SWITCH_MS = 3000;
const FIGURES = { everyMs: 200, timeoutMs: 15_000 };
const STANDING = { everyMs: 1000, timeoutMs: 15_000 };
const TIME_FRAME_LIST = 'select[name="timeFrameSelect"]';

export function scrapeAdobeEarningsInsights(
  page: Page,
  mode: FetchMode,
  since?: string,
): Promise<EarningsScrapeResult<EarningsHistoryInput[]>> {
  return scrape(page, LOGIN_REQUIRED, async (assertSignedIn) => {
    const rows = await readMonths(page, mode, since);
    assertSignedIn();
    if (mode === 'backfill') {
      // Nothing sold is an empty table, not a missing one.
      if (!(await page.$(TABLE_READY.waitForSelector))) throw new Error('Adobe earnings table not found');
      assertBackfillSane(rows, await lifetimeTotal(page, rows));
    }
    return rows.map(({ period, amount }) => ({
      agency: 'adobe',
      period,
      amount,
      downloads: 0,
      paymentDate: null,
      status: 'paid',
      rawData: JSON.stringify({ source: 'insights', mode, period, amount }),
    }));
  });
}

/** `history`: every month that brought something, when it has been read already. May leave the dashboard. */
export function scrapeAdobeLiveEarnings(
  page: Page,
  history?: readonly TableRow[],
): Promise<EarningsScrapeResult<LiveEarningsInput>> {
  return scrape(page, LOGIN_REQUIRED, async (assertSignedIn) => {
    if (!page.url().includes('/portfolio')) {
      await safeGoto(page, PORTAL_URLS.portfolio, DASHBOARD_READY);
      await sleep(SETTLE_MS);
    }
    // A dashboard that has not been drawn is not one that says $0. It may also load anew at any look.
    const drawn = async () => {
      const figures = await page.evaluate(readDashboard, TIME_FRAME_LIST).catch(() => undefined);
      return parseDollarAmount(figures?.earnings) !== null && figures;
    };
    // Some count up to what they show.
    const standingStill = async () => {
      let before: string | undefined;
      const looked = await pollUntil(async () => {
        const figures = await drawn();
        const isSame = JSON.stringify(figures) === before;
        before = JSON.stringify(figures);
        return isSame && figures;
      }, STANDING);
      assertSignedIn();
      if (looked.outcome !== 'done') throw new Error('Adobe dashboard figures not found');
      return looked.value;
    };
    // The dashboard opens on this year, and the list shows the choice long before the figures do.
    const opened = await standingStill();
    const isSwitched = await page.evaluate(chooseLifetime, TIME_FRAME_LIST);
    const others = async () => {
      const figures = await drawn();
      // A page that has loaded anew may stand on this year again, and count up to it.
      if (!figures || figures.timeFrame === opened.timeFrame) return false;
      const isSame = figures.earnings === opened.earnings && figures.downloads === opened.downloads;
      return !isSame && figures;
    };
    const isLifetime = !isSwitched || (await pollUntil(others, FIGURES)).outcome === 'done';
    if (isSwitched && isLifetime) await sleep(SWITCH_MS);
    const shown = isSwitched ? await standingStill() : opened;
    const totalEarnings = parseDollarAmount(shown.earnings) ?? 0;
    if (!isLifetime && !isOfThisYear(history ?? (await readMonths(page, 'backfill')), totalEarnings))
      throw new Error("Adobe went on showing this year's figures in place of the lifetime ones");
    return {
      agency: 'adobe',
      totalEarnings,
      availableEarnings: parseDollarAmount(shown.available) ?? 0,
      totalDownloads: parseWholeNumber(shown.downloads) ?? 0,
      periodEarnings: 0,
      periodLabel: shown.timeFrame ?? 'Lifetime',
    };
  });
}

async function readMonths(page: Page, mode: FetchMode, since?: string): Promise<TableRow[]> {
  await safeGoto(page, buildInsightsUrl(mode, since), TABLE_READY);
  // They may come later than their table. Who has sold nothing has none.
  const { waitForSelector: table, timeout } = TABLE_READY;
  await page.waitForSelector(`${table} td.table__column-date`, { timeout }).catch(() => {});
  await sleep(SETTLE_MS);
  return parseAdobeInsightsTable(await page.evaluate(readRows, table));
}

async function lifetimeTotal(page: Page, history: readonly TableRow[]): Promise<number> {
  const live = await scrapeAdobeLiveEarnings(page, history);
  if (live.success) return live.data.totalEarnings ?? 0;
  const failure = `backfill sanity: unable to read lifetime earnings (${live.error || 'unknown'})`;
  throw live.needsAuth ? new SignedOut(failure) : new Error(failure);
}

function readRows(table: string): ShownRow[] {
  return Array.from(document.querySelectorAll(`${table} tbody tr`), (row) => {
    const date = row.querySelector('td.table__column-date span[aria-label]');
    return {
      ariaLabel: date?.getAttribute('aria-label') ?? '',
      dateText: date?.textContent ?? '',
      amountText: [...row.querySelectorAll('td')][1]?.textContent ?? '',
    };
  });
}

/**
 * Through the browser's own setter, or the page's script does not take it for the user's choice. False when there is
 * nothing to choose.
 */
function chooseLifetime(selector: string): boolean {
  const list = document.querySelector(selector);
  if (!list || list.value === 'total') return false;
  Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value')?.set?.call(list, 'total');
  for (const type of ['input', 'change']) list.dispatchEvent(new Event(type, { bubbles: true }));
  return true;
}

function readDashboard(list: string) {
  return {
    earnings: document.querySelector('.stats-earnings')?.textContent,
    available: document.querySelector('.available-earnings')?.textContent,
    downloads: document.querySelector('.stats-downloads')?.textContent,
    timeFrame: document.querySelector(list)?.selectedOptions[0]?.textContent.trim(),
  };
}
