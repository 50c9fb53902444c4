import { expect, test } from 'vitest';
import { jsonAnswerOf } from '../portal/requests';
import { classifyDataCatalogResponse } from './data-catalog-api';
import { classifyShutterstockMediaStatus } from './media-status';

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
