import { readdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../../lib/error-text';
import { debugLog } from '../../../lib/logger/debug-log';
import { pathKey } from '../../../lib/path-key';
import { findAwayFolders } from '../../sources/absent-drives';
import { isHeld, isRetracted } from '../../sources/index-gate';
import { checkSourcesFor } from '../../sources/source-probe';
import { resolveSourceRoots } from '../../sources/workspaces';
import { getDb } from '../../storage/database';
import { deleteFileRecordsFromDb } from '../records/rekey-file';
import { registerFiles } from './backfill';

/**
 * Files that appeared wait here until the disk has been quiet for a while, those that vanished until no more do. So no
 * file is read while it is still being written, and a large copy does not cost one write to the database for each
 * event.
 */

// Paths as the watcher gave them. None is in both.
const additions = new Set<string>();
const deletions = new Set<string>();

/** For each drain that is forgetting files: the keys of those that are there after all. */
const openReturns = new Set<Set<string>>();

/** How many files are forgotten in one transaction, before others get their turn. */
const FORGET_AT_ONCE = 100;

export function queueFileAdd(filePath: string): void {
  deletions.delete(filePath);
  additions.add(filePath);
  for (const returned of openReturns) returned.add(pathKey(filePath));
}

export function queueFileDelete(filePath: string): void {
  additions.delete(filePath);
  deletions.add(filePath);
}

export function dropPendingFileChanges(isOver: (key: string) => boolean): void {
  for (const queue of [additions, deletions]) {
    for (const path of queue) if (isOver(pathKey(path))) queue.delete(path);
  }
}

/** Brings the index in step with what was queued. Never fails. */
export async function drainFileChanges(): Promise<void> {
  if (additions.size === 0 && deletions.size === 0) return;
  const arrived = takeAdditions();
  const forgotten = await forgetVanished(arrived);
  await registerFiles(arrived, (path, error) => log(`file add sync failed for ${path}: ${errorText(error)}`));
  log(`file sync settled: +${arrived.length} / -${forgotten}`);
}

/** The same for vanished files alone. Gives their number. */
export async function forgetVanished(arrived: readonly string[] = []): Promise<number> {
  if (deletions.size === 0) return 0;
  const vanished = [...deletions];
  deletions.clear();

  // A new letter case looks like one file that vanished and another that came. To the index they are the same.
  const returned = new Set([...arrived, ...additions].map(pathKey));
  openReturns.add(returned);
  try {
    return await forgetFiles(await withoutPresent(await confirmGone(vanished)), returned);
  } catch (error) {
    log(`file delete sync failed: ${errorText(error)}`);
    return 0;
  } finally {
    openReturns.delete(returned);
  }
}

/** Held files stay in the queue, for a drain after their release. */
function takeAdditions(): string[] {
  const ready = [...additions].filter((path) => !isHeld(path));
  for (const path of ready) additions.delete(path);
  return ready.filter((path) => !isRetracted(path));
}

/**
 * A drive that drops out reports all its files as gone, and others may lie in their places until it returns. So only
 * those count whose workspace and drive are there now. The rest are not tried again: the drive still has its files.
 */
async function confirmGone(paths: readonly string[]): Promise<string[]> {
  const rootOf = resolveSourceRoots(paths);
  const checkOf = await checkSourcesFor(rootOf, { fresh: true });
  const reachable = paths.filter((path) => !rootOf.has(path) || checkOf.get(path)?.state === 'ok');
  const away = await findAwayFolders(reachable.map((path) => dirname(path)));
  const gone = reachable.filter((path) => !away.has(dirname(path)));
  const discarded = paths.length - gone.length;
  if (discarded > 0) log(`file sync: ${discarded} delete(s) discarded — source root unavailable`);
  return gone;
}

/**
 * A drive that drops out for a moment is back before anybody looks, and so are its files. Names are compared as the
 * index does: a photo that differs from the vanished one only in letter case shares its row.
 */
async function withoutPresent(paths: readonly string[]): Promise<string[]> {
  const listings = new Map<string, ReadonlySet<string> | 'unknown'>();
  const gone: string[] = [];
  for (const path of paths) {
    const folder = dirname(path);
    const names = listings.get(folder) ?? (await namesIn(folder));
    listings.set(folder, names);
    if (names !== 'unknown' && !names.has(basename(path).toLowerCase())) gone.push(path);
  }
  const discarded = paths.length - gone.length;
  if (discarded > 0) log(`file sync: ${discarded} delete(s) discarded — not gone from the disk`);
  return gone;
}

async function namesIn(folder: string): Promise<ReadonlySet<string> | 'unknown'> {
  try {
    return new Set((await readdir(folder)).map((name) => name.toLowerCase()));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return code === 'ENOENT' || code === 'ENOTDIR' ? new Set() : 'unknown';
  }
}

async function forgetFiles(paths: readonly string[], returned: ReadonlySet<string>): Promise<number> {
  let forgotten = 0;
  for (let start = 0; start < paths.length; start += FORGET_AT_ONCE) {
    if (start > 0) await nextTurn();
    const gone = paths.slice(start, start + FORGET_AT_ONCE).filter((path) => !returned.has(pathKey(path)));
    forgotten += gone.length;
    getDb().transaction(() => gone.forEach(forgetFile))();
  }
  const discarded = paths.length - forgotten;
  if (discarded > 0) {
    log(`file sync: ${discarded} delete(s) discarded — file re-created during the source check`);
  }
  return forgotten;
}

function forgetFile(path: string): void {
  try {
    deleteFileRecordsFromDb(path);
  } catch (error) {
    log(`file delete sync failed for ${path}: ${errorText(error)}`);
  }
}

function log(message: string): void {
  debugLog('FolderWatcher', message);
}
