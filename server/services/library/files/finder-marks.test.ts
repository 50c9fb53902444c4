import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { type Outcome, runApart } from '../../../lib/apart/run-apart';
import { shutdownExifTool } from '../../media/exiftool-client';
import { writeMetadata } from '../../metadata/embedded/exiftool-writer';
import { closeDatabase } from '../../storage/database';
import { copyFile } from './file-transfer';

vi.mock('../../../lib/apart/run-apart');

const TAGS = 'com.apple.metadata:_kMDItemUserTags';
const COMMENT = 'com.apple.metadata:kMDItemFinderComment';

let folder: string;
const at = (name: string) => join(folder, name);

beforeAll(async () => {
  openMemoryDatabase();
  folder = mkdtempSync(join(tmpdir(), 'corvalo-finder-'));
  for (const name of ['tagged.jpg', 'plain.jpg']) {
    await sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } }).toFile(at(name));
  }
  vi.mocked(runApart).mockImplementation(xattr);
});

afterAll(async () => {
  await shutdownExifTool();
  closeDatabase();
  rmSync(folder, { recursive: true });
});

/** By the file itself, whatever its name. Its number alone goes to the next one. */
const kept = new Map<string, Map<string, string>>();
const fileAt = (path: string) => {
  const { ino, birthtimeNs } = statSync(path, { bigint: true });
  return `${ino} ${birthtimeNs}`;
};

function marksOf(path: string): Map<string, string> {
  const marks = kept.get(fileAt(path)) ?? new Map();
  kept.set(fileAt(path), marks);
  return marks;
}

/** The program of macOS. It prints bytes in lines of sixteen. */
async function xattr({ program, args }: Parameters<typeof runApart>[0]): Promise<Outcome> {
  expect(program).toBe('/usr/bin/xattr');
  const marks = marksOf(args.at(-1)!);
  const [option, name = '', hex = ''] = args;
  const answer = (text: string) => ({ code: 0, stdout: Buffer.from(text), stderr: '' });
  if (args.length === 1) return answer([...marks.keys()].map((key) => `${key}\n`).join(''));
  if (option === '-wx') marks.set(name, Buffer.from(hex.replace(/\s/g, ''), 'hex').toString());
  const bytes = Buffer.from(marks.get(name)!).toString('hex').toUpperCase();
  return answer(option === '-px' ? bytes.replace(/(..)/g, '$1 ').replace(/(.{48})/g, '$1\n') : '');
}

test('tags and comment of Finder stay through a text and a copy', async () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  const marks = { [TAGS]: 'bplist00 Red\n6, Sent to agencies', [COMMENT]: 'bplist00 香港' };
  for (const [name, value] of Object.entries(marks)) marksOf(at('tagged.jpg')).set(name, value);
  marksOf(at('tagged.jpg')).set('com.apple.FinderInfo', 'icon');
  const before = fileAt(at('tagged.jpg'));
  await writeMetadata(at('tagged.jpg'), { title: 'New' });
  expect(fileAt(at('tagged.jpg'))).not.toBe(before);
  await copyFile(at('tagged.jpg'), at('copy.jpg'));
  for (const name of ['tagged.jpg', 'copy.jpg']) expect(Object.fromEntries(marksOf(at(name)))).toEqual(marks);

  // One look is all that a photo without them costs, and no failure stops the write.
  vi.mocked(runApart).mockClear();
  await writeMetadata(at('plain.jpg'), { title: 'New' });
  expect(runApart).toHaveBeenCalledOnce();
  vi.mocked(runApart).mockRejectedValueOnce(new Error('Cannot run programs'));
  await writeMetadata(at('tagged.jpg'), { title: 'Newer' });
  vi.restoreAllMocks();
});
