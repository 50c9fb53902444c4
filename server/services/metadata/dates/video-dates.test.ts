import { execFileSync } from 'node:child_process';
import {
  copyFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { coerceCandidate, firstShootDate, formatShootDateKey } from '../../../../common/library/shoot-date';
import { addGoProClock, addNikonClock, addSonyClock } from '../../../../tests/camera-notes';
import { getExifTool, shutdownExifTool } from '../../media/exiftool-client';
import { FFMPEG_BIN } from '../../media/ffmpeg';
import { readDateTags } from './shoot-date-resolution';
import {
  parseFilenameDate,
  readEmbeddedCreateDate,
  resolveStampShootDate,
  stampVideoDates,
  textOfTag,
} from './video-dates';

vi.hoisted(() => {
  process.env.TZ = 'America/New_York';
});

let folder: string;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-video-dates-'));
  const source = ['-f', 'lavfi', '-i', 'color=size=64x48:rate=10:duration=0.2'];
  execFileSync(FFMPEG_BIN, [...source, '-c:v', 'mpeg4', join(folder, 'source.mp4')], { stdio: 'ignore' });
});

afterAll(async () => {
  await shutdownExifTool();
  rmSync(folder, { recursive: true, force: true });
});

async function clip(name: string, tags: Record<string, string> = {}): Promise<string> {
  const path = join(folder, name);
  copyFileSync(join(folder, 'source.mp4'), path);
  if (Object.keys(tags).length > 0) {
    await getExifTool().write(path, tags, ['-overwrite_original', '-api', 'QuickTimeUTC=1']);
  }
  return path;
}

describe('the embedded date', () => {
  it.each<[string, Record<string, string>, string | null]>([
    [
      'is the first that can be true',
      {
        'QuickTime:CreateDate': '1960:06:23 12:00:00+00:00',
        'QuickTime:TrackCreateDate': '2024:06:23 22:00:00+00:00',
        'QuickTime:MediaCreateDate': '2024:06:24 02:00:00+00:00',
      },
      '2024-06-24T02:00:00Z',
    ],
    [
      'is UTC where QuickTime keeps it',
      { 'QuickTime:CreateDate': '2024:05:01 10:00:00+08:00' },
      '2024-05-01T02:00:00Z',
    ],
    ['is none while all are zero', {}, null],
  ])('%s', async (_case, tags, instant) => {
    const path = await clip('embedded.mp4', tags);
    expect(await readEmbeddedCreateDate(path)).toEqual(instant && new Date(instant));
  });

  it('stays that of the container, by which copies are known', async () => {
    const path = await nikonClip('2024:06:02 01:00:00');
    expect(await readEmbeddedCreateDate(path)).toEqual(new Date('2024-06-02T01:00:00Z'));
  });

  it('is none for a file that is gone', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    expect(await readEmbeddedCreateDate(join(folder, 'gone.mp4'))).toBeNull();
  });
});

it.each<[string, () => Promise<string>, string]>([
  [
    'the clock of an iPhone in Tokyo, not by that of a later conversion',
    () =>
      clip('iphone.mov', {
        'QuickTime:CreateDate': '2024:06:09 12:00:00+00:00',
        'Keys:CreationDate': '2024:06:02 00:30:00+09:00',
      }),
    '2024-06-02',
  ],
  [
    'the clock of an older GoPro, which writes it as if it were UTC',
    () => goProClip('2024-06-02T01:00:00', '2024:06:02 01:00:00+00:00'),
    '2024-06-02',
  ],
  [
    'the clock of a newer GoPro in Tokyo, which knows UTC',
    () => goProClip('2024-06-02T08:00:00', '2024:06:01 23:00:00+00:00'),
    '2024-06-02',
  ],
  [
    'the clock of a Nikon, which writes it as if it were UTC',
    () => nikonClip('2024:06:02 01:00:00'),
    '2024-06-02',
  ],
  ['the clock of a Sony in Tokyo', () => sonyClip('2024-06-02T01:00:00+09:00'), '2024-06-02'],
  ['the container of an MKV, which is in UTC', () => mkvClip('2024-06-03T01:00:00Z'), '2024-06-02'],
  [
    'the container, not by what somebody has typed for the year',
    () =>
      clip('typed.mp4', {
        'QuickTime:CreateDate': '2024:06:02 16:00:00+00:00',
        'XMP-photoshop:DateCreated': '2024:01:01',
      }),
    '2024-06-02',
  ],
])('gives agencies the day by %s', async (_case, make, day) => {
  const date = firstShootDate((await readDateTags(await make())).tags);
  expect(date && formatShootDateKey(date)).toBe(day);
});

