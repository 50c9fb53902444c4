import type { SourceState } from '../../../../common/library/records';
import { debugLog } from '../../../lib/logger/debug-log';
import { probeSourceRoot } from '../../sources/source-probe';

/**
 * Stands in front of the folder watcher: a root is handed to it only after a fresh probe found the root
 * reachable. Opening a watch on a share that has gone away can block the whole server for half a minute. A
 * root that cannot be watched now is checked again until it can, however long that takes.
 */

/** After the first failed attempt, after the second, and after every later one. */
const RECHECK_DELAYS_MS = [5000, 10_000, 30_000] as const;
/** A watcher that fails sooner than this after it began comes back with "cadence", others with "restart". */
export const WATCHER_MIN_LIFE_MS = 30_000;
/** The longest pause after seeds in a row that were skipped. */
const SEED_SKIP_MAX_MS = 300_000;

/** The failed attempts that a returning root starts with: "restart" waits 5 s, "cadence" 30 s. */
const RESUME_FAILURES = { restart: 1, cadence: 3 } as const;

/**
 * Starts watching and tells whether it succeeded. When it takes its time, the root may be cancelled
 * meanwhile; the watcher then has to end the watch by itself.
 */
type Attach = (root: string) => boolean | Promise<boolean>;

interface WatchRequest {
  /** Given when a root comes back that was watched before. */
  resume?: keyof typeof RESUME_FAILURES;
  /** The root comes back because its seed was skipped. */
  seedSkipped?: boolean;
}

interface PendingRoot {
  root: string;
  attach: Attach;
  failures: number;
  dueAt: number;
  checking: boolean;
}

// Both keyed by the caller's root key.
const pending = new Map<string, PendingRoot>();
const seedSkips = new Map<string, number>();
let timer: NodeJS.Timeout | undefined;
let epoch = 0;

/** Returns at once; `attach` follows when the root is reachable. */
export function requestWatch(
  rootKey: string,
  root: string,
  attach: Attach,
  { resume, seedSkipped = false }: WatchRequest = {},
): void {
  if (!resume) seedSkips.delete(rootKey);

  const waiting = pending.get(rootKey);
  if (waiting) {
    waiting.failures = 0;
    waiting.attach = attach;
    if (!waiting.checking) void check(rootKey, waiting);
    arm();
    return;
  }

  let failures: number = resume ? RESUME_FAILURES[resume] : 0;
  let delay = failures === 0 ? 0 : delayAfter(failures);
  if (seedSkipped) {
    const skips = (seedSkips.get(rootKey) ?? 0) + 1;
    seedSkips.set(rootKey, skips);
    if (skips > 1 || resume !== 'restart') {
      failures = RESUME_FAILURES.cadence;
      delay = Math.min(delayAfter(failures) * 2 ** (skips - 1), SEED_SKIP_MAX_MS);
    }
    log(`seed could not run (${skips} in a row)`, delay, root);
  }
  const entry: PendingRoot = { root, attach, failures, dueAt: performance.now() + delay, checking: false };
  pending.set(rootKey, entry);
  if (delay === 0) void check(rootKey, entry);
  arm();
}

/** True when the root was waiting. A probe that still runs for it attaches nothing. */
export function cancelWatch(rootKey: string): boolean {
  seedSkips.delete(rootKey);
  const wasPending = pending.delete(rootKey);
  if (wasPending) arm();
  return wasPending;
}

export function isWatchPending(rootKey: string): boolean {
  return pending.has(rootKey);
}

/** A seed of the root was completed, so the next skip is the first one again. */
export function noteSeeded(rootKey: string): void {
  seedSkips.delete(rootKey);
}

export function resetWatchGate(): void {
  epoch += 1;
  pending.clear();
  seedSkips.clear();
  arm();
}

async function check(rootKey: string, entry: PendingRoot): Promise<void> {
  entry.checking = true;
  const startedIn = epoch;
  // The key alone would not do: the root may have been cancelled and requested again meanwhile.
  const isStale = () => epoch !== startedIn || pending.get(rootKey) !== entry;

  const state = await probeSourceRoot(entry.root, { fresh: true }).catch((): SourceState => 'unreachable');
  if (isStale()) return;
  const attached = state === 'ok' && (await tryAttach(entry));
  if (isStale()) return;

  entry.checking = false;
  if (attached) {
    pending.delete(rootKey);
  } else {
    entry.failures += 1;
    const delay = delayAfter(entry.failures);
    entry.dueAt = performance.now() + delay;
    log(`not watched (${state === 'ok' ? 'watch failed' : `source ${state}`})`, delay, entry.root);
  }
  arm();
}

async function tryAttach(entry: PendingRoot): Promise<boolean> {
  try {
    return await entry.attach(entry.root);
  } catch {
    return false;
  }
}

/** Sets the one timer to the next check that is due. */
function arm(): void {
  clearTimeout(timer);
  timer = undefined;
  const dueTimes = [...pending.values()].filter((entry) => !entry.checking).map((entry) => entry.dueAt);
  if (dueTimes.length === 0) return;
  timer = setTimeout(checkDueRoots, Math.max(0, Math.min(...dueTimes) - performance.now())).unref();
}

function checkDueRoots(): void {
  const now = performance.now();
  for (const [rootKey, entry] of [...pending]) {
    if (!entry.checking && entry.dueAt <= now) void check(rootKey, entry);
  }
  arm();
}

function delayAfter(failures: number): number {
  return RECHECK_DELAYS_MS[failures - 1] ?? RECHECK_DELAYS_MS[2];
}

function log(what: string, delay: number, root: string): void {
  debugLog('FolderWatcher', `${what}, re-check in ${delay / 1000} s: ${root}`);
}
