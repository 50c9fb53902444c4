import Router from '@koa/router';
import { isTaskType } from '../../../common/jobs/jobs';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { setupSse } from '../../lib/http/sse-channel';
import { debugLog } from '../../lib/logger/debug-log';
import {
  addJobsSubscriber,
  cancelAgencyQueuedSteps,
  clearFinishedJobs,
  createJobWithCoverage,
  discardInterruptedJobs,
  getActiveJobs,
  getInterruptedJobs,
  getJob,
  readLiveJobs,
  removeJobStep,
  resumeInterruptedJobs,
  stopJob,
  stopJobs,
} from '../../services/job-coordinator';
import { parseJobRequest } from './jobs-body';

export const jobRoutes = new Router();

jobRoutes.post('/api/jobs', (ctx) => {
  const request = parseJobRequest(bodyOf(ctx));
  if (!('input' in request)) return apiError(ctx, 400, request.code, request.message);
  const { intent, agency = 'none', folder, files, readyFiles = [] } = request.input;
  const counts = `files=${files.length} readyFiles=${readyFiles.length}`;
  debugLog('jobs', `POST /api/jobs: intent=${intent} agency=${agency} folder=${folder} ${counts}`);
  try {
    const created = createJobWithCoverage(request.input);
    debugLog('jobs', `POST /api/jobs: created ${created.job.id}`, created.coverage ?? '');
    ctx.status = 201;
    ctx.body = created;
  } catch (error) {
    apiError(ctx, 400, 'jobs.createFailed', errorText(error));
  }
});

jobRoutes.get('/api/jobs', (ctx) => {
  ctx.body = readLiveJobs();
});

jobRoutes.delete('/api/jobs/:id', (ctx) => {
  const { id = '' } = ctx.params;
  if (!getJob(id)) return apiError(ctx, 404, 'jobs.notFound', 'Job not found');
  if (!stopJob(id)) return apiError(ctx, 409, 'jobs.alreadyFinished', 'Job already finished');
  ctx.body = { success: true };
});

// Before `:id/stop`, which would take "stop-agency" for an id.
jobRoutes.post('/api/jobs/stop-agency/:agency', (ctx) => {
  const { agency } = ctx.params;
  if (!isTaskType(agency)) return apiError(ctx, 400, 'jobs.invalidAgency', `Invalid agency: ${agency}`);
  ctx.body = { stopped: cancelAgencyQueuedSteps(agency) };
});

jobRoutes.post('/api/jobs/:id/stop', (ctx) => {
  if (stopJob(ctx.params.id ?? '')) ctx.body = { success: true };
  else apiError(ctx, 404, 'jobs.notFoundOrFinished', 'Job not found or already finished');
});

jobRoutes.post('/api/jobs/stop-all', (ctx) => {
  ctx.body = { stopped: stopJobs(getActiveJobs().map(({ id }) => id)) };
});

jobRoutes.post('/api/jobs/clear', (ctx) => {
  ctx.body = { removed: clearFinishedJobs() };
});

jobRoutes.delete('/api/jobs/steps/:id', (ctx) => {
  if (removeJobStep(ctx.params.id ?? '')) ctx.body = { success: true };
  else apiError(ctx, 404, 'jobs.stepNotFound', 'Step not found or cannot be removed (running)');
});

jobRoutes.get('/api/jobs/events', (ctx) => {
  const stream = setupSse(ctx);
  stream.send({ type: 'jobs:snapshot', ...readLiveJobs() });
  const total = addJobsSubscriber(stream, (remaining) => {
    debugLog('jobs', `GET /api/jobs/events: client disconnected (${remaining} remaining)`);
  });
  debugLog('jobs', `GET /api/jobs/events: client connected (${total} total)`);
});

jobRoutes.get('/api/jobs/interrupted', (ctx) => {
  ctx.body = { jobs: getInterruptedJobs() };
});

jobRoutes.post('/api/jobs/interrupted/resume', (ctx) => {
  resumeInterruptedJobs();
  ctx.body = { success: true };
});

jobRoutes.post('/api/jobs/interrupted/discard', (ctx) => {
  ctx.body = { success: true, deleted: discardInterruptedJobs() };
});
