import { type Dirent, type Stats, symlinkSync } from 'node:fs';
import { lstat, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { MetadataReadiness } from '../../../common/library/records';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { recognizeAndSaveOnce } from '../../ai/recognition/save';
import { runApart } from '../../lib/apart/run-apart';
import { isOnlyInCloud } from '../../lib/entries';
import { registerFiles } from '../../services/library/watch/backfill';
import { batchGenerateThumbnails } from '../../services/media/thumbnails';
import { reportShootDate } from '../../services/metadata/dates/shoot-date-resolution';
import { readMetadata } from '../../services/metadata/embedded/embedded-import';
import { scanReadiness } from '../../services/metadata/metadata-scans';
import { scanFolder, scanFolderRecursive } from '../../services/sources/scanner';
import { closeDatabase, getDb } from '../../services/storage/database';
import { thumbnailRoutes } from './thumbnails';

vi.mock('node:fs/promises', { spy: true });
vi.mock('../../lib/apart/run-apart', { spy: true });

const { send } = serveRoutes(thumbnailRoutes);

let folder: string;
const at = (name: string) => join(folder, name);

beforeAll(async () => {
  openMemoryDatabase();
  folder = await mkdtemp(join(tmpdir(), 'corvalo-cloud-'));
  await mkdir(at('Shoot'));
  for (const name of ['here.jpg', 'cloud.jpg', 'Shoot/a.jpg']) {
    await sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } }).toFile(at(name));
  }
  if (process.platform !== 'win32') symlinkSync(at('Shoot'), at('link'));
  await imitateOneDrive('cloud.jpg');
});

beforeEach(() => void vi.mocked(runApart).mockClear());

afterAll(async () => {
  closeDatabase();
  await rm(folder, { recursive: true });
});

/** Windows calls a link whatever OneDrive keeps; of a file that lies only in the cloud nothing is on the disk. */
async function imitateOneDrive(inCloud: string): Promise<void> {
  const system = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');
  const asLink = { isSymbolicLink: () => true, isFile: () => false, isDirectory: () => false };
  vi.mocked(readdir).mockImplementation((async (path: string, options: object) => {
    const entries = (await system.readdir(path, options)) as (Dirent | string)[];
    return entries.map((entry) => (typeof entry === 'string' ? entry : Object.assign(entry, asLink)));
  }) as never);
  vi.mocked(lstat).mockImplementation((async (path: string) => {
    const stats: Stats = await system.lstat(path);
    return [inCloud, 'tiny.jpg'].includes(basename(path)) ? Object.assign(stats, { blocks: 0 }) : stats;
  }) as never);
}

const indexed = () =>
  getDb()
    .prepare<[], string>('SELECT file_path FROM image_metadata ORDER BY 1')
    .pluck()
    .all()
    .map((path) => basename(path));

test('folders and photos in OneDrive are listed, and links are not', async () => {
  const { files, folders } = await scanFolder(folder);
  expect([files, folders].map((found) => found.map(({ name }) => name))).toEqual([
    ['cloud.jpg', 'here.jpg'],
    ['Shoot'],
  ]);
  const found: string[] = [];
  for await (const chunk of scanFolderRecursive(folder)) found.push(...chunk.files);
  expect(found).toContain(at(join('Shoot', 'a.jpg')));
});

test('a photo that lies only in the cloud is read when the user wants it, and not before', async () => {
  const paths = ['here.jpg', 'cloud.jpg'].map(at);
  await registerFiles(paths);
  const readiness: MetadataReadiness[] = [];
  await scanReadiness(paths, (records) => readiness.push(...records));
  // Called incomplete, it would get new texts in the place of its own.
  expect(readiness.map(({ complete }) => complete)).toEqual([false, null]);
  const sources = paths.map((path) => ({ path, mediaType: 'photo' as const }));
  expect(await batchGenerateThumbnails(sources)).toEqual({ generated: 1, cached: 0, failed: 1 });
  expect(indexed()).toEqual(['here.jpg']);
  const tile = `/api/thumbnails?path=${encodeURIComponent(at('cloud.jpg'))}&size=2048`;
  expect([(await send('GET', tile)).status, (await send('GET', `${tile}&open=1`)).status]).toEqual([
    404, 200,
  ]);

  expect(await readMetadata(at('cloud.jpg'))).toMatchObject({ width: 64 });
  expect(indexed()).toEqual(['cloud.jpg', 'here.jpg']);
});

test('a photo that its cloud does not bring in time is shown, read and dated once it comes', async () => {
  await mkdir(at('Later'));
  const photo = at(join('Later', 'cloud.jpg'));
  const blue = sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } });
  const whole = await blue
    .jpeg()
    .withExif({ IFD2: { DateTimeOriginal: '2024:04:22 12:30:00' } })
    .toBuffer();
  await writeFile(photo, whole.subarray(0, 20));
  const tile = `/api/thumbnails?path=${encodeURIComponent(photo)}&size=2048&open=1`;
  vi.mocked(runApart).mockResolvedValueOnce({ code: null, stdout: Buffer.alloc(0), stderr: '' });
  const notBrought = await send('GET', tile);
  const halfBrought = await send('GET', tile);
  await writeFile(photo, whole);
  const brought = await send('GET', tile);
  expect([notBrought.status, halfBrought.status, brought.status]).toEqual([500, 500, 200]);

  // Whoever asks meanwhile waits for the same program.
  vi.mocked(runApart).mockClear();
  const [metadata, date] = await Promise.all([readMetadata(photo), reportShootDate(photo)]);
  expect([metadata.width, date]).toEqual([64, expect.objectContaining({ date: '2024-04-22' })]);
  expect(runApart).toHaveBeenCalledOnce();
});

test('a stop ends the wait of the AI for a photo that its cloud does not bring', async () => {
  await mkdir(at('Never'));
  const photo = at(join('Never', 'cloud.jpg'));
  await writeFile(photo, 'x');
  vi.mocked(runApart).mockReturnValueOnce(new Promise(() => {}));
  const stop = new AbortController();
  const texts = recognizeAndSaveOnce(photo, { signal: stop.signal });
  await expect.poll(() => runApart).toHaveBeenCalled();
  stop.abort();
  await expect(texts).rejects.toThrow('aborted');
});

test('one look at a folder tells a Mac which photos lie only in iCloud', async () => {
  await mkdir(at('iCloud'));
  const photos = ['cloud.jpg', 'here.jpg', 'tiny.jpg'].map((name) => at(join('iCloud', name)));
  for (const photo of photos) await writeFile(photo, 'x');
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  // Photos without blocks are not all in the cloud: the system packs tiny ones into the folder, and some shares count none.
  const find = vi.mocked(runApart).mockImplementation(async ({ program, args }) => {
    expect([program, ...args].join(' ')).toMatch(
      /^\/usr\/bin\/find -H .*iCloud -maxdepth 1 -flags \+dataless/,
    );
    return { code: 0, stdout: Buffer.from(`${photos[0]}\0`), stderr: '' };
  });
  const found = await Promise.all(photos.map(isOnlyInCloud));
  expect([found, find.mock.calls.length]).toEqual([[true, false, false], 1]);
  vi.restoreAllMocks();
});
