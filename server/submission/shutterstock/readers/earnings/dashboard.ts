/* The dashboard's figures, found by the page's structure. Only the unpaid balance is known by its wording. */
import type { Page } from 'puppeteer-core';
import type { LiveEarningsInput } from '../../../../../common/reports/earnings';
import { pollUntil, sleep } from '../../../../lib/waits';
import { safeGoto } from '../../../browser/navigation';
import type { DomDocument } from '../../../browser/page-dom';
import {
  type EarningsScrapeResult,
  parseDollarAmount,
  parseWholeNumber,
  scrape,
} from '../../../checks/earnings/scrape-result';
import { PORTAL_URLS } from '../../portal/urls';
import { LOGIN_REQUIRED } from './months';

declare const document: DomDocument;

export const LIFETIME_PANEL = '[data-testid="lifetime-earnings-tabcontent"]';
export const LOAD_TIMEOUT_MS = 15_000;

const UNPAID_LINK = 'a[href="/earnings"]';
const SETTLE_MS = 500;
const STANDING = { everyMs: 1000, timeoutMs: 15_000 };

interface DashboardTexts {
  earnings?: string | null;
  downloads?: string | null;
  unpaid?: string | null;
}

/** The page must stand on the dashboard. */
export function scrapeShutterLiveEarnings(page: Page): Promise<EarningsScrapeResult<LiveEarningsInput>> {
  return scrape(page, LOGIN_REQUIRED, async () => {
    const figures = parseShutterDashboard(await readDashboard(page));
    if (!figures) throw new Error('Shutter dashboard markup not found');
    const { unpaidEarnings, ...lifetime } = figures;
    return {
      agency: 'shutter',
      ...lifetime,
      availableEarnings: unpaidEarnings,
      periodEarnings: null,
      periodLabel: null,
    };
  });
}

export function scrapeShutterCurrentMonthFromDashboard(
  page: Page,
): Promise<EarningsScrapeResult<{ amount: number }>> {
  return scrape(page, LOGIN_REQUIRED, async (assertSignedIn) => {
    await safeGoto(page, PORTAL_URLS.dashboard, { waitForSelector: UNPAID_LINK, timeout: LOAD_TIMEOUT_MS });
    await sleep(SETTLE_MS);
    assertSignedIn();
    const amount = parseShutterUnpaidFromDashboard((await readDashboard(page)).unpaid);
    if (amount === null) throw new Error('Shutter Unpaid Earnings not found');
    return { amount };
  });
}

/** All three figures, or nothing. */
export function parseShutterDashboard({ earnings, downloads, unpaid }: DashboardTexts) {
  const totalEarnings = parseDollarAmount(earnings);
  const totalDownloads = parseWholeNumber(downloads);
  const unpaidEarnings = parseShutterUnpaidFromDashboard(unpaid);
  if (totalEarnings === null || totalDownloads === null || unpaidEarnings === null) return null;
  return { totalEarnings, totalDownloads, unpaidEarnings };
}

function parseShutterUnpaidFromDashboard(text: string | null | undefined): number | null {
  return parseDollarAmount(text?.match(/unpaid\s+earnings\s*:\s*(-?\$-?[\d,.]+)/i)?.[1]);
}

/** What the page shows in the end, also when a figure is missing: it asks for them late, and counts them up from zero. */
async function readDashboard(page: Page): Promise<DashboardTexts> {
  let shown: DashboardTexts = {};
  let isStill = false;
  const standingStill = async () => {
    const before = JSON.stringify(shown);
    shown = await page.evaluate(readTexts, LIFETIME_PANEL, UNPAID_LINK);
    isStill = JSON.stringify(shown) === before;
    return isStill && !!parseShutterDashboard(shown)?.totalEarnings;
  };
  await pollUntil(standingStill, STANDING);
  return isStill ? shown : {};
}

function readTexts(panel: string, link: string): DashboardTexts {
  return {
    earnings: document.querySelector(panel)?.querySelector('h3')?.textContent,
    downloads: document.querySelector(panel)?.querySelector('h2')?.textContent,
    unpaid: document.querySelector(link)?.textContent,
  };
}
