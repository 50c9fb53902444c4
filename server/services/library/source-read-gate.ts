import type { Context } from 'koa';
import type { SourceCheck, SourceState } from '../../../common/library';
import { firstUnavailable, type GuardResult, refuseUnlessOk } from './source-guard';
import { lastKnownState, probeSourceRoot } from './source-probe';
import { findSourceRoot, listSourceRoots, resolveSourceRoots, sourceKey } from './workspaces';

/**
 * The gates for routes that touch one file and are called for every tile of a grid. They go by the last known
 * state of the workspace and leave the disk alone. A read that fails reports it here, and from then on
 * everybody under that workspace waits for one shared look at it.
 */

/** After an "ok" look, failed reads so soon mean that the files are gone, not the workspace. */
export const RECHECK_OK_WINDOW_MS = 2000;

// Both keyed by source key.
const pendingRechecks = new Map<string, Promise<SourceState>>();
const okRecheckAt = new Map<string, number>();

/** The workspace and its state when it is away; nothing when the path may be read. */
export async function sourceReadGate(target: string): Promise<SourceCheck | undefined> {
  const root = findSourceRoot(target);
  if (root === undefined) return undefined;
  const state = await gateState(root);
  return state === 'ok' ? undefined : { root, state };
}

/** The same without any waiting: a workspace that was never checked counts as available. */
export function knownUnavailableSource(target: string): SourceCheck | undefined {
  const root = findSourceRoot(target);
  const state = root === undefined ? undefined : lastKnownState(root);
  return root === undefined || state === undefined || state === 'ok' ? undefined : { root, state };
}

export async function guardSourceRead(ctx: Context, target: string): Promise<GuardResult> {
  return refuseUnlessOk(ctx, await sourceReadGate(target));
}

/** One answer for the whole list. */
export async function guardSourcesRead(ctx: Context, targets: readonly string[]): Promise<GuardResult> {
  // A set keeps the order of the first appearance, so the first path whose workspace is away decides.
  const roots = [...new Set(resolveSourceRoots(targets).values())];
  const checks = await Promise.all(roots.map(async (root) => ({ root, state: await gateState(root) })));
  return refuseUnlessOk(ctx, firstUnavailable(checks));
}

/** To be called at once when a read or stat under the path failed, before anything is awaited. */
export function noteSourceReadFailure(target: string): void {
  const root = findSourceRoot(target);
  if (root === undefined) return;
  const key = sourceKey(root);
  if (pendingRechecks.has(key)) return;
  if (Date.now() - (okRecheckAt.get(key) ?? Number.NEGATIVE_INFINITY) < RECHECK_OK_WINDOW_MS) return;
  const recheck = probeSourceRoot(root, { fresh: true }).then((state) => {
    if (state === 'ok') okRecheckAt.set(key, Date.now());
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
  return pendingRechecks.get(sourceKey(root)) ?? lastKnownState(root) ?? probeSourceRoot(root);
}
