import { resolve } from 'node:path';
import { pathKey } from '../../../lib/path-key';
import { isSameEntry } from '../../../services/library/files/file-transfer';
import { followAtOnce } from '../../../services/library/watch/file-changes';

/**
 * Keeps the first of the items that mean the same file, or a run would deliver it once for each. Names that differ
 * in letter case, or in how an accent is written, are one file only where the disk says so.
 */
export async function eachOnce<Item>(
  items: readonly Item[],
  pathOf: (item: Item) => string,
): Promise<Item[]> {
  const met = new Map<string, string[]>();
  const once: Item[] = [];
  for (const item of items) {
    const path = resolve(pathOf(item));
    const key = pathKey(path).normalize('NFC');
    const namesakes = met.get(key) ?? [];
    if (await isAmong(path, namesakes)) continue;
    met.set(key, [...namesakes, path]);
    once.push(item);
  }
  return once;
}

async function isAmong(path: string, others: readonly string[]): Promise<boolean> {
  for (const other of others) if (other === path || (await isSameEntry(path, other))) return true;
  return false;
}

/**
 * What a run begins with whose files are names in one folder: it takes each of them once, and what is stored about them is
 * where they are.
 */
export async function takeFiles<Run extends { folder: string; files: string[] }>(run: Run): Promise<Run> {
  const pathOf = (name: string) => resolve(run.folder, name);
  await followAtOnce(run.files.map(pathOf));
  return { ...run, files: await eachOnce(run.files, pathOf) };
}
