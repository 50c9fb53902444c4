/* From the server's rows, one for each agency, day and media type, to what the report shows. Days compare as text. */
import { AGENCY_KEYS } from '../../../common/agencies/agencies';
import { localDay, twoDigits } from '../../../common/local-time';
import { currentMonthKey, currentYearKey, monthOf } from '../../../common/reports/earnings';
import type { ReportAgency, ReportDailyRow, ReportMediaType } from '../../../common/reports/report';

export type ReportAgencyFilter = ReportAgency | 'all';
export type ReportMediaFilter = ReportMediaType | 'all';
export type ReportPeriodId = '7d' | '30d' | '1y';
/** Without one, every agency counts. */
export type EnabledSet = ReadonlySet<ReportAgency> | undefined;

export interface ReportTotals {
  submitted: number;
  approved: number;
  rejected: number;
  /** In per cent of the verdicts. */
  approvalRate: number;
}

export interface ReportPeriodSummary {
  label: string;
  data: ReportTotals;
}

/** One place on the time axis of the volume chart and the rate chart. */
export interface ReportBucket extends ReportTotals {
  label: string;
}

export interface AgencyComparison extends ReportTotals {
  agency: ReportAgency;
}

type Rows = readonly ReportDailyRow[];

const WEEKDAY_LABELS = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun'];
const MONTH_LABELS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];
const DAY_MS = 86_400_000;

export function summarizeReportPeriods(
  rows: Rows,
  agency: ReportAgencyFilter,
  enabled?: EnabledSet,
  media: ReportMediaFilter = 'all',
): [
  today: ReportPeriodSummary,
  week: ReportPeriodSummary,
  month: ReportPeriodSummary,
  year: ReportPeriodSummary,
] {
  const kept = filterReportByMediaType(filterReportByAgency(rows, agency, enabled), media);
  const today = dayAgo(0);
  return [
    { label: 'Today', data: sumReportRows(kept.filter(({ day }) => day === today)) },
    { label: 'Last 7 days', data: sumReportRows(rowsOfChartPeriod(kept, '7d')) },
    { label: 'This Month', data: sumReportRows(rowsSince(kept, `${currentMonthKey()}-01`)) },
    { label: 'This Year', data: sumReportRows(rowsOfChartPeriod(kept, '1y')) },
  ];
}

/** The oldest first, and with the buckets in which nothing happened. */
export function reportSeries(
  rows: Rows,
  agency: ReportAgencyFilter,
  period: ReportPeriodId,
  enabled?: EnabledSet,
): ReportBucket[] {
  const kept = rowsOfChartPeriod(filterReportByAgency(rows, agency, enabled), period);
  const { days, bucketOf, labelOf } = CHART_PERIODS[period];
  const buckets = new Map(days().map((day) => [bucketOf(day), [] as ReportDailyRow[]]));
  for (const row of kept) buckets.get(bucketOf(row.day))?.push(row);
  return Array.from(buckets, ([key, inside]) => ({ label: labelOf(key), ...sumReportRows(inside) }));
}

export function agencyComparisons(
  rows: Rows,
  period: ReportPeriodId,
  enabled?: EnabledSet,
): AgencyComparison[] {
  const kept = rowsOfChartPeriod(rows, period);
  return AGENCY_KEYS.filter((agency) => isEnabledIn(enabled, agency)).map((agency) => ({
    agency,
    ...sumReportRows(filterReportByAgency(kept, agency)),
  }));
}

export const isEnabledIn = (enabled: EnabledSet, agency: ReportAgency) => enabled?.has(agency) ?? true;

export function filterReportByAgency<Row extends { agency: ReportAgency }>(
  rows: readonly Row[],
  filter: ReportAgencyFilter,
  enabled?: EnabledSet,
): Row[] {
  return rows.filter(({ agency }) => (filter === 'all' ? isEnabledIn(enabled, agency) : agency === filter));
}

/** ISO 8601: a week belongs to the year of its Thursday. */
export function isoWeekKey(day: string): string {
  const thursday = new Date(noonOf(day).getTime() + (3 - weekdayOf(day)) * DAY_MS);
  const year = thursday.getUTCFullYear();
  const daysBefore = Math.floor((thursday.getTime() - Date.UTC(year, 0, 1)) / DAY_MS);
  return `${year}-W${twoDigits(Math.ceil((daysBefore + 1) / 7))}`;
}

export function monthLabelOfPeriod(period: string): string {
  return MONTH_LABELS[Number(period.slice(5, 7)) - 1] ?? period;
}

/** As YYYY-MM, without those still to come. */
export function monthsOfYear(year: string): string[] {
  return MONTH_LABELS.map((_, at) => `${year}-${twoDigits(at + 1)}`).filter(
    (month) => month <= currentMonthKey(),
  );
}

interface ChartPeriod {
  /** From its first day on, and at least one of each bucket. */
  days(): string[];
  bucketOf(day: string): string;
  labelOf(bucket: string): string;
}

const CHART_PERIODS: Record<ReportPeriodId, ChartPeriod> = {
  '7d': {
    days: () => lastDays(7),
    bucketOf: (day) => day,
    labelOf: (day) => WEEKDAY_LABELS[weekdayOf(day)] ?? day,
  },
  '30d': { days: () => lastDays(30), bucketOf: isoWeekKey, labelOf: (week) => week.slice(-3) },
  '1y': {
    days: () => monthsOfYear(currentYearKey()).map((month) => `${month}-01`),
    bucketOf: monthOf,
    labelOf: monthLabelOfPeriod,
  },
};

const rowsSince = (rows: Rows, first = '') => rows.filter(({ day }) => day >= first);
const rowsOfChartPeriod = (rows: Rows, period: ReportPeriodId) =>
  rowsSince(rows, CHART_PERIODS[period].days()[0]);

function filterReportByMediaType(rows: Rows, media: ReportMediaFilter): Rows {
  return media === 'all' ? rows : rows.filter(({ mediaType }) => mediaType === media);
}

function sumReportRows(rows: Rows): ReportTotals {
  const sum = (count: 'submitted' | 'approved' | 'rejected') =>
    rows.reduce((total, row) => total + row[count], 0);
  const [submitted, approved, rejected] = [sum('submitted'), sum('approved'), sum('rejected')];
  return {
    submitted,
    approved,
    rejected,
    approvalRate: approved && (approved / (approved + rejected)) * 100,
  };
}

function dayAgo(days: number): string {
  const now = new Date();
  return localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() - days));
}

const lastDays = (count: number) => Array.from({ length: count }, (_, at) => dayAgo(count - 1 - at));
const noonOf = (day: string) => new Date(`${day}T12:00:00Z`);
/** Monday is 0. */
const weekdayOf = (day: string) => (noonOf(day).getUTCDay() + 6) % 7;
