import type { Page } from 'puppeteer-core';
import { afterEach, expect, test, vi } from 'vitest';
import type { PortalAnswer } from '../../../browser/portal-request';
import { parseShutterDashboard, scrapeShutterLiveEarnings } from './dashboard';
import { figuresOf, scrapeShutterEarningsHistory } from './months';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

const read = (answer: Partial<PortalAnswer>) =>
  figuresOf(
    { url: '', status: 200, redirected: false, finalUrl: '', headers: {}, text: '{}', ...answer },
    '2020-01',
  );

test.each([
  [{ status: 401 }, 'login required'],
  [{ redirected: true, finalUrl: 'https://portal.test/login' }, 'login required'],
  [{ status: 403 }, 'HTTP 403'],
  [{ status: 502 }, 'HTTP 502'],
  [{ status: 0 }, 'did not answer'],
])('%j is no month without earnings', (answer, error) => {
  expect(() => read(answer)).toThrow(error);
});

const NOT_FOUND = { status: 404, text: '' };
const MONTH = { text: '{"earnings":80,"downloads":9}' };

test.each([
  ['before the account was opened', {}, [NOT_FOUND, { text: '<html>' }, MONTH], ['2012-07']],
  ['between two months', {}, [MONTH, { text: '{"downloads":9}' }, MONTH], 'no figures for 2012-06'],
  ['that says null', {}, [MONTH, { text: '{"earnings":null}' }, MONTH], ['2012-05', '2012-07']],
  ['for every month', {}, [NOT_FOUND, NOT_FOUND, NOT_FOUND], 'no figures for any month'],
  ['for the first month of a fetch', { first: '2012-06' }, [NOT_FOUND, MONTH], 'no figures for 2012-06'],
  [
    'for none, though nothing was earned but a refund made',
    {},
    [0, -2.64, 0].map((earnings) => ({ text: JSON.stringify({ earnings }) })),
    ['2012-06'],
  ],
])('an answer without figures %s', async (_, range, answers, expected) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2012-07-15T12:00Z') });
  const left = answers.map((answer) => ({ status: 200, ...answer }));
  const page = { url: () => 'https://portal.test/earnings', evaluate: async () => left.shift() };
  const { data, error } = await scrapeShutterEarningsHistory(page as unknown as Page, range);
  if (typeof expected === 'string') expect(error).toContain(expected);
  else expect(data?.map(({ period }) => period)).toEqual(expected);
});

test.each([
  [502, 1, 2],
  [0, 1, 2],
  [502, 2, 'HTTP 502'],
  [429, 1, 'HTTP 429'],
])('a month that is answered with %s %s time(s) is asked once more: %s', async (status, times, expected) => {
  vi.useFakeTimers({ now: new Date('2012-06-15T12:00Z') });
  const answers = [MONTH, ...Array(times).fill({ status, text: '' }), MONTH];
  const evaluate = async () => ({ status: 200, ...answers.shift() });
  const page = { url: () => 'https://portal.test/earnings', evaluate } as unknown as Page;
  const reading = scrapeShutterEarningsHistory(page);
  await vi.runAllTimersAsync();
  const { data, error } = await reading;
  expect(data?.length ?? error).toEqual(
    typeof expected === 'number' ? expected : expect.stringContaining(expected),
  );
});

test('the dashboard gives all three figures or none', () => {
  const texts = { earnings: '$12,345.60', downloads: '4,200', unpaid: 'UNPAID EARNINGS: $1,234.56' };
  expect(parseShutterDashboard(texts)).toEqual({
    totalEarnings: 12345.6,
    totalDownloads: 4200,
    unpaidEarnings: 1234.56,
  });
  const owed = parseShutterDashboard({ ...texts, unpaid: 'Unpaid earnings: $-0.10' });
  expect(owed?.unpaidEarnings).toBe(-0.1);
  expect(parseShutterDashboard({ ...texts, downloads: undefined })).toBeNull();
  expect(parseShutterDashboard({ ...texts, unpaid: 'Earnings: $5' })).toBeNull();
});

test.each([
  [10, 99],
  [14, null],
])('figures that count up from the %sth second on give %s', async (first, total) => {
  vi.useFakeTimers();
  const start = Date.now();
  const evaluate = async () => {
    const share = Math.min(3, (Date.now() - start) / 1000 - first + 1);
    if (share <= 0) return {};
    return { earnings: `$${33 * share}`, downloads: '3', unpaid: `Unpaid earnings: $${share}` };
  };
  const reading = scrapeShutterLiveEarnings({ url: () => '', evaluate } as unknown as Page);
  await vi.runAllTimersAsync();
  expect((await reading).data?.totalEarnings ?? null).toBe(total);
});

test.each([
  ['2026-12-31T23:00Z', ['2026-11', '2026-12']],
  ['2027-01-01T06:00Z', ['2026-11', '2026-12', '2027-01']],
])('in Hong Kong at %s, the months are read that have begun in New York', async (now, months) => {
  vi.stubEnv('TZ', 'Asia/Hong_Kong');
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(now) });
  const answer = { status: 200, text: '{"earnings":80,"downloads":9}' };
  const page = { url: () => 'https://portal.test/earnings', evaluate: async () => answer };
  const { data } = await scrapeShutterEarningsHistory(page as unknown as Page, { first: '2026-11' });
  expect(data?.map(({ period }) => period)).toEqual(months);
});
