/*
 * Tells the new files of a watched folder from those that only look new. Saving metadata puts a new file in the
 * place of the old one, so the creation time alone would hand the AI every photo whose title somebody just typed.
 */
import { existsSync, type Stats } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { dirname, sep } from 'node:path';
import { isMetadataReady, type MetadataFields } from '../../../common/library/metadata-text';
import { hasForeignTexts, hasTexts, ownTexts } from '../../../common/library/own-texts';
import { inParallel } from '../../lib/turns/in-parallel';
import { followAtOnce } from '../../services/library/watch/file-changes';
import {
  isHalfCopied,
  QUIET_AFTER_MS,
  readJpegParts,
} from '../../services/metadata/embedded/drafts/jpeg-parts';
import { readMetadataToEdit } from '../../services/metadata/embedded/embedded-import';
import { isHeld } from '../../services/sources/index-gate';
import { isVideoFile, scanFolderRecursive } from '../../services/sources/scanner';
import { cameFromLibrary } from '../../services/storage/moved-files';

export interface Arrivals {
  /** Takes all that lies in the folder now for old. */
  noteContents(folder: string): Promise<void>;
  /** Looks for what came during a pause in which nobody told. */
  noteMissed(folder: string): Promise<void>;
  /** A media file was made or written to. */
  noteChange(path: string): void;
  /** A file, or a folder with all that is in it. What comes there next is another one, as from the next memory card. */
  noteGone(path: string): void;
  close(): void;
}

/** File systems stamp by a coarser clock, which lags by a few milliseconds. */
const CLOCK_LAG_MS = 20;
/** A slow drive must leave most of Node's threads to the grid. */
const STATS_AT_ONCE = 4;

/**
 * `onArrival` hears of each new file once, when it has been left alone for `quietMs`. Of a clip that has grown since,
 * and has got no texts, it hears again.
 */
