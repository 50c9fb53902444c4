import type ExifReader from 'exifreader';
import { readMetadataBlocks } from './metadata-blocks';

/** What stands in a picture file itself: EXIF, IPTC and XMP tags under the reader's names, and the GPS position. */
export interface EmbeddedTags {
  exif: TagGroup;
  iptc: TagGroup;
  xmp: TagGroup;
  /** As written in the file: a camera without a fix may say 0, 0. */
  position: Coordinates | null;
  /** Of the picture itself, whatever its tags say. */
  size: { width?: number; height?: number };
  /** The file may hold texts that this reader cannot take apart, or not quickly. */
  hasMissedTexts?: boolean;
}

export type TagGroup = Partial<Record<string, TagValue>>;
export type TagValue = string | number | string[];

/**
 * The tags that are read, and what ExifTool calls them. Named one by one, since a file may hold thousands of others, some
 * of them large.
 */
export const TAG_NAMES = {
  exif: {
    ImageDescription: 'EXIF:ImageDescription',
    DateTimeOriginal: 'EXIF:DateTimeOriginal',
    DateTimeDigitized: 'EXIF:CreateDate',
    Copyright: 'EXIF:Copyright',
    Artist: 'EXIF:Artist',
    XPTitle: 'EXIF:XPTitle',
    XPKeywords: 'EXIF:XPKeywords',
  },
  iptc: {
    'Object Name': 'IPTC:ObjectName',
    Headline: 'IPTC:Headline',
    'Caption/Abstract': 'IPTC:Caption-Abstract',
    Keywords: 'IPTC:Keywords',
    Category: 'IPTC:Category',
    'Supplemental Category': 'IPTC:SupplementalCategories',
    'By-line': 'IPTC:By-line',
    'Copyright Notice': 'IPTC:CopyrightNotice',
    'Country/Primary Location Name': 'IPTC:Country-PrimaryLocationName',
    'Date Created': 'IPTC:DateCreated',
  },
  xmp: {
    title: 'XMP-dc:Title',
    Headline: 'XMP-photoshop:Headline',
    description: 'XMP-dc:Description',
    subject: 'XMP-dc:Subject',
    creator: 'XMP-dc:Creator',
    rights: 'XMP-dc:Rights',
    Country: 'XMP-photoshop:Country',
    DateCreated: 'XMP-photoshop:DateCreated',
  },
} as const;

const TAGS = {
  exif: ['ImageWidth', 'ImageLength', 'PixelXDimension', 'PixelYDimension', ...Object.keys(TAG_NAMES.exif)],
  iptc: Object.keys(TAG_NAMES.iptc),
  xmp: Object.keys(TAG_NAMES.xmp),
  gps: true,
  file: ['Image Width', 'Image Height'],
  png: ['Image Width', 'Image Height'],
  riff: ['ImageWidth', 'ImageHeight'],
} satisfies ExifReader.IncludeTagsOptions;

/** Signed decimal degrees; south and west are negative. */
export interface Coordinates {
  lat: number;
  lon: number;
}

/**
 * Null for a file that this reader does not understand: CR3, RW2, videos, damaged metadata. Fails with the file
 * system's error when the file cannot be read, and with one that has no code when it ends too early.
 */
export async function readEmbeddedTags(filePath: string): Promise<EmbeddedTags | null> {
  return tagsOfBlocks(await readMetadataBlocks(filePath));
}

/** More is mostly the XMP of a composite, which lists all that was pasted into it. Each megabyte takes long here. */
const MOST_BYTES_WITH_XMP = 512 * 1024;

export async function tagsOfBlocks(blocks: Buffer | null): Promise<EmbeddedTags | null> {
  const leavesOutXmp = blocks !== null && blocks.length > MOST_BYTES_WITH_XMP;
  const tags = await load(blocks, leavesOutXmp ? { ...TAGS, xmp: [] } : TAGS);
  if (!blocks || !tags) return null;
  const found = {
    exif: mapTags(tags.exif, exifValue),
    iptc: mapTags(tags.iptc, iptcValue),
    xmp: mapTags(tags.xmp, xmpValue),
    position: positionOf(tags),
    size: sizeOf(tags),
  };
  return { ...found, hasMissedTexts: leavesOutXmp || missesTexts(blocks.toString('latin1'), found) };
}

