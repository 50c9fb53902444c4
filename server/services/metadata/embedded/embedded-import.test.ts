import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ExifTool } from 'exiftool-vendored';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { ImageMetadata } from '../../../../common/library/records';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { closeDatabase, getDb } from '../../storage/database';
import { patchMetadata } from '../metadata-edits';
import { getCachedMetadataAny, getEditableMetadata, saveMetadataCache } from '../metadata-index';
import { emptyMetadata, parseMetadataFromFile, readMetadata, readMetadataGroup } from './embedded-import';
import { readEmbeddedTags } from './embedded-tags';

const exiftool = new ExifTool();
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'embedded-import-'));
  openMemoryDatabase();
});

afterEach(() => {
  closeDatabase();
  rmSync(home, { recursive: true, force: true });
});

afterAll(() => exiftool.end());

async function picture(name: string, tags: Record<string, string | string[] | number> = {}): Promise<string> {
  const path = join(home, name);
  await sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } }).toFile(path);
  if (Object.keys(tags).length > 0) {
    await exiftool.write(path, tags, { writeArgs: ['-overwrite_original', '-codedcharacterset=utf8'] });
  }
  return path;
}

const position = (lat: number, lon: number) => ({
  'EXIF:GPSLatitude': Math.abs(lat),
  'EXIF:GPSLatitudeRef': lat < 0 ? 'S' : 'N',
  'EXIF:GPSLongitude': Math.abs(lon),
  'EXIF:GPSLongitudeRef': lon < 0 ? 'W' : 'E',
});

