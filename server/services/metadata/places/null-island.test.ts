import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, expect, it } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { getExifTool, shutdownExifTool } from '../../media/exiftool-client';
import { probeSourceRoot } from '../../sources/source-probe';
import { addWorkspace, invalidateSourceRoots } from '../../sources/workspaces';
import { closeDatabase } from '../../storage/database';
import { getSetting } from '../../storage/settings';
import { emptyMetadata } from '../embedded/embedded-import';
import { saveNote } from '../embedded/write-notes';
import { getEditableMetadata, saveMetadataCache } from '../metadata-index';
import { repairNullIslandCountries } from './null-island';

let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'corvalo-null-island-'));
  openMemoryDatabase();
});

afterEach(() => {
  closeDatabase();
  rmSync(home, { recursive: true, force: true });
});

afterAll(() => shutdownExifTool());

async function photo(
  path: string,
  position?: [lat: number, lon: number],
  country = 'Ghana',
): Promise<string> {
  const file = join(home, path);
  await sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } }).toFile(file);
  if (position) {
    const [lat, lon] = position;
    const tags = { GPSLatitude: lat, GPSLatitudeRef: 'N', GPSLongitude: lon, GPSLongitudeRef: 'E' };
    await getExifTool().write(file, tags, ['-overwrite_original']);
  }
  saveMetadataCache(file, 5, { ...emptyMetadata(), country });
  return file;
}

// Fresh at the time it was saved with: the repair must not make the next read import the file again.
const countryOf = (file: string) => getEditableMetadata(file, 5)?.country;
const isDone = () => getSetting('nullIslandCountryRepairDone') === 'true';
const PAIR = 'gps-location: Takoradi, Ghana\ngps-keywords: Takoradi\n';

it('clears only what came from the position 0, 0', async () => {
  for (const folder of ['A', 'B', 'C']) mkdirSync(join(home, folder));
  writeFileSync(join(home, 'A', 'data.txt'), PAIR);
  writeFileSync(join(home, 'B', 'data.txt'), PAIR.replace(': Takoradi\n', ': Harbour\n'));
  writeFileSync(join(home, 'C', 'data.txt'), PAIR);
  const files = [
    await photo('A/1.jpg', [0, 0]),
    await photo('A/2.jpg', [0, 0]),
    await photo('B/1.jpg', [0, 0]),
    await photo('C/real.jpg', [4.9, 1.7]),
    await photo('C/typed.jpg'),
    await photo('C/other.jpg', [0, 0], 'Peru'),
    await photo('C/deleted.jpg', [0, 0]),
    await photo('C/unwritten.jpg', [0, 0]),
  ];
  saveNote({ path: files.at(-1)!, fields: ['country'] });
  rmSync(join(home, 'C', 'deleted.jpg'));

  expect(await repairNullIslandCountries()).toEqual({ cleared: 3, skipped: 0 });
  expect(files.map(countryOf)).toEqual(['', '', '', 'Ghana', 'Ghana', 'Peru', 'Ghana', 'Ghana']);
  const hints = ['A', 'B', 'C'].map((folder) => readFileSync(join(home, folder, 'data.txt'), 'utf8'));
  expect(hints).toEqual(['', PAIR.replace(': Takoradi\n', ': Harbour\n'), PAIR]);
  expect(isDone()).toBe(true);

  await photo('A/late.jpg', [0, 0]);
  expect(await repairNullIslandCountries()).toEqual({ cleared: 0, skipped: 0 });
});

it('waits for a drive that is away, even when it went a moment ago', async () => {
  const drive = join(home, 'Drive');
  mkdirSync(drive);
  const file = await photo('Drive/1.jpg', [0, 0]);
  addWorkspace(drive);
  invalidateSourceRoots();
  expect(await probeSourceRoot(drive)).toBe('ok');
  renameSync(drive, `${drive}-away`);
  expect(await repairNullIslandCountries()).toEqual({ cleared: 0, skipped: 1 });
  expect(isDone()).toBe(false);

  renameSync(`${drive}-away`, drive);
  await probeSourceRoot(drive, { fresh: true });
  expect(await repairNullIslandCountries()).toEqual({ cleared: 1, skipped: 0 });
  expect([countryOf(file), isDone()]).toEqual(['', true]);
});
