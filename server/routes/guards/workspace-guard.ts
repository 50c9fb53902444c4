import type { Context } from 'koa';
import { apiError } from '../../lib/http/api-error';
import { areInWorkspaces } from '../../services/sources/workspace-path';

export const OUTSIDE_WORKSPACE = 'Path is not within a registered workspace';

/**
 * Answers the refusal when one of the paths lies outside every workspace; then nothing may be touched. What is checked
 * is the resolved path, and only that may be acted on: for the disk, "link/.." lies beside the link's target.
 */
export function refuseOutsiders(
  ctx: Context,
  paths: readonly string[],
  code = 'files.outsideWorkspace',
): boolean {
  if (areInWorkspaces(paths)) return false;
  apiError(ctx, 403, code, OUTSIDE_WORKSPACE);
  return true;
}
