import type { Stats } from 'node:fs';
import { rm, stat, utimes } from 'node:fs/promises';
import { basename, dirname, extname } from 'node:path';
import { firstShootDate } from '../../../../../common/library/shoot-date';
import { draftIn, withDraft } from '../../../../lib/drafts';
import { reachDisk } from '../../../../lib/reach-disk';
import { sleep } from '../../../../lib/waits';
import { binaryOf, getExifTool } from '../../../media/exiftool-client';
import type { Original } from '../../../media/look-and-rename';
import {
  assertUnchanged,
  assertWritable,
  copyPermissions,
  EXCHANGED,
  type FileState,
  realPlace,
} from '../../../media/replace-original';
import { exifDateTags, readDateTags } from '../../dates/shoot-date-resolution';
import type { DateTags } from '../../dates/video-dates';
import { readTags } from '../embedded-import';
import type { EmbeddedTags } from '../embedded-tags';
import { blocksOfSegments } from '../metadata-blocks';
import { hasOtherPicture } from '../picture-mark';
import { type FileTexts, type TagValues, tagsOf } from '../text-tags';
import { isDoubtful } from '../write-failures';
import { hasFilm, isHalfCopied, type JpegParts, readJpegParts } from './jpeg-parts';
import { hasOnlyUtf8Iptc, isUndated } from './plain-jpeg';
import { copiesOf } from './text-copies';

export interface TextWish {
  filePath: string;
  texts: FileTexts;
  /** The mark of the picture that they are for, if no other will do. */
  picture?: string;
  /** The same as an earlier draft tells it. */
  pixels?: string;
  /** The time that our last write has left. */
  ownMtimeMs?: number;
}

/** A copy of a picture with other texts, which has yet to take its place. */
export interface TextDraft {
  path: string;
  /** The file that it is for. A link stays a link, and the picture it leads to gets the texts. */
  place: string;
  original: Original;
  /** A mark of the picture, which stays the same when only texts change. */
  pixels: string;
  /** What the file will be. */
  result: FileState;
  dates: DateTags;
  /** It is for a JPEG without its end. */
  isCutOff: boolean;
}

/**
 * Has ExifTool make a changed copy, which can take the place of the file in a single step. Left to replace the file by
 * itself, ExifTool 13 deletes the photo when its new one cannot be renamed, be it because another program took that
 * away. Knows nothing of the index, and so runs in any process.
 */
export async function makeTextDraft(wish: TextWish): Promise<TextDraft> {
  return makeDraft(await planDraft(wish));
}

export function makeDraft(plan: DraftPlan): Promise<TextDraft> {
  // ExifTool knows some formats by their extension only.
  const draft = draftIn(dirname(plan.place), extname(plan.place));
  return completeDraft(plan, draft, () => writeTags(plan, draft));
}

export interface DraftPlan {
  place: string;
  original: Stats & Original;
  /** None where ExifTool has to look. */
  jpeg: JpegParts | null;
  before: Inspection;
  found?: EmbeddedTags;
  tags: TagValues;
}

export async function planDraft(wish: TextWish): Promise<DraftPlan> {
  const { filePath, texts, picture, ownMtimeMs } = wish;
  await removeLeftover(filePath);
  const place = await realPlace(filePath);
  const { ino } = await stat(place, { bigint: true });
  const original = Object.assign(await stat(place), { number: String(ino) });
  if (picture && (await hasOtherPicture(filePath, picture))) throw exchanged();
  await assertWritable(place, original);
  const jpeg = await readJpegParts(place);
  if (original.mtimeMs !== ownMtimeMs && isHalfCopied(original, jpeg)) {
    // The copying program would write the rest into the file that we replace.
    throw Object.assign(new Error('The file is still being copied, or was cut off a moment ago'), {
      code: 'EBUSY',
    });
  }
  const before =
    jpeg && hasOnlyUtf8Iptc(jpeg) ? { pixels: jpeg.picture, latinTags: [] } : await inspect(place, jpeg);
  if (wish.pixels && wish.pixels !== before.pixels) throw exchanged();
  // What cannot be read has no copies that would come back.
  const blocks = jpeg ? blocksOfSegments(jpeg.segments) : undefined;
  const found = await readTags(place, blocks).catch(() => undefined);
  return {
    place,
    original,
    jpeg,
    before,
    found,
    tags: { ...tagsOf(texts), ...(found && copiesOf(texts, found)) },
  };
}

const exchanged = () => Object.assign(new Error('Another photo lies there by now'), { code: EXCHANGED });

export function completeDraft(
  { place, original, jpeg, before, found }: DraftPlan,
  draft: string,
  write: () => Promise<unknown>,
): Promise<TextDraft> {
  return withDraft(draft, async () => {
    await write();
    // Looked at in the same way as before, even if the write has tidied up an odd JPEG.
    const parts = jpeg && (await readJpegParts(draft));
    const pixels = jpeg ? parts?.picture : (await inspect(draft)).pixels;
    const isSamePicture = pixels === before.pixels;
    if (!isSamePicture || (jpeg && parts && (await losesFilm(place, jpeg, draft, parts)))) {
      await assertUnchanged(place, original);
      throw new Error(
        isSamePicture
          ? 'Writing the texts would have cut off the film behind the picture'
          : 'Writing the texts would have changed the picture itself',
      );
    }
    // Without a date of its own, the time of the file is all that tells when the picture was taken.
    const own = exifDateTags(found);
    const isKnown = firstShootDate(own) !== null || (jpeg && isUndated(jpeg));
    const dates = isKnown ? { tags: own, isWhole: true } : await readDateTags(draft);
    if (!firstShootDate(dates.tags))
      await utimes(draft, original.atime, original.mtimeMs / 1000).catch(() => {});
    const result = await copyPermissions(draft, original);
    await reachDisk(draft);
    const isCutOff = jpeg?.isCutOff === true;
    return {
      path: draft,
      place,
      original: { ...stateOf(original), dev: original.dev, number: original.number },
      pixels: before.pixels,
      result: stateOf(result),
      dates,
      isCutOff,
    };
  });
}

