import { mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { fileLocksFree } from '../../../lib/turns/file-lock';
import { getExifTool, shutdownExifTool } from '../../media/exiftool-client';
import { closeDatabase } from '../../storage/database';
import { patchMetadata } from '../metadata-edits';
import { getCachedMetadataAny } from '../metadata-index';
import {
  emptyMetadata,
  parseMetadataFromFile,
  readMetadataGroup,
  readMetadataToEdit,
} from './embedded-import';
import { resumeFileUpdates, stopFileUpdates } from './file-updates';

let folder: string;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-formats-'));
  openMemoryDatabase();
});

afterAll(async () => {
  await stopFileUpdates();
  await shutdownExifTool();
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

/** The smallest files that ExifTool takes for the real thing. */
const picture = () => sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } });
const tiff = () => picture().tiff().toBuffer();

async function olympus(): Promise<Buffer> {
  const bytes = await tiff();
  bytes.write('IIRO');
  return bytes;
}

/** Boxes like those of a video. */
function canonBoxes(): Buffer {
  const box = (type: string, ...content: (Buffer | string)[]) => {
    const bytes = Buffer.concat([type, ...content].map((part) => Buffer.from(part as string, 'latin1')));
    const size = Buffer.alloc(4);
    size.writeUInt32BE(bytes.length + 4);
    return Buffer.concat([size, bytes]);
  };
  const canon = Buffer.from('85c0b687820f11e08111f4ce462b6a48', 'hex');
  const version = box('CNCV', 'CanonCR3_001/00.09.00/00.00.00');
  return Buffer.concat([
    box('ftyp', 'crx \0\0\0\x01crx isom'),
    box('moov', box('uuid', canon, version)),
    box('mdat', Buffer.alloc(64)),
  ]);
}

type Entry = [tag: number, value: number | Buffer];

/** One directory, and after it what its entries point to. Numbers are written as 32 bits. */
function directory(magic: string, entries: Entry[]): Buffer {
  const head = Buffer.alloc(8 + 2 + entries.length * 12 + 4);
  head.write(magic, 'latin1');
  head.writeUInt32LE(8, 4);
  head.writeUInt16LE(entries.length, 8);
  const data: Buffer[] = [head];
  for (const [index, [tag, value]] of entries.entries()) {
    const at = 10 + index * 12;
    const isNumber = typeof value === 'number';
    head.writeUInt16LE(tag, at);
    head.writeUInt16LE(isNumber ? 4 : 7, at + 2);
    head.writeUInt32LE(isNumber ? 1 : value.length, at + 4);
    head.writeUInt32LE(isNumber ? value : Buffer.concat(data).length, at + 8);
    if (!isNumber) data.push(value);
  }
  return Buffer.concat(data);
}

/** The photo's date stands in the preview inside, and its size is what the borders of the sensor leave. */
async function panasonic(): Promise<Buffer> {
  const preview = await picture().jpeg().toBuffer();
  const rawData = 8 + 2 + 8 * 12 + 4 + preview.length;
  const borders: Entry[] = [4, 8, 52, 72].map((value, index) => [4 + index, value]);
  const pixels: Entry[] = [
    [0x111, 0xffffffff],
    [0x117, 0],
    [0x118, rawData],
  ];
  return Buffer.concat([
    directory('IIU\0', [...borders, [0x2e, preview], ...pixels]),
    Buffer.from('<Dummy raw image data>'),
  ]);
}

it.each([
  ['tif', tiff],
  ['dng', tiff],
  ['nef', tiff],
  ['arw', tiff],
  ['cr2', tiff],
  ['cr3', async () => canonBoxes()],
  ['orf', olympus],
  ['rw2', panasonic],
  ['raw', panasonic],
  ['png', () => picture().png().toBuffer()],
  ['webp', () => picture().webp().toBuffer()],
])('what a .%s says comes into the index', async (ext, make) => {
  const path = join(folder, `a.${ext}`);
  writeFileSync(path, await make());
  const tags = {
    'XMP-dc:Title': '2.50',
    'XMP-dc:Description': 'Über "allem"',
    'XMP-dc:Subject': ['sea', 'a, b'],
    'XMP-dc:Creator': ['Ann', 'Bob'],
    'EXIF:DateTimeOriginal': '2025:11:23 14:03:00',
    'EXIF:GPSLatitude': '12.05',
    'EXIF:GPSLatitudeRef': 'S',
    'EXIF:GPSLongitude': '77.04',
    'EXIF:GPSLongitudeRef': 'W',
    ...(ext === 'cr3' && { 'EXIF:ImageWidth': '64', 'EXIF:ImageHeight': '48' }),
  };
  await getExifTool().write(path, tags, ['-overwrite_original']);
  expect(await parseMetadataFromFile(path)).toEqual({
    ...emptyMetadata(),
    title: '2.50',
    description: 'Über allem',
    keywords: ['sea', 'a, b'],
    creator: 'Ann,Bob',
    country: 'Peru',
    width: 64,
    height: 48,
    dateCreated: new Date(2025, 10, 23, 14, 3).toString(),
  });
});

