/* Folders that are handed to the AI: each new media file in or below one becomes a job of its own. */
import { dirname, extname, resolve } from 'node:path';
import type { WatchEvent } from '../../../common/ai/watch';
import { getMediaType } from '../../../common/library/media-types';
import { errorText } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import { isAtOrBelow } from '../../lib/path-key';
import {
  createJobs,
  getStep,
  type StepEvent,
  stopAutoJobs,
  subscribeToStepEvents,
} from '../../services/job-coordinator';
import { isExcludedFromWatch } from '../../services/library/records/watch-marks';
import { type Found, type TreeWatch, watchTree } from '../../services/library/watch/tree-watcher';
import { cancelWatch, requestWatch } from '../../services/library/watch/watch-gate';
import { probeSourceRoot } from '../../services/sources/source-probe';
import { type Arrivals, trackArrivals } from './arrivals';
import { createSecondTries, isPhotoAtFault, type SecondTries } from './second-tries';

/** A copy over Wi-Fi stalls for seconds, and a file that was taken half-written is never taken again. */
export const STABILITY_DELAY_MS = 5000;

/** A whole shoot may arrive at once, and each look for what is open takes as long for one job as for many. */
const JOBS_PER_TURN = 50;
/** Its files come one soon after the other. */
const GATHER_MS = 100;
/**
 * A page begins anew meanwhile when one of its folders was renamed, and goes on when its connection broke off. The
 * desktop window may take as long to close, and only then is the work set aside for the next start.
 */
const SECONDS_WITHOUT_PAGE = 5;

type Tell = (event: WatchEvent) => void;

interface AiWatch {
  key: string;
  /** As the caller gave it. */
  folder: string;
  /** Of the pages that have Auto on. */
  listeners: Set<Tell>;
  /** Settles when it stands, or waits for its drive. */
  opening?: Promise<void>;
  arrivals: Arrivals;
  /** New files that have no job yet. */
  waiting: string[];
  jobIds: Set<string>;
  secondTries: SecondTries;
  /** Ends its listening to them. */
  leaveJobs?: () => void;
  /** Files may have come while nobody watched. */
  hasMissed: boolean;
  /** Since its last page has left. */
  ending?: NodeJS.Timeout;
  /** Absent while it opens, and while its drive is away. */
  watcher?: TreeWatch;
}

const watches = new Map<string, AiWatch>();

/**
 * Joins a watch that the folder has already. The signal ends the caller's part in it, and the watch ends when nobody has
 * begun anew soon after the last one's. "watch:started" is told once the watch stands, so that no file that comes after
 * it is missed.
 */
export function startWatching(
  folder: string,
  signal: AbortSignal,
  tell: Tell,
  quietMs = STABILITY_DELAY_MS,
): void {
  const stopped = () => tell({ type: 'watch:stopped', folder, timestamp: Date.now() });
  if (signal.aborted) return void stopped();
  const watch = watches.get(normalizeKey(folder)) ?? createWatch(folder, quietMs);
  watch.listeners.add(tell);
  clearTimeout(watch.ending);

  signal.addEventListener('abort', () => {
    watch.listeners.delete(tell);
    if (!isCurrent(watch) || watch.listeners.size > 0) return;
    endAfter(SECONDS_WITHOUT_PAGE, watch, stopped);
  });
  void watch.opening?.then(
    () => isCurrent(watch) && tell({ type: 'watch:started', folder, timestamp: Date.now() }),
  );
}

function createWatch(folder: string, quietMs: number): AiWatch {
  const watch: AiWatch = {
    key: normalizeKey(folder),
    folder,
    listeners: new Set(),
    arrivals: trackArrivals(quietMs, (path) => dispatchToCoordinator(watch, path)),
    waiting: [],
    jobIds: new Set(),
    secondTries: createSecondTries((path) => dispatchToCoordinator(watch, path)),
    hasMissed: false,
  };
  watches.set(watch.key, watch);
  watch.leaveJobs = followJobs(watch);
  watch.opening = begin(watch).catch((error) => reopenLater(watch, errorText(error)));
  return watch;
}