describe('what a file says', () => {
  it.each(['jpg', 'png', 'webp', 'tiff'])('is found wherever a .%s keeps it', async (ext) => {
    const path = await picture(`a.${ext}`, {
      'XMP-dc:Title': 'Café "am" Platz',
      'XMP-dc:Subject': ['sea', 'día'],
      'XMP-dc:Creator': ['Ann', 'Bob'],
      'EXIF:ImageDescription': 'Two\nlines',
      'EXIF:DateTimeOriginal': '2025:11:23 14:03:00',
      'EXIF:Copyright': 'Ann',
      'EXIF:ExifImageWidth': 64,
      'EXIF:ExifImageHeight': 48,
      ...position(-33.92, 18.42),
    });
    const metadata = await parseMetadataFromFile(path);
    expect(metadata).toEqual({
      ...emptyMetadata(),
      title: 'Café am Platz',
      description: 'Two lines',
      keywords: ['sea', 'día'],
      creator: 'Ann,Bob',
      copyright: 'Ann',
      country: 'South Africa',
      width: 64,
      height: 48,
      dateCreated: new Date(2025, 10, 23, 14, 3).toString(),
    });
    expect(metadata.dateCreated).toMatch(/^Sun Nov 23 2025 14:03:00 GMT[+-]\d{4} \(.+\)$/);
  });

  it.each<[string, Record<string, string | string[]>, Partial<ImageMetadata>]>([
    ['"None" is no title', { 'IPTC:ObjectName': 'None', 'XMP-dc:Title': 'Real' }, { title: 'Real' }],
    ['IPTC goes before XMP', { 'IPTC:ObjectName': 'Größe', 'XMP-dc:Title': 'x' }, { title: 'Größe' }],
    [
      'XMP where IPTC only lacks its letters, also in two lines',
      { 'IPTC:Caption-Abstract': 'Hafen\rFoto: J?rg', 'XMP-dc:Description': 'Hafen\nFoto: Jörg' },
      { description: 'Hafen Foto: Jörg' },
    ],
    [
      'a translated title has one that counts',
      { 'XMP-dc:Title-de': 'Meer', 'XMP-dc:Title': 'Sea' },
      { title: 'Sea' },
    ],
    [
      'an empty caption is a caption',
      { 'IPTC:Caption-Abstract^': '', 'EXIF:ImageDescription': 'camera' },
      { description: '' },
    ],
    [
      'a description that the camera left blank is none',
      { 'EXIF:ImageDescription': '   ', 'XMP-dc:Description': 'Typed' },
      { description: 'Typed' },
    ],
    [
      'author and rights, also where cameras do not write them',
      { 'IPTC:By-line': 'Ann', 'XMP-dc:Rights': '© Ann', 'EXIF:Copyright': ' ' },
      { creator: 'Ann', copyright: '© Ann' },
    ],
    [
      'one text of keywords is split',
      { 'IPTC:Keywords': ' sea , sky;; sun\nsand ' },
      { keywords: ['sea', 'sky', 'sun', 'sand'] },
    ],
    [
      'what a drone notes as keywords is none',
      { 'EXIF:XPKeywords': 'v01.09.1759;1.3.0;v1.0.0' },
      { keywords: [] },
    ],
    ['keywords of a list are not', { 'IPTC:Keywords': ['a, b', 'c'] }, { keywords: ['a, b', 'c'] }],
    [
      'categories and country',
      { 'IPTC:Category': 'SPO', 'IPTC:SupplementalCategories': ['nature', 'Sky'], 'XMP:Country': 'Peru' },
      { category: 'Sports/Recreation', category2: 'Nature', country: 'Peru' },
    ],
    [
      'a code of the press is no category',
      { 'IPTC:Category': 'POL', 'IPTC:SupplementalCategories': ['Soccer'] },
      { category: '', category2: '' },
    ],
    ['a clock that was never set', { 'EXIF:DateTimeOriginal': '0000:00:00 00:00:00' }, { dateCreated: null }],
  ])('%s', async (_case, tags, expected) => {
    expect(await parseMetadataFromFile(await picture('a.jpg', tags))).toMatchObject(expected);
  });

  it.each([
    ['the position of a camera without a fix', position(0, 0), ''],
    ['Hong Kong', position(22.3193, 114.1694), 'Hong Kong'],
    ['a country in words', { ...position(22.3193, 114.1694), 'XMP:Country': 'China' }, 'China'],
  ])('country of %s', async (_case, tags, country) => {
    expect((await parseMetadataFromFile(await picture('a.jpg', tags))).country).toBe(country);
  });

  it.each([
    ['jpg', {}],
    ['png', {}],
    ['tiff', {}],
    ['webp', {}],
    ['webp', { lossless: true }],
  ])('the size of a .%s without tags is that of the picture %o', async (ext, options) => {
    const path = join(home, `a.${ext}`);
    const image = sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } });
    await (ext === 'webp' ? image.webp(options) : image).toFile(path);
    expect(await parseMetadataFromFile(path)).toEqual({ ...emptyMetadata(), width: 64, height: 48 });
  });

  it('comes from ExifTool where its XMP is megabytes: our own reader would hold everybody up', async () => {
    const path = await picture('composite.jpg');
    const tags: Record<string, string | string[]> = {
      'XMP-photoshop:DocumentAncestors': Array.from({ length: 20 }, (_, at) => `${at}`.padEnd(100_000, '-')),
      'XMP-dc:Subject': ['sea', 'día'],
      'XMP-dc:Description-de': 'Am Meer',
      'XMP-photoshop:DateCreated': '2020:01:02',
      'IPTC:ObjectName': 'München',
    };
    // The file does not say that its IPTC is UTF-8, and ExifTool would take that for Latin letters.
    await exiftool.write(path, tags, { writeArgs: ['-overwrite_original', '-charset', 'iptc=utf8'] });
    expect((await readEmbeddedTags(path))?.xmp).toEqual({});
    expect(await parseMetadataFromFile(path)).toMatchObject({
      title: 'München',
      description: 'Am Meer',
      keywords: ['sea', 'día'],
      dateCreated: '2020-01-02',
      width: 64,
    });
  });

  it('is nothing for files that are damaged, of another kind or gone', async () => {
    for (const [name, content] of [
      ['text.jpg', 'not a picture at all'],
      ['cut.jpg', Buffer.from('ffd8ffe1ffff45786966000049492a00ffffffff', 'hex')],
      ['loop.tif', Buffer.from('49492a00080000000100698704000100000008000000', 'hex')],
      ['empty.jpg', ''],
    ] as const) {
      writeFileSync(join(home, name), content);
      expect(await readMetadata(join(home, name)), name).toMatchObject(emptyMetadata());
    }
    expect(await readMetadata(join(home, 'gone.jpg'))).toEqual(emptyMetadata());
  });
});