export function trackArrivals(quietMs: number, onArrival: (path: string) => void): Arrivals {
  const startedAt = Date.now() - CLOCK_LAG_MS;
  // All by the path in lower case.
  /** By their folders: of these, thousands may go at once. */
  const processedPaths = new Map<string, Set<string>>();
  /** Pending files that were seen to be perhaps old. */
  const doubtfulPaths = new Set<string>();
  const pendingFiles = new Map<string, { path: string; timer: NodeJS.Timeout }>();
  /** Files that are not new though they may look so, by what stays the same when they or their folders are renamed. */
  const identities = new Set<string>();
  /** Where and when each of them was handed over, or has replaced a file that was. */
  const handedOver = new Map<string, { path: string; time: number; hasReplaced?: boolean }>();
  /** What was handed over and has not left its path since. */
  const handedFiles = new Map<string, Stats>();
  let listing = Promise.resolve();
  /** One file at a time: a folder with thousands may come at once. */
  let reading: Promise<unknown> = Promise.resolve();
  let isClosed = false;

  async function list(folder: string): Promise<void> {
    for await (const { files } of scanFolderRecursive(folder)) {
      if (isClosed) return;
      for (const file of files) noteProcessed(file.toLowerCase());
      const first = await statOf(files[0]!);
      if (first && isSurelyOld(first)) continue;
      await inParallel(files, STATS_AT_ONCE, async (file) => {
        const stats = await statOf(file);
        if (stats) identities.add(identityOf(stats));
      });
    }
  }

  /**
   * Some file systems know no creation time. On a Mac a copy has that of its original, and on Windows what comes from a
   * memory card may have it.
   */
  function isSurelyOld({ birthtimeMs }: Stats): boolean {
    return process.platform === 'linux' && birthtimeMs > 0 && birthtimeMs < startedAt;
  }

  function isOld(path: string, stats: Stats): boolean {
    return isSurelyOld(stats) || (identities.has(identityOf(stats)) && !hasLostTexts(path, stats));
  }

  function isPerhapsOld(path: string, { birthtimeMs }: Stats): boolean {
    return birthtimeMs < startedAt || cameFromLibrary(path, birthtimeMs);
  }

  /** The AI would replace them. */
  function bringsTexts(path: string, isEnough: (texts: MetadataFields) => boolean): Promise<boolean> {
    // What cannot be read now may have some.
    const read = async () => {
      // Only the index knows those of a clip that was just moved here, or of a photo that was exported anew.
      await followAtOnce([path]);
      return readMetadataToEdit(path);
    };
    return inTurn(() => read().then(isEnough, () => true));
  }

  /**
   * Another program has renamed it since it was handed over, so its texts go to the old name. Only one that has replaced
   * another there may have got them before that.
   */
  function hasLostTexts(path: string, stats: Stats): boolean {
    const earlier = handedOver.get(identityOf(stats));
    if (!earlier || earlier.path === path || existsSync(earlier.path)) return false;
    return !cameFromLibrary(path, earlier.time);
  }

  /** Whether the file that lies there is met for the first time, and may have been made after the start. */
  function meet(path: string, stats: Stats): boolean {
    const isNew = !isOld(path, stats);
    identities.add(identityOf(stats));
    return isNew;
  }

  function inTurn<Result>(read: () => Promise<Result>): Promise<Result> {
    const result = reading.then(read);
    reading = result;
    return result;
  }

  /** How long to leave a file alone that is still being copied, if it is. */
  async function waitOf(path: string): Promise<number | undefined> {
    if (await isLocked(path)) return quietMs;
    // When more of it comes, its turn comes sooner.
    return (await isHalf(path)) ? QUIET_AFTER_MS : undefined;
  }

  async function examine(key: string, path: string): Promise<void> {
    pendingFiles.delete(key);
    await listing;
    const waitMs = await inTurn(() => waitOf(path));
    const stats = await statOf(path);
    // It may have been written to again meanwhile, and its turn comes once more.
    if (!stats || isClosed || pendingFiles.has(key)) return;
    // The texts of a file that is being moved follow at the end.
    if (waitMs || isHeld(path)) return noteChange(path, waitMs);
    const isNew = meet(path, stats) && !isProcessed(key);
    noteProcessed(key);
    const isDoubtful = doubtfulPaths.delete(key) || isPerhapsOld(path, stats);
    if (!isNew) return;
    const identity = identityOf(stats);
    const isEnough = handedOver.get(identity)?.hasReplaced ? hasAllTexts : isDoubtful && hasTexts;
    // Before the wait, in which another program may rename it.
    handedOver.set(identity, { path, time: Date.now() });
    handedFiles.set(key, stats);
    if (isEnough && (await bringsTexts(path, isEnough))) {
      handedOver.delete(identity);
      handedFiles.delete(key);
    } else if (!isClosed) onArrival(path);
  }

  function isProcessed(key: string): boolean {
    return processedPaths.get(dirname(key))?.has(key) ?? false;
  }

  function noteProcessed(key: string): void {
    const folder = dirname(key);
    const inFolder = processedPaths.get(folder) ?? new Set();
    processedPaths.set(folder, inFolder.add(key));
  }

  /** What comes there next may have texts: some programs save in two steps, and a clip may have got corrected ones. */
  function forget(key: string): void {
    handedFiles.delete(key);
    if (processedPaths.get(dirname(key))?.delete(key)) doubtfulPaths.add(key);
  }

  async function noteChangeOfKnown(key: string, path: string): Promise<void> {
    const stats = await statOf(path);
    if (!stats || isClosed) return;
    // Another look at the same change has come first.
    if (!isProcessed(key)) return noteChange(path);
    const earlier = handedFiles.get(key);
    // Nothing at the end of a clip tells that it is whole.
    if (isVideoFile(path) && earlier?.ino === stats.ino && earlier.size < stats.size) {
      forget(key);
      return noteChange(path);
    }
    meet(path, stats);
    const identity = identityOf(stats);
    // Most photo editors write a new file, which may be renamed before the AI has come to it.
    if (earlier && !handedOver.has(identity))
      handedOver.set(identity, { path, time: Date.now(), hasReplaced: true });
  }

  function noteChange(changed: string, waitMs = quietMs): void {
    const key = changed.toLowerCase();
    if (isProcessed(key)) return void noteChangeOfKnown(key, changed);
    const pending = pendingFiles.get(key);
    // Asked at once: if the user saves a photo that was just moved here, it looks new by the end of the quiet time.
    const noteAge = (stats?: Stats) => {
      if (stats && isOld(changed, stats)) noteProcessed(key);
      else if (stats && isPerhapsOld(changed, stats)) doubtfulPaths.add(key);
    };
    if (!pending) void statOf(changed).then(noteAge);
    clearTimeout(pending?.timer);
    const path = pending?.path ?? changed;
    pendingFiles.set(key, { path, timer: setTimeout(examine, waitMs, key, path) });
  }

  return {
    noteContents(folder) {
      listing = list(folder);
      return listing;
    },
    async noteMissed(folder) {
      const gone = new Set([...processedPaths.values()].flatMap((inFolder) => [...inFolder]));
      for await (const { files } of scanFolderRecursive(folder)) {
        if (isClosed) return;
        for (const file of files) if (!gone.delete(file.toLowerCase())) noteChange(file);
      }
      gone.forEach(forget);
    },
    noteChange,
    noteGone(path) {
      const key = path.toLowerCase();
      if (isProcessed(key)) return forget(key);
      const below = key + sep;
      for (const [folder, inFolder] of processedPaths) {
        if (folder !== key && !folder.startsWith(below)) continue;
        inFolder.forEach(forget);
        processedPaths.delete(folder);
      }
    },
    close() {
      isClosed = true;
      for (const { timer } of pendingFiles.values()) clearTimeout(timer);
      pendingFiles.clear();
    },
  };
}

const hasAllTexts = (texts: MetadataFields) => hasForeignTexts(texts) || isMetadataReady(ownTexts(texts), 1);

function identityOf({ dev, ino, birthtimeMs, mtimeMs, size }: Stats): string {
  return `${dev}:${ino}:${birthtimeMs || mtimeMs}:${size}`;
}

/** Windows is silent between the first and the last byte of a copy, and lets nobody read the file meanwhile. */
async function isLocked(path: string): Promise<boolean> {
  try {
    await (await open(path)).close();
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EBUSY';
  }
}

/** On other systems, a copy that pauses looks like any other file. */
async function isHalf(path: string): Promise<boolean> {
  try {
    return isHalfCopied(await stat(path), await readJpegParts(path));
  } catch {
    return false;
  }
}

function statOf(path: string): Promise<Stats | undefined> {
  return stat(path).catch(() => undefined);
}
