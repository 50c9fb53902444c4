import type { SourceCheck, SourceState } from '../../../common/library/records';
import { folderKey } from '../../../common/paths';
import { firstUnavailable, lastKnownState, probeSourceRoot } from './source-probe';
import { findSourceRoot, listSourceRoots, resolveSourceRoots } from './workspaces';

/**
 * The gates for work on one file, which is asked for with every tile of a grid. They go by the last known state
 * of the workspace and leave the disk alone. A read that fails reports it here, and from then on everybody under
 * that workspace waits for one shared look at it.
 */

/** After an "ok" look, failed reads so soon mean that the files are gone, not the workspace. */
const RECHECK_OK_WINDOW_MS = 2000;

// Both keyed by source key.
const pendingRechecks = new Map<string, Promise<SourceState>>();
const okRecheckAt = new Map<string, number>();

/** The workspace and its state when it is away; nothing when the path may be read. */
export async function sourceReadGate(target: string): Promise<SourceCheck | undefined> {
  return sourcesReadGate([target]);
}

/** One answer for a list: the first path whose workspace is away decides. */
export async function sourcesReadGate(targets: readonly string[]): Promise<SourceCheck | undefined> {
  // A set keeps the order of the first appearance.
  const roots = [...new Set(resolveSourceRoots(targets).values())];
  const checks = roots.map(async (root) => ({ root, state: await gateState(root) }));
  return firstUnavailable(await Promise.all(checks));
}

/** The same without any waiting: a workspace that was never checked counts as available. */
export function knownUnavailableSource(target: string): SourceCheck | undefined {
  const root = findSourceRoot(target);
  const state = root === undefined ? undefined : lastKnownState(root);
  return root === undefined || state === undefined || state === 'ok' ? undefined : { root, state };
}

/** To be called at once when a read or stat under the path failed, before anything is awaited. */
export function noteSourceReadFailure(target: string): void {
  const root = findSourceRoot(target);
  if (root === undefined) return;
  const key = folderKey(root);
  if (pendingRechecks.has(key)) return;
  if (performance.now() - (okRecheckAt.get(key) ?? Number.NEGATIVE_INFINITY) < RECHECK_OK_WINDOW_MS) return;
  const recheck = probeSourceRoot(root, { fresh: true }).then((state) => {
    if (state === 'ok') okRecheckAt.set(key, performance.now());
    pendingRechecks.delete(key);
    return state;
  });
  pendingRechecks.set(key, recheck);
}

/** Looks at every workspace in the background, so that the first requests find their states known. */
export function warmSourceRoots(): void {
  for (const root of listSourceRoots()) void probeSourceRoot(root);
}

async function gateState(root: string): Promise<SourceState> {
  return pendingRechecks.get(folderKey(root)) ?? lastKnownState(root) ?? probeSourceRoot(root);
}
