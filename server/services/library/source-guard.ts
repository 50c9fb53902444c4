import type { Context } from 'koa';
import type { SourceCheck } from '../../../common/library';
import { apiError } from '../../lib/api-error';
import { checkSourceFor, checkSourcesFor } from './source-probe';
import { resolveSourceRoots } from './workspaces';

/**
 * The gates in front of folder views and of everything that deletes or forgets data: they look at the disk.
 * Whoever deletes, or says that a folder is gone, passes `fresh`. Routes that serve one file after the other
 * use the read gates instead.
 */

export const SOURCE_UNAVAILABLE_CODE = 'folders.sourceUnavailable';
export const SOURCE_UNAVAILABLE_MESSAGE = 'Source folder unavailable';
/** Set to "1" on an answer from stored data while the file itself is out of reach. */
export const SOURCE_UNAVAILABLE_HEADER = 'X-Source-Unavailable';

/** "sent" means that the refusal is answered and the route must stop. */
export type GuardResult = 'continue' | 'sent';

export interface GuardOptions {
  fresh?: boolean;
}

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

export function firstUnavailable(checks: Iterable<SourceCheck>): SourceCheck | undefined {
  return [...checks].find((check) => check.state !== 'ok');
}

/** Passes a path outside every workspace, which has no check. */
export function refuseUnlessOk(ctx: Context, check: SourceCheck | undefined): GuardResult {
  if (!check || check.state === 'ok') return 'continue';
  sendSourceUnavailable(ctx, check);
  return 'sent';
}

/** Names the workspace only, never the path that was asked for. */
export function sendSourceUnavailable(ctx: Context, { root, state }: SourceCheck): void {
  apiError(ctx, 503, SOURCE_UNAVAILABLE_CODE, SOURCE_UNAVAILABLE_MESSAGE, { root, state });
}
