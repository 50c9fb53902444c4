import type { Page } from 'puppeteer-core';
import { afterEach, expect, test, vi } from 'vitest';
import { isAdobeSignInPage } from './credential-fill';
import { ADOBE_CONTRIBUTOR_ORIGIN, adobeListBatchSize, parseAdobeListPage } from './list-pages';
import { checkAdobeSession } from './session-check';

const answer = (status: number, body: unknown = '', finalUrl?: string) => ({
  url: '',
  status,
  redirected: Boolean(finalUrl),
  finalUrl: finalUrl ?? '',
  text: typeof body === 'string' ? body : JSON.stringify(body),
});
const list = (content: object, currentPage = 1, contentPages = 2) =>
  answer(200, { content, contentMeta: { currentPage, contentPages, contentTotal: 150 } });

afterEach(() => vi.useRealTimers());

test.each([
  ['https://auth.services.adobe.com/en_US/index.html#/password', true],
  ['https://ims-na1.adobelogin.com/ims/authorize', true],
  ['http://auth.services.adobe.com/', false],
  ['https://accounts.google.com/signin?next=adobe.com', false],
  ['https://auth.notadobe.com/', false],
  ['https://auth.adobe.com.example.test/', false],
  ['https://contributor.stock.adobe.com/en/uploads', false],
])('the login is typed at %s: %s', (address, isTyped) => {
  expect(isAdobeSignInPage(address)).toBe(isTyped);
});

const NOT_SENT = new Error('Execution context was destroyed');
test.each([
  ['an empty portfolio', [list([])], 'signed-in'],
  ['401', [answer(401)], 'signed-out'],
  ['a redirect to the sign-in', [answer(200, '', 'https://auth.services.adobe.com/')], 'signed-out'],
  ['a request that is rejected each time', Array(4).fill(answer(0)), 'signed-out'],
  ['one rejected request', [answer(0), list({})], 'signed-in'],
  ['a rejected request after one not sent', [NOT_SENT, answer(0), answer(0)], 'unconfirmed'],
  ['403', [answer(403)], 'unconfirmed'],
  ['a page', [answer(200, '<html>')], 'unconfirmed'],
])('the session after %s', async (_, answers, verdict) => {
  vi.useFakeTimers();
  const evaluate = async () => {
    const next = answers.shift();
    if (next instanceof Error) throw next;
    return next;
  };
  const page = { url: () => ADOBE_CONTRIBUTOR_ORIGIN, evaluate } as unknown as Page;
  const checking = checkAdobeSession(page, ADOBE_CONTRIBUTOR_ORIGIN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([(await checking).verdict, answers]).toEqual([verdict, []]);
});

test.each([
  [answer(401), 205, true, { kind: 'login' }],
  [answer(0), 2, false, { kind: 'error', reason: 'session lost: request rejected' }],
  [answer(429), 201, true, { kind: 'throttled', reason: 'HTTP 429' }],
  [answer(429), 200, true, { kind: 'error', reason: 'HTTP 429' }],
  [answer(200, '<html>'), 1, true, { kind: 'login' }],
  [answer(200, '<html>'), 2, false, { kind: 'error', reason: 'response is not JSON' }],
  [answer(200, 'null'), 1, true, { kind: 'error', reason: 'missing content' }],
  [list({ a: { id: 1 } }, 2), 3, false, { kind: 'endOfList' }],
  [list({ a: { id: 1 } }, 1), 2, false, { kind: 'error', reason: 'page mismatch' }],
  [list({}), 1, true, { kind: 'endOfList' }],
  [
    list({ a: { id: 0, original_name: 'a.jpg' }, b: { id: '0' }, c: { id: '' }, d: null }),
    1,
    true,
    { kind: 'ok', items: [{ fileId: '0', originalName: 'a.jpg' }], contentPages: 2, contentTotal: 150 },
  ],
])('list answer %#', (raw, page, isFirst, outcome) => {
  expect(parseAdobeListPage(raw, page, isFirst)).toEqual(outcome);
});

test('no batch crosses into the rationed pages, which are read one by one', () => {
  expect([1, 198, 201].map((page) => adobeListBatchSize(page, 210))).toEqual([5, 3, 1]);
});
