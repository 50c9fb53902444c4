/*
 * Runs the portal's reads and its batch import against a scripted website, so no browser, network
 * or real waiting is involved. `scripted` stands in for the page's `Portal`: it picks an answer by
 * path and records what was asked, and the tests check both the outcome and the requests behind
 * it. Time is faked for each test, so work that sleeps has to go through `finished`, which moves
 * the clock. The answer lists are used up while a test runs and must not be shared between tests.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { applyDepositCsv } from './batch-import';
import type { Portal } from './page-portal';
import { createTokenSource } from './session-token';
import { readUnfinished } from './unfinished';

const LOGIN_PAGE = '<TITLE lang="en"> log in | DepositPhotos </TITLE>';

/** Answers by the start of the path; the last answer of a list is repeated. */
function scripted(script: Record<string, unknown[]>) {
  // Without the query, so that a test can count requests or match whole paths.
  const asked: string[] = [];
  const portal: Portal = async ({ path }) => {
    asked.push(path.replace(/\?.*/, ''));
    // The first key that fits wins, in the order of the script; `/` fits every path. A path
    // without a key gets an empty JSON object.
    const answers = Object.entries(script).find(([start]) => path.startsWith(start))?.[1] ?? [{}];
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    if (answer instanceof Error) throw answer;
    // A string goes out as it is, which is how a test sends HTML or broken answers.
    const text = typeof answer === 'string' ? answer : JSON.stringify(answer);
    // Login page and list alike come with status 200 and as HTML, so the code under test can tell
    // them apart only by their text.
    return { status: 200, url: path, contentType: 'text/html', text };
  };
  return { portal, asked };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function finished<Value>(work: Promise<Value>): Promise<Value> {
  // A rejection may come while the clock is still being moved, before the caller awaits it. This
  // handler keeps it from counting as unhandled; the returned promise still rejects.
  work.catch(() => {});
  // Ten minutes of fake time: more than the two 5 s pauses between three list reads, and than the
  // 2 minutes a batch may wait.
  await vi.advanceTimersByTimeAsync(600_000);
  return work;
}

describe('Unfinished', () => {
  // `total` is unknown because the website may send it as text or not at all. All items share one
  // file name, so the index has a single key.
  const page = (total: unknown, from: number, length: number) => ({
    data: {
      total,
      results: Array.from({ length }, (_, at) => ({ deposit_item_id: from + at, filename_orig: 'a.jpg' })),
    },
  });
  const read = (...pages: unknown[]) => finished(readUnfinished(scripted({ '/': pages }).portal, ['image']));

  it('is read again when the totals differ, although the count is right', async () => {
    // The first read brings 160 + 2 = 162 items against a first total of 161, so the count passes
    // and only the differing totals, 161 and 162, show the change. The second read finds one item,
    // and the length of 1 proves that nothing of the first read was kept.
    const index = await read(page(161, 0, 160), page('162', 160, 2), page(1, 0, 1));
    expect(index.get('a.jpg')).toHaveLength(1);
  });

  // An empty index would mean that no file has arrived, and files would be sent again. So each of
  // these answers must throw. 9000 items need 57 pages of 160, beyond the 50 allowed.
  it.each([
    [page(6, 0, 0), 'the list kept changing — 3 reads, the last: read 0 of 6 items'],
    [page(null, 0, 0), 'unexpected page shape'],
    [{ data: { total: 1, results: [{ deposit_item_id: 1, name: 'a.jpg' }] } }, 'unexpected page shape'],
    [page(9000, 0, 160), 'more than 50 pages'],
    [LOGIN_PAGE, 'Depositphotos is logged out (HTTP 200)'],
    ['<h1>Oops</h1>', 'not JSON (HTTP 200, text/html)'],
  ])('is never taken for empty: %#', (answer, message) => expect(read(answer)).rejects.toThrow(message));
});

describe('the token', () => {
  const token = (text: string) => `var swfu_user_ih = '${text}';`;
  const down = new Error('down');

  // Each row holds the answers, the generation every refresh must give, and the requests in total.
  // In the first, four requests read a, a, b, b, and the fifth refresh keeps generation 2 without
  // asking, so c is never seen. In the last, the login page uses up the one login, and the later
  // page without a token ends the source.
  it.each([
    [[token('a'), token('a'), token('b'), token('b'), token('c')], [1, 1, 2, 2, 2], 4],
    [[down, token('a')], [1], 2],
    [[down, down, token('a')], [undefined, undefined], 2],
    [[LOGIN_PAGE, token('a'), 'no token', token('b')], [1, undefined, undefined], 3],
  ])('is read within its budget: %#', async (answers, generations, requests) => {
    const { portal, asked } = scripted({ '/': answers });
    const source = createTokenSource({ portal, relogin: async () => true });
    // One after the other: refreshes made at the same moment would share one read.
    for (const generation of generations) expect((await source.refresh())?.generation).toBe(generation);
    expect(asked).toHaveLength(requests);
  });
});

describe('Batch import', () => {
  const step = (number: number, stepData = {}) => ({ data: { step: number, stepData } });
  const CLEAN = [step(1), step(5, { valid: 2 })];

  async function apply(script: Record<string, unknown[]>) {
    // `CLEAN` is copied because `scripted` shifts answers off its lists; otherwise the next test
    // would start at step 5. The caller's script comes last and replaces whole lists.
    const { portal, asked } = scripted({
      '/files': ["swfu_user_ih='t'"],
      '/batch/step': [...CLEAN],
      '/batch/status': [{ data: { status: 'Finished' } }],
      ...script,
    });
    const input = { csvText: '', csvName: 'a.csv', rows: 2, idToName: new Map([['7', 'a.jpg']]) };
    const { signal } = new AbortController();
    const result = await finished(applyDepositCsv(portal, { ...input, signal, relogin: async () => true }));
    // Only the requests that settle the batch, in their order. An empty string means that none was
    // made.
    return { result, writes: asked.filter((path) => /^\/batch\/(apply|close|abort)/.test(path)).join(' ') };
  }

  it('names the refused rows, counts the others, and aborts', async () => {
    const errors = { errors: ['e_bi_existing_value'] };
    const entry = { id_deposit_item: 7, description: errors, keywords: errors, other: { errors: ['e_new'] } };
    // 3 conflicted and 2 invalid make 5 rows, of which the answers describe two, items 7 and 8;
    // the other 3 are only counted. Item 7 has the same error in two fields, and it is reported
    // once.
    const { result, writes } = await apply({
      '/batch/step': [step(1), step(4, { conflicted: 3, invalid: 2 })],
      '/batch/items/conflicted': [`{}%%%%${JSON.stringify([entry, { id_deposit_item: 8 }])}%%%%`],
      '/batch/items/invalid': ['no parts'],
    });
    expect(result).toEqual({
      status: 'rejected',
      moreProblems: 3,
      problems: [
        { name: 'a.jpg', reason: 'existingValue' },
        { name: 'a.jpg', reason: 'e_new' },
        { name: 'item 8', reason: 'unknown' },
      ],
    });
    expect(writes).toBe('/batch/abort');
  });

  // Before the apply request, trouble ends in an abort, or in no write if the login is already
  // lost. After it there is no abort: an unreadable answer is settled by the batch's step, where 7
  // counts as applied and 6 leaves it unconfirmed and unclosed.
  it.each([
    [{ '/batch/step': [step(1), step(5, { valid: 1 })] }, { status: 'rejected' }, '/batch/abort'],
    [{ '/batch/step': [step(1), step(2)] }, { error: expect.stringContaining('2 minutes') }, '/batch/abort'],
    [{ '/batch/step': [step(4)] }, { status: 'busy', error: 'Batch import is at step 4' }, '/batch/abort'],
    [
      { '/batch/format': [{ result: false }] },
      { error: '/batch/format refused: result false' },
      '/batch/abort',
    ],
    [{ '/files': [LOGIN_PAGE], '/batch/step': [step(1)] }, { status: 'error' }, ''],
    [{ '/batch/apply': ['<h1>502</h1>'] }, { status: 'applied' }, '/batch/apply /batch/close'],
    [
      { '/batch/status': [LOGIN_PAGE], '/batch/step': [...CLEAN, step(7)] },
      { status: 'applied' },
      '/batch/apply /batch/close',
    ],
    [
      { '/batch/status': [LOGIN_PAGE], '/batch/step': [...CLEAN, step(6)] },
      { status: 'unconfirmed' },
      '/batch/apply',
    ],
  ])('applies once or not at all: %#', async (script, result, writes) => {
    expect(await apply(script)).toMatchObject({ result, writes });
  });
});
