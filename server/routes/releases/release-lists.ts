/* The server alone decides between the saved list and a live read, so that window and phone follow one rule. */
import Router from '@koa/router';
import type { Context } from 'koa';
import { RELEASE_LIST_AGENCIES, type ReleaseListReply } from '../../../common/releases/portal-lists';
import { loadAgency } from '../../submission/agencies';
import { liveRead, savedReleaseList } from '../../submission/checks/release-lists';

export const releaseListRoutes = new Router();

for (const id of RELEASE_LIST_AGENCIES) {
  const readLive = () => liveRead(id, () => loadAgency(id));
  releaseListRoutes.get(`/api/microstock/${id}/releases`, async (ctx) => {
    send(ctx, savedReleaseList(id) ?? (await readLive()));
  });
  releaseListRoutes.post(`/api/microstock/${id}/releases/refresh`, async (ctx) =>
    send(ctx, await readLive()),
  );
}

function send(ctx: Context, reply: ReleaseListReply): void {
  ctx.set('Cache-Control', 'no-store');
  ctx.status = 'error' in reply ? 502 : 200;
  ctx.body = reply;
}
