import { getEventListeners } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import type { Progress } from '../../events';
import type { PostAnswer } from './request';
import { parsePortalUploadAnswer, portalUploadTimeoutMs } from './rules';
import { uploadViaPortal } from './upload';

const OK = { itemId: '7' };
const REJECTED = { cause: 'rejected', reason: '' } as const;
const TIMEOUT = { cause: 'timeout', reason: '' } as const;
const GB = 1_000_000_000;

/** Each post stays in flight until the test answers it. A real file is given by its path, and counts as 1 GB. */
async function begin(sizes: (number | string)[], { extension = 'mp4', renews = false } = {}) {
  const stop = new AbortController();
  const flights: ((answer: PostAnswer) => void)[] = [];
  const seen = { posted: [] as string[], lines: [] as Progress[], settled: 0, tokenReads: 0 };
  const record = () => ({ token: 't', generation: renews ? seen.tokenReads : 1 });
  const files = sizes.map((size, at) => ({ name: `${at}.${extension}`, absPath: String(size) }));
  const results = uploadViaPortal(files, {
    tokens: { current: record, refresh: async () => (++seen.tokenReads ? record() : undefined) },
    userAgent: 'Mozilla/5.0',
    signal: stop.signal,
    onProgress: (line) => seen.lines.push(line),
    onResult: () => seen.settled++,
    readableSize: async (path) => Number(path) || GB,
    post: ({ name }) => new Promise((answer) => seen.posted.push(name) && flights.push(answer)),
  });
  await turn();
  async function answer(...answers: PostAnswer[]) {
    for (const one of answers) {
      flights.shift()?.(one);
      await turn();
    }
  }
  const fates = async () => (await results).map((result) => (result.ok ? 'ok' : result.cause));
  return { stop, seen, flights, answer, fates };
}

const times = <Value>(count: number, value: Value) => Array<Value>(count).fill(value);

it.each([
  [0, 120],
  [1, 121],
  [20_000_000, 1400],
  [GB, 9720],
  [1_668_750_001, 5461],
  [4 * GB, 10_800],
])('gives %i bytes %i s', (size, seconds) => expect(portalUploadTimeoutMs(size)).toBe(seconds * 1000));

it.each([
  [500, '{"item_id":9}', { itemId: '9' }],
  [200, '', { reason: 'no item id (HTTP 200, empty body)' }],
  [200, '{"item_id":" "}', { reason: 'no item id (HTTP 200, 15-character text/html body)' }],
])('judges %i %s by its body', (status, text, verdict) => {
  expect(parsePortalUploadAnswer(status, 'text/html; x', text)).toEqual(verdict);
});

it.each([
  ['JPG', 2 ** 29],
  ['mov', 2 ** 32],
])('posts a %s up to its limit', async (extension, limit) => {
  const { answer, fates } = await begin([limit + 1, limit], { extension });
  await answer(OK);
  expect(await fates()).toEqual(['size', 'ok']);
});

it('runs three large files at a time, and lets no small one overtake', async () => {
  const { seen, answer } = await begin([GB, GB, GB, GB, 1]);
  expect(seen.posted).toHaveLength(3);
  await answer(OK);
  expect(seen.posted.slice(3)).toEqual(['3.mp4']);
});

it('does not post a clip that is being written anew when its turn comes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'clip-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const clip = join(folder, 'clip.mp4');
  writeFileSync(clip, 'whole');
  const { answer, fates } = await begin([GB, GB, GB, clip]);
  writeFileSync(clip, '');
  await answer(OK, OK, OK, OK);
  expect(await fates()).toEqual(['ok', 'ok', 'ok', 'unfinished']);
});

it('halves once for a wave of time-outs, and gives up at the next without a success', async () => {
  const { flights, answer, fates } = await begin(times(40, 1));
  await answer(...times(20, TIMEOUT));
  expect(flights).toHaveLength(10);
  await answer(...times(10, TIMEOUT));
  expect(await fates()).toEqual([...times(30, 'timeout'), ...times(10, 'tooSlow')]);
});

it.each([
  [false, 3],
  [true, 6],
])('gives up after three refusals of one token (renewed: %s)', async (renews, posted) => {
  const { seen, answer, fates } = await begin(times(8, 2 * GB), { renews });
  await answer(...times(8, REJECTED));
  expect(await fates()).toEqual([...times(posted, 'rejected'), ...times(8 - posted, 'gaveUp')]);
  expect(seen.tokenReads).toBe(3);
});

it('settles all that has not started at a stop, and waits for the rest', async () => {
  const { stop, seen, answer, fates } = await begin(times(33, GB));
  stop.abort();
  await turn();
  expect(seen.settled).toBe(30);
  expect(seen.lines.at(-1)).toMatchObject({ code: 'stopping', params: { count: 3 } });
  await answer(OK, OK, OK);
  expect(await fates()).toEqual([...times(3, 'ok'), ...times(30, 'stopped')]);
  expect(getEventListeners(stop.signal, 'abort')).toEqual([]);
});
