/*
 * Answers with this computer's WAN address and keeps the last result for a minute, separately for
 * each router that is created.
 */
import Router from '@koa/router';
import type { WanIpResult } from '../../../common/remote-access';
import { detectWanIp } from '../../services/remote/wan-address';

const CACHE_TTL_MS = 60_000;

export const wanIpRoutes = createWanIpRouter(detectWanIp);

export function createWanIpRouter(detect: () => Promise<WanIpResult>): Router {
  // Some routers fall over when they are asked again and again.
  let cached: { result: WanIpResult; askedAt: number } | undefined;
  const router = new Router();
  router.get('/api/wan-ip', async (ctx) => {
    const now = Date.now();
    if (ctx.query.refresh === '1' || !cached || now - cached.askedAt >= CACHE_TTL_MS) {
      // askedAt is the time before the detection began. If detect fails, nothing is assigned and
      // the former result stays.
      cached = { result: await detect(), askedAt: now };
    }
    ctx.body = cached.result;
  });
  return router;
}
