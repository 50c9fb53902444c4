import Router from '@koa/router';
import { isTaskType } from '../../../common/jobs/jobs';
import { QUEUE_TASK_STATUSES, type QueueFrame } from '../../../common/jobs/queue';
import { isRecord } from '../../../common/json';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { setupSse } from '../../lib/http/sse-channel';
import { cancelStepOfTask, tick } from '../../services/job-coordinator';
import {
  addQueueSubscriber,
  addTask,
  claimTask,
  clearFinished,
  getTask,
  listTasks,
  readTasks,
  updateTaskStatus,
} from '../../services/status-controller/queue/processing-queue';
import { asSent } from './jobs-body';

export const processingQueueRoutes = new Router();

processingQueueRoutes.get('/api/processing/queue', (ctx) => {
  ctx.body = { tasks: readTasks() };
});

processingQueueRoutes.post('/api/processing/queue', (ctx) => {
  const { type, options, batchGroupTotal, ...body } = bodyOf(ctx);
  const folder = textOf(body.folder);
  if (!type || !folder) return apiError(ctx, 400, 'queue.missingTypeOrFolder', "Missing 'type' or 'folder'");
  if (!isTaskType(type)) return apiError(ctx, 400, 'queue.invalidType', `Invalid type: ${asSent(type)}`);
  // Taken for "no files", a damaged list would stand for the whole folder.
  const files = textListOf(body.files ?? []);
  if (!files) return apiError(ctx, 400, 'queue.invalidFiles', "'files' must be a list of paths");
  const task = addTask({
    type,
    folder,
    files,
    options: isRecord(options) ? options : undefined,
    batchGroup: textOf(body.batchGroup) || undefined,
    batchGroupTotal: typeof batchGroupTotal === 'number' ? batchGroupTotal : undefined,
  });
  ctx.status = 201;
  ctx.body = { task };
});

processingQueueRoutes.delete('/api/processing/queue/:id', (ctx) => {
  const task = getTask(ctx.params.id ?? '');
  // Nothing waits any more for a task that was only taken from the list. One that is given up holds back its files.
  const end = (['stopped', 'error'] as const).find((known) => known === ctx.query.end);
  if (end && task?.status === 'queued') updateTaskStatus(task.id, end);
  if (task && cancelStepOfTask(task, end)) ctx.body = { success: true };
  else apiError(ctx, 404, 'queue.taskNotFound', 'Task not found or cannot be removed (still running)');
});

processingQueueRoutes.patch('/api/processing/queue/:id', (ctx) => {
  const sent = bodyOf(ctx).status;
  const status = QUEUE_TASK_STATUSES.find((known) => known === sent);
  if (!status) return apiError(ctx, 400, 'queue.invalidStatus', `Invalid status: ${asSent(sent)}`);
  if (!updateTaskStatus(ctx.params.id ?? '', status))
    return apiError(ctx, 404, 'queue.taskNotFound', 'Task not found');
  // A claim that ends without a run has kept the steps of jobs waiting.
  tick();
  ctx.body = { success: true };
});

processingQueueRoutes.post('/api/processing/queue/:id/claim', (ctx) => {
  const id = ctx.params.id ?? '';
  // With the files as they are now: some may have been renamed, or left without texts by the AI.
  if (claimTask(id)) ctx.body = { success: true, task: getTask(id) };
  else apiError(ctx, 409, 'queue.alreadyClaimed', 'Task not found or already claimed');
});

processingQueueRoutes.post('/api/processing/queue/clear', (ctx) => {
  ctx.body = { removed: clearFinished() };
});

processingQueueRoutes.get('/api/processing/queue/events', (ctx) => {
  const stream = setupSse(ctx);
  stream.send({ type: 'queue:snapshot', tasks: listTasks() } satisfies QueueFrame);
  addQueueSubscriber(stream);
});
