import type { Tags } from 'exiftool-vendored';
import { firstShootDate } from '../../../../common/library/shoot-date';
import { clockTime, localDay } from '../../../../common/local-time';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { execFileAsync } from '../../../lib/process-gateway';
import { getExifTool } from '../../media/exiftool-client';
import { isVideoFile } from '../../sources/scanner';

/**
 * The capture date of videos. Copying or converting one gives the new file today as its creation date; these
 * find the real date and put it back there. All of it is done as well as it goes: nothing here fails.
 */

/**
 * The first one with a plausible date wins. Not the earliest: converted files hold one moment in several of
 * them, some in UTC and some in local time, and the earliest would move evening shoots to the day before.
 */
const EMBEDDED_DATE_TAGS = [
  'CreateDate',
  'CreationDate',
  'MediaCreateDate',
  'TrackCreateDate',
  // A Sony's own notes, with the offset of its clock.
  'CreationDateValue',
] as const;

/**
 * All that an MKV or a photo for the press may have. In clips people also write the day of a release there, or 1 January for
 * a year, so that only a moment in UTC counts, as an MKV has it.
 */
const OTHER_DATE_TAGS = ['DateTimeOriginal', 'DateCreated'] as const;

/**
 * The capture date that the file itself holds, read as its container means it, also where a camera has written what its
 * clock showed: changed copies get this date, and are known by having the same.
 */
export async function readEmbeddedCreateDate(filePath: string): Promise<Date | null> {
  return firstShootDate((await readEmbeddedDateTags(filePath)).tags.map(textOfTag));
}

export interface DateTags {
  /** The texts in which the date may stand, in their order. */
  tags: string[];
  /** False when the file could not be read, or not to its end. */
  isWhole: boolean;
}

export async function readEmbeddedDateTags(filePath: string): Promise<DateTags> {
  try {
    // A guessed zone would pass for what the clock showed. The dates of the container come with theirs, those that a camera
    // writes into notes of its own are its clock's.
    const options = {
      readArgs: ['-api', 'QuickTimeUTC=1'],
      backfillTimezones: false,
      defaultVideosToUTC: false,
    };
    const found: Tags & { CreationDateValue?: unknown } = await getExifTool().read(filePath, options);
    const others = OTHER_DATE_TAGS.map((tag) => textOfTag(found[tag]));
    const tags = [
      ...EMBEDDED_DATE_TAGS.map((tag) => textOfTag(found[tag])),
      ...(isVideoFile(filePath) ? others.filter((text) => text.endsWith('Z')) : others),
    ];
    return { tags: tags.filter((text) => text !== ''), isWhole: !found.errors?.length };
  } catch (error) {
    debugError('video-date', `readEmbeddedCreateDate failed for ${filePath}: ${errorText(error)}`);
    return { tags: [], isWhole: false };
  }
}

/** The date to stamp onto a video. Its name serves too: better than the day of the upload. */
export async function resolveStampShootDate(filePath: string): Promise<Date | null> {
  return (await readEmbeddedCreateDate(filePath)) ?? parseFilenameDate(filePath);
}

/** Sets the creation date in the file system, and nothing else: neither content nor modification date. */
export async function stampVideoDates(filePath: string, date: Date): Promise<void> {
  try {
    if (process.platform === 'darwin' && !(await hasDeveloperTools())) return;
    // As a tag and not among the arguments: without any tag exiftool-vendored 35 has the file renamed to its own name,
    // in which a "%d" or "%f" would be filled in.
    const stamp: Record<string, string> = { FileCreateDate: toStampText(date) };
    await getExifTool().write(filePath, stamp, ['-overwrite_original', '-api', 'QuickTimeUTC=1']);
  } catch (error) {
    debugError('video-date', `stampVideoDates failed for ${filePath}: ${errorText(error)}`);
  }
}

/** On a Mac ExifTool needs one of Apple's for the creation date. Without them, a dialog would offer to install them. */
async function hasDeveloperTools(): Promise<boolean> {
  return execFileAsync('xcode-select', ['-p']).then(
    () => true,
    () => false,
  );
}

/** As `coerceCandidate` reads it. Plain texts without a zone are UTC, as QuickTime stores them. */
export function textOfTag(raw: unknown): string {
  if (typeof raw === 'object' && raw !== null && 'toISOString' in raw) {
    const text = String((raw as Date).toISOString() ?? '');
    // A day alone would be read as one of UTC.
    return /^\d{4}-\d\d-\d\d$/.test(text) ? `${text}T00:00:00` : text;
  }
  const text = String(raw ?? '')
    .replace(/^(\d{4}):(\d\d):(\d\d)/, '$1-$2-$3')
    .replace(' ', 'T');
  return text === '' || /(Z|[+-]\d\d:?\d\d)$/.test(text) ? text : `${text}Z`;
}

/** Reads the names that phones give: VID_20240501_183005.mp4, in local time. */
export function parseFilenameDate(filePath: string): Date | null {
  const name = filePath.split(/[\\/]/).at(-1) ?? '';
  const parts = /VID_(\d{4})(\d\d)(\d\d)(?:_(\d\d)(\d\d)(\d\d))?/.exec(name)?.slice(1);
  if (!parts) return null;
  const [year, month, day, hour, minute, second] = parts.map((part) => Number(part ?? 0)) as SixNumbers;
  if (month < 1 || month > 12 || day < 1 || day > 31) return null;
  return new Date(year, month - 1, day, hour, minute, second);
}

type SixNumbers = [number, number, number, number, number, number];

function toStampText(date: Date): string {
  return `${localDay(date).replaceAll('-', ':')} ${clockTime(date)}`;
}
