import { execFileSync } from 'node:child_process';
import { readdirSync, readlinkSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it, vi } from 'vitest';
import { blockPaths, unblockPaths } from '../../server/lib/stream-registry';
import { FFMPEG_BIN } from '../../server/services/media/ffmpeg';
import { knownPicture, markPicture } from '../../server/services/metadata/embedded/picture-mark';
import {
  at,
  base,
  get,
  library,
  post,
  refusal,
  rememberTitle,
  runLibraryServer,
  write,
} from './running-library';

runLibraryServer();

const photo = () =>
  sharp({ create: { width: 600, height: 400, channels: 3, background: '#c63' } })
    .jpeg()
    .toBuffer();

function makeClip(path: string, sound: readonly string[] = []): void {
  const source = ['-f', 'lavfi', '-i', 'testsrc=size=320x180:rate=25:duration=1'];
  execFileSync(FFMPEG_BIN, [...source, ...sound, path], {
    stdio: 'ignore',
  });
}

describe('thumbnails', () => {
  it('fit the wanted size and are not sent twice', async () => {
    writeFileSync(at('photo.png'), await photo());
    makeClip(at('CLIP.MOV'));
    const cases = [
      ['photo.png', '', 256],
      ['photo.png', '100px', 100],
      ['photo.png', '3000', 256],
      ['CLIP.MOV', '64', 64],
    ] as const;
    for (const [name, size, width] of cases) {
      const response = await get('/api/thumbnails', { path: at(name), size });
      expect(response.headers.get('cache-control')).toBe('private, max-age=86400');
      const picture = await sharp(Buffer.from(await response.arrayBuffer())).metadata();
      expect([name, size, picture.format, picture.width]).toEqual([name, size, 'jpeg', width]);

      const etag = response.headers.get('etag') as string;
      const again = await get('/api/thumbnails', { path: at(name), size }, { 'If-None-Match': etag });
      expect([again.status, await again.text()]).toEqual([304, '']);
    }
    // The large still has brought the entry of its clip's facts along.
    expect(await post('/api/thumbnails/clear-folder', { path: library })).toEqual([200, { cleared: 4 }]);
    const files = ['photo.png', 'gone.jpg'].map((name) => ({ path: at(name), mediaType: 'photo' }));
    expect(await post('/api/thumbnails/batch', { files: [...files, null] })).toEqual([
      200,
      { generated: 1, cached: 0, failed: 2 },
    ]);
  });

  it('stay visible while the workspace is away', async () => {
    writeFileSync(at('photo.jpg'), await photo());
    const ask = async (name: string, size = '') => {
      const response = await get('/api/thumbnails', { path: at(name), size });
      const { status, headers } = response;
      await response.arrayBuffer();
      return [status, headers.get('x-source-unavailable'), headers.get('cache-control')];
    };
    expect(await ask('photo.jpg')).toEqual([200, null, 'private, max-age=86400']);
    expect(await ask('gone.jpg')).toEqual([404, null, null]);

    // A recent look that found the workspace there holds for two seconds.
    await new Promise((resolve) => setTimeout(resolve, 2100));
    renameSync(library, `${library}-away`);
    try {
      expect(await ask('photo.jpg', '2048')).toEqual([200, '1', 'no-cache']);
      expect(await ask('new.jpg')).toEqual([503, null, null]);
      expect(await post('/api/db/orphan-purge', { prefixes: [tmpdir()] })).toEqual([
        503,
        refusal('folders.sourceUnavailable'),
      ]);
    } finally {
      renameSync(`${library}-away`, library);
    }
  });
});

