import type { Page } from 'puppeteer-core';
import { afterEach, expect, test, vi } from 'vitest';
import type { PortalAnswer } from '../../../browser/portal-request';
import { parseShutterDashboard } from './dashboard';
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

test('other answers without figures are passed over', () => {
  expect([read({ status: 404 }), read({ text: '<html>' })]).toEqual([undefined, undefined]);
});

test('the dashboard gives all three figures or none', () => {
  const texts = { earnings: '$12,345.60', downloads: '4,200', unpaid: 'UNPAID EARNINGS: $1,234.56' };
  expect(parseShutterDashboard(texts)).toEqual({
    totalEarnings: 12345.6,
    totalDownloads: 4200,
    unpaidEarnings: 1234.56,
  });
  expect(parseShutterDashboard({ ...texts, downloads: undefined })).toBeNull();
  expect(parseShutterDashboard({ ...texts, unpaid: 'Earnings: $5' })).toBeNull();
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
