import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { subscribeServerEvents } from '../../../lib/client/event-bus';
import { patchQueueTaskStatus } from '../../../lib/jobs/queue';
import { isPipelineRunning } from '../../../lib/jobs/runs';
import { isFinished, isServerKnown, type ProcessingTask } from '../task';
import { applyPipelineStateToTask } from '../task-status';
import {
  allTasks,
  changingQueue,
  failStart,
  findTask,
  taskStore,
  taskUnderWay,
  tellObservers,
  updateTask,
} from '../task-store';
import { createBusyBackoff } from './busy-backoff';
import { createPipelineRun, type PipelineRun } from './pipeline-run';

/* Joins the task that is under way at an agency with that agency's run. */

export const busyBackoff = createBusyBackoff({
  // Every change of the list has the waiting tasks looked at again.
  retry: () => taskStore.set({ tasks: [...allTasks()] }),
  followSlotWaits: (listener) =>
    subscribeServerEvents('jobs', (frame) => {
      const waits = frame?.slotWaits?.filter(({ reason }) => reason === 'previous-run-closing');
      listener(waits && new Set(waits.map(({ agency }) => agency)));
    }),
});

export const pipelineRuns: Record<TrackedAgency, PipelineRun> = {
  adobe: runOf('adobe'),
  shutterstock: runOf('shutterstock'),
  getty: runOf('getty'),
};

function runOf(agency: TrackedAgency): PipelineRun {
  const applied = {};
  return createPipelineRun(agency, (state, newEvents) => {
    taskStore.set({ pipelines: { ...taskStore.get().pipelines, [agency]: state } });
    busyBackoff.pipelineEvents(agency, newEvents);
    // The run's own task may be over already and still wants the log; its last words must not end the next one.
    const task = allTasks().find(({ runId }) => runId && runId === state.runId) ?? taskUnderWay(agency);
    if (!task) return;
    const changed = applyPipelineStateToTask(state, task, newEvents, applied);
    if (changed !== task) updateTask(task.id, () => changed);
    if (!state.isRunning && isFinished(changed)) tellObservers((observer) => observer.onSubmissionDone?.());
  });
}

/** Resolves when the run's stream has ended, or its start was refused. */
export async function runAgencyTask(agency: TrackedAgency, task: ProcessingTask): Promise<void> {
  const { id, folder, files, pipelineOptions } = task;
  await pipelineRuns[agency].startPipeline({
    ...pipelineOptions,
    folder,
    files: files.length > 0 ? files : undefined,
  });
  if (findTask(id)?.status !== 'running') return;
  const { startRefusedBusy, error, events, isStopped } = taskStore.get().pipelines[agency];
  if (startRefusedBusy) {
    busyBackoff.refused(agency, id);
    updateTask(id, () => ({ status: 'queued' }));
    await changingQueue(patchQueueTaskStatus(id, 'queued'));
  } else if (error && events.length === 0) failStart(id, error);
  // A run that failed before its first step has ended its row itself.
  else if (error && isStopped === false) updateTask(id, () => ({ status: 'error', error }));
}

/** For a task that runs elsewhere. */
export async function followAgencyTask(agency: TrackedAgency, task: ProcessingTask): Promise<void> {
  // A task is claimed before its run begins. Until then the events, and their outcome, would be those of the last one.
  if (isServerKnown(task) && (await isPipelineRunning(agency)) === false) return;
  if (findTask(task.id)?.status !== 'running') return;
  // The replay tells it all again.
  if (isServerKnown(task)) updateTask(task.id, () => ({ logs: [], error: undefined, summary: undefined }));
  await pipelineRuns[agency].subscribePipeline();
  // Without a row on the server, nothing else would ever end it.
  if (isServerKnown(task)) return;
  const error = taskStore.get().pipelines[agency].error ?? 'Pipeline stopped';
  updateTask(task.id, ({ status }) => status === 'running' && { status: 'error', error });
}
