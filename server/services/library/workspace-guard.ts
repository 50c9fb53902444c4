import type { Context } from 'koa';
import { apiError } from '../../lib/api-error';
import { isInsideWorkspace } from './workspace-path';

/** Answers the refusal when one of the files lies outside every workspace; then nothing may be touched. */
export function refuseOutsiders(ctx: Context, paths: readonly string[]): boolean {
  if (paths.every(isInsideWorkspace)) return false;
  apiError(ctx, 403, 'files.outsideWorkspace', 'Path is not within a registered workspace');
  return true;
}
