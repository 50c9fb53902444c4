import { stat } from 'node:fs/promises';
import { photoTimeAt, photoTimeOf } from '../../status-controller/replaced-files';
import { prepared } from '../../storage/database';
import { storedForm } from '../../storage/stored-paths';
import { markOf } from '../dates/stored-date-tags';
import { metadataFromTags, readTags } from './embedded-import';
import { knownPicture, markPicture, readPictureMark } from './picture-mark';
import type { FileField, FileTexts } from './text-tags';
import type { WriteNote } from './write-notes';

/*
 * Another program may have given the name of a photo to the next one, and the records follow their photos some seconds
 * later. Until then what is stored at a path is not for the photo that lies there. But that may also be an edited version,
 * which is to get its texts, and which the index has not seen yet.
 */

const LONGEST_WAIT_MS = 55_000;

/** By path: the picture that its texts are for, and since when another one lies there. */
const awaited = new Map<string, { picture: string; since: number }>();

/**
 * To be asked each time that another picture lies there than the one that the texts are for. Gives the mark of it once it is
 * clear that it is an edited version.
 */
export async function findEdited(filePath: string, picture: string): Promise<string | undefined> {
  const known = awaited.get(filePath);
  if (known?.picture !== picture) awaited.set(filePath, { picture, since: performance.now() });
  else if (performance.now() - known.since > LONGEST_WAIT_MS) {
    const found = await markPicture(filePath);
    // The record may have left during the look.
    if (found && !(await hasMovedHere(filePath, found)) && knownPicture(filePath) === picture) return found;
  }
  return undefined;
}

/** Leaves out the texts that are for an earlier photo of this name, as when a card comes back from the next shoot. */
export async function withoutEarlierTexts(
  filePath: string,
  texts: FileTexts,
  takenAt: WriteNote['takenAt'] = {},
): Promise<FileTexts> {
  if (Object.keys(takenAt).length === 0) return texts;
  const now = await doubtfulSecond(filePath);
  const isFor = (field: FileField) => !now || !takenAt[field] || takenAt[field] === now;
  return Object.fromEntries(Object.entries(texts).filter(([field]) => isFor(field as FileField)));
}

/**
 * Whether the index has yet to take over what lies there, as when nobody has told of it, and knows a photo of another second
 * at this path. Never fails.
 */
export async function isOtherShot(filePath: string): Promise<boolean> {
  const known = photoTimeAt(filePath);
  const now = known && (await doubtfulSecond(filePath).catch(() => undefined));
  return now !== undefined && now !== known;
}

/**
 * When the photo that lies there was taken, if it may be a new one. Once the index has read it, the page asks, and the
 * answer counts.
 */
async function doubtfulSecond(filePath: string): Promise<string | undefined> {
  const state = markOf(await stat(filePath));
  const sql = `SELECT date_created AS takenAt, date_tags_of AS state, may_be_new AS isAsked
    FROM image_metadata WHERE file_path = ?`;
  const known = prepared<KnownShot>(sql).get(storedForm(filePath));
  if (known?.state !== state) return readSecond(filePath, state);
  return known.isAsked ? photoTimeOf(known.takenAt) : undefined;
}

interface KnownShot {
  takenAt: string | null;
  /** Size and time of the file that was read. */
  state: string | null;
  isAsked: number;
}

/** By path, of files that the index has yet to read: thousands may wait until somebody opens their folder. */
const seconds = new Map<string, { state: string; second?: string }>();

async function readSecond(filePath: string, state: string): Promise<string | undefined> {
  const last = seconds.get(filePath);
  if (last?.state === state) return last.second;
  const second = photoTimeOf(metadataFromTags(await readTags(filePath)).dateCreated);
  seconds.set(filePath, { state, second });
  return second;
}

/** When the texts are written, or at a stop. */
export function forgetAwaited(filePaths: Iterable<string> = [...awaited.keys(), ...seconds.keys()]): void {
  for (const path of filePaths) {
    awaited.delete(path);
    seconds.delete(path);
  }
}

/**
 * Whether the index knows this picture at a place that it has left. To rename a long series may take minutes, and what other
 * programs did while this one was closed is found when somebody opens the folder.
 */
async function hasMovedHere(filePath: string, picture: string): Promise<boolean> {
  const sql = 'SELECT file_path AS path FROM image_metadata WHERE picture = ? AND file_path <> ? LIMIT 20';
  for (const { path } of prepared<{ path: string }>(sql).all(picture, storedForm(filePath))) {
    if ((await readPictureMark(path)) !== picture) return true;
  }
  return false;
}