/**
 * ExifTool drops it when its end is damaged. Whatever else becomes shorter behind a picture may: texts, what a camera has
 * filled up, and its preview, which goes into the head where it fits.
 */
async function losesFilm(
  place: string,
  before: JpegParts,
  draft: string,
  after: JpegParts,
): Promise<boolean> {
  if (after.trailerBytes >= before.trailerBytes) return false;
  return (await hasFilm(place, before)) && !(await hasFilm(draft, after));
}

/** Without the rest, which does not survive the way between two processes. */
function stateOf({ size, mtimeMs }: Stats): FileState {
  return { size, mtimeMs };
}

interface Inspection {
  /** Stays the same as long as the picture does. */
  pixels: string;
  /** The IPTC tags whose bytes are not UTF-8. */
  latinTags: string[];
}

/** Of what is no JPEG, ExifTool makes a hash too. */
async function inspect(filePath: string, jpeg?: JpegParts | null): Promise<Inspection> {
  const readArgs = ['-G0', '-b', '-charset', 'iptc=utf8', '-IPTC:all', '-ImageSize'];
  if (!jpeg) readArgs.push('-ImageDataHash');
  const tags: Record<string, unknown> = {
    ...(await getExifTool().readRaw(filePath, { readArgs, useMWG: false })),
  };
  const isLatin = (name: string) => name.startsWith('IPTC:') && [tags[name]].flat().some(binaryOf);
  const [size, hash] = [tags['Composite:ImageSize'], tags['File:ImageDataHash']];
  // What lists its contents may have yet to come. ExifTool would leave nothing but the texts.
  if (!jpeg && !size && !hash) throw new Error('No picture was found in the file');
  return {
    pixels: jpeg?.picture ?? `${size} ${hash}`,
    latinTags: Object.keys(tags).filter(isLatin),
  };
}

async function writeTags({ place, tags, before }: DraftPlan, draft: string): Promise<void> {
  const args = writeArgs(basename(draft), tags, before.latinTags);
  try {
    await getExifTool().write(place, tags, args);
  } catch (error) {
    const others = Object.entries(tags).filter(([tag]) => !tag.startsWith('EXIF:'));
    if (others.length === Object.keys(tags).length || isDoubtful(error)) throw error;
    // ExifTool does not touch an EXIF block with a flaw in it. Agencies read the other two.
    await rm(draft, { force: true });
    await getExifTool().write(place, Object.fromEntries(others), args);
  }
}

/** In the name, ExifTool fills in "%f" and its like. */
export function writeArgs(draftName: string, tags: TagValues, latinTags: readonly string[]): string[] {
  // IPTC texts are Latin and short by default: Chinese would become question marks, and long titles be cut. The
  // character set counts for all of them, so the Latin ones that stay are written anew in it.
  const others = latinTags.filter((tag) => !(tag in tags));
  // Where the new texts fit into any character set, the others keep theirs: it may be Chinese or Cyrillic, unnamed.
  const keepsSet =
    others.length > 0 &&
    Object.values(tags)
      .flat()
      .every((text) => /^[\t-~]*$/.test(text));
  const recoded = keepsSet ? [] : others.map((tag) => `-${tag}`);
  const args = ['-o', `%d${draftName}`, '-m', ...(keepsSet ? [] : ['-codedcharacterset=utf8'])];
  // Other programs believe XMP while this digest fits IPTC, and older IPTC texts when it no longer does. Without one,
  // they believe XMP.
  args.push('-Photoshop:IPTCDigest-=old');
  return recoded.length > 0 ? [...args, '-tagsfromfile', '@', ...recoded] : args;
}

/** Looks at a copy before it counts as left. From its last byte to the renaming, ExifTool may be held up for long. */
const LEFTOVER_LOOKS = 50;
const LOOK_EVERY_MS = 100;
const LEFT_AFTER_MS = 60 * 60 * 1000;

/**
 * Earlier versions had ExifTool replace the file, which leaves a half-written copy behind when it is killed. A copy
 * that another program is writing must stay: when it cannot be renamed, that program deletes the photo.
 */
export async function removeLeftover(filePath: string): Promise<void> {
  const leftover = `${filePath}_exiftool_tmp`;
  const found = await stat(leftover).catch(() => undefined);
  if (!found) return;
  // Counted, not timed: while the whole computer stands still, so does the other program.
  for (let look = 0; look < LEFTOVER_LOOKS; look++) {
    await sleep(LOOK_EVERY_MS);
    const now = await stat(leftover).catch(() => undefined);
    if (now?.ino !== found.ino || now.mtimeMs !== found.mtimeMs) return;
  }
  if (Date.now() - found.mtimeMs > LEFT_AFTER_MS) await rm(leftover, { force: true }).catch(() => {});
}
