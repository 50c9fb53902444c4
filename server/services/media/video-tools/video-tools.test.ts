import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import fs from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { addGoProClock, addNikonClock, addNotes, addSonyClock } from '../../../../tests/camera-notes';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { removeOpenDrafts } from '../../../lib/drafts';
import { errorText } from '../../../lib/error-text';
import { getProcessingStateForFiles } from '../../status-controller/queue/processing-state';
import { closeDatabase, getDb } from '../../storage/database';
import { getExifTool, shutdownExifTool } from '../exiftool-client';
import { FFMPEG_BIN, FFPROBE_BIN, spawnPromise } from '../ffmpeg';
import { extractFrame } from '../keyframes';
import { lookAndRename } from '../look-and-rename';
import { batchGetVideoInfo } from '../stored-video-info';
import { probeVideoInfo, readHasAudio } from '../video-probe';
import { fixVideoFps, previewFpsFix, resolveFpsTarget } from './fps-fix';
import { probeForFix } from './fps-probe';
import { muteVideo } from './mute-video';
import { type LibrarySteps, writeStagedVideo } from './staged-video';
import { readTrack } from './track';

vi.mock('../look-and-rename', { spy: true });
vi.mock('../../status-controller/queue/processing-state', () => ({
  getProcessingStateForFiles: vi.fn(() => new Map()),
}));

const markFolderKnown = vi.fn<LibrarySteps['markFolderKnown']>();
const resolveStampShootDate = vi.fn<LibrarySteps['resolveStampShootDate']>();
const stampVideoDates = vi.fn<LibrarySteps['stampVideoDates']>();
const replaceAt: LibrarySteps['replaceAt'] = async (wanted, _draft, bring) => {
  await bring(wanted);
  return wanted;
};
const copyMarks = async () => {};
const library = { markFolderKnown, replaceAt, copyMarks, resolveStampShootDate, stampVideoDates };

const shootDate = new Date('2021-05-06T07:08:09.000Z');

let samples: string;
let folder: string;

function ffmpeg(...args: string[]): string {
  const { status, stdout, stderr } = spawnSync(FFMPEG_BIN, ['-v', 'error', '-y', ...args], {
    encoding: 'utf8',
  });
  if (status !== 0) throw new Error(stderr);
  return stdout;
}

function record(name: string, rate: string, ...args: string[]): void {
  ffmpeg(
    ...[
      '-f',
      'lavfi',
      '-i',
      `testsrc=size=160x120:rate=${rate}:duration=1`,
      '-f',
      'lavfi',
      '-i',
      'sine=duration=1',
    ],
    ...['-pix_fmt', 'yuv420p', ...args, join(samples, name)],
  );
}

function frameList(path: string, ...args: string[]): string[][] {
  const list = ffmpeg('-i', path, '-map', '0:v', ...args, '-f', 'framemd5', '-');
  return [...list.matchAll(/^0,.*$/gm)].map(([line]) => line.split(/, */));
}

/** The pictures, and for each as it is stored the place at which it is shown. */
function framesOf(path: string): { pictures: string[]; places: number[] } {
  const times = frameList(path, '-c', 'copy').map(([, , time]) => Number(time));
  const sorted = times.toSorted((a, b) => a - b);
  return {
    pictures: frameList(path, '-vsync', 'passthrough').map((frame) => frame.at(-1)!),
    places: times.map((time) => sorted.indexOf(time)),
  };
}

function sample(name: string): string {
  const path = join(folder, name);
  copyFileSync(join(samples, name), path);
  return path;
}

beforeAll(() => {
  samples = mkdtempSync(join(tmpdir(), 'samples-'));
  openMemoryDatabase();
  record('phone.mp4', '29.92', '-bf', '0');
  ffmpeg(
    '-i',
    join(samples, 'phone.mp4'),
    '-c',
    'copy',
    '-metadata:s:v:0',
    'rotate=-90',
    join(samples, 'turned.mov'),
  );
  const reordered = ['-bf', '2', '-video_track_timescale', '90000'];
  record('reordered.mp4', '29.88', ...reordered);
  record('gap.mp4', '29.88', ...reordered, '-vf', "select='not(eq(n,14))'", '-vsync', 'vfr');
  const hevc = ['-c:v', 'libx265', '-x265-params', 'bframes=0:log-level=none', '-tag:v', 'hvc1'];
  record('hevc.mp4', '29.92', ...hevc);
  record('phone.mkv', '29.92', '-bf', '0');
  record('hevc.mkv', '29.92', ...hevc.slice(0, 4));
  record('reordered.mkv', '29.92', '-bf', '2');
  record('silent.mp4', '25', '-an');
  record('other.mov', '29.92', '-c:v', 'mjpeg');
});
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'videos-'));
  resolveStampShootDate.mockResolvedValue(shootDate);
});
afterEach(() => {
  vi.clearAllMocks();
  rmSync(folder, { recursive: true });
});
afterAll(async () => {
  closeDatabase();
  await shutdownExifTool();
  rmSync(samples, { recursive: true });
});

