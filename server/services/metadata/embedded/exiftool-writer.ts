import { constants, type Stats } from 'node:fs';
import { access, realpath, rm, stat, utimes } from 'node:fs/promises';
import { basename, dirname, extname } from 'node:path';
import { firstShootDate } from '../../../../common/library/shoot-date';
import { draftIn, withDraft } from '../../../lib/drafts';
import { tellOfFiles } from '../../../lib/http/file-news';
import { sleep } from '../../../lib/waits';
import { binaryOf, getExifTool } from '../../media/exiftool-client';
import { assertUnchanged, replaceOriginalFile } from '../../media/replace-original';
import { isVideoFile } from '../../sources/scanner';
import { withoutWaitingForDisk } from '../../storage/database';
import { exifDateTags, readDateTags } from '../dates/shoot-date-resolution';
import { storeDateTags } from '../dates/stored-date-tags';
import type { DateTags } from '../dates/video-dates';
import { updateMetadataMtime } from '../metadata-index';
import { readTags } from './embedded-import';
import { type JpegParts, readJpegParts } from './jpeg-parts';
import { blocksOfSegments } from './metadata-blocks';
import { hasOnlyUtf8Iptc, isUndated } from './plain-jpeg';
import { copiesOf } from './text-copies';
import { type FileTexts, type TagValues, tagsOf } from './text-tags';
import { isDoubtful } from './write-failures';

/**
 * Writes these texts into the picture itself, and changes nothing else in it. Videos are left alone: rewriting a large
 * one on a slow disk may run past the time limit, which would lose it. Fails with ExifTool's error.
 *
 * To be called with the file's lock in hand. Edits come by way of `saveForFiles`, which knows what has changed and looks
 * after failures.
 */
export async function writeMetadata(filePath: string, texts: FileTexts): Promise<void> {
  if (isVideoFile(filePath)) return removeLeftover(filePath);
  if (Object.keys(tagsOf(texts)).length === 0) return;
  await removeLeftover(filePath);
  tellOfFiles('files:rewritten', [filePath]);
  // A link stays a link, and the picture it leads to gets the texts.
  const { file, dates } = await replaceTags(await realPlace(filePath), texts);
  // The index knows all that changed in the file, so the next read need not open it.
  withoutWaitingForDisk(() => updateMetadataMtime(filePath, file.mtimeMs));
  if (dates.isWhole) storeDateTags(filePath, file, dates.tags);
}

/** Some virtual drives of Windows know no links, and fail when they are asked. */
async function realPlace(filePath: string): Promise<string> {
  return realpath(filePath).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'EISDIR') return filePath;
    throw error;
  });
}

/**
 * Has ExifTool make a changed copy, which then takes the place of the file in a single step. Left to replace the file by
 * itself, ExifTool deletes the photo when its new one cannot be renamed, be it because another program took that away.
 * Gives what is known of the new file.
 */
async function replaceTags(filePath: string, texts: FileTexts): Promise<{ file: Stats; dates: DateTags }> {
  const original = await stat(filePath);
  await assertWritable(filePath, original);
  const jpeg = await readJpegParts(filePath);
  const before =
    jpeg && hasOnlyUtf8Iptc(jpeg) ? { pixels: jpeg.picture, latinTags: [] } : await inspect(filePath, jpeg);
  // What cannot be read has no copies that would come back.
  const blocks = jpeg ? blocksOfSegments(jpeg.segments) : undefined;
  const found = await readTags(filePath, blocks).catch(() => undefined);
  const tags = { ...tagsOf(texts), ...(found && copiesOf(texts, found)) };
  // ExifTool knows some formats by their extension only.
  const draft = draftIn(dirname(filePath), extname(filePath));
  return withDraft(draft, async () => {
    await writeTags(filePath, draft, tags, before.latinTags);
    // Looked at in the same way as before, even if the write has tidied up an odd JPEG.
    const pixels = jpeg ? (await readJpegParts(draft))?.picture : (await inspect(draft)).pixels;
    if (pixels !== before.pixels) {
      await assertUnchanged(filePath, original);
      throw new Error('Writing the texts would have changed the picture itself');
    }
    // Without a date of its own, the time of the file is all that tells when the picture was taken.
    const own = exifDateTags(found);
    const isKnown = firstShootDate(own) !== null || (jpeg && isUndated(jpeg));
    const dates = isKnown ? { tags: own, isWhole: true } : await readDateTags(draft);
    if (!firstShootDate(dates.tags))
      await utimes(draft, original.atime, original.mtimeMs / 1000).catch(() => {});
    return { file: await replaceOriginalFile(draft, filePath, original), dates };
  });
}

/** A renaming would not ask. */
async function assertWritable(filePath: string, { mode }: Stats): Promise<void> {
  if ((mode & 0o222) === 0) throw new Error('The file is read-only');
  await access(filePath, constants.W_OK);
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
  return {
    pixels: jpeg?.picture ?? `${tags['Composite:ImageSize']} ${tags['File:ImageDataHash']}`,
    latinTags: Object.keys(tags).filter(isLatin),
  };
}

async function writeTags(
  filePath: string,
  draft: string,
  tags: TagValues,
  latinTags: readonly string[],
): Promise<void> {
  // IPTC texts are Latin and short by default: Chinese would become question marks, and long titles be cut. The
  // character set counts for all of them, so the Latin ones that stay are written anew in it.
  const recoded = latinTags.filter((tag) => !(tag in tags)).map((tag) => `-${tag}`);
  // "%d" is the folder of the file. In its own name a "%d" or "%f" would be filled in.
  const args = ['-o', `%d${basename(draft)}`, '-m', '-codedcharacterset=utf8'];
  if (recoded.length > 0) args.push('-tagsfromfile', '@', ...recoded);
  try {
    await getExifTool().write(filePath, tags, args);
  } catch (error) {
    const others = Object.entries(tags).filter(([tag]) => !tag.startsWith('EXIF:'));
    if (others.length === Object.keys(tags).length || isDoubtful(error)) throw error;
    // ExifTool does not touch an EXIF block with a flaw in it. Agencies read the other two.
    await rm(draft, { force: true });
    await getExifTool().write(filePath, Object.fromEntries(others), args);
  }
}

/** Looks at a copy before it counts as left. From its last byte to the renaming, ExifTool may be held up for long. */
const LEFTOVER_LOOKS = 50;
const LOOK_EVERY_MS = 100;
const LEFT_AFTER_MS = 60 * 60 * 1000;

/**
 * Earlier versions had ExifTool replace the file, which leaves a half-written copy behind when it is killed. A copy
 * that another program is writing must stay: when it cannot be renamed, that program deletes the photo.
 */
async function removeLeftover(filePath: string): Promise<void> {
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