/** To open a watch on a share that has gone away could hold up the whole server. */
async function begin(watch: AiWatch): Promise<void> {
  const state = await probeSourceRoot(resolve(watch.folder), { fresh: true });
  if (state !== 'ok') throw new Error(`its drive is ${state}`);
  await open(watch);
}

/** Tells nobody, and the watch's jobs run on. */
export function stopWatching(folder: string): void {
  const watch = watches.get(normalizeKey(folder));
  if (watch) void close(watch);
}

/** Another program has put them into the places of others, which the user has confirmed. */
export function takeAsArrived(paths: readonly string[]): void {
  for (const path of paths) {
    const watch = watchOf(path);
    if (watch) dispatchToCoordinator(watch, path);
  }
}

export function isWatching(folder: string): boolean {
  return watches.has(normalizeKey(folder));
}

/** All have stopped when this returns; the wait is for the system. */
export async function stopAllWatchers(): Promise<void> {
  await Promise.all([...watches.values()].map(close));
}

/** Nothing for the end of a step: it carries one file, of which the events before have told already. */
export function mapStepEventToWatchEvent(event: StepEvent): WatchEvent | undefined {
  if (event.intent !== 'auto-watch' || event.type !== 'ai') return undefined;
  switch (event.kind) {
    case 'file-processing':
      return { type: 'watch:processing', ...about(event.file) };
    case 'file-completed':
      return { type: 'watch:completed', ...about(event.file), result: event.result };
    case 'file-error':
      return { type: 'watch:error', ...about(event.file), error: event.error };
    default:
      return undefined;
  }
}

async function open(watch: AiWatch): Promise<void> {
  const root = resolve(watch.folder);
  const onChange = (path: string, found: Found) => {
    if (!isCurrent(watch)) return;
    if (found === 'gone') watch.arrivals.noteGone(path);
    if (found === 'file' && getMediaType(extname(path))) watch.arrivals.noteChange(path);
  };
  const onEnd = (reason: string, missesNow: boolean) => {
    watch.hasMissed ||= missesNow;
    reopenLater(watch, reason);
  };
  const watcher = await watchTree(root, { onChange, onEnd });
  if (!isCurrent(watch)) return watcher.close();
  watch.watcher = watcher;
  // In this order every file is either listed or reported.
  const { hasMissed, arrivals } = watch;
  watch.hasMissed = false;
  attempt('No second tries', watch.secondTries.tryAll);
  await (hasMissed ? arrivals.noteMissed(root) : arrivals.noteContents(root));
}

/** The gate knows when a drive can be touched again. */
function reopenLater(watch: AiWatch, reason: string): void {
  if (!isCurrent(watch)) return;
  watch.watcher = undefined;
  tellAll(watch, { type: 'watch:error', ...about(watch.folder), error: reason || 'Watcher error' });
  const attach = () => open(watch).then(() => watch.watcher !== undefined);
  requestWatch(gateKey(watch), resolve(watch.folder), attach, { resume: 'restart' });
}

async function close(watch: AiWatch): Promise<void> {
  watches.delete(watch.key);
  clearTimeout(watch.ending);
  cancelWatch(gateKey(watch));
  watch.arrivals.close();
  watch.leaveJobs?.();
  watch.secondTries.close();
  await watch.watcher?.close();
}

/**
 * Each job carries one photo. Whether a failure was that photo's fault is told by the last event before the end of its
 * step.
 */