/**
 * A clip as phones trim it. Each part lasts so many thousandths of a second and begins with this frame, or shows
 * nothing while the sound begins.
 */
function trim(name: string, encoding: string[], ...parts: [length: number, frame?: number][]): string {
  const video = join(folder, name);
  // Because of the delay FFmpeg writes a list of two parts.
  ffmpeg(
    ...['-itsoffset', '0.3', '-f', 'lavfi', '-i', 'testsrc=size=160x120:rate=2992/100:duration=2'],
    ...['-f', 'lavfi', '-i', 'sine=duration=2', '-vsync', 'passthrough'],
    ...['-pix_fmt', 'yuv420p', '-g', '15', ...encoding, video],
  );
  const film = readFileSync(video);
  const list = film.indexOf('elst', film.lastIndexOf('moov')) + 12;
  const start = film.readInt32BE(list + 16);
  for (const [index, [length, frame]] of parts.entries()) {
    film.writeInt32BE(length, list + 12 * index);
    film.writeInt32BE(frame === undefined ? -1 : start + frame * 400, list + 12 * index + 4);
  }
  writeFileSync(video, film);
  return video;
}

/** A clip whose last part is encoded differently, as programs write it that join recordings without encoding them. */
function joinParts(name: string): string {
  const video = sample(name);
  const film = readFileSync(video);
  // The picture's track is the first.
  const boxes = ['moov', 'trak', 'mdia', 'minf', 'stbl', 'stsd'];
  const sizes = boxes.map((box) => film.indexOf(box, film.lastIndexOf('moov')) - 4);
  const list = sizes.at(-1)!;
  const end = list + film.readUInt32BE(list);
  const encoding = film.subarray(list + 16, end);
  for (const size of sizes) film.writeInt32BE(film.readInt32BE(size) + encoding.length, size);
  film.writeInt32BE(2, list + 12);
  const chunks = film.indexOf('stsc', end) - 4;
  film.writeInt32BE(2, chunks + film.readInt32BE(chunks) - 4);
  writeFileSync(video, Buffer.concat([film.subarray(0, end), encoding, film.subarray(end)]));
  return video;
}

const BUSY = Object.assign(new Error('busy'), { code: 'EBUSY' });

/** Another program keeps the file open. */
const lockFiles = () => vi.mocked(lookAndRename).mockRejectedValue(BUSY);

