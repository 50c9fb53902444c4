import type Router from '@koa/router';
import { folderDataRoutes } from './folder-data';
import { metadataRoutes } from './metadata';
import { shootDateRoutes } from './shoot-date';

export const metadataRouters: readonly Router[] = [folderDataRoutes, metadataRoutes, shootDateRoutes];
