import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { TaskType } from '../../../common/jobs/jobs';
import { sleep } from '../../../common/within';
import { cancelWaitingSteps, patchQueueTaskStatus } from '../../lib/jobs/queue';
import { fetchAiBatchStatus, requestAiBatchStop } from '../../lib/jobs/runs';
import { pipelineRuns } from './agency/agency-tasks';
import { runStampOf } from './agency/pipeline-state';
import { abortAiStream, endWithoutBatch } from './ai/ai-tasks';
import { syncQueue } from './queue-sync';
import { isFinished, isUnderWay, isWaiting, type ProcessingTask } from './task';
import { findStuckStoppingTasks, STUCK_STOPPING_MS } from './task-status';
import {
  allTasks,
  deleteTasks,
  findTask,
  jobsLog,
  logStep,
  taskStore,
  taskUnderWay,
  updateTask,
} from './task-store';

/* Each of these resolves once the server has been asked, not when the run is over. None rejects. */

const AI_STOP_POLL_MS = 1000;

/** Stops what runs of a type, and drops what waits. A run that is being stopped is not asked again. */
export async function stopTask(type: TaskType): Promise<void> {
  logStep(`stopTask: type=${type}`);
  const dropped = deleteTasks((other) => other.type === type && isWaiting(other), 'stopped');
  // A small request may be at work between the parts of a long one, which is summed up here.
  if (type === 'ai') dropped.forEach(endWithoutBatch);
  const cancelled = cancelWaitingSteps(type);
  const task = taskUnderWay(type);
  if (task?.status === 'running') return stopRun(task, cancelled);
  await cancelled;
  if (!task && dropped.length === 0) return;
  // By now what ran may be over, and what seemed to wait have begun. A first pass may leave out rows that are being
  // deleted.
  await syncQueue().then(syncQueue);
  const next = taskUnderWay(type);
  if (next?.status === 'running') await stopRun(next);
}

/** Stops only what runs; the next task of the type follows. */
export async function skipTask(type: TaskType): Promise<void> {
  const task = taskUnderWay(type);
  if (task?.status !== 'running') return;
  logStep(
    type === 'ai' ? `skipAiBatch: skipping AI task ${task.id}` : `skipTask: skipping ${type} task ${task.id}`,
  );
  await stopRun(task);
}

export const skipAiBatch = () => skipTask('ai');

/** For a task that waits, or for one that is over with all that its card sums up. */
export function removeTask(id: string): void {
  const chosen = findTask(id);
  if (!chosen || isUnderWay(chosen)) return;
  const isOver = isFinished(chosen);
  deleteTasks((task) => task === chosen || (isOver && task.type === chosen.type && isFinished(task)));
}

/** A stop that the server never confirms must not keep the page waiting. */
export function releaseStuckTasks(): void {
  const now = Date.now();
  for (const id of findStuckStoppingTasks(allTasks(), now)) {
    const { type, stoppingStartedAt } = findTask(id) ?? {};
    const elapsed = now - (stoppingStartedAt ?? now);
    jobsLog.warn(`force-flipping stuck-stopping task: type=${type} id=${id} elapsed=${elapsed}ms`, {
      op: 'watchdog',
    });
    markStopped(id);
  }
}

async function stopRun({ id, type }: ProcessingTask, stepsCancelled?: Promise<void>): Promise<void> {
  updateTask(id, () => ({ status: 'stopping', stoppingStartedAt: Date.now() }));
  if (type === 'ai') abortAiStream();
  else if (neverBegan(type)) markStopped(id);
  // Both first: the end of the run starts the next step, and reads from the row whether it was stopped.
  await Promise.all([patchQueueTaskStatus(id, 'stopping'), stepsCancelled]);
  if (type === 'ai') {
    await requestAiBatchStop();
    void awaitAiStop(id);
  } else if ((await pipelineRuns[type].stopPipeline()).nothingRan) await endRow(id);
}

function neverBegan(agency: TrackedAgency): boolean {
  const state = taskStore.get().pipelines[agency];
  return !state.isRunning && runStampOf(state) === undefined;
}

async function awaitAiStop(id: string): Promise<void> {
  const since = Date.now();
  while (findTask(id)?.status === 'stopping') {
    await sleep(AI_STOP_POLL_MS);
    if ((await fetchAiBatchStatus())?.running === false) return endRow(id);
    const elapsed = Date.now() - since;
    if (elapsed > STUCK_STOPPING_MS) {
      jobsLog.warn(`force-flipping stuck-stopping AI task: type=ai elapsed=${elapsed}ms`, { op: 'ai-poll' });
      markStopped(id);
    }
  }
}

/** A run that had ended just before the stop leaves the row "stopping", where it would hold its type for good. */
function endRow(id: string): Promise<void> {
  markStopped(id);
  return patchQueueTaskStatus(id, 'stopped');
}

function markStopped(id: string): void {
  updateTask(id, ({ status }) => status === 'stopping' && { status: 'stopped', stoppingStartedAt: null });
}
