/*
 * Puts the report routers into one list, so that mounting them takes a single import.
 */
import type Router from '@koa/router';
import { earningsReportRoutes } from './earnings-report';
import { microstockReportRoutes } from './microstock-report';
import { shutterQuotaRoutes } from './shutter-quota';

export const reportsRouters: readonly Router[] = [
  microstockReportRoutes,
  earningsReportRoutes,
  shutterQuotaRoutes,
];
