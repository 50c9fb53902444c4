import type { Context } from 'koa';
import { apiError } from '../../lib/http/api-error';
import { isLoopback } from '../../lib/http/loopback';
import { isRemoteGateActive } from './remote-gate';

/**
 * Remote access without a password lets every device in the network use the library. It must not give them the
 * stored credentials too, nor this computer's programs.
 */
export function isStranger(ctx: Context): boolean {
  return !isLoopback(ctx) && !isRemoteGateActive();
}

/** Answers the refusal for a stranger. `deed` completes "Other devices can …". */
export function refuseStranger(ctx: Context, deed: string, code = 'remote.needsPassword'): boolean {
  if (!isStranger(ctx)) return false;
  apiError(ctx, 403, code, `Other devices can ${deed} only when remote access asks for a password`);
  return true;
}
