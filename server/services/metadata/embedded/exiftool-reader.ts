import { getExifTool } from '../../media/exiftool-client';
import { type EmbeddedTags, TAG_NAMES, type TagGroup, type TagValue } from './embedded-tags';

/*
 * Reads with ExifTool what our own reader does not know, such as CR3 and RW2. It takes some ten milliseconds a file
 * instead of one, but knows every format.
 */

const SIZE = 'Composite:ImageSize';
const LATITUDE = 'Composite:GPSLatitude';
const LONGITUDE = 'Composite:GPSLongitude';
const ERROR = 'ExifTool:Error';
const WARNING = 'ExifTool:Warning';

const READ_ARGS = [
  '-G0',
  // Else a title of digits would come as a number, without its zeros at the end.
  ...['-api', 'StructFormat=JSONQ'],
  ...Object.values(TAG_NAMES).flatMap((names) => Object.values(names).map((name) => `-${name}`)),
  // Some programs write these in a named language alone.
  ...['Title', 'Description', 'Rights'].map((name) => `-XMP-dc:${name}-*`),
  ...[SIZE, `${LATITUDE}#`, `${LONGITUDE}#`, ERROR, WARNING].map((name) => `-${name}`),
];

/**
 * Fails for a file that nobody can make sense of. Also for one that is cut off and has no texts: it may be a copy that
 * is still under way, with its texts in the part that is missing.
 */
export async function readTagsWithExifTool(
  filePath: string,
  { isCutOff = false } = {},
): Promise<EmbeddedTags> {
  const answer = await getExifTool().readRaw(filePath, { readArgs: READ_ARGS, useMWG: false });
  const found: RawTags = { ...answer };
  const iptc = pick(found, TAG_NAMES.iptc);
  const xmp = pick(found, TAG_NAMES.xmp);
  const hasTexts = Object.keys({ ...iptc, ...xmp }).length > 0;
  if (found[ERROR]) throw new Error(toText(found[ERROR]));
  if (!hasTexts && (isCutOff || /truncated|format error/i.test(toText(found[WARNING])))) {
    throw new Error('The file ends too early');
  }

  const [width, height] = toText(found[SIZE]).split('x').map(Number);
  const [lat, lon] = [found[LATITUDE], found[LONGITUDE]].map((degrees) => Number.parseFloat(toText(degrees)));
  return {
    exif: pick(found, TAG_NAMES.exif),
    iptc: { ...iptc, 'Date Created': toIsoDate(iptc['Date Created']) },
    xmp: { ...xmp, DateCreated: toIsoDate(xmp.DateCreated) },
    position: Number.isFinite(lat) && Number.isFinite(lon) ? { lat: lat!, lon: lon! } : null,
    size: width && height ? { width, height } : {},
  };
}

type RawTags = Partial<Record<string, unknown>>;

function pick(found: RawTags, names: Record<string, string>): TagGroup {
  const group: TagGroup = {};
  for (const [name, tag] of Object.entries(names)) {
    // The answer names only the family of a group.
    const key = tag.replace(/^XMP-\w+/, 'XMP');
    const value = found[key] ?? Object.entries(found).find(([other]) => other.startsWith(`${key}-`))?.[1];
    if (value !== undefined) group[name] = Array.isArray(value) ? value.map(toText) : toText(value);
  }
  return group;
}

/** ExifTool writes all dates as EXIF does. */
function toIsoDate(value: TagValue | undefined): string | undefined {
  if (value === undefined) return undefined;
  return toText(value)
    .replace(/^\d{4}(:\d\d){1,2}/, (day) => day.replaceAll(':', '-'))
    .replace(' ', 'T');
}

function toText(value: unknown): string {
  return String(value ?? '');
}
