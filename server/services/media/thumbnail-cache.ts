import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { getAppDataDir } from '../../lib/app-data-dir';
import { debugLog } from '../../lib/logger/debug-log';
import { noteClipFacts } from '../status-controller/replaced-files';
import { getDb, prepared } from '../storage/database';
import type { FileState } from './replace-original';
import type { VideoInfo } from './video-probe';

/**
 * The stored thumbnails: a JPEG file and a row of the table `thumbnails` for each source and edge. They lie in the data
 * folder, and looking there is synchronous, so that a picture which is there never waits behind those that are being
 * made. The sources may lie on a drive that has just gone away, and are never asked like that.
 */

/** The edge of the grid's tiles. Their entries have the bare path as key, and a video's also hold its facts. */
export const THUMB_SIZE = 256;

export interface CacheEntry {
  key: string;
  /** Of the source, in milliseconds, read before the thumbnail was made. */
  sourceMtime: number;
  sourceSize?: number;
  /** Empty when nobody has made one: then the one that this source may have stays. */
  thumbPath: string;
  video?: VideoInfo;
}

export function cacheKey(sourcePath: string, size: number): string {
  return size === THUMB_SIZE ? sourcePath : `${sourcePath}::${size}`;
}

/** The thumbnail of the source as it is now. Rejects when the source cannot be reached. */
export async function findCachedThumbnail(sourcePath: string, size = THUMB_SIZE): Promise<string | null> {
  return findThumbnailOf(sourcePath, await stat(sourcePath), size);
}

/** The last known thumbnail, for a source that is away: the wanted size if possible, else the grid's. */
export function findOfflineThumbnailSync(sourcePath: string, size = THUMB_SIZE): string | null {
  return findThumb(cacheKey(sourcePath, size), () => true) ?? findThumb(sourcePath, () => true);
}

/**
 * The thumbnail of the source as it was at that time, without a look at the source. One that is older than it was, or has
 * another size, is another file, which has been renamed or restored to this path. All photos of a burst may have one time.
 */
export function findThumbnailOf(
  sourcePath: string,
  source: Pick<FileState, 'mtimeMs'> & Partial<FileState>,
  size = THUMB_SIZE,
): string | null {
  const isOfThen = (mtime: number) => mtime >= source.mtimeMs && mtime - source.mtimeMs < COPY_IS_OLDER_MS;
  const isAsLarge = (bytes: number | null) =>
    bytes === null || source.size === undefined || bytes === source.size;
  return findThumb(
    cacheKey(sourcePath, size),
    (row) => isOfThen(row.source_mtime) && isAsLarge(row.source_size),
  );
}

/** By less than that, where the thumbnail has followed its file to another drive. */
const COPY_IS_OLDER_MS = 1;

interface ThumbRow {
  source_mtime: number;
  /** None in rows of earlier versions. */
  source_size: number | null;
  thumb_path: string;
}

function findThumb(key: string, isWanted: (row: ThumbRow) => boolean): string | null {
  const row = prepared<ThumbRow>(
    'SELECT source_mtime, source_size, thumb_path FROM thumbnails WHERE source_path = ?',
  ).get(key);
  if (!row || !isWanted(row)) return null;
  const file = thumbFileOf(row.thumb_path);
  return isPicture(file) ? file : null;
}

const CACHE_FOLDER = '.thumbcache';

/** The data folder may have come from another computer, on which its path was another one. */
export function thumbFileOf(storedPath: string): string {
  const start = storedPath.lastIndexOf(CACHE_FOLDER);
  return start < 0 ? storedPath : join(getAppDataDir(), storedPath.slice(start));
}

/** Earlier releases left empty ones on a full disk. */
function isPicture(thumbPath: string): boolean {
  try {
    return statSync(thumbPath).size > 0;
  } catch {
    return false;
  }
}

/**
 * Where the thumbnail of a key belongs; its folder is there afterwards. The files of a renamed folder keep their
 * pictures under the names of their old paths, so a new file at such a path may find its name taken.
 */
export function prepareThumbFile(key: string): string {
  const hash = createHash('md5').update(key).digest('hex');
  const stem = join(getAppDataDir(), CACHE_FOLDER, hash.slice(0, 2), hash);
  const own = thumbPathOf(key);
  let file = `${stem}.jpg`;
  for (let number = 1; file !== own && existsSync(file); number++) file = `${stem}-${number}.jpg`;
  // Looked at each time: people delete caches while the program runs.
  if (!existsSync(dirname(file))) mkdirSync(dirname(file), { recursive: true });
  return file;
}

function thumbPathOf(key: string): string | undefined {
  const sql = 'SELECT thumb_path FROM thumbnails WHERE source_path = ?';
  const row = prepared<{ thumb_path: string }>(sql).get(key);
  return row && thumbFileOf(row.thumb_path);
}

const SAVE_INTERVAL_MS = 50;

let unsaved: CacheEntry[] = [];
let nextSave: Promise<void> | undefined;
/** Not by the system's clock: people set that back. */
let savedAt = 0;