async function goProClip(clock: string, utc: string): Promise<string> {
  const path = await clip('gopro.mp4', { 'QuickTime:CreateDate': utc });
  addGoProClock(path, clock, 540);
  return path;
}

async function sonyClip(clock: string): Promise<string> {
  const path = await clip('sony.mp4', { 'QuickTime:CreateDate': '2024:06:01 16:00:00+00:00' });
  addSonyClock(path, clock);
  return path;
}

async function mkvClip(utc: string): Promise<string> {
  const path = join(folder, 'clip.mkv');
  const date = ['-metadata', `creation_time=${utc}`];
  execFileSync(FFMPEG_BIN, ['-i', join(folder, 'source.mp4'), '-c', 'copy', ...date, path], {
    stdio: 'ignore',
  });
  return path;
}

async function nikonClip(clock: string): Promise<string> {
  const path = await clip('nikon.mov', { 'QuickTime:CreateDate': `${clock}+00:00` });
  addNikonClock(path, clock);
  return path;
}

it.each([
  ['2024:05:01 10:00:00', '2024-05-01T10:00:00Z'],
  ['2024:05:01 10:00:00.5', '2024-05-01T10:00:00.5Z'],
  ['2024:05:01 10:00:00+08:00', '2024-05-01T02:00:00Z'],
  ['2024:05:01 10:00:00-0500', '2024-05-01T15:00:00Z'],
  ['0000:00:00 00:00:00', null],
  ['', null],
  [undefined, null],
])('reads the tag value %j', (raw, instant) => {
  expect(coerceCandidate(textOfTag(raw))).toEqual(instant && new Date(instant));
});

it.each([
  ['/a/VID_20240501_183005.mp4', new Date(2024, 4, 1, 18, 30, 5)],
  ['C:\\a\\my VID_20240501 (2).mp4', new Date(2024, 4, 1)],
  ['/a/VID_20230231.mp4', new Date(2023, 2, 3)],
  ['/a/VID_20241301.mp4', null],
  ['/a/VID_20240100.mp4', null],
  ['/VID_20240501/clip.mp4', null],
])('reads the name %s', (path, date) => {
  expect(parseFilenameDate(path)).toEqual(date);
});

it('stamps the date of the name onto a clip without one', async () => {
  expect(await resolveStampShootDate(await clip('VID_20240501_183005.mp4'))).toEqual(
    new Date(2024, 4, 1, 18, 30, 5),
  );
  expect(await resolveStampShootDate(await clip('plain.mp4'))).toBeNull();
});

// Names that ExifTool would take for patterns when it renames files.
it.each(['plain.mp4', '50%discount.mp4', 'a%f.mp4'])('stamping changes nothing else of %s', async (name) => {
  const path = await clip(name);
  utimesSync(path, 1e9, 1e9);
  const [names, content] = [readdirSync(folder), readFileSync(path)];
  const created = new Date(2024, 4, 1, 18, 30, 5);
  await stampVideoDates(path, created);
  expect(readdirSync(folder)).toEqual(names);
  expect(readFileSync(path).equals(content)).toBe(true);
  expect(statSync(path).mtimeMs).toBe(1e12);
  // Linux lets nobody set it.
  if (process.platform !== 'linux') expect(statSync(path).birthtime).toEqual(created);
});

// Its stand-in for a program of Apple's needs a shell.
it.skipIf(process.platform === 'win32').each([
  ['exit 0', 1],
  ['exit 2', 0],
])('on a Mac, stamps only with the developer tools: %s', async (answer, writes) => {
  writeFileSync(join(folder, 'xcode-select'), `#!/bin/sh\n${answer}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', folder);
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  const write = vi.spyOn(getExifTool(), 'write').mockResolvedValue({ created: 0, updated: 1, unchanged: 0 });
  await stampVideoDates(join(folder, 'source.mp4'), new Date());
  expect(write).toHaveBeenCalledTimes(writes);
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});
