import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { changeKeywords } from '../../../common/library/keyword-changes';
import type {
  EffectiveMetadata,
  IndexedMetadata,
  MetadataEdit,
  PatchedFile,
} from '../../../common/library/records';
import type { ShotSpeed } from '../../../common/library/shot-speeds';
import { toWritableMetadata, withoutReleases } from '../../../common/library/writable-metadata';
import { debugLog } from '../../lib/logger/debug-log';
import { inTurns } from '../../lib/turns/in-turns';
import { isHeld } from '../sources/index-gate';
import { noteSourceReadFailure } from '../sources/source-read-gate';
import { getDb, prepared } from '../storage/database';
import { emptyMetadata, readMetadataGroup } from './embedded/embedded-import';
import { saveForFiles } from './embedded/file-updates';
import { FILE_FIELDS } from './embedded/text-tags';
import { readNote } from './embedded/write-notes';
import { resolveImageFlags } from './folder-flags';
import {
  batchGetEditableMetadata,
  findChangedFiles,
  getEditableMetadata,
  type MetadataEntry,
  numbersAt,
} from './metadata-index';
import { numberNow } from './metadata-upsert';
import { recordMaker } from './selection-records';

/*
 * Edits of stock metadata. The index is saved first and then the files are written, for which nobody waits: the
 * index is what counts.
 */

export function withEffectiveFlags(filePath: string, metadata: IndexedMetadata): EffectiveMetadata {
  return { ...metadata, ...resolveImageFlags(filePath), isUnwritten: readNote(filePath)?.isGivenUp };
}

interface SaveOptions {
  isWhole?: boolean;
  /** That of the photo that the edit is for. Another one may come to its path during the save. */
  number?: number;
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
  { isWhole = true, number }: SaveOptions = {},
): Promise<EffectiveMetadata> {
  const mtime = await readMtime(filePath);
  await ensureIndexed([filePath], [mtime]);

  // From here on nothing is awaited, so that no other save can come between reading the row and writing it.
  const base = getEditableMetadata(filePath);
  assertIsPhoto(filePath, base, number);
  const metadata = applied(isWhole ? { ...base, ...CLEARED } : base, edit);
  saveForFiles([{ filePath, mtime, metadata }], entersTexts(edit));
  return withEffectiveFlags(filePath, metadata);
}

/**
 * Changes only what the patch holds, in all files or, when one cannot be reached, in none. The numbers are those of the
 * photos that are meant, as above.
 */
export async function patchMetadata(
  filePaths: readonly string[],
  patch: MetadataEdit,
  numbers: readonly (number | undefined)[] = [],
): Promise<PatchedFile[]> {
  const started = performance.now();
  const mtimes = await readMtimes(filePaths);
  await ensureIndexed(filePaths, mtimes);

  // As above: what was saved since the request came in must not be lost.
  const rows = batchGetEditableMetadata(filePaths);
  const entries = filePaths.map((filePath, index): MetadataEntry => {
    const stored = rows[index] ?? getEditableMetadata(filePath);
    assertIsPhoto(filePath, stored, numbers[index]);
    return { filePath, mtime: mtimes[index]!, metadata: applied(stored, patch), stored };
  });
  saveForFiles(entries, entersTexts(patch));
  const recordOf = recordMaker();
  const results: PatchedFile[] = [];
  for await (const portion of inTurns(entries)) {
    for (const { filePath, metadata } of portion) {
      const { folderForcedFlags: _, ...effective } = recordOf(filePath, metadata).metadata;
      results.push({ path: filePath, metadata: effective });
    }
  }
  debugLog('exif', `batch patch: ${filePaths.length} files in ${Math.round(performance.now() - started)}ms`);
  return results;
}

/** Files that the index does not know are imported first: a row with a speed alone would hide their own texts. */
export async function setShotSpeed(filePaths: readonly string[], shotSpeed: ShotSpeed): Promise<void> {
  const known = numbersAt(filePaths);
  await importUnknown(filePaths);
  // Those that have moved meanwhile are meant wherever they are.
  const numbers = numbersAt(filePaths).flatMap((number, at) => known[at] ?? number ?? []);
  const update = prepared('UPDATE image_metadata SET shot_speed = ? WHERE rowid = ?');
  getDb().transaction(() => {
    for (const number of numbers) update.run(shotSpeed, number);
  })();
}

const CLEARED = withoutReleases(toWritableMetadata(emptyMetadata()));

function applied(base: IndexedMetadata, { keywordChange, ...edit }: MetadataEdit): IndexedMetadata {
  const keywords = keywordChange && changeKeywords(base.keywords, keywordChange);
  return withoutConflict({ ...base, ...edit, ...(keywords && { keywords }) });
}

function entersTexts(edit: MetadataEdit): boolean {
  return 'keywordChange' in edit || FILE_FIELDS.some((field) => field in edit);
}

/** Agencies take no picture as both editorial and AI-generated, nor twice in one category. */
function withoutConflict(metadata: IndexedMetadata): IndexedMetadata {
  const { editorial, aiGenerated, category, category2 } = metadata;
  return {
    ...metadata,
    aiGenerated: aiGenerated && !editorial,
    category2: category2 === category ? '' : category2,
  };
}

/** Looking at thousands of files takes seconds. Meanwhile one may have left its path, and another have come there. */
function assertIsPhoto(
  filePath: string,
  found: IndexedMetadata | null,
  number?: number,
): asserts found is IndexedMetadata {
  const isAnother = number !== undefined && found?.number !== numberNow(number);
  if (!found || isAnother) throw new Error(`${basename(filePath)} has moved`);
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
/** One photo that its drive does not give must not hold up the edit of the others. */
const LONGEST_READ_MS = 30_000;

/** Imports the files that have no row yet, and what is new in the others. Fails when one cannot be saved. */
async function ensureIndexed(filePaths: readonly string[], mtimes: readonly number[]): Promise<void> {
  // Texts that another program has added to the others since would be replaced by the edit.
  for await (const group of inTurns(findChangedFiles(filePaths, mtimes), IMPORTS_AT_ONCE))
    await readMetadataGroup(group, { inBackground: true, timeoutMs: LONGEST_READ_MS });
  if (!(await importUnknown(filePaths))) return;
  // Reading takes its time. A file that has gone elsewhere meanwhile must not get a second row here.
  await readMtimes(filePaths);
  // Saved over a record that is empty only for this reason, an edit would delete the texts in the file.
  const numbers = numbersAt(filePaths);
  const unread = filePaths.find((_, at) => numbers[at] === undefined);
  if (unread) throw new Error(`${basename(unread)} cannot be read, so nothing was changed`);
}

/** Tells whether there were any. */
async function importUnknown(filePaths: readonly string[]): Promise<boolean> {
  const unknown: string[] = [];
  for await (const portion of inTurns(filePaths)) {
    const known = numbersAt(portion);
    unknown.push(...portion.filter((_, at) => known[at] === undefined));
  }
  for await (const group of inTurns(unknown, IMPORTS_AT_ONCE)) await readMetadataGroup(group);
  return unknown.length > 0;
}
