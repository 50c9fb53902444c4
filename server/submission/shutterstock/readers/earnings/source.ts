import type { Page } from 'puppeteer-core';
import type { BrowserLockFlow } from '../../../../../common/agencies/browser';
import { type EarningsHistoryRow, runningMonthOfBalance } from '../../../../../common/reports/earnings';
import type { NavigationOptions } from '../../../browser/navigation';
import { historyReading } from '../../../checks/earnings/scrape-result';
import type { EarningsReading, EarningsSource } from '../../../core/earnings-source';
import { saveShutterstockCookies } from '../../portal/session/cookies';
import { PORTAL_URLS } from '../../portal/urls';
import { openShutterstockSession } from '../../sign-in';
import {
  LIFETIME_PANEL,
  LOAD_TIMEOUT_MS,
  scrapeShutterCurrentMonthFromDashboard,
  scrapeShutterLiveEarnings,
} from './dashboard';
import { runningMonth, scrapeShutterEarningsHistory, shutterRow } from './months';

const SHUTTER_EARNINGS_URL = `${PORTAL_URLS.portal}/earnings`;

export const earnings: EarningsSource = {
  live: (stored) =>
    readSignedIn(
      'earnings-live',
      PORTAL_URLS.dashboard,
      { waitForSelector: LIFETIME_PANEL },
      async (page) => {
        const lifetime = await scrapeShutterLiveEarnings(page);
        const { rows, error } = await readRecentMonths(page, stored, lifetime.data?.totalEarnings);
        const errors = [lifetime.error, error].filter(Boolean).join('; ');
        return { success: lifetime.success, error: errors || undefined, snapshot: lifetime.data, rows };
      },
    ),

  history: () =>
    readSignedIn('earnings-backfill', SHUTTER_EARNINGS_URL, {}, async (page) =>
      historyReading(await scrapeShutterEarningsHistory(page)),
    ),
};

/**
 * From the second newest stored month on: until Shutterstock pays for a month, in the middle of the next one, it may take
 * earnings back. The newest was still running when it was read. An older one that comes out empty stays as it is stored.
 */
async function readRecentMonths(
  page: Page,
  stored: readonly EarningsHistoryRow[],
  lifetime: number | null | undefined,
): Promise<Pick<EarningsReading, 'rows' | 'error'>> {
  const period = runningMonth();
  const newest = stored[0]?.period ?? period;
  const first = stored[1]?.period ?? newest;
  const months = await scrapeShutterEarningsHistory(page, { first, keepEmpty: [newest, period] });
  // Without the running month too: its row would be the newest, and the gap behind it would never be read.
  if (!months.success) return { error: `shutter closed months: ${months.error}` };

  const unpaid = await scrapeShutterCurrentMonthFromDashboard(page);
  if (!unpaid.success) return { rows: months.data, error: `shutter dashboard override: ${unpaid.error}` };
  const known = new Map([...stored, ...months.data].map((row) => [row.period, row]));
  const downloads = known.get(period)?.downloads ?? 0;
  known.delete(period);
  const amount = runningMonthOfBalance({
    balance: unpaid.data.amount,
    lifetime,
    closed: [...known.values()].reduce((sum, row) => sum + row.amount, 0),
    listed: months.data.find((row) => row.period === period)?.amount,
  });
  const rawData = JSON.stringify({ source: 'dashboard-unpaid' });
  const closed = months.data.filter((row) => row.period !== period);
  return { rows: [...closed, shutterRow({ period, amount, downloads, rawData })] };
}

async function readSignedIn(
  flow: BrowserLockFlow,
  url: string,
  ready: NavigationOptions,
  read: (page: Page) => Promise<EarningsReading>,
): Promise<EarningsReading> {
  const opened = await openShutterstockSession(url, {
    flow,
    gotoOptions: { ...ready, timeout: LOAD_TIMEOUT_MS },
  });
  if (!opened.ok) return { success: false, error: opened.error, loginNotCompleted: true };
  try {
    const reading = await read(opened.session.page);
    await saveShutterstockCookies(opened.session.page);
    return reading;
  } finally {
    await opened.session.close();
  }
}
