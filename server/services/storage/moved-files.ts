/*
 * A run holds its files by the paths they had at its start, and the user may rename or move them meanwhile. What it
 * then stored under the old path would be lost to the file, which would show as new and be sent a second time.
 */
import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { pathKey } from '../../lib/path-key';

/** Files and folders, since the program started. */
const movedTo = new Map<string, string>();

export function rememberMove(oldPath: string, newPath: string): void {
  movedTo.set(pathKey(oldPath), newPath);
}

/** Where the file is that a run knows by this path. A new file at the old path is itself. */
export function placeNow(path: string): string {
  const passed = new Set<string>();
  let place = path;
  while (movedTo.size > 0 && !passed.has(place)) {
    passed.add(place);
    const next = afterMove(place);
    if (next && !existsSync(place)) place = next;
  }
  return place;
}

function afterMove(path: string): string | undefined {
  const own = movedTo.get(pathKey(path));
  if (own || dirname(path) === path) return own;
  const folder = afterMove(dirname(path));
  return folder && join(folder, basename(path));
}