describe('reading through the index', () => {
  it('imports a file once, and later takes only its facts', async () => {
    const path = await picture('a.jpg', { 'XMP-dc:Title': 'First', 'EXIF:ExifImageWidth': 64 });
    const first = await readMetadata(path);
    const { mtimeMs } = statSync(path);
    expect(getEditableMetadata(path, mtimeMs)).toEqual(first);
    expect(first).toMatchObject({ title: 'First', width: 64 });

    writeFileSync(path, 'unreadable now, but nobody looks');
    utimesSync(path, 1, mtimeMs / 1000 - 1);
    expect(await readMetadata(path)).toEqual(first);

    await picture('a.jpg', { 'XMP-dc:Title': 'Second', 'XMP-photoshop:DateCreated': '2020:01:02' });
    utimesSync(path, new Date(), new Date(Date.now() + 5000));
    expect(await readMetadata(path)).toEqual({ ...first, dateCreated: '2020-01-02' });
    expect(getEditableMetadata(path, statSync(path).mtimeMs)).toEqual({
      ...first,
      dateCreated: '2020-01-02',
    });
  });

  it('gives a file that cannot be parsed a row, and a missing one none', async () => {
    const path = join(home, 'clip.mp4');
    writeFileSync(path, 'no video');
    expect(await readMetadata(path)).toMatchObject(emptyMetadata());
    expect(getCachedMetadataAny(path)).toEqual(emptyMetadata());
    expect(await readMetadata(join(home, 'gone.jpg'))).toEqual(emptyMetadata());
    expect(getCachedMetadataAny(join(home, 'gone.jpg'))).toBeNull();
  });

  it('never overwrites what the user saves while a read is under way', async () => {
    const path = await picture('a.jpg', { 'XMP-dc:Title': 'From the file' });
    const reading = readMetadata(path);
    saveMetadataCache(path, 1, { ...emptyMetadata(), title: 'By hand' });
    await reading;
    expect(getCachedMetadataAny(path)?.title).toBe('By hand');
  });

  it('answers although storing fails', async () => {
    const path = await picture('a.jpg', { 'XMP-dc:Title': 'Title' });
    getDb().exec(
      `CREATE TRIGGER full BEFORE INSERT ON image_metadata BEGIN SELECT RAISE(ABORT, 'full'); END`,
    );
    expect((await readMetadata(path)).title).toBe('Title');
    expect(getCachedMetadataAny(path)).toBeNull();
  });

  it.skipIf(process.platform === 'win32')(
    'reads and edits photos without waiting for a drive that hangs',
    async () => {
      const path = await picture('a.jpg', { 'XMP-dc:Title': 'Title' });
      const hanging = join(home, 'hanging.jpg');
      execFileSync('mkfifo', [hanging]);
      for (const known of [path, hanging]) saveMetadataCache(known, 1, emptyMetadata());
      const [[late]] = await Promise.all([
        readMetadataGroup([hanging], { timeoutMs: 5000 }),
        patchMetadata([path, hanging], { mature: true }),
      ]);
      expect(late).toBeNull();
      expect(getCachedMetadataAny(path)).toMatchObject({ title: 'Title', mature: true });
      expect(getCachedMetadataAny(hanging)?.mature).toBe(true);
      writeFileSync(hanging, 'lets the reader go');
    },
  );
});