describe('muting', () => {
  it('leaves a silent copy with the date of recording beside the video', async () => {
    const video = sample('phone.mp4');
    const copy = join(folder, 'mute', 'phone.mp4');
    markFolderKnown.mockImplementationOnce((staging) => {
      expect(staging).toBe(join(folder, 'mute'));
      expect(existsSync(staging)).toBe(false);
    });
    expect(await muteVideo(video, library)).toBe('done');
    expect(await readHasAudio(video)).toBe(true);
    expect(await readHasAudio(copy)).toBe(false);
    expect(new Date((await probeVideoInfo(copy)).creationTime!)).toEqual(shootDate);
    expect(stampVideoDates).toHaveBeenCalledExactlyOnceWith(copy, shootDate);
    expect(markFolderKnown).toHaveBeenCalledOnce();
  });

  it('puts the silent copy in the place of the video', async () => {
    resolveStampShootDate.mockResolvedValue(null);
    const video = sample('phone.mp4');
    expect(await muteVideo(video, library, { replaceOriginal: true })).toBe('done');
    expect(await readHasAudio(video)).toBe(false);
    expect(readdirSync(folder)).toEqual(['phone.mp4']);
    expect(stampVideoDates).not.toHaveBeenCalled();
    expect(await muteVideo(video, library)).toBe('skipped');
    expect(readdirSync(folder)).toEqual(['phone.mp4']);
  });

  it('keeps a video that stays locked, and of the copies only one from before', async () => {
    const video = sample('phone.mp4');
    mkdirSync(join(folder, 'mute'));
    writeFileSync(join(folder, 'mute', 'phone.mp4'), 'from before');
    const rename = lockFiles();
    await expect(muteVideo(video, library, { replaceOriginal: true })).rejects.toThrow(/^file_in_use$/);
    rename.mockRestore();
    expect(readFileSync(video)).toEqual(readFileSync(join(samples, 'phone.mp4')));
    expect(readdirSync(folder)).toEqual(['mute', 'phone.mp4']);
    expect(readFileSync(join(folder, 'mute', 'phone.mp4'), 'utf8')).toBe('from before');
  });

  it('leaves nothing half-made behind when Corvalo closes meanwhile', async () => {
    const video = sample('phone.mp4');
    const closing = muteVideo(video, {
      ...library,
      replaceAt: async (...args) => {
        removeOpenDrafts();
        expect(readdirSync(join(folder, 'mute'))).toEqual([]);
        return replaceAt(...args);
      },
    });
    await expect(closing).rejects.toThrow('ENOENT');
  });

  it('does not take a video that cannot be read for a silent one', async () => {
    writeFileSync(join(folder, 'broken.mp4'), 'no video');
    await expect(muteVideo(join(folder, 'broken.mp4'), library)).rejects.toThrow('Cannot tell whether');
    await expect(muteVideo(join(folder, 'gone.mp4'), library)).rejects.toThrow(/^file_gone$/);
  });
});

it.each([
  [29.92, 30],
  [29.97, undefined],
  [29.975, undefined],
  [29.976, 30],
  [23.976, undefined],
  [24.5, 25],
  [27.5, 30],
  [55, 60],
  [15, 24],
  [120, 60],
])('%d frames per second are moved to %j', (fps, target) => {
  expect(resolveFpsTarget(fps)).toEqual(target ? { action: 'fix', target } : { action: 'skip' });
});

