/*
 * Gathers the three search routers into one read-only list.
 */
import type Router from '@koa/router';
import { advancedSearchRoutes } from './advanced-search';
import { searchExistenceRoutes, searchRoutes } from './search';

export const searchRouters: readonly Router[] = [advancedSearchRoutes, searchExistenceRoutes, searchRoutes];
