import { lstat, readdir, realpath } from 'node:fs/promises';
import { join, relative } from 'node:path';
import watcher from '@parcel/watcher';
import { debugLog } from '../../../lib/logger/debug-log';
import { probeSourceRoot } from '../../sources/source-probe';

/**
 * Watches a folder with all that is below it, and tells what the disk holds at each path that changed. Hidden
 * names, and everything below hidden folders, are passed over.
 */

/** What is at a path now. Links and devices are "other": the library shows neither. */
export type Found = 'folder' | 'file' | 'other' | 'gone';

export interface TreeListener {
  /** May repeat itself: one change on disk often makes several events. */
  onChange(path: string, found: Found): void;
  /** Called once when the watch broke off by itself: the folder vanished, or the system gave up. */
  onEnd(reason: string): void;
}

export interface TreeWatch {
  close(): Promise<void>;
}

/** How long no further folder must appear before those that did are looked through. */
const ARRIVALS_QUIET_MS = 100;
/** How often to look whether the watched drive is still the same one. */
const PULSE_MS = 30_000;
/**
 * The watcher loses what happens just while it hands over what came before. Two that ignore different things each
 * keep their own record, and do not lose the same event. No file has the ignored name.
 */
export const LISTENERS: watcher.Options[] = [{}, { ignore: ['.second-listener'] }];

export async function watchTree(
  root: string,
  { onChange, onEnd }: TreeListener,
  pulseMs = PULSE_MS,
): Promise<TreeWatch> {
  // A link cannot be watched, only what it leads to. On Windows a drive letter would turn into its share.
  const realRoot = process.platform === 'win32' ? root : await realpath(root);
  const { dev: device } = await lstat(realRoot);
  const belowRoot = (path: string) => relative(realRoot, path);

  let isOver = false;
  const arrivals = new Set<string>();
  let arrivalsTimer: NodeJS.Timeout | undefined;
  /** The watches of folders that arrived, by path; that of the root is the first. */
  const subscriptions = new Map<string, watcher.AsyncSubscription[]>();
  /** By type and path, so that what both listeners tell is looked at once. */
  const unread = new Map<string, watcher.Event>();
  let work = Promise.resolve();
  const enqueue = (task: () => Promise<void>) => {
    work = work.then(task).catch((error) => debugLog('FolderWatcher', `watching ${root}: ${error}`));
  };

  async function unsubscribe(path: string): Promise<void> {
    const ended = subscriptions.get(path) ?? [];
    subscriptions.delete(path);
    // It complains about folders that are gone; their watches ended by themselves.
    await Promise.all(ended.map((subscription) => subscription.unsubscribe().catch(() => {})));
  }

  async function subscribe(path: string): Promise<void> {
    const begun: watcher.AsyncSubscription[] = [];
    try {
      for (const options of LISTENERS) begun.push(await watcher.subscribe(path, hear, options));
    } finally {
      subscriptions.set(path, begun);
      if (isOver || begun.length < LISTENERS.length) await unsubscribe(path);
    }
  }

  function hear(error: Error | null, events: watcher.Event[]): void {
    if (error) return void end(error.message);
    if (unread.size === 0) setImmediate(() => enqueue(lookAtUnread));
    for (const event of events) unread.set(`${event.type} ${event.path}`, event);
  }

  async function close(): Promise<void> {
    isOver = true;
    clearTimeout(arrivalsTimer);
    clearInterval(pulse);
    await Promise.all([...subscriptions.keys()].map(unsubscribe));
  }

  function end(reason: string): void {
    if (isOver) return;
    void close();
    onEnd(reason);
  }

  function report(path: string, found: Found): void {
    if (!isOver) onChange(join(root, belowRoot(path)), found);
  }

  async function lookAtUnread(): Promise<void> {
    const events = [...unread.values()];
    unread.clear();
    for (const { path, type } of events) {
      if (isOver) return;
      const name = belowRoot(path);
      if (name === '') {
        if (type === 'delete') end('the folder is gone');
      } else if (!/(^|[\\/])\./.test(name)) {
        const found = await findAt(path);
        report(path, found);
        if (found === 'folder' && type === 'create') noteArrival(path);
        else if (found === 'gone' && subscriptions.has(path)) await unsubscribe(path);
      }
    }
  }

  /**
   * Of a tree that is moved in, systems report only the top. On Linux, moreover, the watch of a new folder begins
   * a moment after the folder: what was put into it meanwhile is not reported, and subfolders are not watched.
   */
  function noteArrival(folder: string): void {
    arrivals.add(folder);
    clearTimeout(arrivalsTimer);
    arrivalsTimer = setTimeout(() => enqueue(lookThroughArrivals), ARRIVALS_QUIET_MS).unref();
  }

  async function lookThroughArrivals(): Promise<void> {
    const folders = topmost([...arrivals]);
    arrivals.clear();
    for (const folder of folders) {
      if (isOver) return;
      if (process.platform === 'linux' && (await hasSubfolder(folder))) {
        const replaced = [...subscriptions.keys()].filter((path) => isAtOrBelow(path, folder));
        for (const path of replaced) await unsubscribe(path);
        await subscribe(folder).catch((error) => {
          debugLog('FolderWatcher', `failed to watch ${folder}: ${error.message}`);
        });
      }
      await reportContents(folder);
    }
  }

  async function reportContents(folder: string): Promise<void> {
    for (const entry of await listVisible(folder)) {
      if (isOver) return;
      const path = join(folder, entry.name);
      report(path, kindOf(entry));
      if (entry.isDirectory()) await reportContents(path);
    }
  }

  // A drive that is unplugged ends the watch on some systems without a word, even when it comes back.
  async function checkDrive(): Promise<void> {
    const state = await probeSourceRoot(root, { fresh: true });
    if (state === 'missing' || state === 'notMounted') end(`its drive is ${state}`);
    if (state !== 'ok' || isOver) return;
    const stats = await lstat(realRoot).catch(() => undefined);
    if (stats && stats.dev !== device) end('another drive is in its place');
  }

  const pulse = setInterval(checkDrive, pulseMs).unref();
  try {
    await subscribe(realRoot);
    // Nobody had the watch yet who could have been told of its end.
    if (isOver) throw new Error('the folder went away meanwhile');
  } catch (error) {
    clearInterval(pulse);
    throw error;
  }
  return { close };
}

async function findAt(path: string): Promise<Found> {
  try {
    return kindOf(await lstat(path));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return code === 'ENOENT' || code === 'ENOTDIR' ? 'gone' : 'other';
  }
}

function kindOf(entry: { isDirectory(): boolean; isFile(): boolean }): Found {
  if (entry.isDirectory()) return 'folder';
  return entry.isFile() ? 'file' : 'other';
}

async function listVisible(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => !entry.name.startsWith('.'));
}

async function hasSubfolder(folder: string): Promise<boolean> {
  return (await listVisible(folder)).some((entry) => entry.isDirectory());
}

function topmost(folders: string[]): string[] {
  const tops: string[] = [];
  for (const folder of folders.sort((a, b) => a.length - b.length)) {
    if (!tops.some((top) => isAtOrBelow(folder, top))) tops.push(folder);
  }
  return tops;
}

function isAtOrBelow(path: string, folder: string): boolean {
  return path === folder || (path.startsWith(folder) && /[\\/]/.test(path.charAt(folder.length)));
}
