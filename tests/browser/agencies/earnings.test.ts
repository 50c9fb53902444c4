import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type BackfillAnswer, type LiveFetchAnswer, monthKeyAgo } from '../../../common/reports/earnings';
import type { ReportAgency } from '../../../common/reports/report';
import { earningsReportRoutes } from '../../../server/routes/reports/earnings-report';
import {
  getEarningsHistory,
  getLiveEarnings,
  upsertEarningsHistory,
} from '../../../server/services/reports/earnings-store';
import { closeDatabase } from '../../../server/services/storage/database';
import { openMemoryDatabase, storeSettings } from '../../memory-database';
import { outwaitMidnight } from '../../midnight';
import { serveRoutes } from '../../serve-routes';
import { json, page } from '../../stand-ins/portal-replies';
import { withStandIns } from '../../with-stand-ins';

// By the clock of Shutterstock, whose running month is then the one of these tests.
vi.stubEnv('TZ', 'America/New_York');
await outwaitMidnight(3);

vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/lib/waits', async (original) => ({
  ...(await original<object>()),
  sleep: (await import('../helpers/hurried-page')).hurriedSleep,
}));

const { ask } = serveRoutes(earningsReportRoutes);
const post = async (path: string) => (await ask('POST', `/api/microstock/report/earnings/${path}`))[1];
const backfill = async (query: string) =>
  ((await post(`backfill?agency=${query}`)) as BackfillAnswer).backfillResults;
const fetchLive = async () => ((await post('fetch-live')) as LiveFetchAnswer).fetchResults;
const stored = (agency: ReportAgency) =>
  getEarningsHistory(agency).map(({ period, amount }) => [period, amount]);

/** What a fetch on the third of that month left behind. */
function storeEarlyFigure(agency: ReportAgency, period: string, amount: number): void {
  upsertEarningsHistory([
    { agency, period, amount, downloads: 1, paymentDate: null, status: 'paid', rawData: '{}' },
  ]);
}

beforeEach(() => void openMemoryDatabase());
afterEach(() => {
  vi.restoreAllMocks();
  closeDatabase();
});

test('Adobe Stock: a short history is read, closed months are caught up, and a blank dashboard changes nothing', async () => {
  storeSettings({ shutter_enabled: 'false' });
  const { adobe, signIn, chrome } = await withStandIns('adobe');
  await signIn();
  adobe.state.delays.lifetimeMs = 0;
  adobe.bookSale(monthKeyAgo(30), 1234.56, 900);
  adobe.bookSale(monthKeyAgo(13), 12);
  expect(await backfill('ADOBE')).toEqual({ adobe: { success: true, count: 2 } });

  adobe.bookSale(monthKeyAgo(13), 30.5);
  adobe.bookSale(monthKeyAgo(0), 7.25, 100);
  adobe.state.paidOut = 1234.56;
  expect(await fetchLive()).toEqual({ adobe: { success: true } });
  const history = [
    [monthKeyAgo(0), 7.25],
    [monthKeyAgo(13), 42.5],
    [monthKeyAgo(30), 1234.56],
  ];
  const live = {
    adobe: {
      totalEarnings: 1284.31,
      availableEarnings: 49.75,
      totalDownloads: 1002,
      periodLabel: 'Lifetime',
    },
  };
  expect(stored('adobe')).toEqual(history);
  expect(getLiveEarnings()).toMatchObject(live);

  adobe.state.plays.figuresMissing = true;
  expect(await fetchLive()).toEqual({
    adobe: { success: false, error: 'Adobe dashboard figures not found' },
  });
  expect(stored('adobe')).toEqual(history);
  expect(getLiveEarnings()).toMatchObject(live);
  expect(chrome?.running()).toEqual([]);
});

test('an account that has sold nothing yet is no failure, but a page without its table is', async () => {
  const { adobe, signIn } = await withStandIns('adobe', 'getty');
  await signIn();
  const nothing = { success: true, count: 0 };
  expect(await backfill('adobe')).toEqual({ adobe: nothing });
  expect(await backfill('getty')).toEqual({ getty: nothing });
  adobe.faults['GET /en/insights/earnings'] = { reply: page('<p>Something went wrong.</p>') };
  const error = 'Adobe earnings table not found';
  expect(await backfill('adobe')).toEqual({ adobe: { success: false, error } });
});