function followJobs(watch: AiWatch): () => void {
  let told: StepEvent | undefined;
  return subscribeToStepEvents((event) => {
    if (event.kind !== 'step-terminal') {
      told = event;
      // Without a log the model was not asked: the photo had all its texts.
      const isDescribed = event.kind === 'file-completed' && event.result.debugLog !== undefined;
      if (isDescribed && isAtOrBelow(event.file, watch.folder)) watch.secondTries.noteSuccess(event.file);
      return;
    }
    if (event.intent !== 'auto-watch') return;
    const last = told?.stepId === event.stepId ? told : undefined;
    const isBlameless = !isPhotoAtFault(last);
    const path = getStep(event.stepId)?.files[0];
    // A step may end before `createJobs` has returned, and `jobIds` knows its job only after that.
    setImmediate(() => {
      if (!watch.jobIds.delete(event.jobId) || !path || !isCurrent(watch) || event.status === 'stopped')
        return;
      // The AI could not begin, and nothing else says why.
      if (event.status === 'error' && !last)
        tellAll(watch, { type: 'watch:error', ...about(path), error: event.error });
      attempt(`No second try for ${path}`, () => {
        if (event.status === 'error' && isBlameless) watch.secondTries.keep(path);
        else watch.secondTries.drop(path);
      });
    });
  });
}

function dispatchToCoordinator(watch: AiWatch, path: string): void {
  attempt(`No job for ${path}`, () => {
    if (isExcludedFromWatch(path)) return;
    tellAll(watch, { type: 'watch:file-detected', ...about(path) });
    if (watch.waiting.push(path) === 1) setTimeout(createWaitingJobs, GATHER_MS, watch);
  });
}

function createWaitingJobs(watch: AiWatch): void {
  const paths = watch.waiting.slice(0, JOBS_PER_TURN);
  if (paths.length === 0) return;
  try {
    const inputs = paths.map((path) => ({
      intent: 'auto-watch' as const,
      folder: dirname(path),
      files: [path],
    }));
    for (const { job } of createJobs(inputs)) watch.jobIds.add(job.id);
  } catch (error) {
    return void leaveForLater(watch, errorText(error));
  }
  watch.waiting.splice(0, paths.length);
  if (watch.waiting.length > 0) setImmediate(createWaitingJobs, watch);
}

/** As while the disk with the database is full. No other change would ever bring these files back. */
function leaveForLater(watch: AiWatch, reason: string): void {
  const paths = watch.waiting.splice(0);
  if (!isCurrent(watch)) return;
  getLogger('watcher').warn(`No jobs yet for ${paths.length} files in ${watch.folder}: ${reason}`);
  tellAll(watch, { type: 'watch:error', ...about(watch.folder), error: reason });
  for (const path of paths) attempt(`No second try for ${path}`, () => watch.secondTries.keep(path));
}

/** Second by second: a single timer could be over as soon as the computer wakes, before any page can be back. */
function endAfter(seconds: number, watch: AiWatch, onEnd: () => void): void {
  watch.ending = setTimeout(() => {
    if (seconds > 1) return endAfter(seconds - 1, watch, onEnd);
    end(watch);
    onEnd();
  }, 1000).unref();
}

function end(watch: AiWatch): void {
  void close(watch);
  watch.waiting.length = 0;
  // What was renamed with its folder, or moved out of it, goes on while Auto does.
  const isOver = (path: string) => watches.size === 0 || (isAtOrBelow(path, watch.folder) && !watchOf(path));
  attempt('Jobs not stopped', () => stopAutoJobs(isOver));
}

/** The watch goes on whatever becomes of one job. */
function attempt(failure: string, work: () => unknown): void {
  try {
    work();
  } catch (error) {
    getLogger('watcher').warn(`${failure}: ${errorText(error)}`);
  }
}

function tellAll({ listeners }: AiWatch, event: WatchEvent): void {
  for (const tell of listeners) tell(event);
}

function about(filePath: string) {
  return { filePath, fileName: filePath.split(/[\\/]/).at(-1) ?? filePath, timestamp: Date.now() };
}

function watchOf(path: string): AiWatch | undefined {
  return [...watches.values()].find(({ folder }) => isAtOrBelow(path, folder));
}

function isCurrent(watch: AiWatch): boolean {
  return watches.get(watch.key) === watch;
}

/** Unlike a path key it keeps the letter case. */
function normalizeKey(folder: string): string {
  return resolve(folder).replaceAll('\\', '/');
}

/** The library's own watch of the same folder may wait at the gate too. */
function gateKey({ key }: AiWatch): string {
  return `ai:${key}`;
}
