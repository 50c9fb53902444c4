import { TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import type { ProcessingQueueTask } from '../../../common/jobs/queue';
import { clearFinishedQueueTasks, fetchQueueTasks } from '../../lib/jobs/queue';
import { fetchAiBatchStatus, isBatch, isPipelineRunning } from '../../lib/jobs/runs';
import { followAgencyTask, pipelineRuns } from './agency/agency-tasks';
import { endWithoutBatch, followAiBatchEvents } from './ai/ai-tasks';
import { attended, isBeingStarted, refusedClaims, runElsewhere } from './starting';
import {
  folderPartOf,
  isCoordinatorManaged,
  isFinished,
  isServerKnown,
  isUnderWay,
  isWaiting,
  type ProcessingTask,
} from './task';
import { appendTaskLog } from './task-log';
import { reconcileTaskStatus, summaryFor } from './task-status';
import {
  allTasks,
  appendTasks,
  changingQueue,
  forgetTasks,
  nextLocalTaskId,
  ownJobs,
  taskStore,
  taskUnderWay,
  watchQueueChanges,
} from './task-store';

/* Keeps the page's list in step with the server's queue. It starts nothing: that is left to `promote`. */

let pass: Promise<void> | undefined;

/** Two passes never overlap: who asks during one shares it. */
export function syncQueue(): Promise<void> {
  pass ??= readQueue().finally(() => {
    pass = undefined;
  });
  return pass;
}

/** Shows a new job at once, also one that has failed before the page could see it run. */
export async function showJob(jobId: string): Promise<void> {
  await pass;
  ownJobs.add(jobId);
  await syncQueue();
}

/** Reads the queue, and clears away what is over. */
export async function syncTasks(): Promise<void> {
  await syncQueue();
  forgetTasks(isFinished);
  await changingQueue(clearFinishedQueueTasks());
}

/** After a reload: joins what still runs, also where the queue has no row for it. */
export async function reconnect(): Promise<void> {
  const batch = await fetchAiBatchStatus();
  await syncQueue();
  if (isBatch(batch) && !taskUnderWay('ai')) {
    const { pendingPaths: files, totalFiles: aiTotal } = batch;
    const folder = folderPartOf(files[0] ?? '');
    const task = foundRunning('ai', 'Reconnected to running batch');
    appendTasks([{ ...task, folder, files, aiCompleted: 0, aiTotal }]);
  }
  for (const agency of TRACKED_AGENCIES) {
    if (taskUnderWay(agency) || !(await isPipelineRunning(agency)) || taskUnderWay(agency)) continue;
    appendTasks([foundRunning(agency, 'Reconnected to running pipeline')]);
  }
  followRunningTasks();
}

async function readQueue(): Promise<void> {
  const listedBefore = new Set(
    allTasks()
      .filter(isServerKnown)
      .map(({ id }) => id),
  );
  const hasChangedQueue = watchQueueChanges();
  const rows = await fetchQueueTasks();
  if (!rows) return;

  const rowOf = new Map(rows.map((row) => [row.id, row]));
  const listed = new Set(allTasks().map(({ id }) => id));
  // A task that was registered after the question is missing from the answer, but not gone.
  const isThere = ({ id }: ProcessingTask) => rowOf.has(id) || !listedBefore.has(id);
  const wasStopped = ({ status }: ProcessingTask) => status === 'stopping' || status === 'stopped';
  const told = allTasks().filter((task) => isThere(task) || wasStopped(task));
  const lastOfType = new Map(told.map(({ type, id }) => [type, id]));
  // The row of a stopped run goes at once. The page tells of it until there is other work.
  const kept = told.flatMap((task) => {
    if (isThere(task)) return task;
    return lastOfType.get(task.type) === task.id ? asStopped(task) : [];
  });
  // The cards count all tasks of a batch, also those that were over before the page was opened or between two passes.
  // So a finished row is news when the page shows others of its batch, or has posted that job. It is news as well when
  // it names files that were left behind: a job whose photos a page has asked to have described may have no row before
  // that.
  const shown = [...allTasks(), ...rows.filter((row) => !isFinished(row) || row.leftBehind)];
  const batches = new Set([...ownJobs, ...shown.map(({ batchGroup }) => batchGroup)]);
  const isNews = (row: ProcessingQueueTask) =>
    !listed.has(row.id) && (!isFinished(row) || (row.batchGroup && batches.has(row.batchGroup)));
  const adopted = hasChangedQueue() ? [] : rows.filter(isNews).map(adopt);

  // A page that only watches would otherwise learn of each by a refused claim, and fall further and further behind.
  for (const task of hasChangedQueue() ? [] : kept) {
    const status = rowOf.get(task.id)?.status ?? 'queued';
    if (isWaiting(task) && !isBeingStarted(task) && status !== 'queued') runElsewhere.add(task.id);
  }

  const tasks = [
    ...kept.map((task) => reconciled(relocated(task, rowOf.get(task.id)), rowOf.get(task.id))),
    ...adopted,
  ];
  const mayClaimAgain = refusedClaims.size > 0;
  refusedClaims.clear();
  const before = allTasks();
  if (mayClaimAgain || tasks.length !== before.length || tasks.some((task, at) => task !== before[at])) {
    taskStore.set({ tasks });
  }
  joinMissedRuns(before);

  const ids = new Set(tasks.map(({ id }) => id));
  for (const task of before)
    if (task.type === 'ai' && isWaiting(task) && !ids.has(task.id)) endWithoutBatch(task);
  for (const marks of [attended, runElsewhere]) for (const id of marks) if (!ids.has(id)) marks.delete(id);
  followRunningTasks();
}

function asStopped(task: ProcessingTask): ProcessingTask {
  return task.status === 'stopped' ? task : { ...task, status: 'stopped', stoppingStartedAt: null };
}

function adopt(row: ProcessingQueueTask): ProcessingTask {
  const { id, type, folder, files, options, status, batchGroup, batchGroupTotal, runId, error, leftBehind } =
    row;
  if (isUnderWay(row)) runElsewhere.add(id);
  return {
    id,
    type,
    folder,
    files,
    pipelineOptions: options,
    status,
    batchGroup,
    batchGroupTotal,
    runId,
    error,
    leftBehind,
    logs: [],
  };
}

/** While a task waits, its files may be renamed or moved, or be left without texts by the AI. The row knows. */
function relocated(task: ProcessingTask, row?: ProcessingQueueTask): ProcessingTask {
  if (!row || !isWaiting(task)) return task;
  const { folder, files, leftBehind } = row;
  const isSame =
    folder === task.folder &&
    files.length === task.files.length &&
    files.every((file, at) => file === task.files[at]) &&
    leftBehind?.files.length === task.leftBehind?.files.length;
  return isSame ? task : { ...task, folder, files, leftBehind };
}

function reconciled(task: ProcessingTask, row?: ProcessingQueueTask): ProcessingTask {
  if (!row || (isBeingStarted(task) && !isCoordinatorManaged(task))) return task;
  // The row of a task that waits for AI says "queued", and a stop may not have reached the server yet.
  if (task.status === 'waiting-ai' && row.status === 'queued') return task;
  if (task.status === 'stopping' && row.status === 'running') return task;
  const run = task.type === 'ai' ? undefined : taskStore.get().pipelines[task.type];
  const followsServer = isCoordinatorManaged(task) || runElsewhere.has(task.id);
  // A run that the page never joined must not be judged by the summary of the one before it.
  const summary = run && !run.isRunning && run.runId === task.runId ? summaryFor(task, run.summary) : null;
  const decision = reconcileTaskStatus(task.status, row.status, followsServer, summary, row.error);
  if (decision.action === 'none') return task;
  const { action: _, ...adopted } = decision;
  const runId = row.runId ?? task.runId;
  // What a run says as it breaks off is no error of a task that somebody has stopped.
  const error = adopted.status === 'stopped' ? undefined : (task.error ?? adopted.error);
  return { ...task, ...adopted, runId, error, stoppingStartedAt: null };
}

/** Who joins between a claim and the start of its run finds nothing; the next pass then tries again. */
function followRunningTasks(): void {
  for (const task of allTasks()) {
    if (task.status !== 'running' || attended.has(task.id)) continue;
    attended.add(task.id);
    const following = task.type === 'ai' ? followAiBatchEvents(task) : followAgencyTask(task.type, task);
    void following.then(() => attended.delete(task.id));
  }
}

/**
 * A run may be over before the page could join it, and the panels would show the figures of the one before. The
 * server tells its last run again.
 */
function joinMissedRuns(before: readonly ProcessingTask[]): void {
  const wereOver = new Set(before.filter(isFinished).map(({ id }) => id));
  for (const task of allTasks()) {
    const { id, type, runId } = task;
    if (type === 'ai' || !runId || !isFinished(task) || wereOver.has(id) || taskUnderWay(type)) continue;
    const known = taskStore.get().pipelines[type];
    if (!known.isRunning && known.runId !== runId) void pipelineRuns[type].subscribePipeline();
  }
}

function foundRunning(type: ProcessingTask['type'], line: string): ProcessingTask {
  const logs = appendTaskLog([], line);
  return { id: nextLocalTaskId(), type, folder: '', files: [], pipelineOptions: {}, status: 'running', logs };
}
