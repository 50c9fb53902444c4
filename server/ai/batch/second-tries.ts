/*
 * New photos of a watched folder that have got no texts through no fault of their own: the line, the account's money, the
 * model's server or the drive was away. Now and then one of them is tried alone, and all follow as soon as one has gone
 * well.
 */
import { normalizePath } from '../../../common/paths';
import { LEFT_IN_CLOUD_TEXT } from '../../lib/entries';
import { errorText } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import type { StepEvent } from '../../services/job-coordinator';
import { isExcludedFromWatch } from '../../services/library/records/watch-marks';
import { batchCheckMetadataStatus, findPlaces, numbersAt } from '../../services/metadata/metadata-index';

const FIRST_PAUSE_MS = 60_000;
const LONGEST_PAUSE_MS = 60 * 60_000;
/** Right after another photo has gone well. It may be the one that takes its model's server down. */
const MAX_FAILURES = 3;

export type SecondTries = ReturnType<typeof createSecondTries>;

export function createSecondTries(tryAgain: (path: string) => void) {
  /** By path, with their numbers: a photo may move before its turn comes. */
  const kept = new Map<string, number | undefined>();
  const failures = new Map<string, number>();
  let hasGoneWell = false;
  let lone: string | undefined;
  let pauseMs = FIRST_PAUSE_MS;
  let timer: NodeJS.Timeout | undefined;

  /** Those that still lack texts, where they are by now. */
  function takeWanted(): string[] {
    if (kept.size === 0) return [];
    const placeOf = findPlaces([...kept.values()].flatMap((number) => number ?? []));
    const paths = [...kept].flatMap(
      ([path, number]) => (number === undefined ? path : placeOf(number)) ?? [],
    );
    const isReady = batchCheckMetadataStatus(paths);
    const wanted = paths.filter((path) => !isReady.get(normalizePath(path)) && !isExcludedFromWatch(path));
    kept.clear();
    return wanted;
  }

  function tryOne(): void {
    try {
      const [first, ...others] = takeWanted();
      lone = first;
      wait(others);
      if (first) tryAgain(first);
    } catch (error) {
      getLogger('watcher').warn(`No second try yet: ${errorText(error)}`);
      tryLater();
    }
  }

  function tryLater(): void {
    timer ??= setTimeout(() => {
      timer = undefined;
      pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS);
      tryOne();
    }, pauseMs).unref();
  }

  function wait(paths: readonly string[]): void {
    const numbers = numbersAt(paths);
    for (const [at, path] of paths.entries()) kept.set(path, numbers[at]);
    if (kept.size > 0) tryLater();
  }

  function close(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  function tryAll(): void {
    const paths = takeWanted();
    close();
    for (const path of paths) tryAgain(path);
  }

  return {
    /** The photo has failed, and is worth another try. */
    keep(path: string): void {
      const count = (failures.get(path) ?? 0) + (hasGoneWell ? 1 : 0);
      hasGoneWell = false;
      failures.set(path, count);
      if (count < MAX_FAILURES) wait([path]);
    },
    /** Nothing more can be done for the photo, or is to be done. */
    drop(path: string): void {
      failures.delete(path);
      if (path !== lone) return;
      close();
      tryOne();
    },
    /** Some photo of the folder has got its texts. */
    noteSuccess(path: string): void {
      failures.delete(path);
      hasGoneWell = true;
      pauseMs = FIRST_PAUSE_MS;
      tryAll();
    },
    tryAll,
    close,
  };
}

const FAULTS_OF_SERVERS = [undefined, 'connection', 'server-5xx', 'model-missing'];

/** Not when nothing was said of it, nor when its cloud does not bring it. */
export function isPhotoAtFault(told: StepEvent | undefined): boolean {
  if (told?.kind !== 'file-error' || told.error.includes(LEFT_IN_CLOUD_TEXT)) return false;
  return !FAULTS_OF_SERVERS.includes(told.code);
}
