import type Router from '@koa/router';
import { jobRoutes } from './jobs';
import { processingQueueRoutes } from './processing-queue';
import { scheduleRoutes } from './schedule';

export const jobsRouters: readonly Router[] = [jobRoutes, processingQueueRoutes, scheduleRoutes];
