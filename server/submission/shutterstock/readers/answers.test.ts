import { expect, test } from 'vitest';
import { jsonAnswerOf } from '../portal/requests';
import { classifyDataCatalogResponse } from './data-catalog-api';
import { classifyShutterstockMediaStatus } from './media-status';
import { publishedItemsOf } from './published-page';

test.each([
  [{}, 'ok', 'ok', 'approved'],
  [{ text: '{"data": {"status": "returned"}}' }, 'ok', 'ok', 'unknown'],
  [{ text: '<html>' }, 'error', 'error', 'unknown'],
  [{ status: 401 }, 'login', 'login', 'login'],
  [{ redirected: true, finalUrl: 'https://example.test/login' }, 'login', 'login', 'login'],
  [{ status: 403 }, 'error', 'unavailable', 'throttled'],
  [{ status: 429 }, 'error', 'error', 'throttled'],
  [{ status: 500 }, 'error', 'unavailable', 'unknown'],
])('%j is %s in the review list, %s in the catalog and %s for one file', (given, ...kinds) => {
  const answer = {
    status: 200,
    redirected: false,
    finalUrl: '',
    text: '{"data": {"status": "approved"}}',
    ...given,
  };
  expect([
    jsonAnswerOf(answer, 'list').kind,
    classifyDataCatalogResponse(answer, 'photo', 1).kind,
    classifyShutterstockMediaStatus(answer).kind,
  ]).toEqual(kinds);
});

test.each([
  [403, 'error'],
  [503, 'error'],
  [404, 'unavailable'],
])('HTTP %i from a catalog that has served a page is %s', (status, kind) => {
  const answer = { status, redirected: false, finalUrl: '', text: '' };
  expect(classifyDataCatalogResponse(answer, 'photo', 2, true).kind).toBe(kind);
});

test.each([
  [404, 3, undefined],
  [404, 1, 'HTTP 404'],
  [403, 3, 'HTTP 403'],
  [429, 3, 'HTTP 429'],
  [500, 3, 'HTTP 500'],
])('HTTP %i for page %i of the portfolio: %s', (status, number, failure) => {
  const answer = { url: '', status, redirected: false, finalUrl: '', headers: {}, text: '' };
  const read = () => publishedItemsOf(answer, 'photo', number, number === 1);
  if (failure) expect(read).toThrow(failure);
  else expect(read()).toEqual([]);
});
