import { basename, dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { comparable, isTooShort, type QuickSearchResult } from '../../../common/library/search';
import { isShown } from '../sources/workspaces';
import { getDb, prepared } from '../storage/database';
import { pathContains } from './text-match';

type SubmissionTable = 'adobe_submissions' | 'shutter_submissions';

/** After so many paths, other requests get their turn. */
const PATHS_PER_TURN = 5000;

/** Finds files by the id that Adobe Stock or Shutterstock gave them, or else by a part of their name. */
export async function searchFiles(query: string, limit = 50): Promise<QuickSearchResult[]> {
  if (isTooShort(query)) return [];
  const results = new Map<string, QuickSearchResult>();
  const add = (filePath: string, matchType: QuickSearchResult['matchType']) => {
    const key = filePath.toLowerCase();
    if (results.size >= limit || results.has(key) || !isShown(filePath)) return;
    results.set(key, {
      filename: basename(filePath),
      folderPath: dirname(filePath),
      filePath,
      adobeId: getStockId('adobe_submissions', filePath),
      shutterstockId: getStockId('shutter_submissions', filePath),
      matchType,
    });
  };

  for (const path of findByStockId('adobe_submissions', query, limit)) add(path, 'adobe_id');
  for (const path of findByStockId('shutter_submissions', query, limit)) add(path, 'shutterstock_id');
  for await (const path of findByName(query)) {
    if (results.size >= limit) break;
    add(path, 'filename');
  }
  return [...results.values()];
}

function getStockId(table: SubmissionTable, filePath: string): string | null {
  const sql = `SELECT file_id FROM ${table} WHERE file_path = ?`;
  return prepared<{ file_id: string | null }>(sql).get(filePath)?.file_id || null;
}

function findByStockId(table: SubmissionTable, id: string, limit: number): string[] {
  return prepared<{ file_path: string }>(`SELECT file_path FROM ${table} WHERE file_id = ? LIMIT ?`)
    .all(id, limit)
    .map((row) => row.file_path);
}

/** Folder names do not count, and a popular one may hold most of the library: only then this takes many turns. */
async function* findByName(text: string): AsyncGenerator<string> {
  const contains = pathContains(text);
  const page = getDb()
    .prepare<unknown[], string>(
      `SELECT file_path FROM image_metadata WHERE file_path > ? AND ${contains.sql}
       ORDER BY file_path LIMIT ${PATHS_PER_TURN}`,
    )
    .pluck();
  const wanted = comparable(text);
  let paths = page.all('', ...contains.values);
  while (paths.length > 0) {
    for (const path of paths) if (comparable(basename(path)).includes(wanted)) yield path;
    if (paths.length < PATHS_PER_TURN) return;
    await nextTurn();
    paths = page.all(paths.at(-1), ...contains.values);
  }
}
