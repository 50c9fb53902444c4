import Router from '@koa/router';
import type { QueueListAnswer } from '../../../common/agencies/statuses';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf } from '../../lib/http/request-values';
import {
  deleteAllQueueRows,
  deleteQueueRowsByBatchIds,
  getAllQueueRows,
} from '../../services/status-controller';
import { plainError, withPlainErrors } from './plain-answers';

/** The Adobe batches that earlier versions left unfinished. */
export const batchQueueRoutes = new Router({ prefix: '/api/microstock/queue' });

batchQueueRoutes.get(
  '/',
  withPlainErrors((ctx) => {
    const rows = getAllQueueRows();
    ctx.body = { rows, total: rows.length } satisfies QueueListAnswer;
  }),
);

batchQueueRoutes.post(
  '/clear',
  withPlainErrors((ctx) => {
    ctx.body = { deleted: deleteAllQueueRows() };
  }),
);

batchQueueRoutes.post(
  '/delete-batch',
  withPlainErrors((ctx) => {
    const batchIds = textListOf(bodyOf(ctx).batchIds);
    if (!batchIds?.length) return plainError(ctx, 400, 'batchIds must be a non-empty array');
    ctx.body = { deleted: deleteQueueRowsByBatchIds(batchIds) };
  }),
);
