import { holdsType, isTerminal, type Job, type JobStep } from '../../../../common/jobs/jobs';
import type { LeftBehind, ProcessingQueueTask, QueueTaskStatus } from '../../../../common/jobs/queue';
import { submitFileKey } from '../../../../common/jobs/submit-file-key';
import { debugLog } from '../../../lib/logger/debug-log';
import {
  addTask,
  claimTask,
  listTasks,
  removeTask,
  shortenTask,
  updateTaskStatus,
} from '../../status-controller/queue/processing-queue';
import { isRequested } from '../../status-controller/queue/text-requests';
import { noteUnfinished, readUnfinished } from '../../storage/unfinished-work';
import { workInPortions } from '../portions';
import {
  getJob,
  getStep,
  getStepHead,
  getStepStatus,
  getStepsForJob,
  getUnfinishedStepIds,
  type StepHead,
} from '../store';

/*
 * The page draws its cards from the processing queue, not from the steps. So each step has one task there while it is
 * queued or runs, but for AI work that is listed already. The lines of the log call these the "legacy" tasks.
 */

export const TASKS_PER_TURN = 50;

export function bridgeQueuedStepsForJob(job: Job, steps: readonly JobStep[]): void {
  const aiTotal = aiSubsetTotal(steps);
  const left = steps.filter(({ status }) => status === 'queued');
  let isFirst = true;
  workInPortions(`tasks of ${job.id}`, () => {
    const owner = getJob(job.id);
    if (!owner) return false;
    for (const written of left.splice(0, TASKS_PER_TURN)) {
      // In a later turn it may have started or been cancelled, and its files may have moved.
      const step = isFirst ? written : getStep(written.id);
      if (step?.status === 'queued' && !taskOf(step) && !isListed(step, owner))
        mirror(step, owner, step.type === 'ai' ? aiTotal : job.totalFiles);
    }
    isFirst = false;
    return left.length > 0;
  });
}

/** As the request of a page for texts of the same files. Should the step start all the same, it gets its task then. */
function isListed({ type, files }: JobStep, { folder }: Job): boolean {
  return (
    type === 'ai' && files.every((file) => isRequested(submitFileKey(folder, file), { onlyMissing: true }))
  );
}

export function bridgePromotedStep(step: JobStep, job: Job): void {
  const task = mirror(step, job, groupTotalFor(step, job));
  debugLog('jobs', `bridged promoted step ${step.id} as legacy task ${task.id}`);
}

/** A step that waits for AI work has no card yet on which it could tell what it has lost, and may outlive a restart. */
export function noteLeftBehind(stepId: string, lost: LeftBehind): void {
  const before = leftBehindBy(stepId);
  const files = [...(before?.files ?? []), ...lost.files];
  const all: LeftBehind = { ...lost, files, reason: lost.reason || before?.reason };
  noteUnfinished('left-behind', stepId, JSON.stringify(all));
  const why = lost.stopped ? 'was stopped' : `failed (${lost.reason || 'no reason'})`;
  debugLog('jobs', `step ${stepId} goes without ${lost.files.join(', ')}: the AI work on them ${why}`);
}

/** For one that has ended while it waited, as when the agency refuses the account or the AI work before it is stopped. */
export function showFailedStep(step: JobStep, job: Job, as: 'error' | 'stopped'): void {
  const { id } = taskOf(step, ['queued']) ?? mirror(step, job, groupTotalFor(step, job), as);
  updateTaskStatus(id, as, (as === 'error' && getStepHead(step.id)?.error) || undefined);
}

/**
 * With the files that are left to do by now. When the queue refuses the claim the step runs all the same, and its end
 * removes the task.
 */
export function claimTaskOfStep(step: JobStep, job: Job): void {
  let waiting = taskOf(step, ['queued']);
  if (waiting && waiting.files.length > step.files.length) {
    removeTask(waiting.id);
    waiting = undefined;
  }
  const task = waiting ?? mirror(step, job, groupTotalFor(step, job));
  claimTask(task.id);
  const how = waiting ? 'claimed' : 'created + claimed';
  debugLog('jobs', `claimAndExecute: ${how} legacy task ${task.id} for step ${step.id}`);
}

