import { type Dirent, lstatSync, readdirSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { createSlotPool } from '../../common/slot-pool';
import { runApart } from './apart/run-apart';
import { inTurns } from './turns/in-turns';
import { createFlights } from './turns/one-flight';

/**
 * What lies in a folder. Windows calls everything a link that OneDrive keeps, and only a look at the entry itself tells
 * files and folders from links.
 */
export type Entry = Pick<Dirent, 'name' | 'isDirectory' | 'isFile' | 'isSymbolicLink'>;

export async function readEntries(folder: string): Promise<Entry[]> {
  const entries: Entry[] = await readdir(folder, { withFileTypes: true });
  if (!entries.some((entry) => entry.isSymbolicLink())) return entries;
  const found: Entry[] = [];
  for await (const portion of inTurns(entries)) {
    found.push(...(await Promise.all(portion.map((entry) => lookAt(folder, entry)))));
  }
  return found;
}

export function readEntriesSync(folder: string): Entry[] {
  return readdirSync(folder, { withFileTypes: true }).map((entry) => {
    const stats = entry.isSymbolicLink() && lstatSync(join(folder, entry.name), { throwIfNoEntry: false });
    return stats ? Object.assign(stats, { name: entry.name }) : entry;
  });
}

/**
 * Files in which macOS notes something of the file of the other part of the name, on drives that have no room for it
 * elsewhere. It makes and removes them by itself, so they are nobody's content.
 */
export function isCompanion(name: string): boolean {
  return name.startsWith('._');
}

/**
 * Whether the file lies only in the cloud, so that whoever opens it downloads it. That is for the user to do: what
 * looks through whole folders asks here first.
 */
export async function isOnlyInCloud(path: string): Promise<boolean> {
  const stats = await lstat(path).catch(() => undefined);
  if (!stats?.isFile() || stats.size === 0 || stats.blocks > 0) return false;
  // Some network drives count no blocks for any file.
  return (await marksIn(dirname(path))).has(basename(path).toLowerCase());
}

/**
 * For whoever reads a file because its user wants it: waits until it is here. Node has a few threads for all files, and
 * each would be held until its download has ended; so another program reads the file first.
 */
export async function fetchFromCloud(path: string): Promise<void> {
  if (await isOnlyInCloud(path)) await downloads.join(path, () => slots.run(() => download(path)));
}

const downloads = createFlights<void>();
const slots = createSlotPool(16);
const LONGEST_DOWNLOAD_MS = 10 * 60 * 1000;

/** To its end: Windows breaks a download off when nobody has the file open. */
const READ_TO_END = "require('node:fs').createReadStream(process.argv[1]).resume()";

export const LEFT_IN_CLOUD_TEXT = 'The file lies in the cloud, and has not come';

async function download(path: string): Promise<void> {
  const run = { program: process.execPath, args: ['-e', READ_TO_END, path], timeout: LONGEST_DOWNLOAD_MS };
  const { failure, code } = await runApart(run).catch(() => ({ failure: 'lost', code: null }));
  // Without the other program, whoever asked waits by himself.
  if (failure || code === 0) return;
  throw Object.assign(new Error(LEFT_IN_CLOUD_TEXT), { code: 'EAGAIN' });
}

async function lookAt(folder: string, entry: Entry): Promise<Entry> {
  if (!entry.isSymbolicLink()) return entry;
  const stats = await lstat(join(folder, entry.name)).catch(() => undefined);
  return stats ? Object.assign(stats, { name: entry.name }) : entry;
}

/** Many files of one folder are asked for in a row. Counted from the answer, for which a slow share needs longer. */
const LISTING_TTL_MS = 2000;

const listings = new Map<string, Promise<ReadonlySet<string>>>();

/** The names of all that the system marks as kept in a cloud, in lower case. */
function marksIn(folder: string): Promise<ReadonlySet<string>> {
  const known = listings.get(folder);
  if (known) return known;
  const listing = (process.platform === 'darwin' ? listDataless(folder) : listLinks(folder))
    .catch(() => [])
    .then((names) => new Set(names.map((name) => name.toLowerCase())));
  listings.set(folder, listing);
  void listing.then(() => setTimeout(() => listings.delete(folder), LISTING_TTL_MS).unref());
  return listing;
}

/** So Windows calls them. */
async function listLinks(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => name);
}

/** macOS has a flag for them, which Node does not tell. The system's own `find` does; others do not know it. */
async function listDataless(folder: string): Promise<string[]> {
  const args = ['-H', folder, '-maxdepth', '1', '-flags', '+dataless', '-print0'];
  const { stdout } = await runApart({ program: '/usr/bin/find', args, timeout: 30_000 });
  return stdout
    .toString()
    .split('\0')
    .map((path) => basename(path));
}
