import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { access, type FileHandle, open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { shutdownExifTool } from '../media/exiftool-client';
import { lookAndRename } from '../media/look-and-rename';
import { replaceOriginalFile } from '../media/replace-original';
import { closeDatabase } from '../storage/database';
import { readMetadata } from './embedded/embedded-import';
import { writeMetadata } from './embedded/exiftool-writer';
import { EMPTY_DATA, updateFolderData } from './folder-data';

vi.mock('node:fs/promises', { spy: true });
vi.mock('../media/look-and-rename', { spy: true });

let folder: string;
const at = (name: string) => join(folder, name);

beforeAll(async () => {
  openMemoryDatabase();
  folder = mkdtempSync(join(tmpdir(), 'corvalo-safe-'));
  await sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } }).toFile(at('photo.jpg'));
  writeFileSync(at('data.txt'), 'location: Peru\n');
  writeFileSync(at('clip.mp4'), 'with sound');
});

afterAll(async () => {
  await shutdownExifTool();
  closeDatabase();
  rmSync(folder, { recursive: true });
});

/** A drive takes what it is given, and says only at the end that it cannot keep it. */
async function onFailingDrive(write: () => Promise<unknown>): Promise<void> {
  const system = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');
  vi.mocked(open).mockImplementation(async (...args) => {
    const sync: FileHandle['sync'] = async () => {
      throw Object.assign(new Error('EIO: i/o error, fsync'), { code: 'EIO' });
    };
    return Object.assign(await system.open(...args), { sync });
  });
  await expect(write()).rejects.toThrow('EIO');
  vi.mocked(open).mockImplementation(system.open);
}

test.each([
  ['photo.jpg', () => writeMetadata(at('photo.jpg'), { title: 'New' })],
  ['data.txt', () => updateFolderData(folder, () => ({ ...EMPTY_DATA, location: 'Chile' }))],
  [
    'clip.mp4',
    async () => {
      writeFileSync(at('muted.mp4'), 'silent');
      await replaceOriginalFile(at('muted.mp4'), at('clip.mp4'), statSync(at('clip.mp4'))).finally(() =>
        rmSync(at('muted.mp4')),
      );
    },
  ],
])('%s stays until its new version is on the disk', async (name, write) => {
  const before = readFileSync(at(name));
  await onFailingDrive(write);
  expect(readFileSync(at(name)).equals(before)).toBe(true);
  expect(readdirSync(folder).sort()).toEqual(['clip.mp4', 'data.txt', 'photo.jpg']);
});

test.each(['ENOENT', 'EACCES'])(
  'a photo outlives a share that deletes it instead of replacing it (%s)',
  async (code) => {
    vi.mocked(lookAndRename).mockImplementationOnce(async (photo) => {
      rmSync(photo);
      throw Object.assign(new Error(code), { code, syscall: 'rename' });
    });
    await expect(writeMetadata(at('photo.jpg'), { title: 'New' })).rejects.toThrow(code);
    const left = readdirSync(folder).filter((name) => /^photo_\d+\.jpg$/.test(name));
    expect(left).toHaveLength(1);
    expect(await readMetadata(at(left[0]!))).toMatchObject({ title: 'New' });
    renameSync(at(left[0]!), at('photo.jpg'));
  },
);

test('a photo that is locked in Finder says so', async () => {
  vi.mocked(access).mockRejectedValueOnce(Object.assign(new Error('EPERM'), { code: 'EPERM' }));
  await expect(writeMetadata(at('photo.jpg'), { title: 'New' })).rejects.toThrow('The file is locked');
});
