import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Koa from 'koa';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { readBody } from '../../lib/http/request-body';
import { pathKey } from '../../lib/path-key';
import { followPictures } from '../../services/library/records/pictures/followed-pictures';
import { updateFilePathInDb } from '../../services/library/records/rekey-file';
import {
  holdFolderIndexing,
  releaseFolderIndexing,
  startWatching,
  stopWatching,
} from '../../services/library/watch/folder-watcher';
import { isRootSeeded } from '../../services/library/watch/known-folders';
import { writeMetadata } from '../../services/metadata/embedded/exiftool-writer';
import type * as pictureMark from '../../services/metadata/embedded/picture-mark';
import { readPictureMark } from '../../services/metadata/embedded/picture-mark';
import { setFolderFlag } from '../../services/metadata/folder-flags';
import { probeSourceRoot } from '../../services/sources/source-probe';
import { addWorkspace, invalidateSourceRoots } from '../../services/sources/workspaces';
import { closeDatabase, getDb } from '../../services/storage/database';
import { metadataRoutes } from './metadata';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, stat: vi.fn(real.stat) };
});
vi.mock('../../services/metadata/embedded/picture-mark', { spy: true });
vi.mock('../../services/metadata/embedded/exiftool-writer', async (original) => ({
  ...(await original<typeof import('../../services/metadata/embedded/exiftool-writer')>()),
  writeMetadata: vi.fn(async () => {}),
}));

let folder: string;
let server: Server;

beforeEach(async () => {
  vi.mocked(writeMetadata).mockClear();
  folder = mkdtempSync(join(tmpdir(), 'corvalo-metadata-routes-'));
  openMemoryDatabase();
  server = createServer(new Koa().use(readBody).use(metadataRoutes.routes()).callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  mkdirSync(at('.'), { recursive: true });
});

afterEach(async () => {
  await new Promise((resolve) => server.close(resolve));
  closeDatabase();
  invalidateSourceRoots();
  rmSync(folder, { recursive: true, force: true });
});

const at = (name: string) => join(folder, 'photos', name);

async function makePicture(name: string, title = 'Embedded'): Promise<string> {
  mkdirSync(join(at(name), '..'), { recursive: true });
  await sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } })
    .withExif({ IFD0: { ImageDescription: title, Copyright: 'Me' } })
    .jpeg()
    .toFile(at(name));
  return at(name);
}

async function request(method: string, path = '', body?: object): Promise<Response> {
  const { port } = server.address() as AddressInfo;
  return fetch(`http://127.0.0.1:${port}/api/metadata${path}`, {
    method,
    headers: { 'Content-Type': 'application/json', Connection: 'close' },
    body: body && JSON.stringify(body),
  });
}

async function call(method: string, path = '', body?: object) {
  const response = await request(method, path, body);
  return { status: response.status, body: JSON.parse(await response.text()), headers: response.headers };
}

async function lines(path: string, body: object): Promise<unknown[]> {
  const response = await request('POST', path, body);
  expect(response.headers.get('Content-Type')).toBe('application/x-ndjson');
  return (await response.text())
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line));
}

const read = (path: string) => call('GET', `?path=${encodeURIComponent(path)}`);
const countRows = () => getDb().prepare('SELECT count(*) FROM image_metadata').pluck().get();

test('many files are read in one answer that says of each what it would say alone', async () => {
  const [known, unknown] = [await makePicture('news/a.jpg'), await makePicture('b.jpg', 'Never read')];
  await call('PUT', '', { path: known, title: 'Saved', keywords: ['sea'], category: 'Nature' });
  setFolderFlag(at('news'), 'editorial', true);

  const { body } = await call('POST', '/read', { paths: [known, unknown] });
  expect(body.results).toMatchObject([
    { metadata: { title: 'Saved', editorial: true, folderForcedFlags: { editorial: true } } },
    { metadata: { description: 'Never read', editorial: false } },
  ]);
  for (const { path, metadata } of body.results) expect(metadata).toEqual((await read(path)).body);
  expect((await call('POST', '/read', { paths: [] })).status).toBe(400);
});

