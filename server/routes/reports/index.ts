import type Router from '@koa/router';
import { microstockReportRoutes } from './microstock-report';
import { shutterQuotaRoutes } from './shutter-quota';

export const reportsRouters: readonly Router[] = [microstockReportRoutes, shutterQuotaRoutes];
