/* Getty shows no live figures, only a statement for each month, about two months after it. */
import type { Page } from 'puppeteer-core';
import { type EarningsHistoryInput, monthOf } from '../../../../../common/reports/earnings';
import { debugError } from '../../../../lib/logger/debug-log';
import { getLogger } from '../../../../lib/logger/registry';
import type { DomElement } from '../../../browser/page-dom';
import { type EarningsScrapeResult, scrape } from '../../../checks/earnings/scrape-result';
import type { HistoryOptions } from '../../../core/earnings-source';
import { type Figures, type Month, readStatements, STATEMENT_LIST } from './statement-view';

declare const document: DomElement & { title: string; body: DomElement };

const LIST_WAIT_MS = 15_000;
const ENGLISH_MONTHS =
  'january february march april may june july august september october november december'.split(' ');

const log = (line: string) => getLogger('getty').info(line, { op: 'earnings' });
const logError = (line: string) => debugError('earnings-getty', line);

/** The page must show the statements. A month that is not published yet is no failure. */
export async function scrapeGettyStatementHistory(
  page: Page,
  { onlyPeriods = [] }: HistoryOptions = {},
): Promise<EarningsScrapeResult<EarningsHistoryInput[]>> {
  log(`Reading statements at ${addressOf(page)}`);
  const result = await scrape(page, 'Getty login required', async (assertSignedIn) => {
    const published = await readMonthOptions(page, onlyPeriods.length === 0);
    const months = published.filter(
      ({ value }) => onlyPeriods.length === 0 || onlyPeriods.includes(monthOf(value)),
    );
    log(`Reading ${months.length} of ${published.length} months`);

    const statements = await readStatements(page, months, published, figuresIn).catch((error) => {
      assertSignedIn();
      throw error;
    });
    assertSignedIn();
    const rows = months.map((month): EarningsHistoryInput => {
      const { value, label } = month;
      const { amount: shown, paymentDate, isPaid } = statements.get(month) ?? figuresIn('');
      if (isPaid && Number.isNaN(shown))
        throw new Error('Getty tells of a payment, but not of how many dollars');
      const amount = shown || 0;
      log(`${label}: $${amount}, payment date ${paymentDate ?? 'none'}`);
      return {
        agency: 'getty',
        period: value,
        amount,
        downloads: 0,
        paymentDate,
        status: amount > 0 ? 'paid' : 'no_payout',
        rawData: JSON.stringify({ amount, paymentDate, month: label }),
      };
    });
    const paid = rows.filter(({ status }) => status === 'paid');
    const total = paid.reduce((sum, { amount }) => sum + amount, 0);
    log(`Done: ${rows.length} months, ${paid.length} paid, total $${total.toFixed(2)}`);
    return rows;
  });
  if (!result.success) logError(`Scrape failed: ${result.error}`);
  return result;
}

/**
 * The date must have its full form, or the label after an empty slot would be taken for it. Only one right behind its
 * label tells of a payment: without any, the next date on the page is found.
 */
function figuresIn(text: string): Figures {
  const figure = text.match(/Payment amount[^\p{Sc}]*\$\s*([\d,.]+)/iu)?.[1] ?? '';
  const [, gap, date] =
    text.match(/Payment date([\s\S]*?)([A-Z][a-z]+day,\s*[A-Z][a-z]+\s+\d{1,2},\s*\d{4})/) ?? [];
  return {
    amount: Number.parseFloat(figure.replaceAll(',', '')),
    paymentDate: date ?? null,
    isPaid: gap !== undefined && /^[\s:]*$/.test(gap),
  };
}

/** `mayBeFirst`: who asks for some of the months has read others before. */
async function readMonthOptions(page: Page, mayBeFirst: boolean): Promise<Month[]> {
  const hasList = await page.waitForSelector(STATEMENT_LIST, { timeout: LIST_WAIT_MS }).catch(() => null);
  if (!hasList) throw new Error(`Dropdown not found. Page: ${await describePage(page)}`);
  const ofAnyMonth = `${STATEMENT_LIST} option:not([value=""])`;
  await page.waitForSelector(ofAnyMonth, { timeout: LIST_WAIT_MS }).catch(() => null);
  // Asked of the page, which may have been loaded anew meanwhile.
  const options = await page.$$eval(`${STATEMENT_LIST} option`, (all) =>
    all.map(({ value, text }) => ({ value, label: text.trim() })),
  );
  const months = options.filter(({ label }) => /^\p{L}+ \d{4}$/u.test(label));
  const foreign = months.find(({ label }) => !isEnglish(label));
  if (foreign) {
    throw new Error(
      `Getty shows its statements in another language ("${foreign.label}"). Choose English there, then fetch again`,
    );
  }
  // Before the first statement there is only the line that asks for a choice.
  const isWaiting = options.length === 1 && options[0]?.value === '';
  if (months.length > 0 || (mayBeFirst && isWaiting)) return months;
  logError('Dropdown exists but has no valid month options');
  throw new Error('No month options in #statementPeriod dropdown');
}

/** Also when the name is shortened, to four letters at most: "Februar" is German. */
function isEnglish(label: string): boolean {
  const [name = ''] = label.toLowerCase().split(' ');
  return ENGLISH_MONTHS.some((month) => month === name || (name.length <= 4 && month.startsWith(name)));
}

/** Logs what stands there in place of the statements. */
async function describePage(page: Page): Promise<string> {
  const { title, text, lists } = await page.evaluate(() => ({
    title: document.title,
    text: document.body.textContent.replace(/\s+/g, ' ').slice(0, 200),
    lists: Array.from(document.querySelectorAll('select'), (list) => list.getAttribute('id')).join(', '),
  }));
  const named = `${title} (${addressOf(page)})`;
  logError(`No statement list on ${named}; lists: ${lists || 'none'}; text: ${text}`);
  return named;
}

/** Without its query, which may carry the ticket of a sign-in. */
const addressOf = (page: Page) => page.url().split('?')[0];
