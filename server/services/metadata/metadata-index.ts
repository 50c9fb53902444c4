import { basename, dirname } from 'node:path';
import { isMetadataReady, sanitizeMetadataFields } from '../../../common/library/metadata-text';
import type { FolderFlags, ImageMetadata, IndexedMetadata } from '../../../common/library/records';
import { normalizePath } from '../../../common/paths';
import { joinAdobeReleaseTitles } from '../../../common/releases/adobe-release-titles';
import { debugLog, isDebugVerbose } from '../../lib/logger/debug-log';
import { getDb, prepared } from '../storage/database';
import { readRowsOfFiles } from '../storage/rows-of-files';
import { folderBounds, storedForm, UNDER_FOLDER } from '../storage/stored-paths';
import { getFolderFlags, type OwnFlags, toOwnFlags } from './folder-flags';
import { type MetadataRow, parseKeywords, toImageMetadata } from './metadata-row';
import {
  EMPTY_FILE_MTIME,
  numberNow,
  RECORD_COLUMNS,
  updateMetadataRow,
  upsertMetadataRow,
} from './metadata-upsert';
import { resolveReadyMinKeywords } from './readiness';

/*
 * The index of stock metadata, one row a file. Once a row exists it is the truth for all that the user can
 * edit; after it changed on disk, the file itself only tells its size, its capture date and texts that the row lacks.
 *
 * `mtime` is the file's modification time in milliseconds. A row is fresh while its own is at least that.
 */

export interface MetadataEntry {
  filePath: string;
  /** For a new row. One that is there keeps its own: a save has not read the file, and knows nothing new of it. */
  mtime: number;
  metadata: IndexedMetadata;
  /** The row as it is, if the caller has read it in this very turn. */
  stored?: ImageMetadata | null;
}

/** The path keys of those that had no bytes when they were met. */
export function findEmptyFiles(filePaths: readonly string[]): Set<string> {
  const marks = readRows(filePaths, ['file_mtime'], (row) => row.file_mtime === EMPTY_FILE_MTIME);
  return new Set([...marks.keys()].filter((key) => marks.get(key)));
}

/** Those that have a row with another time, be it an older file's. The times are those of the files, in their order. */
export function findChangedFiles(filePaths: readonly string[], mtimes: readonly number[]): string[] {
  const known = readRowOfEach(filePaths, ['file_mtime'], ({ file_mtime }) => file_mtime);
  return filePaths.filter((_, at) => (known[at] ?? mtimes[at]) !== mtimes[at]);
}

export function awaitsContent(filePath: string): boolean {
  const row = prepared<{ file_mtime: number }>('SELECT file_mtime FROM image_metadata WHERE file_path = ?');
  return row.get(storedForm(filePath))?.file_mtime === EMPTY_FILE_MTIME;
}

/** The row, fresh or not. Fails when its keywords are damaged. */
export function getCachedMetadataAny(filePath: string): ImageMetadata | null {
  const row = readRow(filePath);
  return row ? toImageMetadata(row) : null;
}

/**
 * The row, if it is fresh, for whoever shows or edits the file. Damaged keywords count as none here, so that the
 * user keeps the rest and mends the row with the next save.
 */
export function getEditableMetadata(
  filePath: string,
  currentMtime = Number.NEGATIVE_INFINITY,
): IndexedMetadata | null {
  const row = readRow(filePath);
  return row && row.file_mtime >= currentMtime ? toEditable(row) : null;
}

/**
 * The same for many files in the order of the paths, and fresh or not. Nothing for a file that has no row, or was empty
 * when it was met.
 */
export function batchGetEditableMetadata(filePaths: readonly string[]): (IndexedMetadata | undefined)[] {
  return readRowOfEach(filePaths, ['rowid', ...RECORD_COLUMNS], (row) =>
    row.file_mtime === EMPTY_FILE_MTIME ? undefined : toEditable(row as NumberedRow),
  );
}

export function toEditable(row: NumberedRow): IndexedMetadata {
  return { ...toImageMetadata(row, parseKeywords(row.keywords)), number: row.rowid };
}

/**
 * The only way to write a whole record. `metadata` is changed in place to what was stored: its text cleaned, the number
 * of its photo and, for a file that is new to the index, the type of its folder added.
 */
