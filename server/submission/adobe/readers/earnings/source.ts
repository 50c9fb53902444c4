import type { Page } from 'puppeteer-core';
import type { BrowserLockFlow } from '../../../../../common/agencies/browser';
import { sleep } from '../../../../lib/waits';
import { type NavigationOptions, safeGoto } from '../../../browser/navigation';
import { openSession } from '../../../browser/session';
import { historyReading } from '../../../checks/earnings/scrape-result';
import type { EarningsReading, EarningsSource } from '../../../core/earnings-source';
import { ensureAdobeLoggedIn } from '../../portal/session/login';
import { adobeCloseBrowser } from '../../portal/session/portal-browser';
import { PORTAL_URLS } from '../../portal/urls';
import { buildInsightsUrl } from './insights-table';
import { DASHBOARD_READY, scrapeAdobeEarningsInsights, scrapeAdobeLiveEarnings, TABLE_READY } from './pages';

const SETTLE_MS = 3000;

export const earnings: EarningsSource = {
  live: (stored) =>
    adobeLoginAndNavigate('earnings-live', PORTAL_URLS.portfolio, DASHBOARD_READY, async (page) => {
      const lifetime = await scrapeAdobeLiveEarnings(page);
      // The newest stored month was still running, and in it earnings of the one before may have been taken back.
      const since = (stored[1] ?? stored[0])?.period;
      const months = await scrapeAdobeEarningsInsights(page, 'normal', since);
      return {
        success: lifetime.success,
        error: lifetime.error ?? months.error,
        snapshot: lifetime.data,
        rows: months.data,
      };
    }),

  history: () =>
    adobeLoginAndNavigate('earnings-backfill', buildInsightsUrl('backfill'), TABLE_READY, async (page) =>
      historyReading(await scrapeAdobeEarningsInsights(page, 'backfill')),
    ),
};

async function adobeLoginAndNavigate(
  flow: BrowserLockFlow,
  targetUrl: string,
  ready: NavigationOptions,
  read: (page: Page) => Promise<EarningsReading>,
): Promise<EarningsReading> {
  const session = await openSession({ agency: 'adobe', flow });
  try {
    const login = await ensureAdobeLoggedIn(session, { targetUrl });
    if (!login.ok) return { success: false, error: login.error, loginNotCompleted: true };
    await safeGoto(session.page, targetUrl, ready);
    await sleep(SETTLE_MS);
    const reading = await read(session.page);
    await adobeCloseBrowser(session);
    return reading;
  } finally {
    await session.close();
  }
}