it.each(['jpg', 'webp', 'tif'])('a .%s whose XMP is in UTF-16 has its texts', async (ext) => {
  const xmp = `<?xpacket begin="\ufeff" id="W5M0MpCehiHzreSzNTczkc9d"?><x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
    <rdf:Description rdf:about="" xmlns:dc="http://purl.org/dc/elements/1.1/">
    <dc:title><rdf:Alt><rdf:li xml:lang="x-default">香港 at night</rdf:li></rdf:Alt></dc:title>
    </rdf:Description></rdf:RDF></x:xmpmeta><?xpacket end="w"?>`;
  const [path, block] = [join(folder, `utf16.${ext}`), join(folder, 'utf16.xmp')];
  await picture().toFile(path);
  writeFileSync(block, Buffer.from(xmp, 'utf16le').swap16());
  await getExifTool().write(path, {}, ['-overwrite_original', `-XMP<=${block}`]);
  expect((await parseMetadataFromFile(path)).title).toBe('香港 at night');
});

it('a PNG from a program that packs its XMP as a plain text has its texts', async () => {
  const path = join(folder, 'packed.png');
  const xmp = `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
    <rdf:Description rdf:about="" xmlns:dc="http://purl.org/dc/elements/1.1/">
    <dc:title><rdf:Alt><rdf:li xml:lang="x-default">Harbour</rdf:li></rdf:Alt></dc:title>
    </rdf:Description></rdf:RDF></x:xmpmeta>`;
  await picture().withXmp(xmp).toFile(path);
  expect((await parseMetadataFromFile(path)).title).toBe('Harbour');
});

it('the size of a raw file is not that of the preview at its beginning', async () => {
  const [kind, width, height, otherImages] = [0xfe, 0x100, 0x101, 0x14a];
  const preview: Entry[] = [
    [kind, 1],
    [width, 16],
    [height, 12],
    [otherImages, 62],
  ];
  const photo: Entry[] = [
    [kind, 0],
    [width, 64],
    [height, 48],
  ];
  const path = join(folder, 'preview.nef');
  writeFileSync(path, Buffer.concat([directory('II*\0', preview), directory('', photo).subarray(8)]));
  expect(await parseMetadataFromFile(path)).toEqual({ ...emptyMetadata(), width: 64, height: 48 });
});

it('a BMP, which can hold no texts, has its size', async () => {
  const path = join(folder, 'a.bmp');
  const head = '424d7600000000000000360000002800000040000000300000000100180000000000';
  writeFileSync(path, Buffer.concat([Buffer.from(head, 'hex'), Buffer.alloc(100)]));
  expect(await readMetadataToEdit(path)).toMatchObject({ ...emptyMetadata(), width: 64, height: 48 });
  writeFileSync(path, '');
  expect(await parseMetadataFromFile(path)).toEqual(emptyMetadata());
});

it.each([
  ['jpg', () => picture().jpeg().toBuffer()],
  ['png', () => picture().png().toBuffer()],
  ['webp', () => picture().webp().toBuffer()],
  ['tif', tiff],
  ['cr3', async () => canonBoxes()],
])('a .%s that is still being copied is not taken for one without texts', async (ext, make) => {
  const path = join(folder, `copy.${ext}`);
  writeFileSync(path, await make());
  const texts: Record<string, string | string[]> = {
    'XMP-dc:Title': 'Old',
    'XMP-dc:Description': 'Embedded',
    'XMP-dc:Subject': ['sea', 'sky'],
    ...(ext === 'cr3' && { 'EXIF:ImageWidth': '64', 'EXIF:ImageHeight': '48' }),
  };
  await getExifTool().write(path, texts, ['-overwrite_original']);
  const whole = readFileSync(path);

  for (const length of [12, whole.indexOf('Embedded')]) {
    writeFileSync(path, whole.subarray(0, length));
    await readMetadataGroup([path]);
    expect(getCachedMetadataAny(path)).toBeNull();
    await expect(readMetadataToEdit(path)).rejects.toThrow(`copy.${ext} cannot be read`);
    await expect(patchMetadata([path], { title: 'New' })).rejects.toThrow(`copy.${ext} cannot be read`);
  }

  writeFileSync(path, whole);
  await patchMetadata([path], { title: 'New' });
  await fileLocksFree();
  expect(await parseMetadataFromFile(path)).toMatchObject({
    title: 'New',
    description: 'Embedded',
    keywords: ['sea', 'sky'],
  });
});

it('an empty file can be edited with others, and is imported when it has content', async () => {
  const [path, whole] = [join(folder, 'empty.jpg'), join(folder, 'whole.jpg')];
  await picture().toFile(whole);
  await getExifTool().write(whole, { Title: 'Old', Subject: ['sea'] }, ['-overwrite_original']);
  const content = readFileSync(whole);
  writeFileSync(path, '');
  expect(await readMetadataToEdit(path)).toMatchObject(emptyMetadata());
  expect(await patchMetadata([path, whole], { title: 'New' })).toHaveLength(2);
  await fileLocksFree();
  expect(readFileSync(path)).toHaveLength(0);

  // A copy ends by taking the time of its original, which is older than the row.
  writeFileSync(path, content);
  utimesSync(path, 1e9, 1e9);
  const merged = { title: 'New', keywords: ['sea'], width: 64 };
  expect(await readMetadataToEdit(path)).toMatchObject(merged);
  await resumeFileUpdates();
  await vi.waitFor(async () => expect(await parseMetadataFromFile(path)).toMatchObject(merged), 60_000);
});
