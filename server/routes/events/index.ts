import type Router from '@koa/router';
import { eventsRoutes } from './events';
import { statusEventsRoutes } from './status-events';

export const eventsRouters: readonly Router[] = [eventsRoutes, statusEventsRoutes];
