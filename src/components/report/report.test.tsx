import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { monthKeyAgo } from '../../../common/reports/earnings';
import { outwaitMidnight } from '../../../tests/midnight';
import { type Route, refuse, serve } from '../../../tests/page/serve';
import { inPage } from '../../../tests/page/test-page';
import { notify } from '../../lib/shell/toast';
import { EarningHistorySection } from '../settings/agencies/EarningHistorySection';
import { MsReportScreen } from './MsReportScreen';
import { RefreshButton } from './RefreshButton';

await outwaitMidnight();

vi.mock('../../lib/shell/toast');
const running = vi.hoisted((): string[] => []);
vi.mock('../../lib/client/jobs-store', () => ({ useRunningStepTypes: () => running }));

afterEach(() => {
  running.length = 0;
  vi.useRealTimers();
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

const REPORT = '/api/microstock/report';
const button = (name: string | RegExp) => screen.getByRole<HTMLButtonElement>('button', { name });
const month = (agency: string, period: string, amount = 10) => ({ agency, period, amount });
const liveSince = (...minutes: number[]) =>
  Object.fromEntries(
    ['adobe', 'shutter'].map((agency, at) => {
      const fetchedAt = new Date(Date.now() - (minutes[at] ?? 0) * 60_000)
        .toISOString()
        .slice(0, 19)
        .replace('T', ' ');
      return [agency, { agency, totalEarnings: 1, availableEarnings: 1, fetchedAt }];
    }),
  );

/** Gives what was asked about the report, without the reads of the stored earnings. */
function serveReport(
  earnings: object,
  backfill: Route = () => ({ backfillResults: {} }),
  fetchLive: Route = () => ({ fetchResults: {} }),
): string[] {
  const asked: string[] = [];
  const noted =
    (route: Route): Route =>
    (body, url, init) => {
      asked.push(`${url.pathname.split('/').at(-1)}${decodeURIComponent(url.search)}`);
      return route(body, url, init);
    };
  serve({
    [`GET ${REPORT}`]: noted(() => ({ daily: [] })),
    [`GET ${REPORT}/earnings`]: () => earnings,
    [`POST ${REPORT}/earnings/backfill`]: noted(backfill),
    [`POST ${REPORT}/earnings/fetch-live`]: noted(fetchLive),
  });
  return asked;
}

async function fetchEarnings(): Promise<void> {
  render(<MsReportScreen />, inPage());
  await screen.findByRole('heading', { name: 'Earnings' });
  fireEvent.click(button('$ Fetch Earnings'));
  await act(() => new Promise((resolve) => setTimeout(resolve)));
  await waitFor(() => expect(button('$ Fetch Earnings').disabled).toBe(false));
}

const [adobe, shutter] = [month('adobe', '2020-01'), month('shutter', '2020-01')];
const lastStatement = month('getty', `${monthKeyAgo(1)}-01`);

test.each([
  ['all is fresh', [adobe, shutter, lastStatement], [2, 2], []],
  ['one dashboard is stale', [adobe, shutter, lastStatement], [2, 6], ['fetch-live']],
  ['no statement was ever read', [adobe, shutter], [2, 2], ['backfill?agency=getty']],
  ['the first read failed at one agency', [adobe, lastStatement], [2, 2], ['backfill?agency=shutter']],
  [
    'the newest statement may be out',
    [adobe, shutter, month('getty', `${monthKeyAgo(2)}-01`)],
    [2, 2],
    [`backfill?agency=getty&periods=${[3, 2, 1].map(monthKeyAgo).join()}`],
  ],
  [
    'the last was long ago',
    [adobe, shutter, month('getty', `${monthKeyAgo(6)}-01`)],
    [2, 2],
    [`backfill?agency=getty&periods=${[5, 4, 3, 2, 1].map(monthKeyAgo).join()}`],
  ],
])('Fetch Earnings when %s', async (_, history, ages, requests) => {
  const asked = serveReport({ history, live: liveSince(...ages) });
  await fetchEarnings();
  expect(asked).toEqual(['report?rebuild=true', ...requests]);
  expect(notify.error).not.toHaveBeenCalled();
});

test('no history is read where nothing was ever sold', async () => {
  const live = liveSince(2, 2);
  const unsold = Object.entries(live).map(([key, snapshot]) => [key, { ...snapshot, totalEarnings: 0 }]);
  const asked = serveReport({ history: [lastStatement], live: Object.fromEntries(unsold) });
  await fetchEarnings();
  expect(asked).toEqual(['report?rebuild=true']);
});

test('after the first sale at an agency its history is read at the same press', async () => {
  const earnings = { history: [shutter, lastStatement], live: liveSince(9, 9) };
  const totalOfAdobe = (totalEarnings: number) => {
    earnings.live = { ...earnings.live, adobe: { ...earnings.live.adobe!, totalEarnings } };
    return { fetchResults: {} };
  };
  totalOfAdobe(0);
  const asked = serveReport(earnings, undefined, () => totalOfAdobe(3));
  await fetchEarnings();
  expect(asked.slice(1)).toEqual(['fetch-live', 'backfill?agency=adobe']);
});

test('the first fetch reads every history, says what failed, and offers no second sign-in', async () => {
  const notSignedIn = { success: false, error: 'Login not completed', loginNotCompleted: true };
  const asked = serveReport({ history: [], live: {} }, (_, url) => {
    const agency = url.searchParams.get('agency')!;
    return { backfillResults: agency === 'getty' ? {} : { [agency]: notSignedIn } };
  });
  await fetchEarnings();
  const backfills = ['adobe', 'shutter', 'getty'].map((agency) => `backfill?agency=${agency}`);
  expect(asked.slice(1)).toEqual([...backfills, 'fetch-live?skip=adobe,shutter']);
  expect(vi.mocked(notify.error).mock.calls).toMatchObject([
    ['Adobe Stock: Failed to fetch earnings', { description: notSignedIn.error }],
    ['Shutterstock: Failed to fetch earnings', { description: notSignedIn.error }],
  ]);

  fireEvent.keyDown(button(/^Refresh/), { key: 'Enter' });
  await waitFor(() => expect(asked.at(-1)).toBe('report'));
});

test('the refresh button tells a short press from a long one, by pointer and by key', () => {
  vi.useFakeTimers();
  const presses: string[] = [];
  render(
    <RefreshButton
      autoRefresh
      onShortPress={() => presses.push('short')}
      onLongPress={() => presses.push('long')}
    />,
  );
  const refresh = button(/^Refresh/);
  const wait = (ms: number) => act(() => void vi.advanceTimersByTime(ms));
  for (const ms of [1900, 2000]) {
    fireEvent.pointerDown(refresh);
    wait(ms);
    fireEvent.pointerUp(refresh);
    fireEvent.click(refresh);
  }
  for (const repeat of [false, true, true]) {
    fireEvent.keyDown(refresh, { key: ' ', repeat });
    wait(2000);
  }
  fireEvent.keyUp(refresh, { key: ' ' });
  expect(presses).toEqual(['short', 'long', 'long']);
});

test.each([
  ['finds no sale says so', { success: true, count: 0 }, 1],
  ['finds some leaves it to the figures', { success: true, count: 3 }, 0],
  ['fails does not say that there are none', { success: false, error: 'no answer' }, 0],
])('a backfill that %s', async (_, ofGetty, told) => {
  const results = { adobe: { success: true, count: 0 }, getty: ofGetty };
  serveReport({ history: [], live: {} }, () => ({ backfillResults: results }));
  render(<MsReportScreen />, inPage());
  fireEvent.click(await screen.findByRole('button', { name: 'Backfill History' }));
  await act(() => new Promise((resolve) => setTimeout(resolve)));
  await screen.findByText('Backfill History');
  expect(notify.info).toHaveBeenCalledTimes(told);
});

test('the settings sum up the history, wait for a submission, and tell how a backfill went', async () => {
  running.push('shutterstock');
  const earnings = { history: [month('adobe', '2024-11', 1200), month('adobe', '2024-02', 0.5)], live: {} };
  serveReport(earnings, (_, url) => {
    if (url.search) return refuse(409, { code: 'AGENCY_DISABLED', message: 'adobe is disabled in Settings' });
    earnings.history.push(month('getty', '2024-01-01'));
    return {
      backfillResults: {
        adobe: { success: false, error: 'Adobe login required' },
        getty: { success: true, count: 1 },
      },
    };
  });
  render(<EarningHistorySection />, inPage());
  await screen.findByText('2 months · $1,200.50 · 2024-02 → 2024-11');
  expect(button('Wait').disabled).toBe(true);

  fireEvent.click(button('Backfill All'));
  await screen.findByText('adobe: failed — Adobe login required, getty: 1 rows');
  await screen.findByText('3 rows · $1,210.50');
  await screen.findByText('Backfill All');
  fireEvent.click(screen.getByTitle('Re-fetch Adobe Stock history'));
  await screen.findByText('Error: adobe is disabled in Settings');
});
