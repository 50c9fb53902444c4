import Router from '@koa/router';
import { textOf } from '../../lib/http/request-values';
import {
  clearHistoryByAgency,
  deleteHistoryRecord,
  getHistoryByAgency,
} from '../../services/schedule/submission-history';
import { plainError, withPlainErrors } from './plain-answers';

/** The rows as they are stored; the page joins those of one run into a card. */
export const historyRoutes = new Router();

historyRoutes.get(
  '/api/microstock/history',
  withPlainErrors((ctx) => {
    const agency = textOf(ctx.query.agency);
    if (!agency) return plainError(ctx, 400, 'Missing agency');
    ctx.body = getHistoryByAgency(agency);
  }),
);

historyRoutes.delete(
  '/api/microstock/history/:id',
  withPlainErrors((ctx) => {
    const id = Number(ctx.params.id);
    if (Number.isNaN(id)) return plainError(ctx, 400, 'Invalid id');
    ctx.body = { deleted: deleteHistoryRecord(id) };
  }),
);

historyRoutes.delete(
  '/api/microstock/history',
  withPlainErrors((ctx) => {
    const agency = textOf(ctx.query.agency);
    if (!agency) return plainError(ctx, 400, 'Missing agency');
    ctx.body = { cleared: clearHistoryByAgency(agency) };
  }),
);
