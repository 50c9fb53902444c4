import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { monthKeyAgo } from '../../../common/reports/earnings';
import { getLiveEarnings } from '../../../server/services/reports/earnings-store';
import { openMemoryDatabase, storeSettings } from '../../memory-database';
import type { AdobeStandIn } from '../../stand-ins/adobe';
import { type Beside, startStandIns } from '../../stand-ins/starter';
import { backfill, fetchLive, serveEarnings, shortenWaits, stored } from '../helpers/earnings';
import { idleChromes, keepOneChrome } from '../helpers/kept-chrome';

vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/lib/waits', async (original) => ({
  ...(await original<object>()),
  sleep: (await import('../helpers/hurried-page')).hurriedSleep,
}));
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

let beside: Beside<'adobe'>;
let adobe: AdobeStandIn;

serveEarnings();
beforeAll(async () => {
  openMemoryDatabase();
  beside = await startStandIns(['adobe']);
  adobe = beside.standIns.adobe;
});
beforeEach(async () => {
  storeSettings({ shutter_enabled: 'false' });
  adobe.reset();
  await beside.signIn();
});
afterEach(() => expect.poll(() => beside.chrome?.running().length).toBe(idleChromes()));
afterAll(() => beside.close());
keepOneChrome();

test('a short history is read, closed months are caught up, and a blank dashboard changes nothing', async () => {
  adobe.state.delays.lifetimeMs = 0;
  adobe.bookSale(monthKeyAgo(30), 1234.56, 900);
  adobe.bookSale(monthKeyAgo(13), 12);
  expect(await backfill('ADOBE')).toEqual({ adobe: { success: true, count: 2 } });

  adobe.bookSale(monthKeyAgo(13), 30.5);
  adobe.bookSale(monthKeyAgo(0), 7.25, 100);
  adobe.state.paidOut = 1234.56;
  expect(await fetchLive()).toEqual({ adobe: { success: true } });
  // Taken back after the first fetch of a later month.
  adobe.bookSale(monthKeyAgo(13), -2.5, 0);
  expect(await fetchLive()).toEqual({ adobe: { success: true } });
  const history = [
    [monthKeyAgo(0), 7.25],
    [monthKeyAgo(13), 40],
    [monthKeyAgo(30), 1234.56],
  ];
  const live = {
    adobe: {
      totalEarnings: 1281.81,
      availableEarnings: 47.25,
      totalDownloads: 1002,
      periodLabel: 'Lifetime',
    },
  };
  expect(stored('adobe')).toEqual(history);
  expect(getLiveEarnings()).toMatchObject(live);

  adobe.state.plays.figuresMissing = true;
  shortenWaits(5000, 15_000);
  expect(await fetchLive()).toEqual({
    adobe: { success: false, error: 'Adobe dashboard figures not found' },
  });
  expect(stored('adobe')).toEqual(history);
  expect(getLiveEarnings()).toMatchObject(live);
});

test("this year's figures are never stored as those of all years", async () => {
  const thisYear = monthKeyAgo(0);
  adobe.bookSale(thisYear, 20);
  adobe.state.delays.lifetimeMs = 600_000;
  const waits = shortenWaits(5000, 15_000);
  expect(await fetchLive()).toEqual({ adobe: { success: true } });
  expect(getLiveEarnings().adobe?.totalEarnings).toBe(20);

  adobe.bookSale(monthKeyAgo(30), 980);
  const late = "Adobe went on showing this year's figures in place of the lifetime ones";
  expect(await fetchLive()).toEqual({ adobe: { success: false, error: late } });
  adobe.state.plays.reloadsForLifetime = 'year';
  adobe.state.delays.countingMs = 1000;
  expect(await fetchLive()).toEqual({ adobe: { success: false, error: late } });

  waits.mockRestore();
  adobe.state.plays.reloadsForLifetime = undefined;
  adobe.state.delays.lifetimeMs = 2000;
  expect(await backfill('ADOBE')).toEqual({ adobe: { success: true, count: 2 } });
  expect(await fetchLive()).toEqual({ adobe: { success: true } });
  expect(getLiveEarnings().adobe?.totalEarnings).toBe(1000);
});

test('lifetime figures that count up are read at their end, also where the page opens on them or loads anew', async () => {
  adobe.bookSale(monthKeyAgo(0), 400, 30);
  adobe.bookSale(monthKeyAgo(30), 5000, 600);
  Object.assign(adobe.state.delays, { lifetimeMs: 300, countingMs: 1500 });
  for (const plays of [{}, { reloadsForLifetime: 'total' }, { opensOnLifetime: true }]) {
    Object.assign(adobe.state.plays, plays);
    expect(await fetchLive()).toEqual({ adobe: { success: true } });
    expect(getLiveEarnings().adobe).toMatchObject({ totalEarnings: 5400, totalDownloads: 630 });
  }
});
