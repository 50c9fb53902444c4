import Koa from 'koa';
import compress from 'koa-compress';
import { apiError } from './lib/http/api-error';
import { createErrorMiddleware } from './lib/http/error-middleware';
import { isLoopback } from './lib/http/loopback';
import { readBody } from './lib/http/request-body';
import { servePage } from './lib/http/static-files';
import { getLogger } from './lib/logger/registry';
import { ROUTERS } from './routes';
import { guardChosenFiles } from './routes/guards/chosen-files';
import { guardDataFolder } from './routes/guards/data-folder-guard';
import { refuseForeignSites } from './routes/guards/foreign-sites';
import { createRemoteAuthMiddleware } from './routes/guards/remote-gate';
import { ddnsHandshakeRoutes } from './routes/remote/ddns';

/** All layers that a request passes. With `pageFolder` the built page is served as well. */
export function createApplication(pageFolder?: string): Koa {
  const app = new Koa();
  app.use(createErrorMiddleware(() => getLogger('http')));
  // Texts alone: by default the package also packs photos that are downloaded, and takes their length away.
  const pack = compress({ filter: (type) => /^text\/|json/.test(type) });
  app.use((ctx, next) => (isLoopback(ctx) ? next() : pack(ctx, next)));
  app.use(refuseForeignSites);
  // Before the gate: the dynamic-DNS service tests without any credential whether this computer is reachable.
  app.use(ddnsHandshakeRoutes.routes());
  app.use(createRemoteAuthMiddleware());
  // Behind the gate: who has no password gets none of our memory.
  app.use(readBody);
  app.use(guardDataFolder);
  // Last, so that as little as possible can happen between its look and the work.
  app.use(guardChosenFiles);
  for (const router of ROUTERS) app.use(router.routes());
  if (pageFolder) app.use(servePage(pageFolder));
  app.use((ctx) => apiError(ctx, 404, 'http.notFound', `Nothing answers ${ctx.method} ${ctx.path}`));
  return app;
}
