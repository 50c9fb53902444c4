import Router from '@koa/router';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { reportShootDate } from '../../services/metadata/dates/shoot-date-resolution';

export const shootDateRoutes = new Router();

shootDateRoutes.get('/api/files/shoot-date', async (ctx) => {
  const { path } = ctx.query;
  if (typeof path !== 'string' || path === '') {
    return apiError(ctx, 400, 'shootDate.missingPath', "Missing 'path' query parameter");
  }
  try {
    ctx.body = await reportShootDate(path);
  } catch (error) {
    apiError(ctx, 500, 'shootDate.resolveFailed', errorText(error));
  }
});
