import type { Context, Next } from 'koa';
import { apiError } from '../../lib/http/api-error';

/**
 * Keeps other web sites out of the API. Any site that the user visits can send requests to this computer: it never
 * sees the answers, but an upload would lie in the library all the same, and the gate takes it for the user, who
 * sits here. Browsers say where a request comes from; programs that say nothing are no web sites.
 */
export async function refuseForeignSites(ctx: Context, next: Next): Promise<void> {
  const from = ctx.get('Sec-Fetch-Site');
  const isForeign = from === 'cross-site' || from === 'same-site';
  // Routes are found in any letter case.
  if (!isForeign || !/^\/api\//i.test(ctx.path)) return next();
  apiError(ctx, 403, 'http.foreignSite', 'Other web sites cannot use this address');
}
