/* The earnings of each month. Asked from inside the page: the site's content network refuses any other client. */
import type { Page } from 'puppeteer-core';
import { parseRecord } from '../../../../../common/json';
import {
  currentMonthKey,
  type EarningsHistoryInput,
  monthKeyAgo,
} from '../../../../../common/reports/earnings';
import { isLoginPage } from '../../../browser/login-page';
import { type PortalAnswer, requestFromPage } from '../../../browser/portal-request';
import { type EarningsScrapeResult, SignedOut, scrape } from '../../../checks/earnings/scrape-result';
import { isOk } from '../../portal/requests';

export const LOGIN_REQUIRED = 'Shutterstock login required';

const EARNINGS_API_BASE = '/api/next/v2/earnings/aggregate';
const FIRST_MONTH = '2012-05';
const REQUEST_TIMEOUT_MS = 60_000;

export interface MonthRange {
  first?: string;
  /** Never later than the running month, whose figures the endpoint also gives for every month to come. */
  last?: string;
  /** Months that get a row even when the portal says that they brought nothing. */
  keepEmpty?: readonly string[];
}

/** The oldest first. All months or none: a history with holes would pass for a whole one. */
export function scrapeShutterEarningsHistory(
  page: Page,
  { first = FIRST_MONTH, last = currentMonthKey(), keepEmpty = [] }: MonthRange = {},
): Promise<EarningsScrapeResult<EarningsHistoryInput[]>> {
  return scrape(page, LOGIN_REQUIRED, async () => {
    const rows: EarningsHistoryInput[] = [];
    for (const period of monthsBetween(first, last)) {
      const [year, month] = period.split('-').map(Number);
      const url = `${EARNINGS_API_BASE}?aggregation_period=day&year=${year}&month=${month}`;
      const figures = figuresOf(await requestFromPage(page, { url, timeoutMs: REQUEST_TIMEOUT_MS }), period);
      if (!figures) continue;
      const { earnings, downloads } = figures;
      if (earnings <= 0 && downloads <= 0 && !keepEmpty.includes(period)) continue;
      const rawData = JSON.stringify({ year, month, earnings, downloads });
      rows.push(shutterRow({ period, amount: Math.round(earnings * 100) / 100, downloads, rawData }));
    }
    return rows;
  });
}

export function shutterRow(
  fields: Pick<EarningsHistoryInput, 'period' | 'amount' | 'downloads' | 'rawData'>,
): EarningsHistoryInput {
  return { agency: 'shutter', paymentDate: null, status: 'paid', ...fields };
}

/** Nothing for an answer that holds no figures, as for a month before the account was opened. */
export function figuresOf(
  { status, redirected, finalUrl, text, error }: PortalAnswer,
  period: string,
): { earnings: number; downloads: number } | undefined {
  if (status === 401 || (redirected && isLoginPage(finalUrl))) throw new SignedOut(LOGIN_REQUIRED);
  if (status === 0) throw new Error(`Shutterstock did not answer for ${period} (${error})`);
  if (status === 403 || status === 429 || status >= 500) {
    throw new Error(`Shutterstock answered HTTP ${status} for ${period}`);
  }
  const body = isOk({ status }) ? parseRecord(text) : undefined;
  return body && { earnings: Number(body.earnings) || 0, downloads: Number(body.downloads) || 0 };
}

function monthsBetween(first: string, last: string): string[] {
  const months: string[] = [];
  for (let ago = 0; monthKeyAgo(ago) >= first && monthKeyAgo(ago) >= FIRST_MONTH; ago++) {
    if (monthKeyAgo(ago) <= last) months.unshift(monthKeyAgo(ago));
  }
  return months;
}