const XMP_TEXT = /<(?:dc|photoshop):(title|description|subject|creator|rights|Headline|Country)[\s>]/g;
/** ExifReader 4 takes XMP for UTF-8, but it may be UTF-16 or UTF-32. */
const WIDE_XMP = /r\0+d\0+f\0+:/;
/** In a PNG, where the texts themselves are not to be seen. */
const PACKED_XMP = /Raw profile type (xmp|APP1)|zTXtXML:com\.adobe\.xmp|XML:com\.adobe\.xmp\0[^\0]/;
/** The head of a title, keyword, creator, country, headline, copyright or caption; or a PNG's packed block. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the bytes of the format
const IPTC_TEXT = /\x1c\x02[\x05\x19\x50\x65\x69\x74\x78][\x00-\x07]|Raw profile type (iptc|8bim)/;

/** Not for every block that gives nothing: most cameras write one with a rating alone, and ExifTool is slow. */
function missesTexts(blocks: string, { iptc, xmp }: Pick<EmbeddedTags, 'iptc' | 'xmp'>): boolean {
  const letters = WIDE_XMP.test(blocks) ? blocks.replaceAll('\0', '') : blocks;
  return (
    [...letters.matchAll(XMP_TEXT)].some(([, name]) => xmp[name!] === undefined) ||
    (Object.keys(xmp).length === 0 && PACKED_XMP.test(blocks)) ||
    (Object.keys(iptc).length === 0 && IPTC_TEXT.test(blocks))
  );
}

/** Whether pictures of this kind can carry texts and a position; raw files are left as the camera wrote them. */
export function isTaggedPicture(name: string): boolean {
  return /\.(jpe?g|png|tiff?|webp)$/i.test(name);
}

/** The position alone, under the same rules. */
export async function readGpsPosition(filePath: string): Promise<Coordinates | null> {
  const tags = await load(await readMetadataBlocks(filePath), { gps: true });
  return tags && positionOf(tags);
}

/**
 * EXIF dates carry no zone: they are the wall clock where the camera was, taken as this machine's. Null for
 * text that is no date, such as the zeros of a camera whose clock was never set.
 */
export function parseExifDate(text: string): Date | null {
  const parts = /^\s*(\d{4}):(\d\d):(\d\d) (\d\d):(\d\d):(\d\d)/.exec(text)?.slice(1).map(Number);
  if (!parts) return null;
  const [year, month, day, hour, minute, second] = parts as [number, number, number, number, number, number];
  const date = new Date(year, month - 1, day, hour, minute, second);
  const isRealDay = year >= 100 && date.getMonth() === month - 1 && date.getDate() === day;
  return isRealDay ? date : null;
}

async function load(
  blocks: Buffer | null,
  includeTags: ExifReader.IncludeTagsOptions,
): Promise<ExifReader.ExpandedTags | null> {
  if (!blocks) return null;
  // Only now: the start of the program is quicker without it.
  const { default: reader } = await import('exifreader');
  try {
    // Asynchronous, because texts in a PNG may be compressed.
    return await reader.load(blocks, { expanded: true, async: true, includeTags });
  } catch (error) {
    return error instanceof reader.errors.MetadataMissingError ? {} : null;
  }
}

function positionOf({ gps }: ExifReader.ExpandedTags): Coordinates | null {
  const { Latitude: lat, Longitude: lon } = gps ?? {};
  return Number.isFinite(lat) && Number.isFinite(lon) ? { lat: lat!, lon: lon! } : null;
}

/** JPEG, PNG and WebP each have it in a place of their own. */
function sizeOf({ file, pngFile, riff }: ExifReader.ExpandedTags): EmbeddedTags['size'] {
  const frame = file ?? pngFile;
  return {
    width: (frame?.['Image Width'] ?? riff?.ImageWidth)?.value,
    height: (frame?.['Image Height'] ?? riff?.ImageHeight)?.value,
  };
}

interface ReaderTag {
  value: unknown;
  description?: unknown;
  attributes?: Record<string, string>;
}

function mapTags(group: object | undefined, toValue: (tag: ReaderTag) => TagValue): TagGroup {
  return Object.fromEntries(
    Object.entries(group ?? {})
      .filter(([, tag]) => typeof tag === 'object' && tag !== null)
      .map(([name, tag]) => [name, toValue(tag)]),
  );
}

function exifValue({ value, description }: ReaderTag): TagValue {
  if (typeof value === 'number') return value;
  // A text ends at its first NUL. What follows is left over from the camera's memory, and ExifReader 4 joins it on.
  const isText = Array.isArray(value) && value.some((piece) => typeof piece === 'string');
  return String((isText ? value[0] : description) ?? '').split('\0')[0]!;
}

/** A tag that stands more than once in the file comes as a list. */
function iptcValue(tag: ReaderTag | ReaderTag[]): TagValue {
  return Array.isArray(tag) ? tag.map(textOf) : textOf(tag);
}

function xmpValue(tag: ReaderTag): TagValue {
  if (!Array.isArray(tag.value)) return textOf(tag);
  const items = tag.value as ReaderTag[];
  const isTranslated = items.some((item) => item.attributes?.lang !== undefined);
  if (!isTranslated) return items.map(textOf);
  return textOf(items.find((item) => item.attributes?.lang === 'x-default') ?? items[0]!);
}

function textOf({ value, description }: ReaderTag): string {
  return String(description ?? value ?? '');
}