test('a saved edit clears what it leaves out, but keeps the releases', async () => {
  const path = await makePicture('a.jpg');
  expect((await read(path)).body).toMatchObject({ description: 'Embedded', copyright: 'Me' });

  const releases = {
    modelRelease: true,
    adobeReleaseTitles: ['Ann'],
    shutterReleases: [{ id: '1', name: 'Ann' }],
  };
  await call('PUT', '', { path, ...releases, copyright: 'Us' });
  const edit = { path, title: ' A "red"\nsquare', keywords: ['red'], editorial: true, aiGenerated: true };
  const { status, body } = await call('PUT', '', { ...edit, copyright: null });
  expect(status).toBe(200);
  expect(body).toMatchObject({
    ...releases,
    title: 'A red square',
    description: '',
    copyright: '',
    keywords: ['red'],
    editorial: true,
    aiGenerated: false,
    releaseName: 'Ann',
  });
  expect((await read(path)).body).toEqual(body);
  const written = [
    path,
    expect.objectContaining({ title: edit.title, copyright: '' }),
    expect.anything(),
  ] as const;
  await vi.waitFor(() => expect(writeMetadata).toHaveBeenLastCalledWith(...written));
});

test('of a record that another page has changed meanwhile, only the edited fields are stored', async () => {
  const path = await makePicture('a.jpg');
  const shown = { title: 'Old', description: '', country: 'Spain', mature: false };
  await call('PUT', '', { path, ...shown, description: 'Typed elsewhere', mature: true });
  const edit = { path, ...shown, title: 'New', country: '', edited: ['title', 'country'] };
  const { body } = await call('PUT', '', edit);
  expect(body).toMatchObject({ title: 'New', description: 'Typed elsewhere', country: '', mature: true });
  expect((await read(path)).body).toEqual(body);
});

test('an older save that is held up does not undo a newer one', async () => {
  const path = await makePicture('a.jpg');
  const real = vi.mocked(stat).getMockImplementation()!;
  let goOn = () => {};
  const slowDisk = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  vi.mocked(stat).mockClear();
  vi.mocked(stat).mockImplementationOnce(async (file) => {
    await slowDisk;
    return real(file);
  });
  const older = call('PUT', '', { path, title: 'Older' });
  await vi.waitFor(() => expect(stat).toHaveBeenCalled(), 60_000);
  const newer = call('PUT', '', { path, title: 'Newer' });
  // Time enough for the newer one to overtake, if it could.
  await Promise.race([newer, sleep(200)]);
  goOn();
  await Promise.all([older, newer]);
  expect((await read(path)).body.title).toBe('Newer');
});

test('a patch changes what it names, in all files or in none', async () => {
  const [a, b] = [await makePicture('a.jpg', 'First'), await makePicture('b.jpg', 'Second')];
  await call('PUT', '', {
    path: a,
    title: 'A',
    editorial: true,
    adobeReleaseTitles: ['Ann'],
    category: 'People',
    category2: 'Nature',
  });
  setFolderFlag(at('.'), 'illustration', true);

  const patch = { title: 'Both "of" them', aiGenerated: true, description: null, category: 'Nature' };
  const { body } = await call('PATCH', '/batch', { paths: [a, b], patch });
  expect(body.results).toEqual([
    {
      path: a,
      metadata: expect.objectContaining({
        title: 'Both of them',
        description: '',
        editorial: true,
        aiGenerated: false,
        illustration: true,
        adobeReleaseTitles: ['Ann'],
        category: 'Nature',
        category2: '',
      }),
    },
    {
      path: b,
      metadata: expect.objectContaining({ description: 'Second', copyright: 'Me', aiGenerated: true }),
    },
  ]);
  expect(body.results[0].metadata).not.toHaveProperty('folderForcedFlags');
  const written = [b, { title: patch.title }, expect.anything()] as const;
  await vi.waitFor(() => expect(writeMetadata).toHaveBeenCalledWith(...written));

  const failed = await call('PATCH', '/batch', { paths: [a, at('gone.jpg')], patch: { title: 'Lost' } });
  expect([failed.status, failed.body.error.code]).toEqual([500, 'metadata.batchFailed']);
  expect((await read(a)).body.title).toBe('Both of them');

  // As earlier versions stored it.
  getDb().exec("UPDATE image_metadata SET category2 = 'Nature'");
  expect((await read(a)).body).toMatchObject({ category: 'Nature', category2: '' });
  await call('PATCH', '/batch', { paths: [a], patch: { category: 'People' } });
  expect((await read(a)).body).toMatchObject({ category: 'People', category2: '' });
});