test("Adobe Stock: this year's figures are never stored as those of all years", async () => {
  storeSettings({ shutter_enabled: 'false' });
  const { adobe, signIn } = await withStandIns('adobe');
  await signIn();
  const thisYear = monthKeyAgo(0);
  adobe.bookSale(thisYear, 20);
  adobe.state.delays.lifetimeMs = 600_000;
  expect(await fetchLive()).toEqual({ adobe: { success: true } });
  expect(getLiveEarnings().adobe?.totalEarnings).toBe(20);

  adobe.bookSale(monthKeyAgo(30), 980);
  const late = "Adobe went on showing this year's figures in place of the lifetime ones";
  expect(await fetchLive()).toEqual({ adobe: { success: false, error: late } });
  adobe.state.delays.lifetimeMs = 5000;
  expect(await backfill('ADOBE')).toEqual({ adobe: { success: true, count: 2 } });
  expect(await fetchLive()).toEqual({ adobe: { success: true } });
  expect(getLiveEarnings().adobe?.totalEarnings).toBe(1000);
});

test('Adobe Stock: lifetime figures that count up are read at their end, also where the page opens on them', async () => {
  storeSettings({ shutter_enabled: 'false' });
  const { adobe, signIn } = await withStandIns('adobe');
  await signIn();
  adobe.bookSale(monthKeyAgo(0), 400, 30);
  adobe.bookSale(monthKeyAgo(30), 5000, 600);
  Object.assign(adobe.state.delays, { lifetimeMs: 300, countingMs: 1500 });
  for (const opensOnLifetime of [false, true]) {
    adobe.state.plays.opensOnLifetime = opensOnLifetime;
    expect(await fetchLive()).toEqual({ adobe: { success: true } });
    expect(getLiveEarnings().adobe).toMatchObject({ totalEarnings: 5400, totalDownloads: 630 });
  }
});

test('Shutterstock: a read that is cut short stores no month, and the next one closes the gap', async () => {
  storeSettings({ adobe_enabled: 'false' });
  const { shutterstock, signIn, chrome } = await withStandIns('shutterstock');
  await signIn();
  storeEarlyFigure('shutter', monthKeyAgo(2), 12);
  shutterstock.bookSale('2012-05', 12.345);
  shutterstock.bookSale(monthKeyAgo(2), 80);
  shutterstock.bookSale(monthKeyAgo(1), 55.1);
  shutterstock.bookSale(monthKeyAgo(0), 3.5);
  const throttleAfter = (after: number) => {
    shutterstock.faults['GET /api/next/v2/earnings/aggregate'] = { reply: json({}, 429), after, times: 1 };
  };

  throttleAfter(1);
  const error = `shutter closed months: Shutterstock answered HTTP 429 for ${monthKeyAgo(1)}`;
  expect(await fetchLive()).toEqual({ shutter: { success: true, error } });
  expect(stored('shutter')).toEqual([[monthKeyAgo(2), 12]]);
  shutterstock.faults['GET /api/next/v2/earnings/aggregate'] = { reply: json({ downloads: 3 }), times: 1 };
  const noFigures = `shutter closed months: Shutterstock gave no figures for ${monthKeyAgo(2)}`;
  expect(await fetchLive()).toEqual({ shutter: { success: true, error: noFigures } });
  expect(stored('shutter')).toEqual([[monthKeyAgo(2), 12]]);

  expect(await fetchLive()).toEqual({ shutter: { success: true } });
  const recent = [
    [monthKeyAgo(0), 3.5],
    [monthKeyAgo(1), 55.1],
    [monthKeyAgo(2), 80],
  ];
  expect(stored('shutter')).toEqual(recent);
  expect(getLiveEarnings().shutter).toMatchObject({ availableEarnings: 3.5, totalDownloads: 4 });

  shutterstock.state.plays.sessionEndsAfter = 24;
  expect(await backfill('shutter')).toEqual({
    shutter: { success: false, error: 'Shutterstock login required' },
  });
  expect(stored('shutter')).toEqual(recent);

  shutterstock.state.plays.userSendsSignIn = true;
  expect(await backfill('shutter')).toEqual({ shutter: { success: true, count: 4 } });
  expect(stored('shutter')).toEqual([...recent, ['2012-05', 12.35]]);
  expect(chrome?.running()).toEqual([]);
});

