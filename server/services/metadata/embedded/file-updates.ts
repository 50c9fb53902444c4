import { basename } from 'node:path';
import type { UnwrittenFile } from '../../../../common/events';
import { toWritableMetadata, type WritableMetadata } from '../../../../common/library/writable-metadata';
import { errorText } from '../../../lib/error-text';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import { isAtOrBelow, pathKey } from '../../../lib/path-key';
import { inParallel } from '../../../lib/turns/in-parallel';
import { isVideoFile } from '../../sources/scanner';
import { checkSourcesFor } from '../../sources/source-probe';
import { resolveSourceRoots } from '../../sources/workspaces';
import { getDb } from '../../storage/database';
import {
  awaitsContent,
  getEditableMetadata,
  type MetadataEntry,
  saveMetadataCacheBatch,
} from '../metadata-index';
import { creditsToFill, readDefaultCredits } from './default-credits';
import { emptyMetadata, readMetadata } from './embedded-import';
import { writeMetadata } from './exiftool-writer';
import { changedFields, pickTexts } from './text-tags';
import { isDoubtful, mayPass, tellUnwritten } from './write-failures';
import { forgetNote, listNotes, readNote, saveNote, type WriteNote } from './write-notes';

/**
 * Brings saved metadata into the files, for which nobody waits. After a large edit that takes minutes, in which the
 * program may end or a drive drop out. So each file is noted until it is written: what may pass is tried again, also
 * after the next start, and what fails for good is told to the user.
 */

/**
 * The door for every edit, a person's or the AI's. Saves the records and starts to write into each file the texts that
 * differ from its row, and no others: there the file may hold better ones. Fails only when the index cannot be saved.
 */
export function saveForFiles(entries: readonly MetadataEntry[]): void {
  const credits = readDefaultCredits();
  // The files get the texts as they were typed; the index cleans its own.
  const typed: WritableMetadata[] = [];
  const save = getDb().transaction(() => {
    const rows = entries.map(({ filePath }) => getEditableMetadata(filePath) ?? emptyMetadata());
    for (const [at, { metadata }] of entries.entries()) {
      Object.assign(metadata, creditsToFill(rows[at]!, metadata, credits));
      typed.push(toWritableMetadata(metadata));
    }
    saveMetadataCacheBatch(entries);
    return entries.map(({ filePath: path, metadata }, at): WriteNote | undefined => {
      const changed = changedFields(toWritableMetadata(rows[at]!), toWritableMetadata(metadata));
      if (changed.length === 0) return undefined;
      const note = { path, fields: [...new Set([...(readNote(path)?.fields ?? []), ...changed])] };
      if (!isVideoFile(path)) saveNote(note);
      return note;
    });
  });
  // Waits for another program that writes at this moment, instead of failing half-way.
  for (const [at, note] of save.immediate().entries()) {
    if (note) updateFile(note, typed[at]!).catch(logFailure);
  }
}

/**
 * Lets the notes follow a file or folder to its new place; to be called in the transaction that moves the rows. Edits
 * that were saved while it moved find no file at the old one, so they are brought into the files afterwards.
 */
export function repointFileUpdates(from: string, to: string): void {
  const moved = listNotes().filter(({ path }) => isAtOrBelow(path, from));
  for (const note of moved) {
    forgetNote(note.path);
    saveNote({ ...note, path: to + note.path.slice(from.length) });
  }
  if (moved.length > 0) setImmediate(() => void resumeFileUpdates().catch(() => {}));
}

const WRITES_AT_ONCE = 4;

/** Writes what is noted and nobody is writing: what the last run did not get to, or what failed for the moment. */
export async function resumeFileUpdates(): Promise<void> {
  const started = stops;
  const paths = listNotes().map(({ path }) => path);
  const checkOf = await checkSourcesFor(resolveSourceRoots(paths), { fresh: true });
  if (paths.length > 0) debugLog('exif', `${paths.length} file(s) have yet to receive their metadata`);
  await inParallel(paths, WRITES_AT_ONCE, async (path) => {
    if (stops !== started) return;
    const isAway = (checkOf.get(path)?.state ?? 'ok') !== 'ok';
    if (isAway) return readNote(path)?.isGivenUp ? undefined : tryAgainLater();
    if (awaitsContent(path)) await readMetadata(path);
    // Read only now: an edit may have come in since the list was made.
    const [note, stored] = [readNote(path), getEditableMetadata(path)];
    if (!note || openUpdates.has(pathKey(path)) || untold.has(pathKey(path))) return;
    if (!stored) forgetNote(path);
    else if (!note.isGivenUp) await updateFile(note, toWritableMetadata(stored));
  });
  if (!retryTimer) retryMs = FIRST_RETRY_MS;
}

