import { localDay } from '../local-time';
import type { ReportAgency } from './report';

/** One month at one agency, as a reader hands it over. */
export interface EarningsHistoryInput {
  agency: ReportAgency;
  /** YYYY-MM, but YYYY-MM-01 at Getty: compare by `monthOf`. */
  period: string;
  /** In US dollars, like every amount here. */
  amount: number;
  downloads: number;
  paymentDate: string | null;
  status: 'paid' | 'no_payout';
  /** What the reader saw, as JSON text. */
  rawData: string;
}

export interface EarningsHistoryRow extends EarningsHistoryInput {
  id: number;
  /** UTC, as "YYYY-MM-DD HH:MM:SS". */
  fetchedAt: string;
}

/** What an agency's dashboard shows. Getty has none. */
export interface LiveEarningsInput {
  agency: ReportAgency;
  totalEarnings: number | null;
  /** Not yet paid out. */
  availableEarnings: number | null;
  totalDownloads: number | null;
  periodEarnings: number | null;
  periodLabel: string | null;
}

export interface LiveEarnings extends LiveEarningsInput {
  fetchedAt: string;
}

export type LiveEarningsMap = Partial<Record<ReportAgency, LiveEarnings>>;

/** The answer of GET /api/microstock/report/earnings. */
export interface EarningsPayload {
  /** The newest period first. */
  history: EarningsHistoryRow[];
  live: LiveEarningsMap;
}

export interface AgencyTaskResult {
  success: boolean;
  /** Also beside a success, when a lesser read failed. */
  error?: string;
  /** The user was offered the agency's sign-in window and did not get through. */
  loginNotCompleted?: true;
  /** The months that a backfill has read. */
  count?: number;
}

export type AgencyTaskResults = Partial<Record<ReportAgency, AgencyTaskResult>>;

export interface LiveFetchAnswer extends EarningsPayload {
  fetchResults: AgencyTaskResults;
}

export interface BackfillAnswer extends EarningsPayload {
  backfillResults: AgencyTaskResults;
}

interface RunningMonthFigures {
  balance: number;
  lifetime: number | null | undefined;
  /** The sum of the closed months that are known. */
  closed: number;
  /** What the agency lists for the running month itself. */
  listed: number | undefined;
}

/**
 * The unpaid balance stands for the running month. But a balance below the payout limit is carried over, and then
 * holds closed months too: no month can have earned more than they leave of the lifetime total. Where they leave
 * more than the balance, months are missing or money was just paid out, and only the month's own figure can tell.
 */
export function runningMonthOfBalance({ balance, lifetime, closed, listed }: RunningMonthFigures): number {
  const left = lifetime ? Math.round((lifetime - closed) * 100) / 100 : Infinity;
  if (left > balance) return listed ?? balance;
  // An agency's months may add up to a little more than its total, and the balance may be older than the month's last
  // sales. Neither takes anything from the month's own figure.
  return Math.max(left, listed ?? 0);
}

export const monthOf = (period: string) => period.slice(0, 7);

/** YYYY-MM by the local clock. */
export function monthKeyAgo(months: number): string {
  const now = new Date();
  return monthOf(localDay(new Date(now.getFullYear(), now.getMonth() - months, 1)));
}

export const currentMonthKey = () => monthKeyAgo(0);
export const previousMonthKey = () => monthKeyAgo(1);
export const currentYearKey = () => currentMonthKey().slice(0, 4);