test('both live fetches at once, where Shutterstock carries its balance over', async () => {
  const { adobe, shutterstock, signIn, chrome } = await withStandIns('adobe', 'shutterstock');
  await signIn();
  adobe.state.delays.lifetimeMs = 0;
  adobe.bookSale(monthKeyAgo(0), 7.25);
  storeEarlyFigure('adobe', monthKeyAgo(0), 1);
  storeEarlyFigure('shutter', monthKeyAgo(1), 12);
  shutterstock.bookSale(monthKeyAgo(1), 20.1);
  shutterstock.faults['GET /en/dashboard'] = {
    reply: page(`<a href="/earnings">Unpaid earnings: $23.60</a>
      <div data-testid="lifetime-earnings-tabcontent"><h3>$23.60</h3><h2>2</h2></div>`),
  };
  const results = { adobe: { success: true }, shutter: { success: true } };
  expect(await Promise.all([fetchLive(), fetchLive()])).toEqual([results, results]);
  expect(stored('adobe')).toEqual([[monthKeyAgo(0), 7.25]]);
  expect(stored('shutter')).toEqual([
    [monthKeyAgo(0), 3.5],
    [monthKeyAgo(1), 20.1],
  ]);

  // The lifetime total now holds years that were never read, so it tells nothing of the balance.
  storeSettings({ adobe_enabled: 'false' });
  shutterstock.bookSale(monthKeyAgo(0), 4.5);
  shutterstock.faults['GET /en/dashboard'] = {
    reply: page(`<a href="/earnings">Unpaid earnings: $24.60</a>
      <div data-testid="lifetime-earnings-tabcontent"><h3>$924.60</h3><h2>700</h2></div>`),
  };
  await fetchLive();
  expect(stored('shutter')[0]).toEqual([monthKeyAgo(0), 4.5]);
  expect(chrome?.running()).toEqual([]);
});

test('Getty: a statement that never arrives, or a window that is closed, stores nothing', async () => {
  const { getty, signIn, chrome } = await withStandIns('getty');
  await signIn();
  getty.bookSale('2025-04', 9);
  getty.bookSale('2025-03', 20);
  getty.state.delays.statementMs = 600_000;
  expect(await backfill('getty&periods=2025-03')).toEqual({
    getty: { success: false, error: 'The statement of March 2025 did not arrive' },
  });

  Object.assign(getty.state.plays, { noSummaryLink: true, noStatementList: true });
  const before = getty.requests('GET /Reports/Statement').length;
  const answer = backfill('getty');
  await expect
    .poll(() => getty.requests('GET /Reports/Statement').length, { timeout: 60_000 })
    .toBeGreaterThan(before);
  chrome?.closeWindow();
  expect(await answer).toMatchObject({ getty: { success: false } });
  expect(stored('getty')).toEqual([]);
  expect(chrome?.running()).toEqual([]);
});

test('Getty: a slow statement is stored under its own month, and a sign-in window does not wait for ever', async () => {
  const { getty, signIn, chrome } = await withStandIns('getty');
  await signIn();
  getty.state.delays.statementMs = 700;
  getty.state.plays.saysLoading = true;
  for (const [month, amount] of Object.entries({
    '2025-04': 9,
    '2025-03': 1234.5,
    '2025-02': 0,
    '2025-01': 8,
  })) {
    getty.bookSale(month, amount);
  }
  expect(await backfill('getty&periods=2025-02,2025-03,2025-05')).toEqual({
    getty: { success: true, count: 2 },
  });
  expect(getEarningsHistory('getty')).toMatchObject([
    { period: '2025-03-01', amount: 1234.5, status: 'paid', paymentDate: 'Sunday, May 25, 2025' },
    { period: '2025-02-01', amount: 0, status: 'no_payout', paymentDate: null },
  ]);

  getty.endSession();
  storeSettings({ getty_esp_password: '' });
  const timers = vi.spyOn(globalThis, 'setTimeout');
  const answer = backfill('getty');
  await vi.waitFor(() => expect(getty.requests('GET /sign-in').length).toBeGreaterThan(2), {
    timeout: 60_000,
  });
  timers.mock.calls.find(([, ms]) => ms === 300_000)?.[0]();
  expect(await answer).toEqual({
    getty: { success: false, error: 'The Getty sign-in was not finished within 5 minutes.' },
  });
  expect(chrome?.running()).toEqual([]);
});

test('Getty: where no link leads to the statements, they are read in a window', async () => {
  const { getty, signIn, chrome } = await withStandIns('getty');
  await signIn();
  getty.state.plays.noSummaryLink = true;
  getty.bookSale('2025-04', 9);
  getty.bookSale('2025-03', 20);
  expect(await backfill('getty&periods=2025-03')).toEqual({ getty: { success: true, count: 1 } });
  expect(stored('getty')).toEqual([['2025-03-01', 20]]);
  expect(chrome?.running()).toEqual([]);
});
