import { opendir, stat } from 'node:fs/promises';
import { dirname, parse, resolve } from 'node:path';
import type { SourceCheck, SourceState } from '../../../common/library/records';
import { folderKey } from '../../../common/paths';
import { within } from '../../lib/waits';
import { findAwayFolders } from './absent-drives';
import { type DriveKinds, driveKinds } from './drive-kinds';
import { type DriveKind, isNetworkStylePath } from './drive-table';
import { createProbeSlots } from './probe-slots';
import { findSourceRoot } from './workspaces';

/*
 * Tells within bounded time whether a workspace root can be reached. A folder that is not found may only mean
 * that its drive is unplugged, so whoever deletes or forgets data asks here first, with `fresh`.
 */

export const SOURCE_UNAVAILABLE_MESSAGE = 'Source folder unavailable';

const PROBE_TIMEOUT_MS = 3000;
/** How long a probe without `fresh` may repeat an "ok". Other states are never repeated. */
const OK_REUSE_MS = 10_000;
/** A local disk that answers late is busy (or waking up), not gone. */
const LOCAL_FRESH_LIMIT_MS = 15_000;

export interface ProbeOptions {
  /** Look at the disk now; never answer from an earlier record. */
  fresh?: boolean;
  /** Shortens the wait of this caller and nothing else. */
  maxWaitMs?: number;
}

export interface Attributes {
  dev: number;
  isDirectory(): boolean;
}

export interface CheckOptions extends ProbeOptions {
  /**
   * For whoever misses files and did not see them go: the folder at which a drive was mounted stays, and is empty while
   * the drive is away. The watcher sees them go, and a workspace whose last file was deleted is empty, too.
   */
  emptyIsAway?: boolean;
}

interface SourceProbe {
  /** Never fails. */
  probeSourceRoot(root: string, options?: ProbeOptions): Promise<SourceState>;
  /** The state last recorded for the root; nothing when it was never checked. */
  lastKnownState(root: string): SourceState | undefined;
  /** The number of the drive that holds the root; nothing when that was never reached. */
  lastKnownDevice(root: string): number | undefined;
}

interface ProbeEnvironment {
  platform: NodeJS.Platform;
  /** Reads a path's attributes, following links. May take as long as it likes. */
  readAttributes(path: string): Promise<Attributes>;
  kinds: Pick<DriveKinds, 'driveKindOf' | 'isRootAbsent' | 'driveKindWait' | 'noteRootSettled'>;
}

/**
 * The check of a path's workspace. Outside every workspace there is nothing to check, unless the path is missed: finished
 * shoots may lie on a drive whose workspace was removed, and which is away. Then that is what counts as root.
 */
export async function checkSourceFor(path: string, options?: CheckOptions): Promise<SourceCheck | undefined> {
  const root = findSourceRoot(path) ?? (options?.emptyIsAway ? driveOf(path) : undefined);
  return root === undefined ? undefined : (await checkSourcesFor(new Map([[path, root]]), options)).get(path);
}

/** Where systems show the drive or share that holds the path. */
function driveOf(path: string): string {
  const mounted = /^\/(Volumes|media\/[^/]+|run\/media\/[^/]+)\/[^/]+/.exec(path);
  return mounted?.[0] ?? parse(resolve(path)).root;
}

/** Checks many paths, given with their workspaces; each workspace is probed once, all at the same time. */
export async function checkSourcesFor(
  rootOf: ReadonlyMap<string, string>,
  options?: CheckOptions,
): Promise<Map<string, SourceCheck>> {
  const roots = [...new Set(rootOf.values())];
  const checks = await Promise.all(roots.map((root) => checkRoot(root, options)));
  const checkOf = new Map(checks.map((check) => [check.root, check]));
  const isThere = (root: string) => checkOf.get(root)?.state === 'ok';
  // A drive may also belong inside a workspace. One that does not answer is not asked again.
  const seen = [...rootOf].flatMap(([path, root]) => (isThere(root) ? dirname(path) : []));
  const away = options?.emptyIsAway ? await findAwayFolders(seen) : undefined;
  const answer = new Map<string, SourceCheck>();
  for (const [path, root] of rootOf) {
    const isAway = isThere(root) && away?.has(dirname(path));
    const check = isAway ? { root, state: 'notMounted' as const } : checkOf.get(root);
    if (check) answer.set(path, check);
  }
  return answer;
}

async function checkRoot(root: string, { emptyIsAway, ...options }: CheckOptions = {}): Promise<SourceCheck> {
  const state = await probeSourceRoot(root, options);
  if (state !== 'ok' || !emptyIsAway) return { root, state };
  // A share or a drive that has just dropped out may still answer the probe, but shows no contents any more.
  const look = await within(PROBE_TIMEOUT_MS, isEmpty(root)).catch(() => undefined);
  if (look?.outcome !== 'done') return { root, state: 'unreachable' };
  return { root, state: look.value ? 'notMounted' : 'ok' };
}

async function isEmpty(folder: string): Promise<boolean> {
  const entries = await opendir(folder);
  try {
    return (await entries.read()) === null;
  } finally {
    await entries.close();
  }
}

export function firstUnavailable(checks: Iterable<SourceCheck>): SourceCheck | undefined {
  return [...checks].find((check) => check.state !== 'ok');
}

/** One check of a root, shared by everyone who asks while it runs. */
interface Run {
  startedAt: number;
  kind: DriveKind;
  /** The run has its slot and looks at the disk. */
  statStarted: boolean;
  /** The look took too long. It still runs, and keeps its slot until the system answers. */
  timedOut: boolean;
  done: Promise<SourceState | 'noSlot'>;
}

