import Router from '@koa/router';
import { subscribeBus } from '../../lib/http/event-bus';
import { setupSse } from '../../lib/http/sse-channel';
import { debugLog } from '../../lib/logger/debug-log';
import { readJobsPayload } from '../../services/job-coordinator';

export const eventsRoutes = new Router();

/**
 * A frozen page, as in a phone that is put away, keeps its stream for days and reads nothing. It may be cut: the
 * browser connects again when the page wakes up, and the page then reads everything anew.
 */
const UNREAD_LIMIT = 32 * 1024 * 1024;

eventsRoutes.get('/api/events', (ctx) => {
  const stream = setupSse(ctx, { unreadLimit: UNREAD_LIMIT });
  // The only catch-up that a page gets; nothing may reach it before, so there is no wait up to the subscription.
  stream.send({ channel: 'jobs', type: 'jobs:snapshot', payload: readJobsPayload() });
  const total = subscribeBus(stream, (remaining) => {
    debugLog('events', `GET /api/events: bus client disconnected (${remaining} remaining)`);
  });
  debugLog('events', `GET /api/events: bus client connected (${total} total)`);
});
