/*
 * From the stored months and the dashboards' figures to what the report shows. At Adobe and Shutterstock the
 * unpaid balance stands for the running month, so that month's row is never counted beside it.
 */
import { AGENCY_KEYS } from '../../../common/agencies/agencies';
import {
  currentMonthKey,
  currentYearKey,
  type EarningsHistoryRow,
  type EarningsPayload,
  monthKeyAgo,
  monthOf,
  previousMonthKey,
  runningMonthOfBalance,
} from '../../../common/reports/earnings';
import type { ReportAgency } from '../../../common/reports/report';
import {
  type EnabledSet,
  filterReportByAgency,
  isEnabledIn,
  monthLabelOfPeriod,
  monthsOfYear,
  type ReportAgencyFilter,
} from './counts';

export interface AgencyAmount {
  agency: ReportAgency;
  amount: number;
  /** The month of Getty's statement, or `PENDING` while it is not published. */
  label?: string;
}

export interface EarningsCard {
  label: string;
  total: number;
  cells: AgencyAmount[];
}

export interface MonthAmount {
  label: string;
  amount: number;
}

export const PENDING = 'pending';

export function earningsOfEnabled({ history, live }: EarningsPayload, enabled: EnabledSet): EarningsPayload {
  const snapshots = filterReportByAgency(Object.values(live), 'all', enabled);
  return {
    history: filterReportByAgency(history, 'all', enabled),
    live: Object.fromEntries(snapshots.map((snapshot) => [snapshot.agency, snapshot])),
  };
}

/** A total is always the sum of the cells below it. */
export function earningsCards(earnings: EarningsPayload, enabled?: EnabledSet): EarningsCard[] {
  const card = (label: string, cellOf: (earnings: EarningsPayload, agency: ReportAgency) => AgencyAmount) => {
    const cells = AGENCY_KEYS.filter((agency) => isEnabledIn(enabled, agency)).map((agency) =>
      cellOf(earnings, agency),
    );
    return { label, total: sumAmounts(cells), cells };
  };
  return [
    card('Unpaid Earnings', unpaidByAgency),
    card('Last Month', lastMonthByAgency),
    card('This Year', thisYearByAgency),
    card('All-Time', allTimeByAgency),
  ];
}

function unpaidByAgency({ history, live }: EarningsPayload, agency: ReportAgency): AgencyAmount {
  if (agency === 'getty') return gettyStatement(history, previousMonthKey());
  return { agency, amount: live[agency]?.availableEarnings ?? earnedIn(history, agency, currentMonthKey()) };
}

function lastMonthByAgency({ history }: EarningsPayload, agency: ReportAgency): AgencyAmount {
  if (agency === 'getty') return gettyStatement(history, monthKeyAgo(2));
  return { agency, amount: earnedIn(history, agency, previousMonthKey()) };
}

export function thisYearByAgency(earnings: EarningsPayload, agency: ReportAgency): AgencyAmount {
  return { agency, amount: sumAmounts(yearEarnings(earnings, agency, currentYearKey())) };
}

/** The stored history may be incomplete, and the dashboard's total out of date: the larger one is right. */
export function allTimeByAgency({ history, live }: EarningsPayload, agency: ReportAgency): AgencyAmount {
  return { agency, amount: Math.max(live[agency]?.totalEarnings ?? 0, earnedIn(history, agency, '')) };
}

export function latestClosedEarningsRow(
  history: readonly EarningsHistoryRow[],
  agency: ReportAgency,
): EarningsHistoryRow | undefined {
  return latestRow(
    history.filter(({ period }) => monthOf(period) !== currentMonthKey()),
    agency,
  );
}

export function latestRow(
  history: readonly EarningsHistoryRow[],
  agency: ReportAgency,
): EarningsHistoryRow | undefined {
  return filterReportByAgency(history, agency).sort((a, b) => (a.period < b.period ? 1 : -1))[0];
}

export function last12MonthsEarnings(earnings: EarningsPayload, filter: ReportAgencyFilter): MonthAmount[] {
  return monthlyEarnings(
    earnings,
    filter,
    Array.from({ length: 12 }, (_, at) => monthKeyAgo(11 - at)),
  );
}

export function yearEarnings(
  earnings: EarningsPayload,
  filter: ReportAgencyFilter,
  year: string,
): MonthAmount[] {
  return monthlyEarnings(earnings, filter, monthsOfYear(year));
}

/** The newest first. */
export function earningsYears(history: readonly EarningsHistoryRow[]): string[] {
  const years = new Set(history.map(({ period }) => period.slice(0, 4)));
  return [...years]
    .filter((year) => /^\d{4}$/.test(year))
    .sort()
    .reverse();
}

export function sumAmounts(entries: readonly { amount: number }[]): number {
  return entries.reduce((sum, { amount }) => sum + amount, 0);
}

function monthlyEarnings(
  earnings: EarningsPayload,
  filter: ReportAgencyFilter,
  months: string[],
): MonthAmount[] {
  const agencies = filter === 'all' ? AGENCY_KEYS : [filter];
  const thisMonth = currentMonthKey();
  const amountOf = (agency: ReportAgency, month: string) =>
    agency !== 'getty' && month === thisMonth
      ? runningMonth(earnings, agency)
      : earnedIn(earnings.history, agency, month);
  return months.map((month) => ({
    label: monthLabelOfPeriod(month),
    amount: agencies.reduce((sum, agency) => sum + amountOf(agency, month), 0),
  }));
}

function runningMonth({ history, live }: EarningsPayload, agency: ReportAgency): number {
  const stored = earnedIn(history, agency, currentMonthKey());
  return runningMonthOfBalance({
    balance: live[agency]?.availableEarnings ?? 0,
    lifetime: live[agency]?.totalEarnings,
    closed: earnedIn(history, agency, '') - stored,
    // A month without a sale may have no row. That says nothing only where no month at all was read.
    listed: history.some((row) => row.agency === agency) ? stored : undefined,
  });
}

function gettyStatement(history: readonly EarningsHistoryRow[], month: string): AgencyAmount {
  const amount = earnedIn(history, 'getty', month);
  return { agency: 'getty', amount, label: amount > 0 ? monthLabelOfPeriod(month) : PENDING };
}

function earnedIn(history: readonly EarningsHistoryRow[], agency: ReportAgency, periodStart: string): number {
  return sumAmounts(history.filter((row) => row.agency === agency && row.period.startsWith(periodStart)));
}