describe('the frame-rate fix', () => {
  it('tells beforehand what it would do', async () => {
    const paths = ['phone.mp4', 'silent.mp4', 'other.mov', 'reordered.mp4'].map(sample);
    paths.push(join(folder, 'missing.mp4'));
    vi.mocked(getProcessingStateForFiles).mockReturnValueOnce(new Map([[paths[3]!, 'queued']]));
    expect(await previewFpsFix(paths)).toEqual([
      {
        path: paths[0],
        fileName: 'phone.mp4',
        action: 'fix',
        target: 30,
        currentFps: 29.92,
        durationSecs: expect.closeTo(1, 1),
        willRemoveAudio: true,
      },
      { path: paths[1], fileName: 'silent.mp4', action: 'skip', currentFps: 25, durationSecs: 1 },
      {
        path: paths[2],
        fileName: 'other.mov',
        action: 'excluded',
        reason: 'unsupported_codec',
        currentFps: 29.92,
        durationSecs: expect.closeTo(1, 1),
      },
      { path: paths[3], fileName: 'reordered.mp4', action: 'excluded', reason: 'locked' },
      { path: paths[4], fileName: 'missing.mp4', action: 'excluded', reason: 'probe_failed' },
    ]);
  });

  it.each(['phone.mp4', 'turned.mov', 'hevc.mp4', 'reordered.mp4', 'gap.mp4', 'phone.mkv', 'hevc.mkv'])(
    'shows every frame of %s at the new rate, in order and the same way up',
    async (name) => {
      const video = sample(name);
      const before = { frames: framesOf(video), ...(await probeForFix(video)) };
      getDb()
        .prepare(
          `INSERT INTO thumbnails (source_path, source_mtime, thumb_path, duration_secs, video_codec)
           VALUES (?, 1, '', 9, 'kept')`,
        )
        .run(video);
      expect(await fixVideoFps(video, 50, library, { replaceOriginal: true })).toEqual({
        path: video,
        ok: true,
        refreshed: true,
      });
      const after = await probeForFix(video, true);
      const { codec, codecTag } = before;
      expect(after).toMatchObject({ fps: 50, hasAudio: false, codec, codecTag });
      expect(after.rotation).toBe(before.rotation);
      expect(after.duration).toBeCloseTo(before.frames.pictures.length / 50, 1);
      expect(framesOf(video)).toEqual(before.frames);
      expect(new Date((await probeVideoInfo(video)).creationTime!)).toEqual(shootDate);
      expect(batchGetVideoInfo([video]).get(video)).toEqual({
        modifiedTime: 1,
        duration: after.duration,
        fps: 50,
        codec: 'kept',
      });
      expect(readdirSync(folder)).toEqual([name]);
    },
  );

  it('goes by the real rate of a video whose frames are uneven', async () => {
    const slowsDown = "select='if(lt(t,.5),not(mod(n,4)),not(mod(n,5)))'";
    for (const [name, bFrames] of [['uneven.mp4', '0'] as const, ['both.mp4', '2'] as const]) {
      record(name, '120', '-vf', slowsDown, '-vsync', 'vfr', '-bf', bFrames);
    }
    const [video, reordered] = [sample('uneven.mp4'), sample('both.mp4')];
    const frames = framesOf(video).pictures.length;
    expect((await previewFpsFix([video]))[0]).toMatchObject({ currentFps: expect.closeTo(frames, -1) });
    expect(await fixVideoFps(video, 30, library, { replaceOriginal: true })).toMatchObject({ ok: true });
    expect((await probeForFix(video, true)).duration).toBeCloseTo(frames / 30, 1);

    expect((await previewFpsFix([reordered]))[0]).toMatchObject({ reason: 'needs_encoding' });
    const { error } = await fixVideoFps(reordered, 30, library, { replaceOriginal: true });
    expect(error).toBe('ineligible: needs_encoding');
    expect(readFileSync(reordered)).toEqual(readFileSync(join(samples, 'both.mp4')));
  });

  it('can leave the video as it is and put the new one beside it', async () => {
    const video = sample('phone.mp4');
    expect(await fixVideoFps(video, 30, library)).toMatchObject({ ok: true });
    expect(readdirSync(join(folder, 'fpsfix'))).toEqual(['phone.mp4']);
    expect(readFileSync(video)).toEqual(readFileSync(join(samples, 'phone.mp4')));
    expect(stampVideoDates).toHaveBeenCalledExactlyOnceWith(join(folder, 'fpsfix', 'phone.mp4'), shootDate);
  });

  it('leaves the video alone when something is in the way, and says what', async () => {
    const video = sample('phone.mp4');
    const fix = async (path: string) =>
      (await fixVideoFps(path, 30, library, { replaceOriginal: true })).error;

    vi.mocked(getProcessingStateForFiles).mockReturnValueOnce(new Map([[video, 'processing']]));
    expect(await fix(video)).toBe('ineligible: locked');
    expect(await fix(join(folder, 'missing.mp4'))).toBe('ineligible: probe_failed');
    expect(await fix(sample('other.mov'))).toBe('ineligible: unsupported_codec');
    expect(await fix(sample('reordered.mkv'))).toBe('ineligible: needs_encoding');

    const rename = lockFiles();
    expect(await fix(video)).toBe('file_in_use');
    rename.mockRestore();
    expect(readdirSync(folder)).toEqual(['other.mov', 'phone.mp4', 'reordered.mkv']);

    writeFileSync(join(folder, 'fpsfix'), 'a file where the folder should be');
    expect((await fixVideoFps(video, 30, library)).error).toMatch(/EEXIST/);
    expect(statSync(video).size).toBe(statSync(join(samples, 'phone.mp4')).size);
  });

  it('counts a video that was replaced as done, whatever happens to its stored facts', async () => {
    const video = sample('phone.mp4');
    getDb().exec('ALTER TABLE thumbnails RENAME TO away');
    const result = await fixVideoFps(video, 30, library, { replaceOriginal: true });
    getDb().exec('ALTER TABLE away RENAME TO thumbnails');
    expect(result).toEqual({ path: video, ok: true, refreshed: false });
    expect(await probeForFix(video)).toMatchObject({ fps: 30 });
  });
});

