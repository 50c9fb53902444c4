import Router from '@koa/router';
import { setupSse } from '../../lib/http/sse-channel';
import { addStatusSubscriber } from '../../services/status-controller/broadcast';
import { enrichFolderStatuses } from '../../services/status-controller/file-status';

export const statusEventsRoutes = new Router();

statusEventsRoutes.get('/api/status/events', (ctx) => {
  const { folder } = ctx.query;
  // Read first, so that a failure still becomes an answer.
  const statuses = typeof folder === 'string' && folder !== '' ? enrichFolderStatuses(folder) : undefined;
  const stream = setupSse(ctx);
  if (statuses) stream.send({ type: 'status:snapshot', statuses: Object.fromEntries(statuses) });
  addStatusSubscriber(stream);
});
