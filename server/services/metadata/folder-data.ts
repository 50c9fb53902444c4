import { isUtf8 } from 'node:buffer';
import { readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FolderData } from '../../../common/library/records';
import { draftIn } from '../../lib/drafts';
import { tellOfFiles } from '../../lib/http/file-news';
import { reachDisk } from '../../lib/reach-disk';
import { renameWithRelease } from '../../lib/rename-with-release';
import { withFileLock } from '../../lib/turns/file-lock';
import { prepared } from '../storage/database';
import { DIRECTLY_IN_FOLDER, folderBounds, UNDER_FOLDER } from '../storage/stored-paths';

/**
 * The hints that a folder carries in its data.txt, one "key: value" a line. Users edit the file by hand, so
 * notes and keys of their own stay in it whatever is written.
 */

/** In the order in which they are written. */
export const ALLOWED_KEYS: readonly (keyof FolderData)[] = [
  'prefix',
  'desc-prefix',
  'title-prefix',
  'description',
  'keywords',
  'location',
  'gps-keywords',
  'gps-location',
  'gps-coords',
  'gps-enabled',
  'gps-location-zoom',
  'gps-keywords-zoom',
  'category',
  'category2',
  'editorial',
  'ai-generated',
  'illustration',
  'shoot-date',
  'shoot-date-auto',
];

export const EMPTY_DATA = Object.freeze(
  Object.fromEntries(ALLOWED_KEYS.map((key) => [key, ''])),
) as Readonly<FolderData>;

/** The folder's hints; null when it has no data.txt. Any other failure to read it is thrown. */
export async function readDataTxt(folder: string): Promise<FolderData | null> {
  const hints = await readHints(folder);
  return hints && parseDataTxt(hints.text);
}

/** The same as text, whichever character set it was saved in; empty when there is none. */
export async function readFolderText(folder: string): Promise<string> {
  return (await readHints(folder))?.text ?? '';
}

interface FolderDataChange {
  before: FolderData;
  /** As stored now. */
  after: FolderData;
  wasWritten: boolean;
}

/**
 * The one way to change a folder's hints: reads them, lets `change` return the new record and writes it. Calls
 * for one folder wait for each other, so whatever takes long belongs before the call and not into `change`.
 * Null leaves the file as it is; `hasText` tells whether there is one with anything in it. A new file lists
 * all keys, unless `listEmptyKeys` is off.
 */
export function updateFolderData(
  folder: string,
  change: (current: FolderData, hasText: boolean) => Readonly<FolderData> | null,
  { listEmptyKeys = true } = {},
): Promise<FolderDataChange> {
  return withFileLock(fileOf(folder), async () => {
    const hints = await readHints(folder);
    const existing = hints?.text;
    const before = parseDataTxt(existing ?? '');
    const changed = change({ ...before }, Boolean(existing));
    if (!changed) return { before, after: before, wasWritten: false };
    const text =
      existing || !listEmptyKeys ? mergeDataTxt(existing ?? '', changed) : serializeDataTxt(changed);
    if (text !== existing) {
      await replaceFile(folder, encode(text, hints?.foreignBytes));
      tellOfFiles('hints:changed', [folder]);
    }
    return { before, after: parseDataTxt(text), wasWritten: text !== existing };
  });
}

export function parseDataTxt(content: string): FolderData {
  const data = { ...EMPTY_DATA };
  for (const [key, value] of keyLines(content)) {
    if (isKnownKey(key)) data[key] = value;
  }
  return data;
}

/** The keys, in lower case, and values of all lines that have a colon. */
export function keyLines(content: string): [key: string, value: string][] {
  return linesOf(content)
    .map(splitLine)
    .filter((pair) => pair !== null);
}

/** Writes the record into an existing text. Notes and unknown keys keep their places; cleared keys go. */
export function mergeDataTxt(existing: string, data: Readonly<FolderData>): string {
  const missing = new Set(ALLOWED_KEYS);
  const lines: string[] = [];
  for (const line of linesOf(existing)) {
    const [key] = splitLine(line) ?? [''];
    if (!isKnownKey(key)) lines.push(line);
    else {
      missing.delete(key);
      if (storable(key, data)) lines.push(lineOf(key, data));
    }
  }
  while (lines.length > 0 && lines.at(-1)!.trim() === '') lines.pop();
  for (const key of missing) if (storable(key, data)) lines.push(lineOf(key, data));
  return lines.map((line) => `${line}\n`).join('');
}

/** The text for a folder that has none yet: all keys, so that users see what they can fill in. */
export function serializeDataTxt(data: Readonly<FolderData>): string {
  return ALLOWED_KEYS.map((key) => `${lineOf(key, data)}\n`).join('');
}

