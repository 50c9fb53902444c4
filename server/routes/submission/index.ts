import type Router from '@koa/router';
import { batchQueueRoutes } from './batch-queue';
import { fileStatusRoutes } from './file-statuses';
import { historyRoutes } from './history';
import { pipelineRoutes } from './pipeline';

export const submissionRouters: readonly Router[] = [
  pipelineRoutes,
  historyRoutes,
  fileStatusRoutes,
  batchQueueRoutes,
];
