import { createHash } from 'node:crypto';
import { Readable } from 'node:stream';
import type { Context } from 'koa';

/**
 * Sends bytes with a tag of their content; a client that shows the same already gets a short 304 instead. Megabytes
 * come as pieces, which leave as fast as the client takes them: joining them would hold up all other requests.
 */
export function sendTagged(ctx: Context, body: Buffer | readonly Buffer[]): void {
  const pieces = [body].flat();
  const hash = createHash('sha1');
  for (const piece of pieces) hash.update(piece);
  const tag = `"${hash.digest('base64url')}"`;
  ctx.set('ETag', tag);
  ctx.status = 200;
  // Not `ctx.fresh`: `fetch` adds `no-cache` of its own to such a request, which would void the tag.
  if (ctx.get('If-None-Match').includes(tag)) {
    ctx.status = 304;
    return;
  }
  ctx.body = Buffer.isBuffer(body) ? body : Readable.from(body);
  ctx.length = pieces.reduce((total, piece) => total + piece.length, 0);
}