describe.each([
  ['muting', (video: string) => muteVideo(video, library, { replaceOriginal: true })],
  [
    'the frame-rate fix',
    async (video: string) =>
      expect((await fixVideoFps(video, 30, library, { replaceOriginal: true })).error).toBeUndefined(),
  ],
])('%s in place', (_tool, change) => {
  const lavfi = (source: string) => ['-f', 'lavfi', '-i', source];

  it.each(['0', '2'])('keeps the clip and not its larger second track (%s B-frames)', async (bFrames) => {
    const video = join(folder, 'two.mp4');
    ffmpeg(
      ...lavfi('testsrc=size=160x120:rate=2992/100:duration=2'),
      ...lavfi('testsrc=size=320x240:rate=2992/100:duration=0.03'),
      ...lavfi('sine=duration=2'),
      ...['-map', '0', '-map', '1', '-map', '2', '-pix_fmt', 'yuv420p', '-bf', bFrames, video],
    );
    await change(video);
    expect(framesOf(video).pictures).toHaveLength(60);
  });

  it.each([
    ['0', '0.6', '1'],
    // Its last frame is shown for a millisecond.
    ['3', '0.31', '0.5'],
  ])('keeps a cut as it is (%s B-frames, from %s s on)', async (bFrames, start, length) => {
    const long = join(folder, 'long.mp4');
    ffmpeg(
      ...lavfi('testsrc2=size=160x120:rate=2992/100:duration=2'),
      ...lavfi('sine=duration=2'),
      ...['-pix_fmt', 'yuv420p', '-g', '15', '-bf', bFrames, long],
    );
    const video = join(folder, 'trimmed.mp4');
    ffmpeg('-ss', start, '-i', long, '-t', length, '-c', 'copy', video);
    const { pictures } = framesOf(video);
    await change(video);
    expect(framesOf(video).pictures).toEqual(pictures);
  });

  it.each([
    ['late.mp4', '0', 20],
    ['late.mov', '2', 20],
    // It begins within a frame, and the next is a keyframe.
    ['late.mp4', '2', 29.5],
  ])('shows no more and no less of a trimmed %s (%s B-frames, from %d on)', async (name, bFrames, frame) => {
    const video = trim(name, ['-bf', bFrames], [300], [900, frame]);
    const { pictures } = framesOf(video);
    expect(pictures).toHaveLength(27);
    getDb()
      .prepare(
        `INSERT INTO thumbnails (source_path, source_mtime, thumb_path, duration_secs) VALUES (?, 1, '', 0.9)`,
      )
      .run(video);
    // A virus scanner looks at the new video first.
    vi.spyOn(fs, 'open').mockRejectedValueOnce(BUSY);
    await change(video);
    expect(framesOf(video).pictures).toEqual(pictures);
    expect(batchGetVideoInfo([video]).get(video)?.duration).toBeCloseTo(0.9, 1);
    // Each player believes another of these.
    const film = readFileSync(video);
    for (const [box, place] of [['mvhd', 20] as const, ['tkhd', 24] as const, ['elst', 12] as const]) {
      expect(film.readUInt32BE(film.lastIndexOf(box) + place) / 1000).toBeCloseTo(0.9, 1);
    }
  });

  it.each([
    ['several parts', () => trim('parts.mp4', ['-bf', '2'], [500, 0], [500, 40])],
    ['parts that were encoded differently', () => joinParts('phone.mp4')],
  ])('leaves a clip alone that is put together from %s', async (_parts, make) => {
    const video = make();
    const before = readFileSync(video);
    await expect(change(video)).rejects.toThrow('put together');
    expect(readFileSync(video)).toEqual(before);
  });

  it.each(['0', '2'])(
    'shows a MOV of a camera that films 10 bits in 4:2:2 (%s B-frames)',
    async (bFrames) => {
      const video = join(folder, 'camera.mov');
      ffmpeg(
        ...lavfi('testsrc=size=1920x1080:rate=25:duration=0.4'),
        ...lavfi('sine=duration=0.4'),
        ...['-pix_fmt', 'yuv422p10le', '-preset', 'ultrafast', '-bf', bFrames],
        ...['-strict', 'unofficial', video],
      );
      const { pictures } = framesOf(video);
      await change(video);
      expect(framesOf(video).pictures).toEqual(pictures);
      expect(await probeForFix(video)).toMatchObject({ codecTag: 'avc1', hasAudio: false });
    },
  );

  it('changes the clip that a link leads to, but none that is read-only', async () => {
    const video = sample('phone.mp4');
    const link = join(folder, 'links', 'phone.mp4');
    mkdirSync(dirname(link));
    symlinkSync(video, link);
    await change(link);
    expect(lstatSync(link).isSymbolicLink()).toBe(true);
    expect(await readHasAudio(video)).toBe(false);

    const kept = sample('hevc.mp4');
    chmodSync(kept, 0o444);
    await expect(change(kept)).rejects.toThrow('read-only');
    expect(readFileSync(kept)).toEqual(readFileSync(join(samples, 'hevc.mp4')));
  });

  it.each(['phone.mp4', 'reordered.mp4'])('keeps position, camera, date and mode of %s', async (name) => {
    const tags = {
      'com.apple.quicktime.location.ISO6709': '+25.0330+121.5654+010.000/',
      'com.apple.quicktime.make': 'Maker',
      'com.apple.quicktime.model': 'Phone 1',
      'com.apple.quicktime.creationdate': '2021-05-06T15:08:09+0800',
    };
    const video = join(folder, 'tagged.mov');
    const tagArgs = Object.entries(tags).flatMap(([tag, value]) => ['-metadata', `${tag}=${value}`]);
    ffmpeg('-i', join(samples, name), '-c', 'copy', ...tagArgs, '-movflags', 'use_metadata_tags', video);
    chmodSync(video, 0o600);
    await change(video);
    const answer = await spawnPromise(FFPROBE_BIN, ['-show_entries', 'format_tags', '-of', 'json', video]);
    expect(JSON.parse(answer).format.tags).toMatchObject(tags);
    if (process.platform !== 'win32') expect(statSync(video).mode & 0o777).toBe(0o600);
  });

  it.each(['MP4', 'MOV'])('leaves an %s the texts that other programs have put into it', async (type) => {
    const video = join(folder, `described.${type}`);
    ffmpeg('-i', join(samples, 'phone.mp4'), '-c', 'copy', video);
    const nature = Buffer.from('Nature\0', 'utf16le');
    // A category from the Windows Explorer. Its size has 64 bits.
    const category = Buffer.concat([
      Buffer.from('\0\0\0\x01Xtra\0\0\0\0\0\0\0\x3b', 'latin1'),
      Buffer.from('\0\0\0\x2b\0\0\0\x0bWM/Category\0\0\0\x01\0\0\0\x14\0\x08', 'latin1'),
      nature,
    ]);
    addNotes(video, category);
    addNikonClock(video, '2021:05:06 16:08:09');
    addGoProClock(video, '2021-05-06T17:08:09', 0);
    const texts = { Title: 'Hills at dawn', Subject: ['hills', 'dawn'], Rating: 4 };
    await getExifTool().write(video, texts, ['-overwrite_original']);
    addSonyClock(video, '2021-05-06T18:08:09+09:00');
    await change(video);
    const found = await getExifTool().read(video, { readArgs: ['-validate'] });
    const clocks = { CreateDate: { hour: 16 }, CreationDate: { hour: 17 }, CreationDateValue: { hour: 18 } };
    expect(found).toMatchObject({ ...texts, ...clocks, Category: 'Nature', Validate: 'OK' });
    expect(framesOf(video).pictures).toHaveLength(30);
  });
});

