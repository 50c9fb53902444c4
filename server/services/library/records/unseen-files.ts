import { readdir } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { findSourceRoot, sourceKey } from '../../sources/workspaces';
import { prepared } from '../../storage/database';
import { folderBounds } from '../../storage/stored-paths';
import { rowForm } from './namesakes';
import { FILE_PATH_TABLES } from './path-tables';
import { countFolderPathRows } from './rekey-folder';
import { lookAtFolders } from './seen-folders';

/** Whether anything is stored about the path. */
export function isKnown(path: string): boolean {
  const rows = FILE_PATH_TABLES.map(({ name, column }) => `SELECT 1 FROM ${name} WHERE ${column} = @path`);
  return prepared(`${rows.join(' UNION ALL ')} LIMIT 1`).get({ path }) !== undefined;
}

/**
 * Whether a file that the index knows, and that cannot be seen, may lie on a drive that is away. The folder at which a
 * drive was mounted stays, and makes everything on it look deleted. People go on working there, so it need not be
 * empty: what counts is how much else is missing.
 */
export async function mayBeAway(path: string): Promise<boolean> {
  const root = findSourceRoot(path);
  const rootKey = root === undefined ? undefined : sourceKey(root);
  let folder = dirname(path);
  const beside = await lookFor(folder, basename(path));
  if (beside.missing > 0 && beside.missing >= beside.there && !beside.isMixed) return true;
  // Of the folders above nobody expects that they hold all that they ever held.
  while (rootKey !== undefined && sourceKey(folder) !== rootKey && dirname(folder) !== folder) {
    const { there, missing } = await lookFor(dirname(folder), basename(folder));
    if (missing > 1 && there === 0) return true;
    folder = dirname(folder);
  }
  return false;
}

/** The same for a folder. People archive folders outside the program, so here only counts that nothing else is there. */
export async function mayFolderBeAway(path: string): Promise<boolean> {
  if (countFolderPathRows(path).total === 0) return false;
  const { there, missing } = await lookFor(dirname(path), basename(path));
  return missing > 0 && there === 0;
}

/**
 * What the index knows at the free place to which a folder moves, and the folder has too: the ways below it. Its own
 * files may be new to the index, so that no rows tell of them.
 */
export async function findReplaced(from: string, to: string): Promise<string[]> {
  const [start, end] = boundsOf(to);
  const known = FILE_PATH_TABLES.flatMap(({ name, column }) =>
    prepared<{ path: string }>(
      `SELECT ${column} AS path FROM ${name} WHERE ${column} > ? AND ${column} < ?`,
    ).all(start, end),
  );
  const ways = [...new Set(known.map(({ path }) => path.slice(start.length).replace(/::\d+$/, '')))];
  const { fileExists } = await lookAtFolders(new Set(ways.map((way) => dirname(join(from, way)))));
  return ways.filter((way) => fileExists(join(from, way)));
}

interface Look {
  /** Of the files and folders that the index knows directly in the folder, apart from one. */
  there: number;
  missing: number;
  /** Both came into the index by turns, so they have lain in this very folder together. */
  isMixed: boolean;
}

/** Each time that a drive drops out, and other files come in its place, makes two. No drive does so often. */
const MOST_TURNS_OF_A_DRIVE = 8;

async function lookFor(folder: string, apartFrom: string): Promise<Look> {
  const names = new Set((await readdir(folder).catch(() => [])).map(rowForm));
  const known = [...knownIn(folder)];
  const missing = new Set(known.flatMap(({ name }) => (names.has(name) ? [] : [name])));
  // "a_01.jpg" came when "a.jpg" was missing already, and proves nothing.
  const isProof = (name: string) => names.has(name) && !missing.has(name.replace(/_\d+(?=(\.[^.]*)?$)/, ''));
  const there = known.filter(({ name }) => name !== rowForm(apartFrom) && isProof(name)).length;
  const files = known.filter(({ since }) => since !== '').sort((a, b) => (a.since < b.since ? -1 : 1));
  const turns = files.filter(({ name }, at) => missing.has(name) !== missing.has(files[at - 1]?.name ?? ''));
  missing.delete(rowForm(apartFrom));
  return { there, missing: missing.size, isMixed: turns.length > MOST_TURNS_OF_A_DRIVE };
}

interface Known {
  name: string;
  /** Sorts files by when they came into the index at this place. Empty for a folder, which may have been made anew. */
  since: string;
}

const MOST_AT_ONCE = 500;

/** Jumps over what lies deeper, which may be the whole library. */
function* knownIn(folder: string): Generator<Known> {
  const [start, end] = boundsOf(folder);
  const next = prepared<{ path: string; since: string }>(
    `SELECT file_path AS path, cached_at || printf(' %016d', rowid) AS since FROM image_metadata
     WHERE file_path > ? AND file_path < ? ORDER BY file_path LIMIT ?`,
  );
  let [last, atOnce] = [start, 1];
  for (let rows = next.all(last, end, atOnce); rows.length > 0; rows = next.all(last, end, atOnce)) {
    atOnce = Math.min(2 * atOnce, MOST_AT_ONCE);
    for (const { path, since } of rows) {
      const [name = '', deeper] = path.slice(start.length).split(sep, 2);
      const isFolder = deeper !== undefined;
      yield { name: rowForm(name), since: isFolder ? '' : since };
      last = isFolder ? `${start}${name}${sep}\u{10ffff}` : path;
      if (!isFolder) continue;
      atOnce = 1;
      break;
    }
  }
}

function boundsOf(folder: string): [start: string, end: string] {
  const { slashForm, slashEnd, backslashForm, backslashEnd } = folderBounds(folder);
  return sep === '/' ? [slashForm, slashEnd] : [backslashForm, backslashEnd];
}
