import type Router from '@koa/router';
import { accountRoutes } from './accounts';
import { approvalCheckRoutes } from './approval-checks';
import { approvalRoutes } from './approvals';
import { batchQueueRoutes } from './batch-queue';
import { fileStatusRoutes } from './file-statuses';
import { historyRoutes } from './history';
import { olderAgencyRoutes } from './older';
import { pipelineRoutes } from './pipeline';
import { preflightRoutes } from './preflight';
import { statusRefreshRoutes } from './status-refresh';

export const submissionRouters: readonly Router[] = [
  pipelineRoutes,
  preflightRoutes,
  historyRoutes,
  fileStatusRoutes,
  batchQueueRoutes,
  accountRoutes,
  approvalCheckRoutes,
  approvalRoutes,
  statusRefreshRoutes,
  olderAgencyRoutes,
];
