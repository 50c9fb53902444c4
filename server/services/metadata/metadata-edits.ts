import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { changeKeywords } from '../../../common/library/keyword-changes';
import { sanitizeMetadataFields } from '../../../common/library/metadata-text';
import type {
  EffectiveMetadata,
  ImageMetadata,
  MetadataEdit,
  PatchedFile,
  PhotoTraits,
} from '../../../common/library/records';
import type { ShotSpeed } from '../../../common/library/shot-speeds';
import { toWritableMetadata, withoutReleases } from '../../../common/library/writable-metadata';
import { normalizePath } from '../../../common/paths';
import { debugLog } from '../../lib/logger/debug-log';
import { inTurns } from '../../lib/turns/in-turns';
import { isHeld } from '../sources/index-gate';
import { noteSourceReadFailure } from '../sources/source-read-gate';
import { getDb, prepared } from '../storage/database';
import { moveMark, moveMarks, placeSince } from '../storage/moved-files';
import { storedForm } from '../storage/stored-paths';
import { emptyMetadata, readMetadataGroup } from './embedded/embedded-import';
import { saveForFiles } from './embedded/file-updates';
import { resolveImageFlags } from './folder-flags';
import {
  batchCheckMetadataStatus,
  batchGetEditableMetadata,
  getEditableMetadata,
  type MetadataEntry,
} from './metadata-index';
import { recordMaker } from './selection-records';

/**
 * Edits of stock metadata. The index is saved first and then the files are written, for which nobody waits: the
 * index is what counts.
 */

export function withEffectiveFlags(
  filePath: string,
  metadata: ImageMetadata,
  readAt = moveMark(filePath),
): EffectiveMetadata {
  return { ...metadata, ...resolveImageFlags(filePath), readAt };
}

interface SaveOptions {
  isWhole?: boolean;
  /** Those of the photo that the edit is for, where another one may lie at its path. */
  traits?: PhotoTraits;
}

/** The photo of an edit is not at its place any more. What lies there is another one, if anything. */
export class PhotoGoneError extends Error {
  readonly fileName: string;

  constructor(filePath: string) {
    super(`${basename(filePath)} is no longer there`);
    this.name = 'PhotoGoneError';
    this.fileName = basename(filePath);
  }
}

/**
 * Saves what the editor shows of one file. Of texts and switches that the edit leaves out, a whole record clears
 * those that are stored; releases are kept. Fails when the file cannot be reached, and saves nothing then.
 */
export async function saveMetadataEdit(
  filePath: string,
  edit: MetadataEdit,
  { isWhole = true, traits }: SaveOptions = {},
): Promise<EffectiveMetadata> {
  const begun = moveMark(filePath);
  const mtime = await readMtime(filePath);
  const imported = await ensureIndexed([filePath]);
  assertInPlace([filePath], begun);

  // From here on nothing is awaited, so that no other save can come between reading the row and writing it.
  const base = getEditableMetadata(filePath) ?? imported.get(filePath) ?? emptyMetadata();
  const metadata = applied(isWhole ? { ...base, ...CLEARED } : base, edit);
  if (traits && !isSamePhoto(traits, base, edit)) throw new PhotoGoneError(filePath);
  saveForFiles([{ filePath, mtime, metadata }]);
  return withEffectiveFlags(filePath, metadata);
}

/**
 * Changes only what the patch holds, in all files or, when one cannot be reached, in none. The traits are those of the
 * photos that are meant, where others may lie at their paths.
 */
export async function patchMetadata(
  filePaths: readonly string[],
  patch: MetadataEdit,
  traits?: readonly PhotoTraits[],
): Promise<PatchedFile[]> {
  const started = performance.now();
  const begun = moveMark(filePaths[0]!);
  const mtimes = await readMtimes(filePaths);
  const imported = await ensureIndexed(filePaths);
  assertInPlace(filePaths, begun);

  // As above: what was saved since the request came in must not be lost.
  const rows = batchGetEditableMetadata(filePaths);
  const entries = filePaths.map((filePath, index): MetadataEntry => {
    const stored = rows.get(normalizePath(filePath)) ?? getEditableMetadata(filePath);
    const base = stored ?? imported.get(filePath) ?? emptyMetadata();
    const metadata = applied(base, patch);
    if (traits && !isSamePhoto(traits[index]!, base, patch)) throw new PhotoGoneError(filePath);
    return { filePath, mtime: mtimes[index]!, metadata, stored };
  });
  saveForFiles(entries);
  const markOf = moveMarks();
  const recordOf = recordMaker();
  const results: PatchedFile[] = [];
  for await (const portion of inTurns(entries)) {
    for (const { filePath, metadata } of portion) {
      const { folderForcedFlags: _, ...effective } = recordOf(filePath, metadata, markOf(filePath)).metadata;
      results.push({ path: filePath, metadata: effective });
    }
  }
  debugLog('exif', `batch patch: ${filePaths.length} files in ${Math.round(performance.now() - started)}ms`);
  return results;
}