describe('the media stream', () => {
  it('sends the ranges that players ask for', async () => {
    const bytes = Buffer.from(Array.from({ length: 1000 }, (_, index) => index % 251));
    writeFileSync(at('clip.MKV'), bytes);
    writeFileSync(at('empty.mp4'), '');
    const cases: [file: string, range: string, status: number, contentRange: string | null, bytes: Buffer][] =
      [
        ['clip.MKV', '', 200, null, bytes],
        ['clip.MKV', 'bytes=0-', 206, 'bytes 0-999/1000', bytes],
        ['clip.MKV', 'bytes=0-1', 206, 'bytes 0-1/1000', bytes.subarray(0, 2)],
        ['clip.MKV', 'bytes=0-99, 200-299', 206, 'bytes 0-99/1000', bytes.subarray(0, 100)],
        ['clip.MKV', 'bytes=0-1000', 416, 'bytes */1000', Buffer.alloc(0)],
        ['clip.MKV', 'bytes=500-400', 416, 'bytes */1000', Buffer.alloc(0)],
        ['clip.MKV', 'bytes=-100', 416, 'bytes */1000', Buffer.alloc(0)],
        ['empty.mp4', '', 200, null, Buffer.alloc(0)],
        ['empty.mp4', 'bytes=0-', 416, 'bytes */0', Buffer.alloc(0)],
      ];
    for (const [file, range, status, contentRange, body] of cases) {
      const response = await get('/api/stream', { path: at(file) }, range ? { Range: range } : {});
      const received = Buffer.from(await response.arrayBuffer());
      const { headers } = response;
      expect([file, range, response.status, headers.get('content-range')]).toEqual([
        file,
        range,
        status,
        contentRange,
      ]);
      expect(headers.get('content-length')).toBe(String(body.length));
      expect(received.equals(body)).toBe(true);
    }
    const whole = await get('/api/stream', { path: at('clip.MKV') }, { Origin: 'https://example.com' });
    expect(whole.headers.get('content-type')).toBe('video/x-matroska');
    expect(whole.headers.get('access-control-allow-origin')).toBeNull();
    const own = await get('/api/stream', { path: at('clip.MKV') }, { Origin: base });
    expect(own.headers.get('access-control-allow-origin')).toBe(base);
    await Promise.all([whole.arrayBuffer(), own.arrayBuffer()]);
  });

  it('gives way to an operation that replaces the file', async () => {
    const path = at('long.mp4');
    writeFileSync(path, Buffer.alloc(64 * 1024 * 1024));
    const playing = await get('/api/stream', { path });
    blockPaths([path]);
    await expect(playing.arrayBuffer()).rejects.toThrow();
    expect((await get('/api/stream', { path })).status).toBe(409);
    unblockPaths([path]);
    expect((await get('/api/stream', { path }, { Range: 'bytes=0-9' })).status).toBe(206);
  });

  it.runIf(process.platform === 'linux')('lets go of the file when the player leaves', async () => {
    const path = at('long.mp4');
    writeFileSync(path, Buffer.alloc(64 * 1024 * 1024));
    const isOpen = () =>
      readdirSync('/proc/self/fd').some((fd) => {
        try {
          return readlinkSync(`/proc/self/fd/${fd}`) === path;
        } catch {
          return false;
        }
      });
    const playing = await get('/api/stream', { path });
    expect(isOpen()).toBe(true);
    await playing.body?.cancel();
    await vi.waitFor(() => expect(isOpen()).toBe(false), 60_000);
  });

  it('tells why there is nothing to play', async () => {
    const cases: [Record<string, string>, number, string][] = [
      [{}, 400, 'stream.missingPath'],
      [{ path: join(tmpdir(), 'a.mp4') }, 403, 'stream.outsideWorkspace'],
      [{ path: at('gone.mp4') }, 404, 'files.notFound'],
    ];
    for (const [query, status, code] of cases) {
      const response = await get('/api/stream', query);
      expect([response.status, await response.json()]).toEqual([status, refusal(code)]);
    }
  });
});

it('mutes videos and tells of each what became of it', async () => {
  makeClip(at('silent.mp4'));
  write(at('broken.mp4'), 'no video');
  const paths = [at('silent.mp4'), at('broken.mp4')];
  expect(await post('/api/files/mute-video', { paths })).toEqual([
    200,
    {
      results: [
        { file: 'silent.mp4', ok: true, skipped: true },
        { file: 'broken.mp4', ok: false, error: expect.any(String) },
      ],
    },
  ]);
  const items = [{ path: at('silent.mp4'), target: '30' }];
  expect(await post('/api/files/fps-fix/execute', { items })).toEqual([
    400,
    refusal('files.invalidFpsFixItems'),
  ]);
});

it('knows a muted clip by its new picture at once: it may be moved next', async () => {
  const path = at('clip.mp4');
  makeClip(path, ['-f', 'lavfi', '-i', 'sine=duration=1']);
  rememberTitle(path, 'Harbour');
  const before = await markPicture(path);
  await post('/api/files/mute-video', { paths: [path], replaceOriginal: true });
  const muted = await markPicture(path);
  expect([muted === before, knownPicture(path)]).toEqual([false, muted]);
});
