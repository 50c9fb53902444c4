import { expect, test, vi } from 'vitest';
import { monthKeyAgo } from '../../../common/reports/earnings';
import { storeSettings } from '../../memory-database';
import { page } from '../../stand-ins/portal-replies';
import { withStandIns } from '../../with-stand-ins';
import {
  backfill,
  fetchLive,
  serveEarnings,
  shortenWaits,
  stored,
  storeEarlyFigure,
} from '../helpers/earnings';

vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/lib/waits', async (original) => ({
  ...(await original<object>()),
  sleep: (await import('../helpers/hurried-page')).hurriedSleep,
}));

serveEarnings();

test('an account that has sold nothing yet is no failure, but a page without its table is', async () => {
  const { adobe, signIn } = await withStandIns('adobe', 'getty');
  await signIn();
  shortenWaits(5000, 15_000);
  const nothing = { success: true, count: 0 };
  expect(await backfill('adobe')).toEqual({ adobe: nothing });
  expect(await backfill('getty')).toEqual({ getty: nothing });
  adobe.faults['GET /en/insights/earnings'] = { reply: page('<p>Something went wrong.</p>') };
  const error = 'Adobe earnings table not found';
  expect(await backfill('adobe')).toEqual({ adobe: { success: false, error } });
});

test('both live fetches at once, where Shutterstock carries its balance over', async () => {
  const { adobe, shutterstock, signIn, chrome } = await withStandIns('adobe', 'shutterstock');
  await signIn();
  // This year's figures are those of all years, so that no others come.
  shortenWaits(5000, 15_000);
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