it.each(['avi', 'mkv'])('mutes an .%s too, and leaves it the only date that it has', async (ext) => {
  resolveStampShootDate.mockResolvedValue(null);
  record(`sound.${ext}`, '25');
  const video = sample(`sound.${ext}`);
  const filmedAt = new Date('2019-03-04T05:06:07Z');
  utimesSync(video, filmedAt, filmedAt);
  expect(await muteVideo(video, library)).toBe('done');
  expect(await muteVideo(video, library, { replaceOriginal: true })).toBe('done');
  for (const path of [video, join(folder, 'mute', `sound.${ext}`)]) {
    // Not the very same time, by which the page would take it for the old file.
    expect(statSync(path).mtimeMs - filmedAt.getTime()).toBe(2000);
  }
});

it('mutes a clip that cannot be shown', async () => {
  const video = sample('phone.mp4');
  const film = readFileSync(video);
  // What players need to decode it.
  film.fill(0, film.indexOf('avcC') + 12, film.indexOf('avcC') + 20);
  writeFileSync(video, film);
  expect(() => framesOf(video)).toThrow();
  expect(await muteVideo(video, library, { replaceOriginal: true })).toBe('done');
  expect((await readTrack(video)).frames).toBe(30);
});

it('keeps the shape of pixels that only the container knows', async () => {
  const video = join(folder, 'squeezed.mp4');
  ffmpeg('-i', join(samples, 'phone.mp4'), '-c', 'copy', '-aspect', '16:9', video);
  expect(await fixVideoFps(video, 30, library, { replaceOriginal: true })).toMatchObject({ ok: true });
  expect((await readTrack(video)).shapeArgs).toEqual(['-aspect', '16:9']);
});

