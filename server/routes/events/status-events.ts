import Router from '@koa/router';
import { setupSse } from '../../lib/http/sse-channel';
import { getSnapshot, subscribe } from '../../services/status-controller';

export const statusEventsRoutes = new Router();

statusEventsRoutes.get('/api/status/events', (ctx) => {
  const { folder } = ctx.query;
  // Read first, so that a failure still becomes an answer.
  const snapshot = typeof folder === 'string' && folder !== '' ? getSnapshot(folder) : undefined;
  const stream = setupSse(ctx);
  if (snapshot) stream.send(snapshot);
  subscribe(stream);
});
