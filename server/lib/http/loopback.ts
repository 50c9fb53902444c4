import type { Context } from 'koa';

// The forms in which a connection from this computer shows; the last one when IPv4 arrives on an IPv6 socket.
const LOOPBACK_ADDRESSES = new Set(['127.0.0.1', '::1', '::ffff:127.0.0.1']);
const OWN_NAMES = new Set(['localhost', '127.0.0.1', '[::1]']);

/** Whether the request comes from somebody at this computer. A proxy on it brings in others, and says so. */
export function isLoopback(ctx: Context): boolean {
  return isUnderOwnName(ctx) && !ctx.get('X-Forwarded-For');
}

/**
 * The connection alone does not tell who asks: any web site can let its own name lead here, and the user's browser then
 * asks for it, under that name.
 */
export function isUnderOwnName(ctx: Context): boolean {
  return isLoopbackConnection(ctx) && OWN_NAMES.has(ctx.hostname.toLowerCase());
}

export function isLoopbackConnection(ctx: Context): boolean {
  return LOOPBACK_ADDRESSES.has(ctx.req.socket.remoteAddress ?? '');
}
