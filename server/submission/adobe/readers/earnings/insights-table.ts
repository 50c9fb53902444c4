/* The monthly table of the Insights page: its address, its rows, and whether they can be all there is. */
import { twoDigits } from '../../../../../common/local-time';
import { currentYearKey } from '../../../../../common/reports/earnings';
import { parseDollarAmount } from '../../../checks/earnings/scrape-result';
import { PORTAL_URLS } from '../../portal/urls';

/** This year, or every month there has been. */
export type FetchMode = 'normal' | 'backfill';

/** A row as the page shows it. */
export interface ShownRow {
  ariaLabel: string;
  dateText: string;
  amountText: string;
}

export interface TableRow {
  period: string;
  amount: number;
}

const INSIGHTS_URL_BASE = `${PORTAL_URLS.portal}/en/insights/earnings`;
const FIRST_MONTH = '2004-01';
const MAX_DIVERGENCE = 0.01;

const MONTH_NAME_TO_NUM = new Map(
  'january february march april may june july august september october november december'
    .split(' ')
    .map((name, at) => [name, twoDigits(at + 1)]),
);

/** `since` is the first month that may have changed: it may lie in an earlier year. */
export function buildInsightsUrl(mode: FetchMode, since?: string): string {
  const year = currentYearKey();
  const january = `${year}-01`;
  const recent = since && since < january ? since : january;
  const start = mode === 'backfill' ? FIRST_MONTH : recent;
  return `${INSIGHTS_URL_BASE}?time_range=month&start_date=${start}-01&end_date=${year}-12-31`;
}

/** Rows of $0 are left out, so that they cannot replace a stored month. */
export function parseAdobeInsightsTable(rows: readonly ShownRow[]): TableRow[] {
  return rows.flatMap(({ ariaLabel, dateText, amountText }) => {
    const period = ariaLabelToPeriod(ariaLabel || dateText) ?? monthYearToPeriod(dateText);
    const amount = parseDollarAmount(amountText);
    return period && amount ? [{ period, amount }] : [];
  });
}

/** Whether the lifetime total can be that of this year: only for an account without an earlier one. */
export function isOfThisYear(history: readonly TableRow[], lifetimeTotal: number): boolean {
  const january = `${currentYearKey()}-01`;
  return history.every(({ period }) => period >= january) && (history.length > 0 || lifetimeTotal === 0);
}

/** A table that is only half drawn must never replace good history: its sum has to be the lifetime total. */
export function assertBackfillSane(rows: readonly TableRow[], lifetimeTotal: number): void {
  // Nothing sold yet.
  if (rows.length === 0 && lifetimeTotal === 0) return;
  if (lifetimeTotal <= 0) throw new Error(`backfill sanity: lifetime total ${lifetimeTotal} is not positive`);
  const sum = rows.reduce((total, { amount }) => total + amount, 0);
  const divergence = Math.round(Math.abs(sum - lifetimeTotal) * 100) / (lifetimeTotal * 100);
  if (divergence <= MAX_DIVERGENCE) return;
  throw new Error(
    `backfill sanity: sum ${sum.toFixed(2)} diverges ${(divergence * 100).toFixed(2)}% from lifetime ${lifetimeTotal}`,
  );
}

const ariaLabelToPeriod = (label: string) => periodOf(label, /^([a-z]+)\s+\d+,\s+(\d{4})$/);
const monthYearToPeriod = (text: string) => periodOf(text, /^([a-z]+)\s+(\d{4})$/);

function periodOf(text: string, form: RegExp): string | undefined {
  const [, name = '', year] = text.trim().toLowerCase().match(form) ?? [];
  const month = MONTH_NAME_TO_NUM.get(name);
  return month && `${year}-${month}`;
}
