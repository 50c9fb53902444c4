/* The earnings of each month. Asked from inside the page: the site's content network refuses any other client. */
import type { Page } from 'puppeteer-core';
import { parseRecord } from '../../../../../common/json';
import { type EarningsHistoryInput, monthKeyAgo, monthOf } from '../../../../../common/reports/earnings';
import { HttpFailure } from '../../../../lib/http-client';
import { sleep } from '../../../../lib/waits';
import { agencyDayKey, DEFAULT_QUOTA_CONFIG } from '../../../../services/reports/shutterstock-quota';
import { isSignedOutAnswer } from '../../../browser/login-page';
import { isOk, type PortalAnswer, requestFromPage } from '../../../browser/portal-request';
import { type EarningsScrapeResult, SignedOut, scrape } from '../../../checks/earnings/scrape-result';

export const LOGIN_REQUIRED = 'Shutterstock login required';

const EARNINGS_API_BASE = '/api/next/v2/earnings/aggregate';
const FIRST_MONTH = '2012-05';
const REQUEST_TIMEOUT_MS = 60_000;
const BEFORE_ASKING_AGAIN_MS = 5000;

interface MonthRange {
  /** Without it all months are read, of which the portal knows nothing before the account was opened. */
  first?: string;
  /** Months that get a row even when the portal says that they brought nothing. */
  keepEmpty?: readonly string[];
}

/** The oldest first. All months or none: a history with holes would pass for a whole one. */
export function scrapeShutterEarningsHistory(
  page: Page,
  { first, keepEmpty = [] }: MonthRange = {},
): Promise<EarningsScrapeResult<EarningsHistoryInput[]>> {
  return scrape(page, LOGIN_REQUIRED, async () => {
    const rows: EarningsHistoryInput[] = [];
    let isOpened = first !== undefined;
    for (const period of monthsSince(first)) {
      const [year, month] = period.split('-').map(Number);
      const url = `${EARNINGS_API_BASE}?aggregation_period=day&year=${year}&month=${month}`;
      const figures = figuresOf(await askTwice(page, url), period);
      if (!figures && !isOpened) continue;
      if (!figures) throw new Error(`Shutterstock gave no figures for ${period}`);
      isOpened = true;
      const { earnings, downloads } = figures;
      if (earnings === 0 && downloads === 0 && !keepEmpty.includes(period)) continue;
      const rawData = JSON.stringify({ year, month, earnings, downloads });
      rows.push(shutterRow({ period, amount: Math.round(earnings * 100) / 100, downloads, rawData }));
    }
    if (!isOpened) throw new Error('Shutterstock gave no figures for any month');
    return rows;
  });
}

/** Among so many requests one falls into a bad moment of the portal. A refusal is not asked again. */
async function askTwice(page: Page, url: string): Promise<PortalAnswer> {
  const ask = () => requestFromPage(page, { url, timeoutMs: REQUEST_TIMEOUT_MS });
  const first = await ask().catch((error: unknown) => {
    if (!(error instanceof HttpFailure && error.reason === 'timeout')) throw error;
  });
  if (first && first.status > 0 && first.status < 500) return first;
  await sleep(BEFORE_ASKING_AGAIN_MS);
  return ask();
}

export function shutterRow(
  fields: Pick<EarningsHistoryInput, 'period' | 'amount' | 'downloads' | 'rawData'>,
): EarningsHistoryInput {
  return { agency: 'shutter', paymentDate: null, status: 'paid', ...fields };
}

/** Nothing for an answer that holds no figures: a missing address, a page in place of JSON, other JSON. */
export function figuresOf(
  answer: PortalAnswer,
  period: string,
): { earnings: number; downloads: number } | undefined {
  const { status, text, error } = answer;
  if (isSignedOutAnswer(answer)) throw new SignedOut(LOGIN_REQUIRED);
  if (status === 0) throw new Error(`Shutterstock did not answer for ${period} (${error})`);
  if (status === 403 || status === 429 || status >= 500) {
    throw new Error(`Shutterstock answered HTTP ${status} for ${period}`);
  }
  const body = isOk(answer) ? parseRecord(text) : undefined;
  // A month without sales may say null. Of an empty text, too, the number would be 0.
  const earnings = body?.earnings === null ? 0 : Number(`${body?.earnings ?? ''}`.trim() || Number.NaN);
  return Number.isNaN(earnings) ? undefined : { earnings, downloads: Number(body?.downloads) || 0 };
}

/** By the portal's clock: east of it, a month begins up to a day earlier. */
export function runningMonth(): string {
  return monthOf(agencyDayKey(Date.now(), DEFAULT_QUOTA_CONFIG.timeZone));
}

/** Up to the running month, whose figures the endpoint also gives for every month to come. */
function monthsSince(first = FIRST_MONTH): string[] {
  const months: string[] = [];
  for (let ago = 0; monthKeyAgo(ago) >= first && monthKeyAgo(ago) >= FIRST_MONTH; ago++) {
    months.unshift(monthKeyAgo(ago));
  }
  return months.filter((month) => month <= runningMonth());
}