it('keeps what only the container says of the colours', async () => {
  const video = join(folder, 'prores.mov');
  const colours = ['-color_primaries', 'bt2020', '-color_trc', 'arib-std-b67', '-colorspace', 'bt2020nc'];
  record('plain.mov', '25', '-c:v', 'prores_ks', '-pix_fmt', 'yuv422p10le');
  ffmpeg('-i', join(samples, 'plain.mov'), '-c', 'copy', ...colours, '-movflags', 'write_colr', video);
  const coloursOf = async () => (await readTrack(video)).colourArgs;
  expect(await coloursOf()).toEqual(colours);
  expect(await muteVideo(video, library, { replaceOriginal: true })).toBe('done');
  expect(await coloursOf()).toEqual(colours);
});

it.each([
  [['-frames:v', '29'], 1, '29 instead of 30 frames'],
  [[], 2, 'instead of 2.00 seconds'],
  [['-c:v', 'libx264'], 1, 'does not show the same pictures'],
])('a result made with %j that should last %d s does not replace the video', async (args, seconds, why) => {
  const video = sample('phone.mp4');
  const staged = writeStagedVideo(video, 'mute', library, { replaceOriginal: true }, async (output) => {
    ffmpeg('-i', video, '-c', 'copy', ...args, output);
    return seconds;
  });
  await expect(staged).rejects.toThrow(why);
  expect(readFileSync(video)).toEqual(readFileSync(join(samples, 'phone.mp4')));
  expect(readdirSync(folder)).toEqual(['phone.mp4']);
});

it('does not take as many other frames for those of a trimmed clip', async () => {
  // All of one size.
  const video = trim('late.mov', ['-c:v', 'v210'], [300], [900, 29.5]);
  const staged = writeStagedVideo(video, 'mute', library, {}, async (output, _dateArgs, track) => {
    const showAll = ['-avoid_negative_ts', 'make_zero'];
    ffmpeg(...track.startArgs, '-i', video, '-map', '0:v', '-c', 'copy', ...showAll, output);
    return track.duration;
  });
  await expect(staged).rejects.toThrow('begins with another frame');
});

it.each([
  [
    'written over',
    (video: string) => writeFileSync(video, 'new'),
    /^Another program has changed the file/,
    [],
  ],
  ['moved away', (video: string) => rmSync(video), /^done$/, ['phone.mp4']],
])('of a clip that is %s meanwhile only a whole copy stays', async (_how, change, outcome, copies) => {
  const video = sample('phone.mp4');
  const staged = writeStagedVideo(video, 'mute', library, {}, async (output, _dateArgs, { duration }) => {
    copyFileSync(video, output);
    change(video);
    return duration;
  });
  expect(await staged.then(() => 'done', errorText)).toMatch(outcome);
  expect(readdirSync(join(folder, 'mute'))).toEqual(copies);
});

it('takes a path for neither an address nor an option', async () => {
  const asked = vi.fn((_request, response) => response.end());
  const server = createServer(asked);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const rows = await previewFpsFix([
    `http://127.0.0.1:${(server.address() as AddressInfo).port}/a.mp4`,
    '-report',
  ]);
  server.close();
  expect(rows.map(({ reason }) => reason)).toEqual(['probe_failed', 'probe_failed']);
  expect(asked).not.toHaveBeenCalled();
  expect(readdirSync('.').filter((name) => /^ffprobe-.*\.log$/.test(name))).toEqual([]);
});

it('does not follow a playlist that is named like a video', async () => {
  record('secret.ts', '25');
  const list = join(folder, 'f.mp4');
  const lines = [
    '#EXTM3U',
    '#EXT-X-TARGETDURATION:1',
    '#EXTINF:1,',
    join(samples, 'secret.ts'),
    '#EXT-X-ENDLIST',
  ];
  writeFileSync(list, `${lines.join('\n')}\n`);
  expect(frameList(list)).not.toEqual([]);
  await expect(extractFrame(list, join(folder, 'frame.jpg'), -1)).rejects.toThrow('whitelist');
  await expect(muteVideo(list, library)).rejects.toThrow();
});