/** For a waiting step that has lost some of its files. */
export function shortenTaskOfStep(step: JobStep): void {
  const task = taskOf(step, ['queued']);
  if (task) shortenTask(task.id, step.files);
}

/** For a step that is to start anew: its task would hold the type against the step's own next claim. */
export function requeueTaskOfStep(step: JobStep): void {
  const task = taskOf(step, ['running', 'stopping']);
  if (task) updateTaskStatus(task.id, 'queued');
}

/**
 * For a queued step that a stop has cancelled. Its task is called stopped before it is removed, which also ends the
 * submissions of pages that wait for its texts. If it were only removed, they would go without these.
 */
export function stopTaskOfStep(step: StepHead): void {
  const task = taskOf(step, ['queued']);
  if (task) updateTaskStatus(task.id, 'stopped');
  removeTaskOfStep(step);
}

/** For AI work that is not even tried. Submissions that pages have queued leave behind what it has `undescribed`, by step. */
export function giveUpTasksOfSteps(undescribed: ReadonlyMap<string, readonly string[]>, error: string): void {
  for (const { id, stepId = '' } of listTasks(({ status }) => status === 'queued')) {
    const files = undescribed.get(stepId);
    if (!files) continue;
    updateTaskStatus(id, 'error', error, files);
    removeTask(id);
  }
}

export function removeTaskOfStep(step: StepHead, statuses?: readonly QueueTaskStatus[]): void {
  const task = taskOf(step, statuses);
  if (task && removeTask(task.id)) debugLog('jobs', `removed legacy task ${task.id} of step ${step.id}`);
}

/**
 * A run tells the queue of its end before it tells the coordinator. So a task that is still held when its step is
 * over has no run that would ever end it.
 */
export function endTasksWithoutRun(): void {
  for (const { id, stepId } of listTasks(({ status }) => holdsType(status))) {
    if (!stepId || !isTerminal(getStepStatus(stepId) ?? 'stopped')) continue;
    const error = getStepHead(stepId)?.error ?? undefined;
    updateTaskStatus(id, error ? 'error' : 'stopped', error);
    debugLog('jobs', `[queue] reconcile: ended legacy task ${id}, which had no run (step=${stepId})`);
  }
}

/** Removes the queued tasks that have no live step behind them. Those of the page stay. */
export function removeOrphanTasks(): void {
  const live = getUnfinishedStepIds();
  const orphans = listTasks(({ status, stepId, batchGroup, type }) => {
    if (status !== 'queued') return false;
    if (stepId) return !live.has(stepId);
    if (!batchGroup?.startsWith('job-')) return false;
    return !getStepsForJob(batchGroup).some((step) => step.type === type && live.has(step.id));
  });
  orphans.forEach(removeOrphan);
}

function removeOrphan({ id, type, stepId = 'none', batchGroup = 'none' }: ProcessingQueueTask): void {
  removeTask(id);
  const facts = `type=${type}, step=${stepId}, group=${batchGroup}`;
  debugLog('jobs', `[queue] reconcile: removed orphan legacy task ${id} (${facts})`);
}

function mirror(
  { id, type, files, createdAt: askedAt }: JobStep,
  job: Job,
  batchGroupTotal: number,
  status?: QueueTaskStatus,
): ProcessingQueueTask {
  const { folder, options } = job;
  return addTask({
    ...{ type, folder, files, options, status, batchGroup: job.id, batchGroupTotal, stepId: id, askedAt },
    leftBehind: leftBehindBy(id),
  });
}

function leftBehindBy(stepId: string): LeftBehind | undefined {
  const note = readUnfinished('left-behind', stepId);
  return note && JSON.parse(note);
}

function taskOf({ id }: StepHead, statuses?: readonly QueueTaskStatus[]): ProcessingQueueTask | undefined {
  return listTasks(({ stepId, status }) => stepId === id && (statuses?.includes(status) ?? true))[0];
}

/** The progress of AI work must not count the files of a job that were ready and never pass through it. */
function groupTotalFor({ type }: JobStep, job: Job): number {
  return type === 'ai' ? aiSubsetTotal(getStepsForJob(job.id)) : job.totalFiles;
}

function aiSubsetTotal(steps: readonly JobStep[]): number {
  return steps.reduce((total, { type, files }) => total + (type === 'ai' ? files.length : 0), 0);
}
