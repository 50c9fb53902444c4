import { type Dirent, lstatSync, readdirSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { inTurns } from './turns/in-turns';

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
 * Whether the file lies only in the cloud, so that whoever opens it downloads it. That is for the user to do: what
 * looks through whole folders asks here first.
 */
export async function isOnlyInCloud(path: string): Promise<boolean> {
  const stats = await lstat(path).catch(() => undefined);
  if (!stats?.isFile() || stats.size === 0 || stats.blocks > 0) return false;
  // Some network drives count no blocks for any file.
  return (await linksIn(dirname(path))).has(basename(path).toLowerCase());
}

async function lookAt(folder: string, entry: Entry): Promise<Entry> {
  if (!entry.isSymbolicLink()) return entry;
  const stats = await lstat(join(folder, entry.name)).catch(() => undefined);
  return stats ? Object.assign(stats, { name: entry.name }) : entry;
}

/** Many files of one folder are asked for in a row. */
const LISTING_TTL_MS = 2000;

let latest: { folder: string; readAt: number; links: Promise<ReadonlySet<string>> } | undefined;

/** The names of all that the system calls links, in lower case. */
function linksIn(folder: string): Promise<ReadonlySet<string>> {
  if (latest?.folder !== folder || Date.now() - latest.readAt > LISTING_TTL_MS) {
    latest = { folder, readAt: Date.now(), links: listLinks(folder) };
  }
  return latest.links;
}

async function listLinks(folder: string): Promise<ReadonlySet<string>> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return new Set(entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => name.toLowerCase()));
}