export function saveMetadataCache(filePath: string, mtime: number, metadata: IndexedMetadata): void {
  const path = storedForm(filePath);
  if (!prepared('SELECT 1 FROM image_metadata WHERE file_path = ?').get(path)) {
    inheritFolderFlags(path, metadata);
  }
  Object.assign(metadata, sanitizeMetadataFields(metadata));
  metadata.releaseName = joinAdobeReleaseTitles(metadata.adobeReleaseTitles ?? []);
  metadata.number = upsertMetadataRow(path, mtime, metadata);
  if (isDebugVerbose()) debugLog('db', `saveMetadataCache: ${basename(path)}`);
  // Only a run of saves may remember folder types: before the next single one, the user may change them.
  if (!getDb().inTransaction) clearFolderFlagsCache();
}

/** Saves all entries, or none when one fails. */
export function saveMetadataCacheBatch(entries: readonly MetadataEntry[]): void {
  if (entries.length === 0) return;
  const started = performance.now();
  inOneTransaction(entries, ({ filePath, mtime, metadata, stored }) => {
    if (stored) saveChanges(storedForm(filePath), metadata, stored);
    else saveMetadataCache(filePath, mtime, metadata);
  });
  const duration = Math.round(performance.now() - started);
  debugLog('db', `saveMetadataCacheBatch: ${entries.length} entries in ${duration}ms`);
}

/** The same as `saveMetadataCache`, for a row that is there and clean. */
function saveChanges(path: string, metadata: ImageMetadata, stored: ImageMetadata): void {
  // A text that has not changed is clean, and there may be fifty keywords.
  const isNew = (field: keyof ImageMetadata) => metadata[field] !== stored[field];
  const { title, description, keywords } = metadata;
  const cleaned = sanitizeMetadataFields({ title, description, keywords: isNew('keywords') ? keywords : [] });
  Object.assign(metadata, cleaned, !isNew('keywords') && { keywords });
  if (isNew('adobeReleaseTitles')) {
    metadata.releaseName = joinAdobeReleaseTitles(metadata.adobeReleaseTitles ?? []);
  }
  updateMetadataRow(path, metadata, stored);
}

/** The paths at which no file, or another one, is by now. */
export function findLeftPaths(numbers: readonly (readonly [path: string, number: unknown])[]): string[] {
  const paths = numbers.map(([path]) => path);
  const known = numbersAt(paths);
  return paths.filter((_, at) => known[at] !== numbers[at]![1]);
}

/** The numbers of the photos that are there now, in the order of the paths. */
export function numbersAt(filePaths: readonly string[]): (number | undefined)[] {
  return readRowOfEach(filePaths, ['rowid'], ({ rowid }) => rowid);
}

export function knownAmong(filePaths: readonly string[]): string[] {
  const numbers = numbersAt(filePaths);
  return filePaths.filter((_, at) => numbers[at] !== undefined);
}

/** Where the photos with these numbers are. One that is not found is gone, for no other ever gets its number. */
export function findPlaces(numbers: readonly number[]): (number: number) => string | undefined {
  const rows = prepared<{ rowid: number; file_path: string }>(
    'SELECT rowid, file_path FROM image_metadata WHERE rowid IN (SELECT value FROM json_each(?))',
  ).all(JSON.stringify(numbers.map(numberNow)));
  const places = new Map(rows.map(({ rowid, file_path }) => [rowid, file_path]));
  return (number) => places.get(numberNow(number));
}

/** Readiness of every path that has a row, by path key. */
export function batchCheckMetadataStatus(filePaths: readonly string[]): Map<string, boolean> {
  if (filePaths.length === 0) return new Map();
  const minKeywords = resolveReadyMinKeywords();
  return readRows(filePaths, ['title', 'description', 'keywords'], (row) =>
    isMetadataReady({ ...row, keywords: parseKeywords(row.keywords) }, minKeywords),
  );
}

interface MetadataSearchFields {
  number: number;
  title: string;
  description: string;
  keywords: string[];
  keywordCount: number;
  dateCreated: string | null;
  shotSpeed: string | null;
}

interface ListedMetadata {
  text: MetadataSearchFields;
  ownFlags: OwnFlags;
  /** Those of the file when it was last read. */
  mtime: number;
  size?: number;
  /** Another file may have taken its name. */
  mayBeNew: boolean;
}

/**
 * What the grid shows and searches of each file, and the flags that are its own and not its folder's, in the order of
 * the paths. Nothing for a file that has no row.
 */
export function batchGetListedMetadata(filePaths: readonly string[]): (ListedMetadata | undefined)[] {
  return readRowOfEach(filePaths, LISTED_COLUMNS, (row) => ({
    text: toSearchFields(row),
    ownFlags: toOwnFlags(row),
    mtime: row.file_mtime,
    size: row.date_tags_of === null ? undefined : Number.parseInt(row.date_tags_of, 10),
    mayBeNew: row.may_be_new !== 0,
  }));
}

