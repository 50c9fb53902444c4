import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { getExifTool, shutdownExifTool } from '../../media/exiftool-client';
import { FFMPEG_BIN } from '../../media/ffmpeg';
import { closeDatabase } from '../../storage/database';
import { emptyMetadata } from '../embedded/embedded-import';
import { writeMetadata } from '../embedded/exiftool-writer';
import { saveMetadataCache } from '../metadata-index';
import { resolveShootDatesForFiles } from './shoot-date-resolution';
import { storedDateTags } from './stored-date-tags';

const CHANGED_AT = new Date(2019, 5, 1, 12);
const folder = mkdtempSync(join(tmpdir(), 'corvalo-date-tags-'));
const at = (name: string) => join(folder, name);

beforeAll(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  openMemoryDatabase();
  const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } }).jpeg();
  for (const name of ['dated.jpg', 'undated.jpg']) await picture.toFile(at(name));
  await getExifTool().write(at('dated.jpg'), { DateTimeOriginal: '2024:04:22 23:30:00' }, [
    '-overwrite_original',
  ]);
  const date = ['-metadata', 'creation_time=2023-02-03T12:00:00Z'];
  const source = ['-f', 'lavfi', '-i', 'color=size=64x48:rate=10:duration=0.2', '-c:v', 'mpeg4'];
  execFileSync(FFMPEG_BIN, [...source, ...date, at('clip.mp4')], { stdio: 'ignore' });
});

afterAll(async () => {
  await shutdownExifTool();
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

/** Neither size nor time of the file changes, so only who reads it notices. */
function blank(path: string, bytes = Buffer.alloc(statSync(path).size)): void {
  const { mtime } = statSync(path);
  writeFileSync(path, bytes);
  utimesSync(path, mtime, mtime);
}

async function dayOf(name: string): Promise<string> {
  const resolved = (await resolveShootDatesForFiles([at(name)])).get(at(name));
  return `${resolved?.origin} ${resolved?.date.toDateString()}`;
}

it.each([
  ['dated.jpg', 'file Mon Apr 22 2024'],
  ['undated.jpg', 'mtime Sat Jun 01 2019'],
  ['clip.mp4', 'file Fri Feb 03 2023'],
])('%s is asked once, and again when it has changed', async (name, day) => {
  utimesSync(at(name), CHANGED_AT, CHANGED_AT);
  // As earlier versions have left it, which noted no state.
  saveMetadataCache(at(name), CHANGED_AT.getTime(), emptyMetadata());
  expect(await dayOf(name)).toBe(day);
  const bytes = readFileSync(at(name));
  const read = vi.spyOn(getExifTool(), 'read');
  blank(at(name));
  expect(await dayOf(name)).toBe(day);
  expect(read).not.toHaveBeenCalled();
  read.mockRestore();
  utimesSync(at(name), CHANGED_AT, new Date(2018, 5, 1));
  expect(await dayOf(name)).toBe('mtime Fri Jun 01 2018');
  // What could not be read is not taken for a file without a date.
  blank(at(name), bytes);
  expect(await dayOf(name)).toBe(day.startsWith('file') ? day : 'mtime Fri Jun 01 2018');
});

it('knows the date of a picture into which texts were written, without another look', async () => {
  await writeMetadata(at('dated.jpg'), { title: 'Harbour' });
  expect(storedDateTags(at('dated.jpg'), statSync(at('dated.jpg')))).toEqual(['2024:04:22 23:30:00']);
});
