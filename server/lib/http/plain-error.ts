import type { Context } from 'koa';
import { debugError } from '../logger/debug-log';

/** For the routes whose callers expect a sentence in `error` and not the envelope of `apiError`. */
export function plainError(ctx: Context, status: number, sentence: string): void {
  if (status >= 500) debugError('api', `${status} ${ctx.method} ${ctx.path}: ${sentence}`);
  ctx.status = status;
  ctx.body = { error: sentence };
}
