import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { openMemoryDatabase } from '../../../../../tests/memory-database';
import { getExifTool, shutdownExifTool } from '../../../media/exiftool-client';
import { closeDatabase } from '../../../storage/database';
import { parseMetadataFromFile } from '../embedded-import';
import { writeMetadata } from '../exiftool-writer';

let folder: string;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-copies-'));
  openMemoryDatabase();
});

afterAll(async () => {
  await shutdownExifTool();
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

async function picture(name: string, tags: Record<string, string | string[]>): Promise<string> {
  const path = join(folder, name);
  await sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } }).toFile(path);
  await getExifTool().write(path, tags, ['-overwrite_original', '-codedcharacterset=utf8', '-m']);
  return path;
}

const textsOf = async (path: string) => {
  const { title, description, keywords, copyright, creator } = await parseMetadataFromFile(path);
  return { title, description, keywords, copyright: copyright ?? '', creator: creator ?? '' };
};

const LONG = `Alter Hafen, ${'sehr '.repeat(30)}groß`;

/** As other programs write the same texts, cut or whole. */
const EVERYWHERE = {
  'IPTC:ObjectName': LONG.slice(0, 64),
  'IPTC:Headline': LONG,
  'XMP-photoshop:Headline': LONG,
  'XMP-dc:Title': LONG,
  'EXIF:XPTitle': LONG,
  'IPTC:Caption-Abstract': 'Der Hafen\r\rFoto: Jörg',
  'XMP-dc:Description': 'Der Hafen\n\nFoto: Jörg',
  'EXIF:ImageDescription': 'Der Hafen\n\nFoto: Jörg',
  'IPTC:Keywords': ['hafen', 'meer'],
  'XMP-dc:Subject': ['hafen', 'meer'],
  'EXIF:XPKeywords': 'hafen;meer',
  'IPTC:CopyrightNotice': '© Jörg',
  'XMP-dc:Rights': '© Jörg',
  'EXIF:Copyright': '© Jörg',
  'IPTC:By-line': 'Jörg',
  'XMP-dc:Creator': 'Jörg',
  'EXIF:Artist': 'Jörg',
};

it.each(['jpg', 'png', 'webp', 'tiff'])('no old text comes back from a .%s', async (ext) => {
  const path = await picture(`all.${ext}`, EVERYWHERE);
  const description = 'Der Hafen Foto: Jörg';
  expect(await textsOf(path)).toMatchObject({ title: LONG, description, copyright: '© Jörg' });
  const changed = {
    title: '香港 😀 &amp;',
    description: 'Größe & 日落',
    keywords: ['香港', 'día'],
    copyright: '© 陳',
    creator: 'Ñ',
  };
  await writeMetadata(path, changed);
  expect(await textsOf(path)).toEqual(changed);
  const empty = { title: '', description: '', keywords: [], copyright: '', creator: '' };
  await writeMetadata(path, empty);
  expect(await textsOf(path)).toEqual(empty);
});

it('leaves other texts in these tags, and those that no edit is about', async () => {
  const own = {
    'IPTC:Headline': 'Harbour News',
    'EXIF:ImageDescription': 'CAMERA',
    'EXIF:XPKeywords': 'album',
    'EXIF:Copyright': 'Ann',
  };
  const path = await picture('own.jpg', {
    ...own,
    'IPTC:ObjectName': 'Harbour',
    'IPTC:Caption-Abstract': 'The harbour',
    'IPTC:Keywords': ['sea', 'ship'],
  });
  await writeMetadata(path, { title: 'New', description: 'New', keywords: ['new'] });
  expect({ ...(await getExifTool().read(path, ['-G0'])) }).toMatchObject({
    ...own,
    'IPTC:ObjectName': 'New',
  });
});
