import type { Page } from 'puppeteer-core';
import { describe, expect, it } from 'vitest';
import { type OutcomePage, parseOutcomePage, resolveTargets } from './outcome';
import { makePageRead, type PageRead, resolveSubmitOutcome, SESSION_LOST } from './outcome-fetch';

const START = '2026-03-01T12:00:00Z';

function row(originalFilename: string, mediaId: string | number, more = {}) {
  return { originalFilename, mediaId, status: 'pending', updatedTime: START, ...more };
}
const pageOf = (data: object[], totalCount = data.length) =>
  parseOutcomePage({ data, totalCount }) as OutcomePage;

it.each([
  ['an older record', [row('a.jpg', 1, { updatedTime: '2026-03-01T11:59:59Z' })], undefined],
  ['another extension', [row('a.jpeg', 1)], undefined],
  ['a returned asset', [row('a.jpg', 1, { status: 'returned' })], undefined],
  ['another case', [row('A.JPG', 1)], '1'],
  [
    'ids by value',
    [row('a.jpg', 999), row('a.jpg', '9007199254740992'), row('a.jpg', '9007199254740993')],
    '9007199254740993',
  ],
  ['a greater id without a time', [row('a.jpg', 9, { updatedTime: '' }), row('a.jpg', 2)], '2'],
])('matches a name against %s', (_, rows, id) => {
  expect(resolveTargets(['a.jpg'], pageOf(rows).records, START).get('a.jpg')?.mediaId).toBe(id);
});

it.each([
  [{ message: 'busy' }, true, 'shape-error'],
  [{ data: [{ mediaId: 1, status: 'pending' }] }, true, 'shape-error'],
  [{ data: [{ mediaId: 1, status: 'pending' }] }, false, 'ok'],
  [{ data: [] }, true, 'ok'],
])('reads %j (first page: %s) as %s', (json, isFirst, kind) => {
  expect(parseOutcomePage(json, isFirst).kind).toBe(kind);
});

it('takes a sign-in form that answers 200 for a lost session', async () => {
  const answer = { status: 200, redirected: true, finalUrl: 'https://x.test/login', text: '{"data":[]}' };
  const page = { url: () => 'https://x.test/portfolio', evaluate: async () => answer } as unknown as Page;
  expect(await makePageRead(page)('photo', 'pending', 1)).toEqual({
    kind: 'unavailable',
    reason: SESSION_LOST,
  });
});

describe('the read loop', () => {
  async function resolve(acceptedTargets: string[], read: PageRead) {
    const pauses: number[] = [];
    const sleep = async (ms: number) => pauses.push(ms);
    const options = { targets: ['a.jpg', 'b.jpg'], acceptedTargets, batchStartedAt: START, read, sleep };
    const outcome = await resolveSubmitOutcome({ mediaType: 'photo', ...options });
    return { ...outcome, names: [...outcome.resolved.keys()], pauses };
  }
  const onlyA: PageRead = async (_, status) => pageOf(status === 'pending' ? [row('a.jpg', 1)] : []);

  it('waits only for files that were accepted, and not for ever', async () => {
    expect(await resolve(['a.jpg'], onlyA)).toMatchObject({ reads: 2, pauses: [] });
    expect(await resolve(['b.jpg'], onlyA)).toMatchObject({ kind: 'ok', reads: 6, pauses: [10_000, 10_000] });
  });

  it('pages on until a page is empty, whatever the count says', async () => {
    const read: PageRead = async (_, __, page) =>
      pageOf(page < 3 ? [row(page === 2 ? 'b.jpg' : 'x.jpg', page)] : [], 9000);
    expect(await resolve([], read)).toMatchObject({ names: ['b.jpg'], reads: 6 });
  });

  it('keeps the ids that were proven before a read failed', async () => {
    const read: PageRead = (type, status, page) =>
      status === 'pending' ? onlyA(type, status, page) : Promise.reject(new Error('gone'));
    expect(await resolve([], read)).toMatchObject({ kind: 'unavailable', reason: 'gone', names: ['a.jpg'] });
  });
});
