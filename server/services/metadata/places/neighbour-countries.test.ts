import { mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, expect, it } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { getExifTool, shutdownExifTool } from '../../media/exiftool-client';
import { closeDatabase, getDb } from '../../storage/database';
import { emptyMetadata } from '../embedded/embedded-import';
import { saveNote } from '../embedded/write-notes';
import { getEditableMetadata, saveMetadataCache } from '../metadata-index';
import { repairNeighbourCountries } from './neighbour-countries';

let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'corvalo-neighbours-'));
  openMemoryDatabase();
});

afterEach(() => {
  closeDatabase();
  rmSync(home, { recursive: true, force: true });
});

afterAll(() => shutdownExifTool());

const NICE = { GPSLatitude: 43.6951, GPSLatitudeRef: 'N', GPSLongitude: 7.2655, GPSLongitudeRef: 'E' };

async function photo(name: string, country: string, tags: Record<string, string | number>): Promise<string> {
  const file = join(home, name);
  await sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } }).toFile(file);
  if (Object.keys(tags).length > 0) await getExifTool().write(file, tags, ['-overwrite_original']);
  saveMetadataCache(file, 5, { ...emptyMetadata(), country });
  return file;
}

const countryOf = (file: string) => getEditableMetadata(file)?.country;
const mark = () => getDb().exec('UPDATE image_metadata SET doubts_country = 1');

it('corrects the country of a neighbour once, and no other', async () => {
  const files = [
    await photo('false.jpg', 'Monaco', NICE),
    await photo('named.jpg', 'Monaco', { ...NICE, 'XMP-photoshop:Country': 'Monaco' }),
    await photo('far.jpg', 'Peru', NICE),
    await photo('typed.jpg', 'Monaco', {}),
    await photo('saved.jpg', 'France', NICE),
    await photo('away.jpg', 'Monaco', NICE),
    await photo('unwritten.jpg', 'Monaco', NICE),
  ];
  mark();
  const [corrected, , , , saved, away] = files as [string, string, string, string, string, string];
  saveNote({ path: files.at(-1)!, fields: ['country'] });
  saveMetadataCache(saved, 5, { ...emptyMetadata(), country: 'Monaco' });
  renameSync(away, `${away}.gone`);
  await repairNeighbourCountries();
  expect(files.map(countryOf)).toEqual(['France', 'Monaco', 'Peru', 'Monaco', 'Monaco', 'Monaco', 'Monaco']);

  renameSync(`${away}.gone`, away);
  saveMetadataCache(corrected, 5, { ...emptyMetadata(), country: 'Monaco' });
  await repairNeighbourCountries();
  expect([countryOf(corrected), countryOf(away)]).toEqual(['Monaco', 'France']);
});