type CategoryField = 'category' | 'category2';

/** Gives the category to all of the folder's own indexed files. */
export function batchSetFolderImageCategory(folder: string, field: CategoryField, category: string): void {
  setCategory(folder, field, category, 'true');
}

/** The same for those that have none, and tells how many: what was chosen for a single file stays. */
export function handDownCategory(folder: string, field: CategoryField, category: string): number {
  return category === '' ? 0 : setCategory(folder, field, category, `trim(coalesce(${field}, '')) = ''`);
}

function setCategory(folder: string, field: CategoryField, category: string, condition: string): number {
  const update = prepared<{ file_path: string }>(
    `UPDATE image_metadata SET ${field} = @category
     WHERE ${condition} AND ${UNDER_FOLDER} AND ${DIRECTLY_IN_FOLDER} RETURNING file_path`,
  );
  const paths = update.all({ ...folderBounds(folder), category }).map((row) => row.file_path);
  tellOfFiles('metadata:saved', paths);
  return paths.length;
}

function fileOf(folder: string): string {
  return join(folder, 'data.txt');
}

/** Far more than anybody writes. A file of many millions of lines would end the program. */
const MAX_BYTES = 1_000_000;

interface HintsFile {
  text: string;
  /** The bytes of lines that are not UTF-8, by the line that a merge makes of them while they are unchanged. */
  foreignBytes: Map<string, Buffer>;
}

/** Null only when there is no file: taken for an empty one, an unreadable file would be written over. */
async function readHints(folder: string): Promise<HintsFile | null> {
  try {
    const stats = await stat(fileOf(folder));
    // A named pipe would never end.
    if (!stats.isFile()) throw new Error(`${fileOf(folder)} is not a file`);
    if (stats.size > MAX_BYTES) throw new Error(`${fileOf(folder)} is too large`);
    return decode(await readFile(fileOf(folder)));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'ENOENT' || code === 'ENOTDIR') return null;
    throw error;
  }
}

/** Old editors save in the character set of their system. Latin-1 is only a guess, so the bytes are kept. */
function decode(bytes: Buffer): HintsFile {
  const foreignBytes = new Map<string, Buffer>();
  // What the editor of Windows calls "Unicode".
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return { text: bytes.toString('utf16le', 2), foreignBytes };
  if (bytes[0] === 0xfe && bytes[1] === 0xff) {
    const swapped = Buffer.from(bytes.subarray(2, bytes.length & ~1)).swap16();
    return { text: swapped.toString('utf16le'), foreignBytes };
  }
  const latin = bytes.toString('latin1').replace(/^\xef\xbb\xbf/, '');
  const text = latin.replace(/[^\r\n]+/g, (line) => {
    const own = Buffer.from(line, 'latin1');
    if (isUtf8(own)) return own.toString();
    const [key, value] = splitLine(line) ?? [''];
    foreignBytes.set(isKnownKey(key) ? `${key}: ${value}` : line, own);
    return line;
  });
  return { text, foreignBytes };
}

function encode(text: string, foreignBytes?: HintsFile['foreignBytes']): Buffer {
  return Buffer.concat(text.split(/([\r\n])/).map((line) => foreignBytes?.get(line) ?? Buffer.from(line)));
}

async function replaceFile(folder: string, bytes: Buffer): Promise<void> {
  const draft = draftIn(folder);
  try {
    await writeFile(draft, bytes);
    await reachDisk(draft);
    await renameWithRelease(draft, fileOf(folder));
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {});
    throw error;
  }
}

/** What follows the last line feed is a line only when there is something. */
function linesOf(content: string): string[] {
  const lines = content.replace(/^\ufeff/, '').split(/\r?\n/);
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

function splitLine(line: string): [key: string, value: string] | null {
  const colon = line.indexOf(':');
  return colon < 0 ? null : [line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim()];
}

function lineOf(key: keyof FolderData, data: Readonly<FolderData>): string {
  return `${key}: ${storable(key, data)}`;
}

/**
 * A value ends with its line, so text of several lines is joined into one, and a column of keywords into a list. Blanks
 * are looked at from their first one only: a long run of them would take seconds.
 */
function storable(key: keyof FolderData, data: Readonly<FolderData>): string {
  const value = data[key].trim();
  return key === 'keywords'
    ? value.replace(/(?<![\s,])[\s,]*[\r\n][\s,]*/g, ', ')
    : value.replace(/(?<!\s)\s*[\r\n]+\s*/g, ' ');
}

function isKnownKey(key: string): key is keyof FolderData {
  return Object.hasOwn(EMPTY_DATA, key);
}