test('a file that goes elsewhere while another is read for the patch is edited at its new place', async () => {
  const [known, unknown, moved] = [await makePicture('a.jpg'), await makePicture('b.jpg'), at('moved.jpg')];
  const { number } = (await call('PUT', '', { path: known, title: 'Mine' })).body;
  const { stat: realStat } = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');
  let looks = 0;
  vi.mocked(stat).mockImplementation((path) => {
    // The second look at it is that of the import.
    if (path === unknown && ++looks === 2) {
      renameSync(known, moved);
      updateFilePathInDb(known, moved);
    }
    return realStat(path);
  });
  const edit = { paths: [known, unknown], photos: [number, null], patch: { title: 'Both' } };
  const { status } = await call('PATCH', '/batch', edit);
  vi.mocked(stat).mockReset();
  expect([status, (await read(moved)).body.title, countRows()]).toEqual([200, 'Both', 2]);

  holdFolderIndexing(at('.'));
  const held = await call('PUT', '', { path: moved, title: 'Lost' });
  releaseFolderIndexing(at('.'));
  expect(held.body.error.message).toBe('moved.jpg is being moved');
});

test.each<[string, string, (path: string) => object]>([
  ['PUT', '', (path) => ({ path, title: 'Mended', keywords: ['red'] })],
  ['PATCH', '/batch', (path) => ({ paths: [path], patch: { title: 'Mended', keywords: ['red'] } })],
])('a row with damaged keywords keeps its texts and is mended by %s %s', async (method, route, edit) => {
  const path = await makePicture('a.jpg');
  await call('PUT', '', { path, title: 'Mine', keywords: ['blue'] });
  getDb().exec("UPDATE image_metadata SET keywords = '[blu'");
  expect((await read(path)).body).toMatchObject({ title: 'Mine', keywords: [] });
  expect((await call(method, route, edit(path))).status).toBe(200);
  expect((await read(path)).body).toMatchObject({ title: 'Mended', keywords: ['red'] });
});

test('while the drive is away, answers what is stored and changes nothing', async () => {
  const path = await makePicture('a.jpg');
  addWorkspace(at('.'));
  invalidateSourceRoots();
  await read(path);
  renameSync(at('.'), join(folder, 'unplugged'));

  // Nobody has noticed yet: the read itself has to.
  const stored = await read(path);
  expect([stored.status, stored.body.description]).toEqual([200, 'Embedded']);
  expect(stored.headers.get('X-Source-Unavailable')).toBe('1');
  const refused = { code: 'folders.sourceUnavailable', root: at('.').replace(/\/$/, ''), state: 'missing' };
  const answers = [
    await read(at('new.jpg')),
    await call('PUT', '', { path, title: 'x' }),
    await call('PATCH', '/batch', { paths: ['/outside.jpg', path], patch: { title: 'x' } }),
  ];
  for (const { status, body } of answers) {
    expect([status, body.error]).toEqual([503, expect.objectContaining(refused)]);
  }

  renameSync(join(folder, 'unplugged'), at('.'));
  await probeSourceRoot(at('.'), { fresh: true });
  const back = await read(path);
  expect([back.body.title, back.headers.get('X-Source-Unavailable')]).toEqual(['', null]);
  const gone = await read(at('new.jpg'));
  expect([gone.status, gone.body.title, countRows()]).toEqual([200, '', 1]);
});

test.each<[string, string, (path: string) => object]>([
  ['PUT', '', (path) => ({ path, title: 'x' })],
  ['PATCH', '/batch', (path) => ({ paths: [path], patch: { title: 'x' } })],
])('%s %s notices by itself that the drive has just gone', async (method, route, edit) => {
  const path = await makePicture('a.jpg');
  addWorkspace(at('.'));
  invalidateSourceRoots();
  await read(path);
  renameSync(at('.'), join(folder, 'unplugged'));
  const { status, body } = await call(method, route, edit(path));
  expect([status, body.error.code]).toEqual([503, 'folders.sourceUnavailable']);
});

test('scans answer known files from the index and import the others', async () => {
  const known = await makePicture('a.jpg');
  await call('PUT', '', { path: known, title: 'T', description: 'D', keywords: Array(20).fill('k') });
  const others = await Promise.all(Array.from({ length: 17 }, (_, i) => makePicture(`sub/${i}.jpg`)));
  const spelled = known.replace('a.jpg', 'A.JPG');
  expect(await lines('/scan', { paths: [others[0]!, at('gone.jpg'), spelled] })).toEqual([
    { path: spelled, complete: true },
    { path: others[0], complete: false },
    { path: at('gone.jpg'), complete: false },
  ]);
  expect(countRows()).toBe(2);

  expect(await lines('/scan-all', { path: at('.') })).toEqual([
    { type: 'count', total: 16, skipped: 2, folders: 2 },
    { type: 'progress', scanned: 16, total: 16, errors: 0 },
    { type: 'done', total: 16, skipped: 2 },
  ]);
  expect(await lines('/scan-all', { path: at('.') })).toEqual([
    { type: 'count', total: 0, skipped: 18, folders: 2 },
    { type: 'done', total: 0, skipped: 18 },
  ]);
  expect((await call('POST', '/refresh-folder', { path: at('sub') })).body).toEqual({ cleared: 17 });
});

