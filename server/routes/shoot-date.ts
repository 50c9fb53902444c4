import Router from '@koa/router';
import { apiError } from '../lib/api-error';
import { reportShootDate } from '../services/metadata/shoot-date-resolution';

export const shootDateRoutes = new Router();

shootDateRoutes.get('/api/files/shoot-date', async (ctx) => {
  const { path } = ctx.query;
  if (typeof path !== 'string' || path === '') {
    return apiError(ctx, 400, 'shootDate.missingPath', "Missing 'path' query parameter");
  }
  try {
    ctx.body = await reportShootDate(path);
  } catch (error) {
    const message = (error instanceof Error && error.message) || 'Unknown error';
    apiError(ctx, 500, 'shootDate.resolveFailed', message);
  }
});
