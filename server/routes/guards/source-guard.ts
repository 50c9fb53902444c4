import type { Context } from 'koa';
import { SOURCE_UNAVAILABLE_CODE } from '../../../common/api-error';
import type { SourceCheck } from '../../../common/library/records';
import { apiError } from '../../lib/http/api-error';
import {
  type CheckOptions,
  checkSourceFor,
  checkSourcesFor,
  firstUnavailable,
  SOURCE_UNAVAILABLE_MESSAGE,
} from '../../services/sources/source-probe';
import { sourceReadGate, sourcesReadGate } from '../../services/sources/source-read-gate';
import { resolveSourceRoots } from '../../services/sources/workspaces';

/**
 * Refuses requests about a workspace that is away. Folder views and everything that deletes or forgets data look
 * at the disk here, with `fresh` when they delete or say that a folder is gone. Routes that serve one file after
 * the other use the read guards, which leave the disk alone.
 */

/** Set to "1" on an answer from stored data while the file itself is out of reach. */
export const SOURCE_UNAVAILABLE_HEADER = 'X-Source-Unavailable';

/** "sent" means that the refusal is answered and the route must stop. */
type GuardResult = 'continue' | 'sent';

type GuardOptions = Pick<CheckOptions, 'fresh' | 'emptyIsAway'>;

export async function guardSource(
  ctx: Context,
  target: string,
  options?: GuardOptions,
): Promise<GuardResult> {
  return refuseUnlessOk(ctx, await checkSourceFor(target, options));
}

/** One answer for the whole list: the first path whose workspace is away decides, and nothing may be done. */
export async function guardSources(
  ctx: Context,
  targets: readonly string[],
  options?: GuardOptions,
): Promise<GuardResult> {
  // Both maps keep the order of the targets.
  const checks = await checkSourcesFor(resolveSourceRoots(targets), options);
  return refuseUnlessOk(ctx, firstUnavailable(checks.values()));
}

export async function guardSourceRead(ctx: Context, target: string): Promise<GuardResult> {
  return refuseUnlessOk(ctx, await sourceReadGate(target));
}

export async function guardSourcesRead(ctx: Context, targets: readonly string[]): Promise<GuardResult> {
  return refuseUnlessOk(ctx, await sourcesReadGate(targets));
}

/** Passes a path outside every workspace, which has no check. */
export function refuseUnlessOk(ctx: Context, check: SourceCheck | undefined): GuardResult {
  if (!check || check.state === 'ok') return 'continue';
  sendSourceUnavailable(ctx, check);
  return 'sent';
}

/** Names the workspace, not the path that was asked for, unless that alone may not be read. */
export function sendSourceUnavailable(ctx: Context, { root, state }: SourceCheck): void {
  apiError(ctx, 503, SOURCE_UNAVAILABLE_CODE, SOURCE_UNAVAILABLE_MESSAGE, { root, state });
}
