import type Router from '@koa/router';
import Koa from 'koa';
import compress from 'koa-compress';
import { apiError } from './lib/http/api-error';
import { createErrorMiddleware } from './lib/http/error-middleware';
import { isLoopback } from './lib/http/loopback';
import { readBody } from './lib/http/request-body';
import { servePage } from './lib/http/static-files';
import { getLogger } from './lib/logger/registry';
import { aiRouters } from './routes/ai';
import { deliveriesRouters } from './routes/deliveries';
import { eventsRouters } from './routes/events';
import { guardChosenFiles } from './routes/guards/chosen-files';
import { guardDataFolder } from './routes/guards/data-folder-guard';
import { refuseForeignSites } from './routes/guards/foreign-sites';
import { createRemoteAuthMiddleware } from './routes/guards/remote-gate';
import { jobsRouters } from './routes/jobs';
import { libraryRouters } from './routes/library';
import { mediaRouters } from './routes/media';
import { metadataRouters } from './routes/metadata';
import { releasesRouters } from './routes/releases';
import { remoteRouters } from './routes/remote';
import { ddnsHandshakeRoutes } from './routes/remote/ddns';
import { reportsRouters } from './routes/reports';
import { searchRouters } from './routes/search';
import { settingsRouters } from './routes/settings';
import { submissionRouters } from './routes/submission';

/**
 * Each room lists its own routers.
 * In this order a request meets them; the first that serves its address answers.
 */
const ROUTERS: readonly Router[] = [
  ...libraryRouters,
  ...mediaRouters,
  ...metadataRouters,
  ...searchRouters,
  ...deliveriesRouters,
  ...aiRouters,
  ...releasesRouters,
  ...submissionRouters,
  ...reportsRouters,
  ...jobsRouters,
  ...eventsRouters,
  ...settingsRouters,
  ...remoteRouters,
];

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
