import type { Context, Next } from 'koa';
import { apiError } from '../../lib/http/api-error';
import { isLoopbackConnection, isUnderOwnName } from '../../lib/http/loopback';
import { getSetting } from '../../services/storage/settings';
import { isRemoteGateActive } from './remote-gate';

const READING_METHODS = new Set(['GET', 'HEAD', 'OPTIONS']);

/**
 * Keeps other web sites out. Any site that the user visits can send requests to this computer: it never sees the
 * answers, but an upload would lie in the library all the same, and the gate takes it for the user, who sits here.
 * Browsers say where a request comes from; programs that say nothing are no web sites.
 */
export async function refuseForeignSites(ctx: Context, next: Next): Promise<void> {
  // Routes are found in any letter case.
  if (!/^\/api\//i.test(ctx.path)) {
    // In a frame, a site could lay its own buttons over ours.
    ctx.set('Content-Security-Policy', "frame-ancestors 'none'");
    return next();
  }
  if (!isFromOtherSite(ctx) && !isUnderBorrowedName(ctx)) return next();
  apiError(ctx, 403, 'http.foreignSite', 'Other web sites cannot use this address');
}

function isFromOtherSite(ctx: Context): boolean {
  const site = ctx.get('Sec-Fetch-Site');
  if (site) return site === 'cross-site' || site === 'same-site';
  // Over plain HTTP, browsers send that header to few addresses, but this one with everything that changes something.
  const origin = ctx.get('Origin');
  if (!origin || READING_METHODS.has(ctx.method)) return false;
  return !URL.canParse(origin) || new URL(origin).host !== ctx.host.toLowerCase();
}

/**
 * A site whose own name leads to this computer. Once other devices are let in, it cannot be told from a tunnel that
 * ends here, and counts as one of them.
 */
function isUnderBorrowedName(ctx: Context): boolean {
  if (!isLoopbackConnection(ctx) || isUnderOwnName(ctx)) return false;
  return getSetting('remoteAccess') !== '1' && !isRemoteGateActive();
}
