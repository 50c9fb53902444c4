/*
 * A run holds its files by the paths they had at its start, and the user may rename or move them meanwhile. What it
 * then stored under the old path would be lost to the file, which would show as new and be sent a second time.
 */
import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { pathKey } from '../../lib/path-key';
import { prepared } from './database';
import { storedForm } from './stored-paths';

interface Departure {
  /** Paths are used again, so only the order tells which file a move has taken. */
  order: number;
  /** None when the file was deleted. */
  to?: string;
}

/** Of files and folders since the program started, by the key of the path that they left. */
const departures = new Map<string, Departure[]>();
let count = 0;

export function rememberMove(oldPath: string, newPath: string): void {
  remember(oldPath, newPath);
}

/** Or the file would be taken for the one that had its path before, and has moved. */
export function rememberDeletion(path: string): void {
  if (departuresFrom(path).length > 0) remember(path);
}

/** Where the file is that a run knows by this path: the last one that had it. A new file there is itself. */
export function placeNow(path: string): string {
  const candidates = departuresFrom(path);
  if (candidates.length === 0 || isTaken(path)) return path;
  let place = path;
  // A folder may have moved when the file had left it already.
  for (const departure of candidates.reverse()) {
    const end = follow(path, departure);
    place = end.place;
    if (end.isDeleted || isTaken(place)) break;
  }
  return place;
}

function remember(path: string, to?: string): void {
  const key = pathKey(path);
  departures.set(key, [...(departures.get(key) ?? []), { order: ++count, to }]);
}

function follow(path: string, { order, to }: Departure): { place: string; isDeleted: boolean } {
  if (to === undefined) return { place: path, isDeleted: true };
  const next = departuresFrom(to).find((departure) => departure.order > order);
  return next ? follow(to, next) : { place: to, isDeleted: false };
}

/** Its own and those with a folder above it, the oldest first. */
function departuresFrom(path: string): Departure[] {
  if (departures.size === 0) return [];
  const above = dirname(path) === path ? [] : departuresFrom(dirname(path));
  return above
    .map(({ order, to }): Departure => ({ order, to: to && join(to, basename(path)) }))
    .concat(departures.get(pathKey(path)) ?? [])
    .sort((one, other) => one.order - other.order);
}

/** The index follows every move, and still knows a file whose drive is away. */
function isTaken(path: string): boolean {
  const inIndex = prepared(
    'SELECT 1 FROM image_metadata WHERE file_path = @path AND file_path = @path COLLATE BINARY',
  );
  return inIndex.get({ path: storedForm(path) }) !== undefined || existsSync(path);
}
