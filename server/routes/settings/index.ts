/*
 * Gathers the client log and settings routers into one list.
 */
import type Router from '@koa/router';
import { clientLogRoutes } from './client-log';
import { settingsRoutes } from './settings';

export const settingsRouters: readonly Router[] = [clientLogRoutes, settingsRoutes];