/** Files that the index does not know are imported first: a row with a speed alone would hide their own texts. */
export async function setShotSpeed(filePaths: readonly string[], shotSpeed: ShotSpeed): Promise<void> {
  const begun = moveMark(filePaths[0]!);
  await importUnknown(filePaths);
  const places = filePaths.flatMap((path) => placeSince(begun, path) ?? []);
  const update = prepared('UPDATE image_metadata SET shot_speed = ? WHERE file_path = ?');
  getDb().transaction(() => {
    for (const place of places) update.run(shotSpeed, storedForm(place));
  })();
}

const CLEARED = withoutReleases(toWritableMetadata(emptyMetadata()));

function applied(base: ImageMetadata, { keywordChange, ...edit }: MetadataEdit): ImageMetadata {
  const keywords = keywordChange && changeKeywords(base.keywords, keywordChange);
  return withoutConflict({ ...base, ...edit, ...(keywords && { keywords }) });
}

/** Also when the edit was stored already, and only its answer was lost. */
function isSamePhoto(traits: PhotoTraits, stored: ImageMetadata, edit: MetadataEdit): boolean {
  // A record that was just read from its file is not as clean as the index keeps it.
  const [now, read] = [sanitizeMetadataFields(stored), sanitizeMetadataFields(traits)];
  const after = sanitizeMetadataFields(applied(stored, edit));
  const isEdited = { ...edit, keywords: edit.keywordChange ?? edit.keywords };
  const hasTexts = (['title', 'description', 'keywords'] as const).every((field) => {
    const text = String(now[field]);
    return text === String(read[field]) || (isEdited[field] !== undefined && text === String(after[field]));
  });
  return hasTexts && stored.dateCreated === traits.dateCreated;
}

/** Agencies take no picture as both. */
function withoutConflict<Fields extends { editorial: boolean; aiGenerated: boolean }>(
  fields: Fields,
): Fields {
  return fields.editorial && fields.aiGenerated ? { ...fields, aiGenerated: false } : fields;
}

/** Looking at thousands of files takes seconds. Meanwhile another photo may have come to the path of one of them. */
function assertInPlace(filePaths: readonly string[], since: string): void {
  const moved = filePaths.find((path) => placeSince(since, path) !== path);
  if (moved) throw new Error(`${basename(moved)} has moved`);
}

async function readMtime(filePath: string): Promise<number> {
  // Saved now, it would not follow the rows that have left already.
  if (isHeld(filePath)) throw new Error(`${basename(filePath)} is being moved`);
  try {
    return (await stat(filePath)).mtimeMs;
  } catch (error) {
    noteSourceReadFailure(filePath);
    throw error;
  }
}

/** Fails when one of them cannot be reached. */
async function readMtimes(filePaths: readonly string[]): Promise<number[]> {
  const mtimes: number[] = [];
  for await (const paths of inTurns(filePaths)) mtimes.push(...(await Promise.all(paths.map(readMtime))));
  return mtimes;
}

const IMPORTS_AT_ONCE = 16;

/** Imports the files that have no row yet, and tells what was read of them. Fails when one cannot be saved. */
async function ensureIndexed(filePaths: readonly string[]): Promise<Map<string, ImageMetadata>> {
  const imported = await importUnknown(filePaths);
  // Reading takes its time. A file that has gone elsewhere meanwhile must not get a second row here.
  const paths = imported.size > 0 ? filePaths : [];
  await readMtimes(paths);
  // Saved over a record that is empty only for this reason, an edit would delete the texts in the file.
  const indexed = batchCheckMetadataStatus(paths);
  const unread = paths.find((filePath) => !indexed.has(normalizePath(filePath)));
  if (unread) throw new Error(`${basename(unread)} cannot be read, so nothing was changed`);
  return imported;
}

async function importUnknown(filePaths: readonly string[]): Promise<Map<string, ImageMetadata>> {
  const unknown: string[] = [];
  for await (const portion of inTurns(filePaths)) {
    const known = batchCheckMetadataStatus(portion);
    unknown.push(...portion.filter((filePath) => !known.has(normalizePath(filePath))));
  }
  const found = new Map<string, ImageMetadata>();
  for await (const group of inTurns(unknown, IMPORTS_AT_ONCE)) {
    const records = await readMetadataGroup(group);
    for (const [index, filePath] of group.entries()) found.set(filePath, records[index]!);
  }
  return found;
}
