import type Router from '@koa/router';
import Koa from 'koa';
import { apiError } from './lib/http/api-error';
import { createErrorMiddleware } from './lib/http/error-middleware';
import { readBody } from './lib/http/request-body';
import { servePage } from './lib/http/static-files';
import { getLogger } from './lib/logger/registry';
import { clientLogRoutes } from './routes/client-log';
import { ddnsHandshakeRoutes, ddnsRoutes } from './routes/ddns';
import { eventsRoutes } from './routes/events';
import { refuseForeignSites } from './routes/guards/foreign-sites';
import { createRemoteAuthMiddleware } from './routes/guards/remote-gate';
import { dbMaintenanceRoutes } from './routes/library/db-maintenance';
import { fileRoutes } from './routes/library/files';
import { folderFlagsRoutes } from './routes/library/folder-flags';
import { folderOperationRoutes } from './routes/library/folder-operations';
import { folderToolRoutes } from './routes/library/folder-tools';
import { folderRoutes } from './routes/library/folders';
import { uploadRoutes } from './routes/library/uploads';
import { workspaceRoutes } from './routes/library/workspaces';
import { streamRoutes } from './routes/media/media-stream';
import { thumbnailRoutes } from './routes/media/thumbnails';
import { videoToolRoutes } from './routes/media/video-tools';
import { folderDataRoutes } from './routes/metadata/folder-data';
import { metadataRoutes } from './routes/metadata/metadata';
import { shootDateRoutes } from './routes/metadata/shoot-date';
import { advancedSearchRoutes } from './routes/search/advanced-search';
import { searchExistenceRoutes, searchRoutes } from './routes/search/search';
import { settingsRoutes } from './routes/settings';
import { statusEventsRoutes } from './routes/status-events';
import { wanIpRoutes } from './routes/wan-ip';

/** In this order a request meets them; the first that serves its address answers. */
const ROUTERS: readonly Router[] = [
  clientLogRoutes,
  folderRoutes,
  folderOperationRoutes,
  fileRoutes,
  folderToolRoutes,
  uploadRoutes,
  videoToolRoutes,
  thumbnailRoutes,
  metadataRoutes,
  workspaceRoutes,
  settingsRoutes,
  wanIpRoutes,
  folderDataRoutes,
  shootDateRoutes,
  folderFlagsRoutes,
  statusEventsRoutes,
  searchRoutes,
  advancedSearchRoutes,
  searchExistenceRoutes,
  streamRoutes,
  eventsRoutes,
  dbMaintenanceRoutes,
  ddnsRoutes,
];

/** All layers that a request passes. With `pageFolder` the built page is served as well. */
export function createApplication(pageFolder?: string): Koa {
  const app = new Koa();
  app.use(createErrorMiddleware(() => getLogger('http')));
  app.use(refuseForeignSites);
  app.use(readBody);
  // Before the gate: the dynamic-DNS service tests without any credential whether this computer is reachable.
  app.use(ddnsHandshakeRoutes.routes());
  app.use(createRemoteAuthMiddleware());
  for (const router of ROUTERS) app.use(router.routes());
  if (pageFolder) app.use(servePage(pageFolder));
  app.use((ctx) => apiError(ctx, 404, 'http.notFound', `Nothing answers ${ctx.method} ${ctx.path}`));
  return app;
}
