import type Router from '@koa/router';
import { accountRoutes } from './accounts';
import { batchQueueRoutes } from './batch-queue';
import { fileStatusRoutes } from './file-statuses';
import { historyRoutes } from './history';
import { olderAgencyRoutes } from './older';
import { pipelineRoutes } from './pipeline';
import { preflightRoutes } from './preflight';

export const submissionRouters: readonly Router[] = [
  pipelineRoutes,
  preflightRoutes,
  historyRoutes,
  fileStatusRoutes,
  batchQueueRoutes,
  accountRoutes,
  olderAgencyRoutes,
];
