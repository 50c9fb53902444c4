import type { Context } from 'koa';

/** Fires when the client has its answer or has left. To be taken before the route waits for anything. */
export function clientSignal(ctx: Context): AbortSignal {
  const controller = new AbortController();
  ctx.res.once('close', () => controller.abort());
  return controller.signal;
}