const LISTED_COLUMNS = [
  'rowid',
  'file_mtime',
  'date_tags_of',
  'may_be_new',
  'title',
  'description',
  'keywords',
  'date_created',
  'shot_speed',
  'editorial',
  'ai_generated',
  'illustration',
] as const;

function toSearchFields(row: Pick<NumberedRow, (typeof LISTED_COLUMNS)[number]>): MetadataSearchFields {
  const keywords = parseKeywords(row.keywords);
  return {
    number: row.rowid,
    title: row.title ?? '',
    description: row.description ?? '',
    keywords,
    keywordCount: keywords.length,
    dateCreated: row.date_created,
    shotSpeed: row.shot_speed,
  };
}

/** For a file that we have written. A row that did not know it as it was `before` stays stale. */
export function updateMetadataMtime(filePath: string, mtime: number, before: number): boolean {
  const sql = 'UPDATE image_metadata SET file_mtime = ? WHERE file_path = ? AND file_mtime >= ?';
  return prepared(sql).run(mtime, storedForm(filePath), before).changes > 0;
}

/** Marks every row under the folder stale, at any depth; tells how many. */
export function invalidateFolderMetadataCache(folderPath: string): number {
  // What is lower says more: that the file was empty, or that another picture has come and nobody has read it.
  const sql = `UPDATE image_metadata SET file_mtime = min(file_mtime, 1) WHERE ${UNDER_FOLDER}`;
  return prepared(sql).run(folderBounds(folderPath)).changes;
}

function clearFolderFlagsCache(): void {
  folderFlags.clear();
}

/** Types of the folders that a running batch has met. */
const folderFlags = new Map<string, FolderFlags>();

/** A folder's type is only ever added to a file; "commercial" is a type of folders alone. */
function inheritFolderFlags(path: string, metadata: ImageMetadata): void {
  const folder = dirname(path);
  const flags = folderFlags.get(folder) ?? getFolderFlags(folder);
  folderFlags.set(folder, flags);
  metadata.editorial ||= flags.editorial;
  metadata.aiGenerated ||= flags.aiGenerated;
  metadata.illustration ||= flags.illustration;
}

export function inOneTransaction<Entry>(entries: readonly Entry[], save: (entry: Entry) => void): void {
  if (entries.length === 0) return;
  try {
    getDb().transaction(() => entries.forEach(save))();
  } finally {
    clearFolderFlagsCache();
  }
}

export function readRow(filePath: string): NumberedRow | undefined {
  const sql = 'SELECT rowid, * FROM image_metadata WHERE file_path = ?';
  return prepared<NumberedRow>(sql).get(storedForm(filePath));
}

export interface NumberedRow extends MetadataRow {
  rowid: number;
  may_be_new: number;
  date_tags_of: string | null;
  picture: string | null;
}

/**
 * Reads rows of many paths and keys the answers by path key. A path written with "." or ".." segments has a
 * key of its own, and whoever asked looks there, so it gets the answer as well.
 */
function readRows<Column extends keyof NumberedRow, Value>(
  filePaths: readonly string[],
  columns: readonly Column[],
  toValue: (row: Pick<NumberedRow, Column>) => Value,
): Map<string, Value> {
  const answers = new Map<string, Value>();
  readRowOfEach(filePaths, columns, toValue).forEach((answer, place) => {
    if (answer === undefined) return;
    const path = filePaths[place]!;
    const stored = storedForm(path);
    answers.set(normalizePath(path), answer);
    if (path !== stored) answers.set(normalizePath(stored), answer);
  });
  return answers;
}

/** In the order of the paths: "Ä.jpg" and "ä.jpg" share a path key, but may be two files with a row each. */
function readRowOfEach<Column extends keyof NumberedRow, Value>(
  filePaths: readonly string[],
  columns: readonly Column[],
  toValue: (row: Pick<NumberedRow, Column>) => Value,
): (Value | undefined)[] {
  const rowsAt = readRowsOfFiles<Pick<NumberedRow, Column>>(
    getDb(),
    filePaths.map(storedForm),
    columns.map((column) => `image_metadata.${column}`).join(', '),
    'image_metadata ON file_path = asked.value',
  );
  return filePaths.map((_, place) => {
    const row = rowsAt(place)[0];
    return row && toValue(row);
  });
}
