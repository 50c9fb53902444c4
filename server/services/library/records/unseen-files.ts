import { readdir } from 'node:fs/promises';
import { basename, dirname, sep } from 'node:path';
import { findSourceRoot, sourceKey } from '../../sources/workspaces';
import { prepared } from '../../storage/database';
import { folderBounds } from '../../storage/stored-paths';
import { rowForm } from './namesakes';
import { FILE_PATH_TABLES } from './path-tables';
import { countFolderPathRows } from './rekey-folder';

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
  if (beside.missing > 0 && beside.missing >= beside.there) return true;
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

/** How many of the files and folders that the index knows directly in the folder are there, apart from one. */
async function lookFor(folder: string, apartFrom: string): Promise<{ there: number; missing: number }> {
  const names = new Set((await readdir(folder).catch(() => [])).map(rowForm));
  const known = [...knownNamesIn(folder)];
  const missing = new Set(known.filter((name) => !names.has(name)));
  // "a_01.jpg" came when "a.jpg" was missing already, and proves nothing.
  const isProof = (name: string) => names.has(name) && !missing.has(name.replace(/_\d+(?=(\.[^.]*)?$)/, ''));
  const there = known.filter((name) => name !== rowForm(apartFrom) && isProof(name)).length;
  missing.delete(rowForm(apartFrom));
  return { there, missing: missing.size };
}

/** Jumps over what lies deeper, which may be the whole library. */
function* knownNamesIn(folder: string): Generator<string> {
  const { slashForm, slashEnd, backslashForm, backslashEnd } = folderBounds(folder);
  const [start, end] = sep === '/' ? [slashForm, slashEnd] : [backslashForm, backslashEnd];
  const next = prepared<{ path: string }>(
    'SELECT file_path AS path FROM image_metadata WHERE file_path > ? AND file_path < ? ORDER BY file_path LIMIT 1',
  );
  for (let row = next.get(start, end); row; ) {
    const [name = '', ...deeper] = row.path.slice(start.length).split(sep);
    yield rowForm(name);
    row = next.get(deeper.length > 0 ? `${start}${name}${sep}\u{10ffff}` : row.path, end);
  }
}
