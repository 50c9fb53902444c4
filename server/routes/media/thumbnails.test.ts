import { statSync } from 'node:fs';
import { mkdir, mkdtemp, rename, rm, stat, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { markOutdatedThumbnails } from '../../services/media/outdated-thumbnails';
import { readMetadata } from '../../services/metadata/embedded/embedded-import';
import { probeSourceRoot } from '../../services/sources/source-probe';
import { addWorkspace, invalidateSourceRoots } from '../../services/sources/workspaces';
import { closeDatabase } from '../../services/storage/database';
import { thumbnailRoutes } from './thumbnails';

vi.mock('node:fs', { spy: true });
vi.mock('node:fs/promises', { spy: true });

const { send } = serveRoutes(thumbnailRoutes);

let folder: string;

beforeAll(async () => {
  openMemoryDatabase();
  folder = await mkdtemp(join(tmpdir(), 'corvalo-tiles-'));
});

afterEach(() => void vi.useRealTimers());

afterAll(async () => {
  closeDatabase();
  await rm(folder, { recursive: true });
});

test('a search, which knows no size, does not show the next photo of a burst', async () => {
  const [photo, next] = [join(folder, 'burst-1.png'), join(folder, 'burst-2.png')];
  for (const [path, width] of [[photo, 64] as const, [next, 48] as const]) {
    await sharp({ create: { width, height: 48, channels: 3, background: '#462' } }).toFile(path);
    await utimes(path, 1.7e9, 1.7e9);
  }
  const shownWidth = async () => {
    const answer = await send('GET', `/api/thumbnails?path=${encodeURIComponent(photo)}&t=${1.7e12}`);
    return (await sharp(Buffer.from(await answer.arrayBuffer())).metadata()).width;
  };
  expect(await shownWidth()).toBe(64);
  // Another program numbers them anew, and the index follows before anybody has asked for the picture.
  await rename(next, photo);
  await readMetadata(photo);
  expect(await shownWidth()).toBe(48);
});

test('a drive that has gone away holds up no tile whose time the page knows, and never the server', async () => {
  const photo = join(folder, 'photo.png');
  await sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } }).toFile(photo);
  const { mtimeMs } = await stat(photo);
  const tile = async (time: number) =>
    (await send('GET', `/api/thumbnails?path=${encodeURIComponent(photo)}&t=${time}`)).status;
  expect(await tile(mtimeMs)).toBe(200);

  // Whoever asks the drive waits until the system gives up.
  const outage = new AbortController();
  const answer = new Promise<never>((_, reject) => {
    outage.signal.onabort = () => reject(new Error('timed out'));
  });
  vi.mocked(stat).mockClear().mockReturnValue(answer);
  vi.mocked(statSync).mockClear();
  expect(await tile(mtimeMs)).toBe(200);
  expect(stat).not.toHaveBeenCalled();

  markOutdatedThumbnails();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const waiting = [tile(0), tile(mtimeMs), tile(0)];
  await vi.waitFor(() => expect(stat).toHaveBeenCalledTimes(2));
  // The third one leaves the rest of the system's threads to other drives.
  expect((await send('GET', '/api/thumbnails')).status).toBe(400);
  expect(stat).toHaveBeenCalledTimes(2);
  expect(vi.mocked(statSync).mock.calls.filter(([path]) => path === photo)).toEqual([]);
  outage.abort();
  expect(await Promise.all(waiting)).toEqual([500, 500, 500]);
});

test('a drive that never answers holds up no tile of another one', async () => {
  const share = join(folder, 'share');
  const photo = join(folder, 'other.png');
  await sharp({ create: { width: 64, height: 48, channels: 3, background: '#642' } }).toFile(photo);
  vi.mocked(stat).mockReset();
  await mkdir(share);
  addWorkspace(share);
  invalidateSourceRoots();
  expect(await probeSourceRoot(share)).toBe('ok');
  const { stat: look } = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');
  vi.mocked(stat)
    .mockClear()
    .mockImplementation((path) => (String(path).startsWith(share) ? new Promise(() => {}) : look(path)));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const tile = async (path: string) =>
    (await send('GET', `/api/thumbnails?path=${encodeURIComponent(path)}&t=0`)).status;
  const away = ['1.png', '2.png', '3.png'].map((name) => tile(join(share, name)));
  await vi.waitFor(() => expect(vi.mocked(stat).mock.calls.length).toBeGreaterThan(1));
  let stepMs = 1;
  const clock = setInterval(() => vi.advanceTimersByTime(stepMs), 10);
  onTestFinished(() => clearInterval(clock));
  const tooLate = new Promise((resolve) => setTimeout(resolve, 1000, 'too late'));
  expect(await Promise.race([tile(photo), tooLate])).toBe(200);
  stepMs = 1000;
  expect(await Promise.all(away)).toEqual([503, 503, 503]);
});
