import type { Page } from 'puppeteer-core';
import type { BrowserLockFlow } from '../../../../../common/agencies/browser';
import {
  currentMonthKey,
  type EarningsHistoryRow,
  previousMonthKey,
  runningMonthOfBalance,
} from '../../../../../common/reports/earnings';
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
import { scrapeShutterEarningsHistory, shutterRow } from './months';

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

/** The newest stored month was still running when it was read, so it is read again with all that have closed since. */
async function readRecentMonths(
  page: Page,
  stored: readonly EarningsHistoryRow[],
  lifetime: number | null | undefined,
): Promise<Pick<EarningsReading, 'rows' | 'error'>> {
  const period = currentMonthKey();
  const first = stored[0]?.period ?? period;
  const closed = await scrapeShutterEarningsHistory(page, {
    first,
    last: previousMonthKey(),
    keepEmpty: [first],
  });
  // Without the running month too: its row would be the newest, and the gap behind it would never be read.
  if (!closed.success) return { error: `shutter closed months: ${closed.error}` };

  const unpaid = await scrapeShutterCurrentMonthFromDashboard(page);
  if (!unpaid.success) return { rows: closed.data, error: `shutter dashboard override: ${unpaid.error}` };
  const amounts = new Map([...stored, ...closed.data].map((row) => [row.period, row.amount]));
  amounts.delete(period);
  const earnedBefore = [...amounts.values()].reduce((sum, amount) => sum + amount, 0);
  const running = shutterRow({
    period,
    amount: runningMonthOfBalance(unpaid.data.amount, lifetime, earnedBefore),
    downloads: stored.find((row) => row.period === period)?.downloads ?? 0,
    rawData: JSON.stringify({ source: 'dashboard-unpaid' }),
  });
  return { rows: [...closed.data, running] };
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