export function createSourceProbe({ platform, readAttributes, kinds }: ProbeEnvironment): SourceProbe {
  const { acquireSlot, releaseSlot } = createProbeSlots();
  // All keyed by source key.
  const running = new Map<string, Run>();
  const okAt = new Map<string, number>();
  const lastState = new Map<string, SourceState>();
  const lastDevice = new Map<string, number>();
  const everTimedOut = new Set<string>();

  function record(key: string, state: SourceState): void {
    lastState.set(key, state);
    if (state === 'ok') okAt.set(key, performance.now());
    else okAt.delete(key);
  }

  function isSuspect(key: string, root: string, kind: DriveKind): boolean {
    if (kind !== 'unknown') return kind === 'network';
    return (isNetworkStylePath(root) && !kinds.isRootAbsent(root)) || everTimedOut.has(key);
  }

  function startRun(key: string, root: string): Run {
    const kind = kinds.driveKindOf(root);
    const run: Run = {
      startedAt: performance.now(),
      kind,
      statStarted: false,
      timedOut: false,
      done: Promise.resolve('noSlot'),
    };
    running.set(key, run);
    const giveUp = () => {
      if (!run.statStarted) return;
      run.timedOut = true;
      everTimedOut.add(key);
      record(key, 'unreachable');
    };
    const timer = kind === 'local' ? undefined : setTimeout(giveUp, PROBE_TIMEOUT_MS).unref();
    run.done = checkInSlot(key, root, run).finally(() => {
      clearTimeout(timer);
      running.delete(key);
    });
    return run;
  }

  async function checkInSlot(key: string, root: string, run: Run): Promise<SourceState | 'noSlot'> {
    const suspect = isSuspect(key, root, run.kind);
    const deadline = run.startedAt + (run.kind === 'local' ? LOCAL_FRESH_LIMIT_MS : PROBE_TIMEOUT_MS);
    const hasSlot = await acquireSlot(deadline, suspect, () => {
      run.statStarted = true;
    });
    if (!hasSlot) return 'noSlot';
    const { state, device } = await statRoot(root, platform, readAttributes);
    releaseSlot(suspect);
    record(key, state);
    if (device !== undefined) lastDevice.set(key, device);
    kinds.noteRootSettled(root, state === 'missing' || state === 'notMounted');
    return state;
  }

  const isRecentlyOk = (key: string) =>
    performance.now() - (okAt.get(key) ?? Number.NEGATIVE_INFINITY) < OK_REUSE_MS;

  return {
    lastKnownState: (root) => lastState.get(folderKey(root)),
    lastKnownDevice: (root) => lastDevice.get(folderKey(root)),

    async probeSourceRoot(root, { fresh = false, maxWaitMs = Number.POSITIVE_INFINITY } = {}) {
      const key = folderKey(root);
      const canReuse = () => !fresh && isRecentlyOk(key);
      if (!canReuse() && !running.has(key)) await kinds.driveKindWait(root);
      if (canReuse()) return 'ok';

      const run = running.get(key) ?? startRun(key, root);
      if (run.timedOut) return 'unreachable';
      const limit = fresh && run.kind === 'local' ? LOCAL_FRESH_LIMIT_MS : PROBE_TIMEOUT_MS;
      const outcome = await before(run.startedAt + Math.min(limit, maxWaitMs), run.done);
      if (outcome === 'late' && run.statStarted && run.kind !== 'local') return 'unreachable';
      if (outcome !== 'late' && outcome !== 'noSlot') return outcome;
      // Nothing was learned: the root got no slot, or a local disk is busy.
      if (fresh) return 'unreachable';
      return lastState.get(key) ?? (run.kind === 'local' ? 'ok' : 'unreachable');
    },
  };
}

/** What the promise gives, or "late" when it has given nothing by the deadline. */
async function before<Outcome>(deadline: number, promise: Promise<Outcome>): Promise<Outcome | 'late'> {
  // Timers drop fractions. Whoever waits to the end must find it on record that the root is away.
  const waited = await within(Math.ceil(deadline - performance.now()), promise);
  return waited.outcome === 'done' ? waited.value : 'late';
}

async function statRoot(
  root: string,
  platform: NodeJS.Platform,
  readAttributes: ProbeEnvironment['readAttributes'],
): Promise<{ state: SourceState; device?: number }> {
  try {
    const attributes = await readAttributes(root);
    if (!attributes.isDirectory()) return { state: 'missing' };
    const found = { state: 'ok', device: attributes.dev } as const;
    const volume = platform === 'darwin' && /^(\/volumes)\/[^/]+/i.exec(root.replaceAll('\\', '/'));
    if (!volume) return found;
    // A share that was mounted again elsewhere leaves an empty folder behind, on the disk of /Volumes itself.
    const [parent, mount] = await Promise.all([
      readAttributes(root.slice(0, '/Volumes'.length)),
      readAttributes(root.slice(0, volume[0].length)),
    ]);
    return parent.dev === mount.dev ? { state: 'notMounted' } : found;
  } catch (error) {
    return { state: stateOfError((error as NodeJS.ErrnoException | undefined)?.code) };
  }
}

/** Only a clear answer of the system counts as "missing". */
function stateOfError(code: string | undefined): SourceState {
  if (code === 'ENOENT' || code === 'ENOTDIR') return 'missing';
  if (code === 'EACCES' || code === 'EPERM') return 'denied';
  return 'unreachable';
}

export const { probeSourceRoot, lastKnownState, lastKnownDevice } = createSourceProbe({
  platform: process.platform,
  readAttributes: stat,
  kinds: driveKinds,
});
