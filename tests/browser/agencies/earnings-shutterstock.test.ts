import { expect, test, vi } from 'vitest';
import { monthKeyAgo } from '../../../common/reports/earnings';
import { getLiveEarnings } from '../../../server/services/reports/earnings-store';
import { storeSettings } from '../../memory-database';
import { json } from '../../stand-ins/portal-replies';
import { withStandIns } from '../../with-stand-ins';
import { backfill, fetchLive, serveEarnings, stored, storeEarlyFigure } from '../helpers/earnings';

vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/lib/waits', async (original) => ({
  ...(await original<object>()),
  sleep: (await import('../helpers/hurried-page')).hurriedSleep,
}));

serveEarnings();

test('a read that is cut short stores no month, and the next one closes the gap', async () => {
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

  shutterstock.bookSale(monthKeyAgo(1), -5.1, 0);
  shutterstock.bookSale(monthKeyAgo(0), -3.6, 0);
  recent[0]![1] = -0.1;
  recent[1]![1] = 50;
  const noSales = { reply: json({ earnings: 0, downloads: 0 }), times: 1 };
  for (const fault of [undefined, noSales]) {
    if (fault) shutterstock.faults['GET /api/next/v2/earnings/aggregate'] = fault;
    expect(await fetchLive()).toEqual({ shutter: { success: true } });
    expect(stored('shutter')).toEqual(recent);
    expect(getLiveEarnings().shutter).toMatchObject({ availableEarnings: -0.1 });
  }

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