/**
 * Replaces the key's row. Each transaction waits for the disk and the whole server with it, so while a folder
 * fills, the entries of a few moments share one.
 */
export function saveCacheEntry(entry: CacheEntry): Promise<void> {
  unsaved.push(entry);
  nextSave ??= new Promise((resolve, reject) => {
    setTimeout(
      () => {
        const entries = unsaved;
        unsaved = [];
        nextSave = undefined;
        try {
          writeEntries(entries);
          resolve();
        } catch (error) {
          reject(error);
        }
        savedAt = performance.now();
      },
      Math.max(0, savedAt + SAVE_INTERVAL_MS - performance.now()),
    );
  });
  return nextSave;
}

function writeEntries(entries: readonly CacheEntry[]): void {
  const write = prepared(
    `INSERT OR REPLACE INTO thumbnails (
       source_path, source_mtime, source_size, thumb_path, duration_secs, video_width, video_height, video_codec,
       video_fps, video_bitrate, video_creation_time
     ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  getDb().transaction(() => {
    for (const { key, sourceMtime, sourceSize, thumbPath, video = {} } of entries) {
      noteClipFacts(key, video);
      const { duration, width, height, codec, fps, bitrate, creationTime } = video;
      const picture = thumbPath || findThumbnailOf(key, { mtimeMs: sourceMtime, size: sourceSize }) || '';
      const facts = [duration, width, height, codec, fps, bitrate, creationTime];
      write.run(key, sourceMtime, sourceSize, picture, ...facts);
    }
  })();
}

/**
 * Takes the grid's thumbnail along when its file gets another path. Runs inside the caller's transaction, and
 * expects no other file's row under the new path.
 */
export function renameThumbnailSource(oldPath: string, newPath: string): void {
  const oldThumbPath = thumbPathOf(oldPath);
  if (oldThumbPath === undefined) return;
  let thumbPath = oldThumbPath;
  try {
    thumbPath = prepareThumbFile(newPath);
    renameSync(oldThumbPath, thumbPath);
  } catch {
    // The picture is gone, and is made again when it is asked for. Or the disk has no room for its new folder: then it
    // stays where it is.
  }
  prepared('UPDATE thumbnails SET source_path = ?, thumb_path = ? WHERE source_path = ?').run(
    newPath,
    thumbPath,
    oldPath,
  );
}

/** Lets the thumbnails, in every size, also stand for the file with its new texts: the picture is the same. */
export function keepThumbnails(sourcePath: string, before: FileState, after: FileState): void {
  prepared(
    `UPDATE thumbnails SET source_mtime = ?, source_size = ?
     WHERE (source_path = ? OR source_path > ? AND source_path < ?) AND source_mtime = ? AND source_size = ?`,
  ).run(
    ...[after.mtimeMs, after.size],
    ...[sourcePath, `${sourcePath}::`, `${sourcePath}:;`],
    ...[before.mtimeMs, before.size],
  );
}

/** Forgets the thumbnails of everything below the folder, in every size; tells how many there were. */
export async function clearThumbnailsForFolder(folderPath: string): Promise<number> {
  if (folderPath === '') return 0;
  const spellings = storedSpellings(folderPath);
  const select = prepared<{ thumb_path: string }>(`SELECT thumb_path FROM thumbnails WHERE ${BEGINS_WITH}`);
  const rows = spellings.flatMap((spelling) => select.all(...rangeOf(spelling)));
  for (let start = 0; start < rows.length; start += 100) {
    const slice = rows.slice(start, start + 100);
    await Promise.all(slice.map((row) => rm(thumbFileOf(row.thumb_path), { force: true }).catch(() => {})));
  }
  getDb().transaction(() => {
    const forget = prepared(`DELETE FROM thumbnails WHERE ${BEGINS_WITH}`);
    for (const spelling of spellings) forget.run(...rangeOf(spelling));
  })();
  debugLog('thumb', `Cleared ${rows.length} thumbnails under ${folderPath}`);
  return rows.length;
}

/** A range instead of LIKE: the index serves it, and an underscore in a name matches only itself. */
const BEGINS_WITH = 'source_path > ? AND source_path < ?';

/** For a text that ends with a separator. */
function rangeOf(prefix: string): [after: string, before: string] {
  return [prefix, prefix.slice(0, -1) + (prefix.endsWith('/') ? '0' : ']')];
}

/**
 * Keys keep the separators of whoever asked, even a mixture. Follows the folder down from its root through
 * those spellings only under which there are rows; each ends with its separator.
 */
function storedSpellings(folderPath: string): string[] {
  const hasRows = prepared(`SELECT 1 FROM thumbnails WHERE ${BEGINS_WITH} LIMIT 1`);
  let spellings = [''];
  for (const name of folderPath.replace(/[\\/]+$/, '').split(/[\\/]/)) {
    spellings = spellings
      .flatMap((parent) => [`${parent}${name}/`, `${parent}${name}\\`])
      .filter((spelling) => hasRows.get(...rangeOf(spelling)));
  }
  return spellings;
}
