import type Router from '@koa/router';
import Koa from 'koa';
import { apiError } from './lib/api-error';
import { createErrorMiddleware } from './lib/error-middleware';
import { getLogger } from './lib/logger/registry';
import { readBody } from './lib/request-body';
import { servePage } from './lib/static-files';
import { advancedSearchRoutes } from './routes/advanced-search';
import { clientLogRoutes } from './routes/client-log';
import { dbMaintenanceRoutes } from './routes/db-maintenance';
import { ddnsHandshakeRoutes, ddnsRoutes } from './routes/ddns';
import { eventsRoutes } from './routes/events';
import { fileRoutes } from './routes/files';
import { folderDataRoutes } from './routes/folder-data';
import { folderFlagsRoutes } from './routes/folder-flags';
import { folderOperationRoutes } from './routes/folder-operations';
import { folderToolRoutes } from './routes/folder-tools';
import { folderRoutes } from './routes/folders';
import { streamRoutes } from './routes/media-stream';
import { metadataRoutes } from './routes/metadata';
import { searchExistenceRoutes, searchRoutes } from './routes/search';
import { settingsRoutes } from './routes/settings';
import { shootDateRoutes } from './routes/shoot-date';
import { statusEventsRoutes } from './routes/status-events';
import { thumbnailRoutes } from './routes/thumbnails';
import { uploadRoutes } from './routes/uploads';
import { videoToolRoutes } from './routes/video-tools';
import { wanIpRoutes } from './routes/wan-ip';
import { workspaceRoutes } from './routes/workspaces';
import { createRemoteAuthMiddleware } from './services/remote/remote-gate';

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
  app.use(readBody);
  // Before the gate: the dynamic-DNS service tests without any credential whether this computer is reachable.
  app.use(ddnsHandshakeRoutes.routes());
  app.use(createRemoteAuthMiddleware());
  for (const router of ROUTERS) app.use(router.routes());
  if (pageFolder) app.use(servePage(pageFolder));
  app.use((ctx) => apiError(ctx, 404, 'http.notFound', `Nothing answers ${ctx.method} ${ctx.path}`));
  return app;
}