test('a page that scans the copy of a folder leaves the records to the renamed original', async () => {
  const root = at('.');
  const path = await makePicture('Trip/a.jpg');
  addWorkspace(root);
  invalidateSourceRoots();
  const scans: Promise<unknown>[] = [];
  const scan = (folders: string[]) => {
    for (const path of folders) scans.push(lines('/scan-all', { path }));
  };
  startWatching([root], () => {}, scan, { debounceMs: 50, settleMs: 300 });
  await vi.waitUntil(() => isRootSeeded(pathKey(root)));
  await read(path);
  await followPictures([path]);
  getDb().exec("UPDATE image_metadata SET category = 'Nature', cached_at = datetime('now', '-1 hour')");
  const { readPictureMark: readMark } = await vi.importActual<typeof pictureMark>(
    '../../services/metadata/embedded/picture-mark',
  );
  // So the scan of the copy is over before the watcher has seen all.
  vi.mocked(readPictureMark).mockImplementation(async (...asked) => {
    if (asked[0].includes('Alps')) await sleep(500);
    return readMark(...asked);
  });
  cpSync(at('Trip'), at('Backup/Trip'), { recursive: true, preserveTimestamps: true });
  renameSync(at('Trip'), at('Alps'));
  await vi.waitUntil(() => scans.length === 2, { timeout: 10_000 });
  await Promise.all(scans);
  const categoryOf = getDb().prepare('SELECT category FROM image_metadata WHERE file_path = ?').pluck();
  const categories = () => ['Alps/a.jpg', 'Backup/Trip/a.jpg'].map((name) => categoryOf.get(at(name)));
  await vi.waitUntil(() => categories().some(Boolean));
  await stopWatching();
  vi.mocked(readPictureMark).mockReset();
  expect(categories()).toEqual(['Nature', '']);
});

test('a shot speed does not hide the texts of a file that was never read', async () => {
  const path = await makePicture('a.jpg');
  const answer = await call('POST', '/shot-speed', {
    paths: [path, at('gone.mp4')],
    shotSpeed: 'Time Lapse',
  });
  expect(answer.body).toEqual({ updated: 2 });
  const row = getDb().prepare('SELECT shot_speed, description, file_mtime FROM image_metadata').all();
  expect(row).toEqual([
    { shot_speed: 'Time Lapse', description: 'Embedded', file_mtime: statSync(path).mtimeMs },
  ]);
});

test.each<[string, string, object | undefined, number, string]>([
  ['GET', '', undefined, 400, 'metadata.missingPath'],
  ['PUT', '', { title: 'x' }, 400, 'metadata.missingPath'],
  ['PUT', '', { path: '/nowhere.jpg', title: 'x' }, 500, 'metadata.saveFailed'],
  ['PUT', '', { path: '/nowhere.jpg', title: 5 }, 500, 'metadata.saveFailed'],
  ['PATCH', '/batch', { paths: [], patch: { title: 'x' } }, 400, 'metadata.missingPaths'],
  ['PATCH', '/batch', { paths: ['/a'], patch: {} }, 400, 'metadata.missingPatch'],
  ['POST', '/scan', { paths: '/a' }, 400, 'metadata.missingPaths'],
  ['POST', '/scan-all', {}, 400, 'metadata.missingPath'],
  ['POST', '/refresh-folder', {}, 400, 'metadata.missingPath'],
  ['POST', '/shot-speed', { paths: ['/a'] }, 400, 'metadata.missingPathsOrShotSpeed'],
  ['POST', '/shot-speed', { paths: ['/a'], shotSpeed: 'time lapse' }, 400, 'metadata.invalidShotSpeed'],
])('refuses %s %s with %j', async (method, path, body, status, code) => {
  const answer = await call(method, path, body);
  expect([answer.status, answer.body.error.code]).toEqual([status, code]);
  expect(writeMetadata).not.toHaveBeenCalled();
});
