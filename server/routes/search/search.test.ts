/*
 * Runs the search routes behind a real Koa server, with an in-memory database and a temporary
 * folder on the disk. The tests share both: the rows under `/lib` have no files behind them, while
 * the tests on copies and on folder existence put real files into the temporary folder. `call`
 * sends every request and hands back the status with the parsed answer. The listing cases count
 * all that lies under `/`, so they come before the test that registers further files.
 */
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Koa from 'koa';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { SearchedFile } from '../../../common/library/search';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { readBody } from '../../lib/http/request-body';
import { lookAtClips, registerFiles } from '../../services/library/watch/backfill';
import { FFMPEG_BIN, spawnPromise } from '../../services/media/ffmpeg';
import { addWorkspace, invalidateSourceRoots } from '../../services/sources/workspaces';
import { setStatus } from '../../services/status-controller';
import { closeDatabase, getDb } from '../../services/storage/database';
import { advancedSearchRoutes } from './advanced-search';
import { searchExistenceRoutes, searchRoutes } from './search';

let folder: string;
let server: Server;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-search-routes-'));
  openMemoryDatabase();
  // The titles hold a character outside ASCII and double quotes, so the answers must get both the
  // encoding and the JSON escaping right.
  const add = getDb().prepare('INSERT INTO image_metadata (file_path, file_mtime, title) VALUES (?, 0, ?)');
  // With the clip below this makes 1,201 rows, the total that later tests expect.
  for (let index = 0; index < 1200; index++) add.run(`/lib/${index}.jpg`, `Ünit "${index}"`);
  add.run('/lib/clip.mp4', 'clip');
  const app = new Koa().use(readBody);
  for (const router of [searchRoutes, advancedSearchRoutes, searchExistenceRoutes]) app.use(router.routes());
  server = createServer(app.callback());
  // Port 0 lets the system pick a free one, which `call` reads back from the server.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterAll(async () => {
  // Closing waits for open connections to end. `call` asks for `Connection: close`, so none of
  // them lingers, and the database goes only after the last request.
  await new Promise((resolve) => server.close(resolve));
  closeDatabase();
  invalidateSourceRoots();
  rmSync(folder, { recursive: true, force: true });
});

