import type { Context } from 'koa';

// The forms in which a connection from this computer shows; the last one when IPv4 arrives on an IPv6 socket.
const LOOPBACK_ADDRESSES = new Set(['127.0.0.1', '::1', '::ffff:127.0.0.1']);

/** Whether the request comes from this computer. Headers play no part: any caller can write those. */
export function isLoopback(ctx: Context): boolean {
  return LOOPBACK_ADDRESSES.has(ctx.req.socket.remoteAddress ?? '');
}
