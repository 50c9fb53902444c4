import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { runApart } from '../../lib/apart/run-apart';
import { FFMPEG_BIN, spawnPromise } from '../../services/media/ffmpeg';
import { closeDatabase, getDb } from '../../services/storage/database';
import { setSetting } from '../../services/storage/settings';
import { preflightRoutes } from './preflight';

vi.mock('../../lib/apart/run-apart', { spy: true });

const { ask } = serveRoutes(preflightRoutes);
const DURATION = '/api/submission/video-duration-preflight';
const folder = mkdtempSync(join(tmpdir(), 'corvalo-preflight-'));
const [loud, broken] = [join(folder, 'loud.mp4'), join(folder, 'broken.mov')];

beforeAll(async () => {
  openMemoryDatabase();
  writeFileSync(broken, 'no video');
  await spawnPromise(FFMPEG_BIN, [
    '-f',
    'lavfi',
    '-i',
    'color=s=32x32',
    '-f',
    'lavfi',
    '-i',
    'sine',
    '-t',
    '1',
    loud,
  ]);
});

afterAll(() => {
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

it('judges stored lengths with both ends included, and probes and keeps the others', async () => {
  const insert = getDb().prepare(
    "INSERT INTO thumbnails (source_path, source_mtime, thumb_path, duration_secs) VALUES (?, 1, 't', ?)",
  );
  const stored = [4.9, 5, 60, 60.5].map((seconds) => {
    insert.run(`/v/${seconds}.mp4`, seconds);
    return `/V/${seconds}.MP4`;
  });
  insert.run(loud, null);
  expect(
    await ask('POST', DURATION, { agency: 'adobe', files: [loud, broken, 'a.jpg', 7, ...stored] }),
  ).toEqual([
    200,
    {
      tooShort: ['/V/4.9.MP4', loud],
      tooLong: ['/V/60.5.MP4'],
      unknown: [broken],
      seconds: { '/V/4.9.MP4': 4.9, '/V/60.5.MP4': 60.5, [loud]: expect.closeTo(1, 0) },
    },
  ]);
  expect(getDb().prepare('SELECT 1 FROM thumbnails WHERE duration_secs IS NULL').all()).toEqual([]);
});

it('finds sound, and files without a category or a shoot date', async () => {
  const answer = async (path: string, files: string[]) => (await ask('POST', path, { files }))[1];
  expect(await answer('/api/submission/audio-preflight', [loud, broken, 'a.jpg'])).toEqual({ noisy: [loud] });
  getDb().exec(`INSERT INTO image_metadata (file_path, file_mtime, category, category2)
    VALUES ('c:/a/second.jpg', 1, '', 'Nature'), ('c:/a/none.jpg', 1, '', '')`);
  const files = ['C:\\A\\second.jpg', 'C:\\A\\none.jpg', 'c:/a/none.jpg', '/unknown.jpg'];
  expect(await answer('/api/shutterstock/preflight', files)).toEqual({
    missing: ['C:\\A\\none.jpg', '/unknown.jpg'],
  });
  // The AI gives the folder's category to what it describes first.
  writeFileSync(join(folder, 'data.txt'), 'category: Nature');
  const [bare, asItIs] = [join(folder, 'bare.jpg'), join(folder, 'as it is.jpg')];
  const toDescribe = [bare, '/unknown.jpg'];
  const body = { files: [...toDescribe, asItIs], toDescribe };
  const missing = async () => (await ask('POST', '/api/shutterstock/preflight', body))[1];
  expect(await missing()).toEqual({ missing: ['/unknown.jpg', asItIs] });
  // In two steps the model names one itself.
  setSetting('simplePrompt', 'false');
  expect(await missing()).toEqual({ missing: [asItIs] });
  expect(await answer('/api/getty/preflight', [broken, '/gone.jpg'])).toEqual({
    missing: [broken, '/gone.jpg'],
  });
});

it('does not take it for silence when ffprobe cannot be started', async () => {
  const start = vi.mocked(runApart);
  start.mockResolvedValue({ failure: 'ENOENT', code: null, stdout: Buffer.alloc(0), stderr: '' });
  const answer = ask('POST', '/api/submission/audio-preflight', { files: [loud] });
  expect(await answer).toEqual([200, { noisy: [], unchecked: true }]);
  start.mockReset();
});

it('refuses what it cannot answer, and tells a quota for Shutterstock alone', async () => {
  expect(await ask('POST', DURATION, { agency: 'pond5', files: [] })).toMatchObject([
    400,
    { error: { code: 'videoDurationPreflight.invalidBody' } },
  ]);
  const limits = (agency: string) => ask('GET', `/api/microstock/limit-status?agency=${agency}`);
  expect(await limits('getty')).toEqual([400, { error: 'Unsupported agency' }]);
  expect(await limits('adobe')).toEqual([200, { limits: [] }]);
  const figures = { used: 0, cap: expect.any(Number), remaining: expect.any(Number) };
  expect(await limits('shutterstock')).toEqual([
    200,
    { limits: [], quota: { photo: figures, video: figures } },
  ]);
});