async function call(path: string, body?: object) {
  const { port } = server.address() as AddressInfo;
  const response = await fetch(`http://127.0.0.1:${port}/api/search${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { 'Content-Type': 'application/json', Connection: 'close' },
    body: body && JSON.stringify(body),
  });
  return { status: response.status, body: JSON.parse(await response.text()) };
}

// The values that do not fit count as left out: 'raw', 'nonsense', and the text 'true', so 'CLIP'
// still finds the clip. A single 5 spoils the whole of `folderPaths`, and `folder` decides
// instead, whereas an empty list is valid and selects nothing. Without subfolders `/` holds no
// file of its own, as all of them lie in `/lib`.
test.each<[object, number]>([
  [{ query: ' clip ', agency: 'pond5', status: 'pending', mediaType: 'raw', searchIn: ['nonsense'] }, 1],
  [{ query: 'CLIP', searchIn: 'title', caseSensitive: 'true' }, 1],
  [{ query: 'CLIP', caseSensitive: true }, 0],
  [{ folder: '/lib', folderPaths: ['/nowhere', 5], mediaType: 'video' }, 1],
  [{ folder: '/lib', folderPaths: [], mediaType: 'video' }, 0],
  [{ folder: '/', includeSubfolders: 0 }, 0],
  [{ folder: '/', includeSubfolders: null }, 1201],
  [{}, 0],
])('lists %j: %i files', async (body, total) => {
  const answer = await call('/list', body);
  expect([answer.status, answer.body.total, answer.body.paths.length]).toEqual([200, total, total]);
});

test('a press finds what is a copy, or lacks texts, also among files that nobody has looked at yet', async () => {
  const sold = ['1.jpg', '1.mp4'].map((name) => join(folder, name));
  // These become byte-for-byte copies of the two files above, under other names.
  const copies = ['1-2.jpg', '1-2.mp4'].map((name) => join(folder, name));
  const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } });
  await picture.withExif({ IFD2: { DateTimeOriginal: '2024:06:02 12:03:11' } }).toFile(sold[0]!);
  const time = ['-metadata', 'creation_time=2024-06-02T10:03:11Z'];
  await spawnPromise(FFMPEG_BIN, ['-f', 'lavfi', '-i', 'color=s=64x36:d=1', ...time, sold[1]!]);
  sold.forEach((path, at) => {
    copyFileSync(path, copies[at]!);
  });
  // Only the originals are registered, looked at and marked as submitted. The copies stay unknown
  // to the index until the route itself meets them.
  await registerFiles(sold);
  await lookAtClips(sold);
  setStatus('adobe', sold, 'submitted');

  // Without an argument `toSubmit` is undefined, which `JSON.stringify` leaves out of the body.
  const ask = async (toSubmit?: boolean) => {
    const { enriched } = (await call('/enrich', { paths: copies, toSubmit })).body;
    return enriched.map(({ copyAt, metadataComplete }: SearchedFile) => [copyAt, metadataComplete]);
  };
  // Whoever scrolls waits for no file.
  expect(await ask()).toEqual(Array(2).fill([undefined, null]));
  // With `toSubmit` the route meets the files before it enriches them, so both are now recognised
  // as copies of something sent to Adobe, and as lacking texts.
  expect(await ask(true)).toEqual(Array(2).fill([['adobe'], false]));
});

test('a long answer comes whole', async () => {
  const flags = { includeSortKeys: true, includeMetadataStatus: true, includeSubmitEligibility: true };
  const { paths, ...list } = (await call('/list', { folder: '/lib', ...flags })).body;
  expect(list.folderGroups).toEqual([{ folder: '/lib', count: 1201, contentType: 'default' }]);
  // These lists run parallel to `paths`: one value for each of the 1,201 files, at the same index.
  expect([list.sortKeys, list.metadataComplete, list.submitEligibility.agencyDates]).toEqual(
    [0, false, null].map((value) => Array(1201).fill(value)),
  );
  const { enriched, errors } = (await call('/enrich', { paths })).body;
  expect(errors).toBeUndefined();
  // The details come back in the order of the paths that were asked for.
  expect(enriched.map((file: { path: string }) => file.path)).toEqual(paths);
  expect(enriched[paths.indexOf('/lib/7.jpg')].title).toBe('Ünit "7"');
});

// `%#` names a case by its index, since printing the last body would write out 50,001 entries.
test.each<[object, string]>([
  [{}, 'paths must be an array of strings'],
  [{ paths: ['/a', 1] }, 'paths must contain only strings'],
  [{ paths: Array(50_001).fill('') }, 'paths exceeds RESULT_ENRICHMENT_CAP (50000)'],
])('refuses to enrich %#', async (body, error) => {
  expect(await call('/enrich', body)).toEqual({ status: 400, body: { error } });
});

test('the search box gets short and repeated questions answered with nothing', async () => {
  expect((await call('?q=%20clip%20')).body.results).toHaveLength(1);
  // After trimming, `c` is a single character and too short. A repeated `q` arrives as an array
  // instead of a text, and that counts as no question, not as an error.
  for (const query of ['', '?q=%20c%20', '?q=clip&q=clip']) {
    expect(await call(query)).toEqual({ status: 200, body: { results: [] } });
  }
});

test('tells what is gone from a folder, but never while its drive is away', async () => {
  mkdirSync(join(folder, 'Here'));
  writeFileSync(join(folder, 'Here', 'a.jpg'), '');
  // This workspace is registered but its folder is never created, which stands for a drive that is
  // not plugged in.
  addWorkspace(join(folder, 'Unplugged'));
  invalidateSourceRoots();
  const ask = (body: object) => call('/folder-existence', body);
  const files = ['A.jpg', 'b.jpg', 'sub/c.jpg'].map((name) => join(folder, 'Here', name));

  // `A.jpg` is on the disk as `a.jpg` and counts as present, and `sub/c.jpg` is not reported
  // because it does not lie directly in the folder. That leaves `b.jpg`.
  expect((await ask({ folder: join(folder, 'Here'), files })).body).toEqual({
    folderExists: true,
    missingFiles: [files[1]],
  });
  // Another program may change the letter case of a folder, which the index still has as it was.
  expect((await ask({ folder: join(folder, 'HERE') })).body.folderExists).toBe(true);
  // The parent folder is there, so this one counts as deleted, and its files are not listed one by
  // one.
  expect((await ask({ folder: join(folder, 'Gone') })).body).toEqual({
    folderExists: false,
    missingFiles: [],
  });
  // The answer names the root that is away, not the subfolder that was asked for.
  expect(await ask({ folder: join(folder, 'Unplugged', 'sub') })).toMatchObject({
    status: 503,
    body: {
      error: { code: 'folders.sourceUnavailable', root: join(folder, 'Unplugged'), state: 'missing' },
    },
  });
  // Its workspace was removed, and nothing else tells that it is not deleted.
  const drive =
    { darwin: '/Volumes/Shoots', win32: 'Q:\\' }[process.platform as string] ?? '/media/ann/Shoots';
  expect(await ask({ folder: join(drive, 'Trip') })).toMatchObject({
    status: 503,
    body: { error: { root: drive, state: 'missing' } },
  });
  expect((await ask({ folder: ' ' })).body.error.code).toBe('search.missingFolder');
  // Only a `files` that is left out means an empty list; null is refused.
  expect((await ask({ folder, files: null })).body.error.code).toBe('search.invalidFiles');
});
