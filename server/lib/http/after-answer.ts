import type { Context } from 'koa';
import { errorTrace } from '../error-text';
import { debugError } from '../logger/debug-log';
import { hasClosed } from './sse-channel';

/** Begins work when the answer has left, or its client has. Nobody waits for it, so a failure goes to the log. */
export function afterAnswer(ctx: Context, work: () => unknown): void {
  async function begin(): Promise<void> {
    try {
      await work();
    } catch (error) {
      debugError('api', `after ${ctx.method} ${ctx.path}: ${errorTrace(error)}`);
    }
  }
  if (hasClosed(ctx)) setImmediate(begin);
  else ctx.res.once('close', begin);
}
