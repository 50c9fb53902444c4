import Router from '@koa/router';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { jsonInTurns } from '../../lib/turns/in-turns';
import {
  clearHistoryByAgency,
  deleteHistoryRecord,
  getHistoryByAgency,
  getHistoryHeads,
  getHistoryLog,
} from '../../services/schedule/submission-history';
import { dropTakenUpFiles } from '../../services/schedule/taken-up-files';
import { plainError, withPlainErrors } from './plain-answers';

/** The rows as they are stored, or with the sizes of their logs; the page joins those of one run into a card. */
export const historyRoutes = new Router();

historyRoutes.get(
  '/api/microstock/history',
  withPlainErrors(async (ctx) => {
    const agency = textOf(ctx.query.agency);
    if (!agency) return plainError(ctx, 400, 'Missing agency');
    ctx.type = 'json';
    ctx.body =
      ctx.query.logs === 'sizes'
        ? await jsonInTurns(await getHistoryHeads(agency))
        : getHistoryByAgency(agency);
  }),
);

historyRoutes.get(
  '/api/microstock/history/:id/log',
  withPlainErrors((ctx) => {
    const id = Number(ctx.params.id);
    if (Number.isNaN(id)) return plainError(ctx, 400, 'Invalid id');
    ctx.body = { log: getHistoryLog(id) };
  }),
);

historyRoutes.post(
  '/api/microstock/history/taken-up',
  withPlainErrors((ctx) => {
    const { ids, uploaded: files = [] } = bodyOf(ctx);
    const uploaded = textListOf(files);
    const areIds = Array.isArray(ids) && ids.every(Number.isInteger);
    if (!areIds || !uploaded) return plainError(ctx, 400, 'Invalid ids or files');
    dropTakenUpFiles(ids, uploaded);
    ctx.body = { success: true };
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
