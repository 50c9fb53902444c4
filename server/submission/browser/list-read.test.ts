import { expect, test, vi } from 'vitest';
import { HttpFailure } from '../../lib/http-client';
import { readList } from './list-read';

vi.mock('../../lib/waits', async (original) => ({
  ...(await original<typeof import('../../lib/waits')>()),
  sleep: async () => 'done',
}));

test('an item that a shifting list shows twice counts once, and the totals tell of the shift', async () => {
  const pages = [
    { items: ['a1', 'b1'], total: 3, isLast: false },
    { items: ['b2', 'c1'], total: 4, isLast: true },
  ];
  const read = await readList({
    maxPages: 2,
    readPage: async (n) => pages[n - 1]!,
    keyOf: (item) => item.charAt(0),
  });
  expect(read).toEqual({ complete: true, items: ['a1', 'b2', 'c1'], pages: 2, totals: [3, 4] });
});

test('a list without end is incomplete', async () => {
  const read = await readList({ maxPages: 3, readPage: async (n) => ({ items: [n], isLast: false }) });
  expect(read).toMatchObject({ complete: false, cause: 'too-many-pages', items: [1, 2, 3] });
});

test('a stop does not wait for the page under way', async () => {
  const stop = new AbortController();
  const readPage = async (n: number) =>
    n === 1 ? { items: [n], isLast: false } : new Promise<never>(() => stop.abort());
  expect(await readList({ maxPages: 9, readPage, signal: stop.signal })).toMatchObject({
    complete: false,
    cause: 'stopped',
    items: [1],
  });
});

test.each([
  ['twice', new Error('HTTP 500'), [1, 2, 3, 4, 3]],
  ['without any answer', new HttpFailure('unreachable', true, 'No answer'), [1, 2, 3, 4]],
])(
  'pages read together are only those that exist, and none counts after one that failed %s',
  async (_, error, asked) => {
    const readPage = vi.fn(async (n: number) => {
      if (n === 3) throw error;
      return { items: [n], pageCount: 4, isLast: n === 4 };
    });
    expect(await readList({ maxPages: 9, atOnce: 5, readPage })).toMatchObject({
      complete: false,
      error,
      items: [1, 2],
      pages: 2,
    });
    expect(readPage.mock.calls.flat()).toEqual(asked);
  },
);
