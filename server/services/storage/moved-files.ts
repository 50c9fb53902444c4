/*
 * A run holds its files by the paths they had at its start, and the user may rename or move them meanwhile, also
 * each to the name of the next. What the run then stored under the old path would be lost to its file, which would
 * be sent a second time, and would pass for the result of whichever file lies there now.
 */
import { existsSync } from 'node:fs';
import { basename, dirname, join, parse, relative, resolve } from 'node:path';
import { DELETED_FOLDER, pathBeforeDeletion } from '../../../common/paths';
import { tellOfFiles } from '../../lib/http/file-news';
import { pathKey } from '../../lib/path-key';

/** Who holds paths: the one run of an agency under the agency's id, other work under a name or symbol of its own. */
export type Holder = string | symbol;

declare const isFollowed: unique symbol;

/** Where something lies at this moment. */
export type Place = string & { readonly [isFollowed]: true };

/** A path as its holder knows it. That of this moment may have been another file's at the holder's start. */
export type HeldPath = string & { readonly [isFollowed]?: never };

export const FILE_LEFT_TEXT = 'the file was renamed, moved or deleted after the run began';

interface Departure {
  /** Paths are used again, so only the order tells which file a move has taken. */
  order: number;
  time: number;
  from: string;
  /** What was deleted has moved, too: see `placeOfDeleted`. */
  to: string;
}

/** For a page that asks by a name which a run has just changed. */
const KEPT_MS = 3_600_000;
/** Network drives stamp files by their own clocks, and Windows by one that is a little ahead of this program's. */
const CLOCKS_DIFFER_MS = 60_000;

/** Of files and folders, by the key of the path that they left. */
const departures = new Map<string, Departure[]>();
/** When a move or copy last brought something to a path, by its key. */
const comings = new Map<string, number>();
/** The order of the last move before each holder's start, and the files that it has named. */
const starts = new Map<Holder, { order: number; files: readonly HeldPath[] }>();
/** Looked up for each part of a folder. Nothing while it has yet to be found out anew. */
let held: ReadonlySet<string> | undefined;
let count = 0;
let sweptAt = 0;

/** To be called in the turn in which the work gets its paths. */
export async function followingMoves<Result>(
  holder: Holder,
  work: () => Promise<Result>,
  files: readonly HeldPath[] = [],
): Promise<Result> {
  const start = { order: count, files };
  starts.set(holder, start);
  held = undefined;
  try {
    return await work();
  } finally {
    if (starts.get(holder) === start) starts.delete(holder);
    held = undefined;
  }
}

/** Where the file or folder is that had this path at the holder's start. */
export function placeNow(holder: Holder | undefined, path: HeldPath): Place {
  const start = holder === undefined ? undefined : starts.get(holder);
  const place: string = !start || start.order === count ? path : follow(path, start.order);
  return place as Place;
}

/** The path keys of the named files of all holders. */
export function heldFiles(): ReadonlySet<string> {
  held ??= new Set(
    [...starts].flatMap(([holder, { files }]) => files.map((file) => pathKey(placeNow(holder, file)))),
  );
  return held;
}

/** Then a file that lies there is another one. */
export function hasLeft(holder: Holder | undefined, path: HeldPath): boolean {
  return pathKey(placeNow(holder, path)) !== pathKey(path);
}

/** For work that takes one file after the other: tells whether the one that has a path now has left it since. */
export function createDepartureTest(): (path: string) => boolean {
  const start = count;
  return (path) => pathKey(follow(path, start)) !== pathKey(path);
}

export function failIfLeft(holder: Holder, path: HeldPath): void {
  if (hasLeft(holder, path)) throw new Error(FILE_LEFT_TEXT);
}

/**
 * Whether a file has left this path since the start of some holder, who may still know it by this path. Another file
 * must not get the path meanwhile: that holder could not tell the two apart.
 */
export function isStillHeld(path: string): boolean {
  return ownDepartures(path).length > 0 && [...starts.keys()].some((holder) => hasLeft(holder, path));
}

/** Of the last file that has left the path, if that was lately. */
export function placeOfLastToLeave(path: string): string | undefined {
  const last = ownDepartures(path).at(-1);
  return last && follow(last.to, last.order);
}

/** For each path that was left lately: where the file or folder is now that had it. */
export function recentMoves(): { from: string; to: string }[] {
  const all = [...departures.values()].flat();
  return all.map(({ from, to, order }) => ({ from, to: follow(to, order) }));
}

/**
 * Whether a move or copy of this program has lately brought the file that was made at that time, or a folder above it.
 */
export function cameFromLibrary(path: string, madeMs: number): boolean {
  const cameMs = comings.get(pathKey(path)) ?? Number.NEGATIVE_INFINITY;
  if (cameMs + CLOCKS_DIFFER_MS >= madeMs) return true;
  return dirname(path) !== path && cameFromLibrary(dirname(path), madeMs);
}

/**
 * No file is there, so nothing about a deleted one reaches the next one of its name. With its number it has a place of
 * its own, where what is said of it waits in case it comes back. No folder that is moved takes that along.
 */
export function placeOfDeleted(path: string, number?: number): string {
  if (number === undefined) return join(dirname(path), DELETED_FOLDER, basename(path));
  const { root } = parse(path);
  return join(root, `${DELETED_FOLDER}-${number}`, relative(root, path));
}

export function isPlaceOfDeleted(path: string): boolean {
  return pathBeforeDeletion(path) !== path;
}

export function rememberMove(oldPath: string, newPath: string): void {
  remember(oldPath, newPath);
  held = undefined;
  rememberCopy(newPath);
  // Whoever shows the new path has read it of another file, or of none.
  tellOfFiles('files:came', [newPath]);
}

export function rememberCopy(path: string): void {
  comings.set(pathKey(path), Date.now());
}

export function rememberDeletion(path: string, number?: number): void {
  remember(path, placeOfDeleted(path, number));
  // Making the list anew takes a while beside a run of thousands, and "New files" forgets one file after the other.
  if (held?.has(pathKey(path))) held = undefined;
}

function remember(path: string, to: string): void {
  const [key, time] = [pathKey(path), Date.now()];
  if (Math.abs(time - sweptAt) > KEPT_MS) sweep(time);
  departures.set(key, [...(departures.get(key) ?? []), { order: ++count, time, from: resolve(path), to }]);
  tellOfFiles('files:left', [path]);
}

function sweep(now: number): void {
  sweptAt = now;
  for (const [key, time] of comings) if (now - time >= KEPT_MS) comings.delete(key);
  const oldestStart = Math.min(...[...starts.values()].map(({ order }) => order));
  for (const [key, all] of departures) {
    const kept = all.filter(({ order, time }) => order > oldestStart || now - time < KEPT_MS);
    if (kept.length > 0) departures.set(key, kept);
    else departures.delete(key);
  }
}

function follow(path: string, after: number): string {
  const next = nextDeparture(path, after);
  return next ? follow(next.to, next.order) : path;
}

/** Its own, or with a folder above it. */
function nextDeparture(path: string, after: number): Pick<Departure, 'order' | 'to'> | undefined {
  const own = ownDepartures(path).find(({ order }) => order > after);
  const above = dirname(path) === path ? undefined : nextDeparture(dirname(path), after);
  if (!above || (own && own.order < above.order)) return own;
  return { order: above.order, to: join(above.to, basename(path)) };
}

/** Where the disk tells letter case apart, it may have been a case twin that left. */
function ownDepartures(path: string): Departure[] {
  return (departures.get(pathKey(path)) ?? []).filter(
    ({ from }) => from === resolve(path) || !existsSync(path),
  );
}
