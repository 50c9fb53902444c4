import type { Page } from 'puppeteer-core';
import { debugError } from '../../../../lib/logger/debug-log';
import { sleep } from '../../../../lib/waits';
import { safeGoto } from '../../../browser/navigation';
import type { DomParent } from '../../../browser/page-dom';
import { openSession, type PortalSession } from '../../../browser/session';
import { waitForUser } from '../../../browser/sign-in';
import { historyReading } from '../../../checks/earnings/scrape-result';
import { EARNINGS_TAG } from '../../../checks/earnings/tasks';
import type { EarningsSource } from '../../../core/earnings-source';
import { ESP_HOST } from '../../portal/urls';
import { loginToGettyEsp, storedCredentials } from '../../sign-in';
import { STATEMENT_LIST } from './statement-view';
import { scrapeGettyStatementHistory } from './statements';

declare const document: DomParent;

/** It carries the sign-in over to the account site, which the statements' own address does not for everybody. */
const ACCOUNT_MANAGER_URL = `${ESP_HOST}/ui/account_manager?path=Reports/Dashboard`;
const STATEMENT_URL = 'https://accountmanagement.gettyimages.com/Reports/Statement';

const LOAD_TIMEOUT_MS = 15_000;
const PAGE_SETTLE_MS = 5000;
const WINDOW_SETTLE_MS = 3000;
const USER_WAIT_MS = 300_000;

export const earnings: EarningsSource = {
  async history(options) {
    const giveUp = new AbortController();
    const session = await openSession({ agency: 'getty', flow: 'earnings-backfill', signal: giveUp.signal });
    try {
      const error = (await signInInTime(session, giveUp)) ?? (await openStatements(session));
      if (error) return { success: false, error };
      const statements = await scrapeGettyStatementHistory(session.page, options);
      if (!statements.needsAuth) await session.saveCookies();
      return historyReading(statements);
    } finally {
      await session.close();
    }
  },
};

/**
 * Gives why it failed. The request may have come from afar, with nobody at the window, and every submission to
 * Getty waits for as long as that is open.
 */
async function signInInTime(session: PortalSession, giveUp: AbortController): Promise<string | undefined> {
  const limit = setTimeout(() => giveUp.abort(), USER_WAIT_MS);
  try {
    const login = await loginToGettyEsp(session, { username: '', password: '', ...storedCredentials() });
    if (giveUp.signal.aborted) return 'The Getty sign-in was not finished within 5 minutes.';
    return login.ok ? undefined : login.error;
  } finally {
    clearTimeout(limit);
  }
}

/** Gives why it failed. Where the links do not lead there, the user is asked to find the page in a window. */
async function openStatements(session: PortalSession): Promise<string | undefined> {
  await safeGoto(session.page, ACCOUNT_MANAGER_URL, { timeout: LOAD_TIMEOUT_MS });
  await sleep(PAGE_SETTLE_MS);
  const openSummary = () =>
    [...document.querySelectorAll('a')].find((link) => link.textContent.trim() === 'Summary')?.click();
  // The page that it leads to may break the call off.
  await session.page.evaluate(openSummary).catch(() => {});
  const list = session.page.waitForSelector(STATEMENT_LIST, { timeout: LOAD_TIMEOUT_MS });
  if (await list.catch(() => null)) return undefined;

  debugError(EARNINGS_TAG, 'Cannot reach Statement page — opening visible browser');
  await session.saveCookies();
  await session.relaunch('visible');
  await safeGoto(session.page, STATEMENT_URL, { waitForSelector: STATEMENT_LIST, timeout: LOAD_TIMEOUT_MS });
  await sleep(WINDOW_SETTLE_MS);
  const { outcome } = await waitForUser(session, {
    watch: () => async (page) => ((await showsStatements(page)) ? 'signed-in' : 'signed-out'),
    pollMs: 1000,
    waitMs: USER_WAIT_MS,
  });
  if (outcome === 'signed-in') return undefined;
  if (outcome !== 'timeout') return 'Getty: the window was closed before the Statement page was shown';
  await session.saveCookies();
  return 'Getty: timed out waiting for Statement page';
}

const showsStatements = async (page: Page) => (await page.$(STATEMENT_LIST)) !== null;