/** Begins nothing more by itself. The notes stay for the next start. */
export function stopFileUpdates(): void {
  stops += 1;
  clearTimeout(retryTimer);
  clearTimeout(noticeTimer);
  retryTimer = undefined;
  noticeTimer = undefined;
  retryMs = FIRST_RETRY_MS;
  untold.clear();
}

let stops = 0;

/** How many updates of each file have not ended, by path key. */
const openUpdates = new Map<string, number>();

async function updateFile({ path, fields }: WriteNote, metadata: WritableMetadata): Promise<void> {
  // Its copy may be under way, and must not be replaced by the half that is there.
  if (awaitsContent(path)) return tryAgainLater();
  const [key, started] = [pathKey(path), stops];
  // A later edit has taken over the fields of this one, and their note.
  const isLast = () => openUpdates.get(key) === 1;
  openUpdates.set(key, (openUpdates.get(key) ?? 0) + 1);
  untold.delete(key);
  try {
    await writeMetadata(path, pickTexts(metadata, fields));
    doubts.delete(key);
    if (isLast()) forgetNote(path);
  } catch (error) {
    const isPassing = (await mayPass(error, path)) || (isDoubtful(error) && hasTriesLeft(key));
    const log = isPassing ? debugLog : debugError;
    log('exif-write', `EXIF write failed ${basename(path)}: ${errorText(error)}`);
    if (stops !== started || !isLast()) return;
    if (isPassing) tryAgainLater();
    else tellLater({ path, reason: reasonOf(error) });
  } finally {
    const open = (openUpdates.get(key) ?? 1) - 1;
    if (open > 0) openUpdates.set(key, open);
    else openUpdates.delete(key);
  }
}

const DOUBTFUL_TRIES = 3;

/** By path key. */
const doubts = new Map<string, number>();

function hasTriesLeft(key: string): boolean {
  doubts.set(key, (doubts.get(key) ?? 0) + 1);
  return doubts.get(key)! < DOUBTFUL_TRIES;
}

/** Without the path that ExifTool and the system add, which is that of a draft. */
function reasonOf(error: unknown): string {
  return errorText(error).replace(/(, \w+ '| - (\w:)?[\\/]).*/s, '');
}

const FIRST_RETRY_MS = 2000;
const LONGEST_RETRY_MS = 30_000;

let retryMs = FIRST_RETRY_MS;
let retryTimer: NodeJS.Timeout | undefined;

function tryAgainLater(): void {
  retryTimer ??= setTimeout(() => {
    retryTimer = undefined;
    retryMs = Math.min(retryMs * 2, LONGEST_RETRY_MS);
    resumeFileUpdates().catch(logFailure);
  }, retryMs).unref();
}

const NOTICE_DELAY_MS = 1000;

/** By path key. Their notes are unchanged until somebody has been told, so a restart finds the failure again. */
const untold = new Map<string, UnwrittenFile>();
let noticeTimer: NodeJS.Timeout | undefined;

function tellLater(file: UnwrittenFile): void {
  untold.set(pathKey(file.path), file);
  noticeTimer ??= setInterval(() => {
    try {
      tellAll();
    } catch (error) {
      logFailure(error);
    }
  }, NOTICE_DELAY_MS).unref();
}

/** One notice for all files of an edit, when its last one is done. */
function tellAll(): void {
  const files = [...untold.values()];
  if (files.length > 0 && (openUpdates.size > 0 || !tellUnwritten(files))) return;
  clearInterval(noticeTimer);
  noticeTimer = undefined;
  untold.clear();
  getDb().transaction(() => {
    for (const { path } of files) {
      const note = readNote(path);
      if (note) saveNote({ ...note, isGivenUp: true });
    }
  })();
}

function logFailure(error: unknown): void {
  debugError('exif-write', 'Could not keep track of the files that wait for their metadata:', error);
}
