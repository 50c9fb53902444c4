import { mkdtempSync, rmSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { getExifTool, shutdownExifTool } from '../../media/exiftool-client';
import { closeDatabase } from '../../storage/database';
import { writeMetadata } from './exiftool-writer';

vi.mock('node:fs/promises', { spy: true });

const folder = mkdtempSync(join(tmpdir(), 'corvalo-virtual-'));
const photo = join(folder, 'a.jpg');

beforeAll(async () => {
  openMemoryDatabase();
  await sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } }).toFile(photo);
});

afterAll(async () => {
  await shutdownExifTool();
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

it('writes on a drive that cannot tell where a path leads', async () => {
  const refuse = (code: string) =>
    vi.mocked(realpath).mockRejectedValue(Object.assign(new Error(`${code}: realpath`), { code }));
  refuse('EISDIR');
  await writeMetadata(photo, { title: 'Harbour' });
  expect((await getExifTool().read(photo)).Title).toBe('Harbour');
  refuse('ELOOP');
  await expect(writeMetadata(photo, { title: 'Sea' })).rejects.toThrow('ELOOP');
});
