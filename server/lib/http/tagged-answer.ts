import { createHash } from 'node:crypto';
import type { Context } from 'koa';

/** Sends bytes with a tag of their content; a client that shows the same already gets a short 304 instead. */
export function sendTagged(ctx: Context, body: Buffer): void {
  const tag = `"${createHash('sha1').update(body).digest('base64url')}"`;
  ctx.set('ETag', tag);
  ctx.status = 200;
  // Not `ctx.fresh`: `fetch` adds `no-cache` of its own to such a request, which would void the tag.
  if (ctx.get('If-None-Match').includes(tag)) ctx.status = 304;
  else ctx.body = body;
}
