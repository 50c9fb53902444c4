import { expect, test, vi } from 'vitest';
import { getEarningsHistory } from '../../../server/services/reports/earnings-store';
import { storeSettings } from '../../memory-database';
import { withStandIns } from '../../with-stand-ins';
import { backfill, serveEarnings, shortenWaits, stored } from '../helpers/earnings';

vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/lib/waits', async (original) => ({
  ...(await original<object>()),
  sleep: (await import('../helpers/hurried-page')).hurriedSleep,
}));

serveEarnings();

test('a statement that never arrives, or a window that is closed, stores nothing', async () => {
  const { getty, signIn, chrome } = await withStandIns('getty');
  await signIn();
  getty.bookSale('2025-04', 9);
  getty.bookSale('2025-03', 20);
  getty.state.delays.statementMs = 600_000;
  const reading = backfill('getty&periods=2025-03');
  await vi.waitFor(() => expect(getty.requests('GET /Reports/Statement')).toHaveLength(1), {
    timeout: 150_000,
  });
  const waits = shortenWaits(1000, 10_000, 30_000);
  expect(await reading).toEqual({
    getty: { success: false, error: 'The statement of March 2025 did not arrive' },
  });
  waits.mockRestore();

  Object.assign(getty.state.plays, { noSummaryLink: true, noStatementList: true });
  shortenWaits(5000, 15_000);
  const before = getty.requests('GET /Reports/Statement').length;
  const answer = backfill('getty');
  await expect
    .poll(() => getty.requests('GET /Reports/Statement').length, { timeout: 150_000 })
    .toBeGreaterThan(before);
  chrome?.closeWindow();
  expect(await answer).toMatchObject({ getty: { success: false } });
  expect(stored('getty')).toEqual([]);
  expect(chrome?.running()).toEqual([]);
});

test('a slow statement is stored under its own month, and a sign-in window does not wait for ever', async () => {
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
    timeout: 150_000,
  });
  timers.mock.calls.find(([, ms]) => ms === 300_000)?.[0]();
  expect(await answer).toEqual({
    getty: { success: false, error: 'The Getty sign-in was not finished within 5 minutes.' },
  });
  expect(chrome?.running()).toEqual([]);
});

test('where no link leads to the statements, they are read in a window', async () => {
  const { getty, signIn, chrome } = await withStandIns('getty');
  await signIn();
  getty.state.plays.noSummaryLink = true;
  shortenWaits(5000, 15_000);
  getty.bookSale('2025-04', 9);
  getty.bookSale('2025-03', 20);
  expect(await backfill('getty&periods=2025-03')).toEqual({ getty: { success: true, count: 1 } });
  expect(stored('getty')).toEqual([['2025-03-01', 20]]);
  expect(chrome?.running()).toEqual([]);
});
