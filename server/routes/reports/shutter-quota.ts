/*
 * Answers one GET route with how much of a quota is used, how much is left and when the next slots
 * come free, read from the quota store for photos or for videos.
 */
import Router from '@koa/router';
import type { ShutterQuotaAnswer } from '../../../common/reports/quota';
import { textOf } from '../../lib/http/request-values';
import { getQuotaStatus } from '../../services/reports/shutterstock-quota-store';
import { withPlainErrors } from '../submission/plain-answers';

export const shutterQuotaRoutes = new Router();

shutterQuotaRoutes.get(
  '/api/microstock/shutter-quota',
  withPlainErrors((ctx) => {
    // Whatever is not `photo`, in any letter case, counts as video.
    const mediaType = textOf(ctx.query.mediaType).toLowerCase() === 'photo' ? 'photo' : 'video';
    const { used, cap, remaining, nextCapacity } = getQuotaStatus(mediaType);
    ctx.body = {
      mediaType,
      used,
      cap,
      remaining,
      nextCapacityAt: nextCapacity?.at.toISOString() ?? null,
      nextCapacitySlots: nextCapacity?.slots ?? null,
    } satisfies ShutterQuotaAnswer;
  }),
);
