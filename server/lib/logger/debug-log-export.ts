import { type FileHandle, open, readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { DebugLogPreview, DebugLogPreviewEntry } from '../../../common/desktop-bridge';
import { parseRecord } from '../../../common/json';
import { clockTime } from '../../../common/local-time';
import { DAY_FILE_RE, localDate, resolveLogDir } from './log-files';
import { logJson } from './log-json';
import { maskEntry, maskText } from './mask';

/** How much smaller real day files get. Good enough to tell a user the size before anything is packed. */
const ZIP_RATIO = 0.07;
const DEFAULT_PREVIEW_LIMIT = 1000;
const YIELD_EVERY_LINES = 2000;
const CHUNK_SIZE = 64 * 1024;
const LINE_FEED = 0x0a;

interface Range {
  /** Today and the days before it, so 1 is today alone. */
  days: number;
  now: Date;
  logDir?: string;
}

/** The newest entries of the last days, masked. Reads only as much of the files as it shows. */
export async function previewDebugLog(range: Range & { limit?: number }): Promise<DebugLogPreview> {
  const { days, now, limit = DEFAULT_PREVIEW_LIMIT } = range;
  const files = await listDebugLogFiles(range);
  const sizes = await Promise.all(files.map(async (file) => (await stat(file)).size));
  const lines: string[] = [];
  for (const file of files.toReversed()) {
    if (lines.length > limit) break;
    lines.push(...(await readTailLines(file, limit + 1 - lines.length)));
  }
  const dates = rangeDates(days, now);
  return {
    from: dates[0]!,
    to: dates.at(-1)!,
    entries: lines.slice(0, limit).map(toPreviewEntry),
    truncated: lines.length > limit,
    approxZipBytes: Math.round(sizes.reduce((sum, size) => sum + size, 0) * ZIP_RATIO),
  };
}

/** A zip for support: the day files, masked again with today's rules, and what the caller adds to them. */
export async function buildDebugLogZip(
  content: Range & { readme: string; startupErrorText?: string },
): Promise<Buffer> {
  const { ZipFile } = await import('yazl');
  const zip = new ZipFile();
  const add = (name: string, text: string) =>
    zip.addBuffer(Buffer.from(text), name, { compress: true, compressionLevel: 6, mtime: content.now });
  for (const file of await listDebugLogFiles(content)) {
    add(`logs/${basename(file)}`, await remaskFile(file));
    await nextTurn();
  }
  if (content.startupErrorText !== undefined) add('startup-error.log', maskText(content.startupErrorText));
  add('README.txt', content.readme);
  zip.end();
  return buffer(zip.outputStream);
}

export function debugLogFileName(now: Date, days: number): string {
  return `CVO-debug-log-${localDate(now)}-${days}d.zip`;
}

/** The local dates of a range, oldest first. */
export function rangeDates(days: number, now: Date): string[] {
  const count = Math.max(1, Math.floor(days));
  return Array.from({ length: count }, (_, index) => localDate(now, count - 1 - index));
}

/** The day files of a range, oldest first. No other file of the folder ever leaves this computer. */
export async function listDebugLogFiles({ days, now, logDir = resolveLogDir() }: Range): Promise<string[]> {
  const dates = new Set(rangeDates(days, now));
  return (await namesIn(logDir))
    .filter((name) => dates.has(DAY_FILE_RE.exec(name)?.[1] ?? ''))
    .sort(byAge)
    .map((name) => join(logDir, name));
}

/** The last `max` lines of a file that are not blank, newest first, read from its end. */
export async function readTailLines(file: string, max: number, chunkSize = CHUNK_SIZE): Promise<string[]> {
  const lines: string[] = [];
  if (max <= 0) return lines;
  const take = (parts: Buffer[]) => {
    const line = Buffer.concat(parts).toString('utf8').replace(/\r$/, '');
    if (line.trim() !== '') lines.push(line);
  };
  const handle = await open(file, 'r');
  try {
    let position = (await handle.stat()).size;
    /** The line whose beginning has not been reached yet. */
    let unfinished: Buffer[] = [];
    while (position > 0 && lines.length < max) {
      const start = Math.max(0, position - chunkSize);
      let rest = await readFully(handle, start, position - start);
      position = start;
      let feed = rest.lastIndexOf(LINE_FEED);
      while (feed >= 0 && lines.length < max) {
        take([rest.subarray(feed + 1), ...unfinished]);
        unfinished = [];
        rest = rest.subarray(0, feed);
        feed = rest.lastIndexOf(LINE_FEED);
      }
      unfinished.unshift(rest);
    }
    if (lines.length < max) take(unfinished);
    return lines;
  } finally {
    await handle.close();
  }
}

/** Any JSON object counts as an entry; whether its members are right is looked at where they are used. */
function toPreviewEntry(line: string): DebugLogPreviewEntry {
  const stored = parseRecord(line);
  if (!stored) return { time: '', level: '', area: '', message: maskText(line), context: '' };
  const { ts, level, domain, op, message, context } = maskEntry(stored);
  const hasContext = typeof context === 'object' && context !== null && Object.keys(context).length > 0;
  return {
    time: localTime(ts),
    level: textOf(level).toUpperCase(),
    area: typeof op === 'string' && op !== '' ? `${textOf(domain)}:${op}` : textOf(domain),
    message: textOf(message),
    context: hasContext ? logJson(context) : '',
  };
}

/** Lines written before a masking rule existed leave the computer masked too. */
function remaskLine(line: string): string {
  const stored = parseRecord(line);
  return stored ? logJson(maskEntry(stored)) : maskText(line);
}

async function remaskFile(file: string): Promise<string> {
  const masked: string[] = [];
  const lines = (await readFile(file, 'utf8')).split('\n');
  for (const [index, line] of lines.entries()) {
    if (index % YIELD_EVERY_LINES === YIELD_EVERY_LINES - 1) await nextTurn();
    if (line.trim() !== '') masked.push(`${remaskLine(line.replace(/\r$/, ''))}\n`);
  }
  return masked.join('');
}

async function namesIn(logDir: string): Promise<string[]> {
  try {
    return await readdir(logDir);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/** By date; the backup holds the older part of its day. */
function byAge(a: string, b: string): number {
  return a.slice(0, 10).localeCompare(b.slice(0, 10)) || b.length - a.length;
}

/** One read may give less than was asked for. */
async function readFully(handle: FileHandle, position: number, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length);
  let filled = 0;
  while (filled < length) {
    const { bytesRead } = await handle.read(bytes, filled, length - filled, position + filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return bytes.subarray(0, filled);
}

function localTime(ts: unknown): string {
  const time = new Date(textOf(ts));
  return Number.isNaN(time.getTime()) ? textOf(ts) : `${localDate(time)} ${clockTime(time)}`;
}

function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  return value === undefined || value === null ? '' : JSON.stringify(value);
}
