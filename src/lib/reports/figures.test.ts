import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EarningsPayload } from '../../../common/reports/earnings';
import type { ReportDailyRow } from '../../../common/reports/report';
import { agencyComparisons, isoWeekKey, reportSeries, summarizeReportPeriods } from './counts';
import { earningsCards, last12MonthsEarnings, thisYearByAgency, yearEarnings } from './earnings-figures';
import { formatMoney } from './formats';

beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 11, 10, 0, 30) }));
afterEach(() => void vi.useRealTimers());

const DAILY = (
  [
    ['adobe', '2026-12-10', 'photo', 1],
    ['adobe', '2026-12-04', 'video', 10],
    ['getty', '2026-12-03', 'photo', 100],
    ['adobe', '2026-11-10', 'photo', 1000],
    ['adobe', '2025-12-31', 'photo', 10_000],
  ] as const
).map(
  ([agency, day, mediaType, submitted]): ReportDailyRow => ({
    agency,
    day,
    mediaType,
    submitted,
    approved: 3,
    rejected: 1,
  }),
);

const earningsOf = (rows: [string, string, number][], live: object = {}) =>
  ({
    history: rows.map(([agency, period, amount]) => ({ agency, period, amount })),
    live,
  }) as EarningsPayload;

test('each period counts the days inside it, of the agencies and media that are asked for', () => {
  const submitted = (...filters: [Parameters<typeof summarizeReportPeriods>[2]?, 'photo'?]) =>
    summarizeReportPeriods(DAILY, 'all', ...filters).map(({ data }) => data.submitted);
  expect(submitted()).toEqual([1, 11, 111, 1111]);
  expect(submitted(new Set(['adobe']), 'photo')).toEqual([1, 1, 1, 1001]);
  expect(agencyComparisons(DAILY, '30d', new Set(['shutter', 'getty']))).toMatchObject([
    { agency: 'shutter', submitted: 0, approvalRate: 0 },
    { agency: 'getty', submitted: 100, approvalRate: 75 },
  ]);
});

test.each([
  ['7d', 'Fri 10, Sat 0, Sun 0, Mon 0, Tue 0, Wed 0, Thu 1'],
  ['30d', 'W46 0, W47 0, W48 0, W49 110, W50 1'],
  ['1y', 'Jan 0, Feb 0, Mar 0, Apr 0, May 0, Jun 0, Jul 0, Aug 0, Sep 0, Oct 0, Nov 1000, Dec 111'],
] as const)('the chart of %s', (period, bars) => {
  expect(
    reportSeries(DAILY, 'all', period)
      .map(({ label, submitted }) => `${label} ${submitted}`)
      .join(', '),
  ).toBe(bars);
});

test('a week belongs to the year of its Thursday', () => {
  expect(['2024-12-31', '2021-01-01', '2021-01-10'].map(isoWeekKey)).toEqual([
    '2025-W01',
    '2020-W53',
    '2021-W01',
  ]);
});

test('the unpaid balance stands for the running month, in every view', () => {
  const earnings = earningsOf(
    [
      ['adobe', '2025-12', 7],
      ['adobe', '2026-01', 100],
      ['adobe', '2026-11', 50],
      ['adobe', '2026-12', 20],
      ['getty', '2026-10-01', 5],
    ],
    { adobe: { availableEarnings: 30, totalEarnings: 187 } },
  );
  expect(earningsCards(earnings)).toMatchObject([
    { total: 30, cells: [{}, {}, { amount: 0, label: 'pending' }] },
    { total: 55, cells: [{}, {}, { amount: 5, label: 'Oct' }] },
    { total: 185 },
    { total: 192 },
  ]);
  expect(earningsCards(earningsOf([]))[1]?.cells[2]).toMatchObject({ amount: 0, label: 'pending' });
  expect(thisYearByAgency(earnings, 'adobe').amount).toBe(180);
  expect(thisYearByAgency({ ...earnings, live: {} }, 'adobe').amount).toBe(170);
  expect(last12MonthsEarnings(earnings, 'all').map(({ amount }) => amount)).toEqual([
    100, 0, 0, 0, 0, 0, 0, 0, 0, 5, 50, 30,
  ]);
  expect(yearEarnings(earnings, 'adobe', '2025').at(-1)).toEqual({ label: 'Dec', amount: 7 });
});

test('a lifetime figure without history counts in the total', () => {
  expect(earningsCards(earningsOf([], { shutter: { totalEarnings: 500 } })).at(-1)?.total).toBe(500);
});

test.each([
  ['beside a running month', 15, 116, 315, 315],
  ['in a month without a sale', 0, 101, 300, 300],
  ['where the total lags behind the months', 15, 116, 299, 315],
])(
  'a balance that was carried over counts once, %s',
  (_, december, availableEarnings, totalEarnings, year) => {
    const earnings = earningsOf(
      [
        ['adobe', '2026-01', 199],
        ['adobe', '2026-11', 101],
        ['adobe', '2026-12', december],
      ],
      { adobe: { availableEarnings, totalEarnings } },
    );
    const [unpaid, , thisYear, allTime] = earningsCards(earnings).map(({ total }) => total);
    expect([unpaid, thisYear, allTime]).toEqual([availableEarnings, year, year]);
    expect(last12MonthsEarnings(earnings, 'adobe').at(-1)?.amount).toBe(december);
  },
);

test.each([
  ['a carried-over balance, with earlier years missing', 15, 116, 5000],
  ['the same in a month without a sale', 0, 101, 5000],
  ['a balance that was paid out in this month', 80, 10, 181],
  ['a balance from before its last sales', 80, 60, 161],
])('the running month is its own figure beside %s', (_, december, availableEarnings, totalEarnings) => {
  const rows: [string, string, number][] = [['adobe', '2026-11', 101]];
  if (december > 0) rows.push(['adobe', '2026-12', december]);
  const earnings = earningsOf(rows, { adobe: { availableEarnings, totalEarnings } });
  expect(thisYearByAgency(earnings, 'adobe').amount).toBe(101 + december);
});

test('a balance below zero has its minus before the dollar sign', () => {
  expect([-0.1, 0, 1234.5].map(formatMoney)).toEqual(['-$0.10', '$0', '$1,234.50']);
});
