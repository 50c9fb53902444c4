import { dirname, join, sep } from 'node:path';
import { prepared } from '../../storage/database';
import { folderBounds } from '../../storage/stored-paths';
import { FILE_PATH_TABLES } from './path-tables';
import { lookAtFolders } from './seen-folders';

/** Whether anything is stored about the path. */
export function isKnown(path: string): boolean {
  const rows = FILE_PATH_TABLES.map(({ name, column }) => `SELECT 1 FROM ${name} WHERE ${column} = @path`);
  return prepared(`${rows.join(' UNION ALL ')} LIMIT 1`).get({ path }) !== undefined;
}

/** The path in the letter case in which the index has it. */
export function indexedSpelling(path: string): string | undefined {
  const sql = 'SELECT file_path FROM image_metadata WHERE file_path = ?';
  return prepared<{ file_path: string }>(sql).get(path)?.file_path;
}

/**
 * What the index knows at the free place to which a folder moves, and the folder has too: the ways below it. Its own
 * files may be new to the index, so that no rows tell of them.
 */
export async function findReplaced(from: string, to: string): Promise<string[]> {
  const { slashForm, slashEnd, backslashForm, backslashEnd } = folderBounds(to);
  const [start, end] = sep === '/' ? [slashForm, slashEnd] : [backslashForm, backslashEnd];
  const known = FILE_PATH_TABLES.flatMap(({ name, column }) =>
    prepared<{ path: string }>(
      `SELECT ${column} AS path FROM ${name} WHERE ${column} > ? AND ${column} < ?`,
    ).all(start, end),
  );
  const ways = [...new Set(known.map(({ path }) => path.slice(start.length).replace(/::\d+$/, '')))];
  const { fileExists } = await lookAtFolders(new Set(ways.map((way) => dirname(join(from, way)))));
  return ways.filter((way) => fileExists(join(from, way)));
}
