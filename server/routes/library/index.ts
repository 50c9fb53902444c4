import type Router from '@koa/router';
import { dbMaintenanceRoutes } from './db-maintenance';
import { fileRoutes } from './files';
import { folderFlagsRoutes } from './folder-flags';
import { folderOperationRoutes } from './folder-operations';
import { folderToolRoutes } from './folder-tools';
import { folderRoutes } from './folders';
import { uploadRoutes } from './uploads';
import { workspaceRoutes } from './workspaces';

export const libraryRouters: readonly Router[] = [
  dbMaintenanceRoutes,
  fileRoutes,
  folderFlagsRoutes,
  folderOperationRoutes,
  folderToolRoutes,
  folderRoutes,
  uploadRoutes,
  workspaceRoutes,
];
