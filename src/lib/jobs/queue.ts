import type { TaskType } from '../../../common/jobs/jobs';
import type { ProcessingQueueTask, QueueTaskStatus } from '../../../common/jobs/queue';
import type { ChosenFiles } from '../../../common/library/file-numbers';
import { type Answer, type CallOptions, callServer, ServerError } from '../client/api';
import { getClientLogger } from '../client/client-log';
import { leftFileIn } from '../files/numbers';

/* The server's queue, which all open pages share. Nothing here rejects: the next look at the queue mends the picture. */

const QUEUE = '/api/processing/queue';
const log = getClientLogger('jobs');
const OP = { op: 'coordinator' };

type NewQueueTask = Pick<
  ProcessingQueueTask,
  'type' | 'folder' | 'files' | 'options' | 'batchGroup' | 'batchGroupTotal'
> &
  ChosenFiles;

/**
 * The row as the server keeps it: without the files that have left their path, and for the AI without those that
 * another task holds. An error when all of the chosen files have left.
 */
export async function serverAddTask(task: NewQueueTask): Promise<ProcessingQueueTask | ServerError | null> {
  const { type, folder, files } = task;
  log.debug(`serverAddTask: POST ${QUEUE} type=${type} folder=${folder} files=${files.length}`, OP);
  try {
    const request = { method: 'POST', body: task } as const;
    const answer = await callServer<{ task?: ProcessingQueueTask }>(QUEUE, request);
    const { ok, status, body } = answer;
    const row = (ok && body?.task) || null;
    log.debug(row ? `serverAddTask: OK taskId=${row.id}` : `serverAddTask: FAILED status=${status}`, OP);
    const refusal = new ServerError(answer, `HTTP ${status}`);
    return leftFileIn(refusal) ? refusal : row;
  } catch (err) {
    log.debug('serverAddTask: ERROR', { ...OP, err });
    return null;
  }
}

interface Claim {
  /** "refused": another page has the task, another task holds its type, or the AI still has its files. */
  outcome: 'won' | 'refused' | 'unanswered';
  task?: ProcessingQueueTask;
}

export async function claimQueueTask(id: string): Promise<Claim> {
  const answer = await askQuietly<{ task?: ProcessingQueueTask }>(`${QUEUE}/${id}/claim`, { method: 'POST' });
  if (answer?.ok) return { outcome: 'won', task: answer.body?.task };
  return { outcome: answer?.status === 409 ? 'refused' : 'unanswered' };
}

export type TaskEnd = 'stopped' | 'error';

/** With an `end`, what waits for the task does not go on without it. */
export async function removeQueueTask(id: string, end?: TaskEnd): Promise<void> {
  await askQuietly(`${QUEUE}/${id}${end ? `?end=${end}` : ''}`, { method: 'DELETE' });
}

export async function patchQueueTaskStatus(id: string, status: QueueTaskStatus): Promise<void> {
  await askQuietly(`${QUEUE}/${id}`, { method: 'PATCH', body: { status } });
}

/** Null when the server could not be asked, which is not the same as an empty queue. */
export async function fetchQueueTasks(): Promise<ProcessingQueueTask[] | null> {
  const answer = await askQuietly<{ tasks?: ProcessingQueueTask[] }>(QUEUE);
  return (answer?.ok && answer.body?.tasks) || null;
}

export async function clearFinishedQueueTasks(): Promise<void> {
  await askQuietly(`${QUEUE}/clear`, { method: 'POST' });
}

/** Cancels the steps of jobs that wait for their turn at this type. */
export async function cancelWaitingSteps(type: TaskType): Promise<void> {
  await askQuietly(`/api/jobs/stop-agency/${type}`, { method: 'POST' });
}

export function askQuietly<Body>(path: string, options?: CallOptions): Promise<Answer<Body> | null> {
  return callServer<Body>(path, options).catch(() => null);
}
