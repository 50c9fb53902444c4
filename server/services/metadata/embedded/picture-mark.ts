import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { isOnlyInCloud } from '../../../lib/entries';
import type { FileState } from '../../media/replace-original';
import { getDb, prepared, withoutWaitingForDisk } from '../../storage/database';
import { storedForm } from '../../storage/stored-paths';
import { markOf } from '../dates/stored-date-tags';
import { isMetadata } from './drafts/jpeg-parts';
import { endsTooEarly, type Read, windowOver } from './metadata-blocks';

/** Larger pictures are known by their length and two samples: reading all of them would take hours on a share. */
const READ_WHOLE = 256 * 1024;
const SAMPLE = 4 * 1024;

/** Without compression, scans of one size may begin alike and have the same middle. */
const PLAIN_PIXELS = /\.(tiff?|bmp)$/i;

/**
 * By what a picture or clip is known again under another name, also with other texts where these stand apart from it (JPEG,
 * MP4, MOV). Nothing for an empty file, one that cannot be read or lies only in a cloud, and one that is not `asSeen` any
 * more. Never fails.
 */
export async function readPictureMark(filePath: string, asSeen?: FileState): Promise<string | undefined> {
  return (await isOnlyInCloud(filePath)) ? undefined : markPicture(filePath, asSeen);
}

/** The same for whoever has brought the file: some drives go on saying that it lies only in a cloud. */
export async function markPicture(filePath: string, asSeen?: FileState): Promise<string | undefined> {
  const file = await open(filePath).catch(() => undefined);
  try {
    if (!file) return undefined;
    const now = await file.stat();
    if (now.size === 0 || (asSeen && markOf(asSeen) !== markOf(now))) return undefined;
    const read = windowOver(file);
    const { start, length } = await findPicture(read, now.size);
    const isSmall = length <= READ_WHOLE;
    const hash = createHash('sha1').update(await read(start, isSmall ? length : SAMPLE));
    if (!isSmall) hash.update(await read(start + Math.floor(length / 2), SAMPLE));
    const mark = `${length} ${hash.digest('base64url')}`;
    return PLAIN_PIXELS.test(filePath) ? `${mark} ${now.mtimeMs}` : mark;
  } catch {
    return undefined;
  } finally {
    await file?.close();
  }
}

/** The picture that the index knows at this path. To be asked together with the texts that it is to get. */
export function knownPicture(filePath: string): string | undefined {
  const sql = 'SELECT picture FROM image_metadata WHERE file_path = ?';
  return prepared<{ picture: string | null }>(sql).get(storedForm(filePath))?.picture ?? undefined;
}

/** Whether something else is surely to be seen there. For whoever reads all of the file next. Never fails. */
export async function hasOtherPicture(filePath: string, picture: string): Promise<boolean> {
  const found = await markPicture(filePath);
  return found !== undefined && found !== picture;
}

/** Then the record of a photo with this picture may have yet to follow, while an edited version is the photo itself. */
export function isKnownElsewhere(filePath: string, picture: string): boolean {
  const sql = 'SELECT 1 FROM image_metadata WHERE picture = ? AND file_path <> ?';
  return prepared(sql).get(picture, storedForm(filePath)) !== undefined;
}

/**
 * By path, with their states: what this program has written itself. Else whoever presses a button after the AI has
 * described thousands of photos would wait until each is read.
 */
const written = new Map<string, { state: string; picture?: string }>();

/** Texts may go into the next card's photo before the index has read it: then it still counts as unread. */
export function noteWritten(filePath: string, file: FileState, picture?: string): void {
  const note = prepared(`UPDATE image_metadata SET picture = @picture,
      file_mtime = iif(picture IS @picture OR file_mtime >= @mtimeMs, file_mtime, min(file_mtime, 0))
    WHERE file_path = @path`);
  note.run({ path: storedForm(filePath), picture, mtimeMs: file.mtimeMs });
  // Many scans have one size and one date.
  if (!PLAIN_PIXELS.test(filePath)) written.set(filePath, { state: markOf(file), picture });
}

/** Nothing when the file has changed since. */
export function writtenPicture(filePath: string, file: FileState): string | undefined {
  const last = written.get(filePath);
  return last?.state === markOf(file) ? last.picture : undefined;
}

interface SeenFile extends Partial<FileState> {
  path: string;
  picture?: string;
  /** What the index had there at that look. */
  known?: { picture: string | null };
}

/**
 * For what the index knows of these files, if it is still the same. Where it has no mark yet, another photo may have come
 * since it has read the file, whose texts it still holds. A file with another picture than before counts as unread, or the
 * date of the next card's photo would pass for a corrected one.
 */
export function notePictures(files: readonly SeenFile[]): void {
  const note = prepared(`UPDATE image_metadata SET picture = @picture,
      file_mtime = iif(picture IS NULL AND file_mtime >= @mtimeMs, file_mtime, min(file_mtime, 0))
    WHERE file_path = @path AND picture IS NOT @picture
      AND (picture = @before OR (picture IS NULL AND coalesce(date_tags_of, @state) = @state))`);
  const noteAll = getDb().transaction(() => {
    for (const { path, picture, known, size = 0, mtimeMs = 0 } of files) {
      const [before, state] = [known?.picture, markOf({ size, mtimeMs })];
      if (picture) note.run({ path: storedForm(path), picture, before, state, mtimeMs });
    }
  });
  if (files.length > 0) withoutWaitingForDisk(noteAll);
}

interface Extent {
  start: number;
  length: number;
}

async function findPicture(read: Read, size: number): Promise<Extent> {
  const head = await read(0, 12);
  const whole = { start: 0, length: size };
  if (head.length < 12) return whole;
  if (head.readUInt16BE(0) === 0xffd8) return (await behindJpegTexts(read, size)) ?? whole;
  return head.toString('latin1', 4, 8) === 'ftyp' ? ((await findMediaData(read, size)) ?? whole) : whole;
}

async function behindJpegTexts(read: Read, size: number): Promise<Extent | undefined> {
  for (let start = 2; ; ) {
    const head = await read(start, 4);
    if (head.length < 4) throw endsTooEarly();
    if (head[0] !== 0xff) return undefined;
    if (!isMetadata(head)) return { start, length: size - start };
    start += 2 + head.readUInt16BE(2);
  }
}

/**
 * Not one of many fragments, which may be as black as that of another clip, nor an empty part before the real one. Many
 * programs give a copy its whole length at once: without an index it is still being written.
 */
async function findMediaData(read: Read, size: number): Promise<Extent | undefined> {
  let media: Extent | undefined;
  let hasIndex = false;
  for (let position = 0; position < size; ) {
    const head = await read(position, 16);
    if (head.length < 8) break;
    const short = head.readUInt32BE(0);
    const isLong = short === 1;
    const length = isLong ? Number(head.readBigUInt64BE(8)) : short || size - position;
    const headLength = isLong ? 16 : 8;
    if (length < headLength) break;
    if (position + length > size) throw endsTooEarly();
    const start = position + headLength;
    const type = head.toString('latin1', 4, 8);
    if (type === 'moof') break;
    if (INDEXES.includes(type)) hasIndex = true;
    if (type === 'mdat' && length > size / 2) media = { start, length: length - headLength };
    if (media && hasIndex) return media;
    position += length;
  }
  if (media) throw endsTooEarly();
  return undefined;
}

/** Of clips, and of photos in the same container. */
const INDEXES = ['moov', 'meta'];
