import { resolve } from 'node:path';
import { isTerminal, isWaiting, type Job, type JobStep, type StepProgress } from '../../../common/jobs/jobs';
import type { ScheduleKey } from '../../../common/jobs/schedule';
import { submitFileKey } from '../../../common/jobs/submit-file-key';
import { normalizePath } from '../../../common/paths';
import { errorText } from '../../lib/error-text';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { submittedAmong } from '../schedule/already-submitted';
import { writebackJobTerminal } from '../schedule/schedule-writeback';
import { listTasks } from '../status-controller/queue/processing-queue';
import { awaitedCheck, settleDependents } from './ai-dependents';
import { noteDescribed } from './described-files';
import { deleteStoppedJob, endStep, endSteps } from './endings';
import { pathsForAi, promotePendingSteps, tick } from './pass';
import { giveUpTasksOfSteps, shortenTaskOfStep, stopTaskOfStep } from './queue-bridge/step-tasks';
import { isSuspended, wiring } from './setup';
import {
  deleteJob,
  getActiveJobs,
  getHoldingSteps,
  getJob,
  getJobOfStep,
  getStepHead,
  getStepHeads,
  getStepStatus,
  getStepsForJob,
  inTransaction,
  removeStep,
  type StepHead,
  updateJobStatus,
  updateStepProgress,
  updateStepStatus,
  updateWaitingStep,
} from './store';

/** What the runs report of their steps, and what the user does to a job. A report of an end always runs the pass. */

/** A step that was asked to stop does not become "done". `undescribed` are the files that AI work left as they were. */
export function onStepCompleted(stepId: string, undescribed: readonly string[] = []): void {
  if (isSuspended()) return;
  const step = getStepHead(stepId);
  if (step && !isTerminal(step.status) && step.status !== 'stopping') {
    endStep(step, { status: 'done' }, undescribed);
  }
  tick();
}

/**
 * With a list of the `undescribed`, what waits for the others goes on. `endsJob`: all AI work of the job would fail the
 * same way.
 */
export function onStepError(
  stepId: string,
  error: string,
  undescribed?: readonly string[],
  endsJob = false,
): void {
  if (isSuspended()) return;
  const step = getStepHead(stepId);
  if (step && !isTerminal(step.status)) {
    endStep(step, { status: 'error', error }, undescribed);
    if (endsJob) giveUpAiWork(getJob(step.jobId)!, error);
  }
  tick();
}

/** Each further try may take minutes. What has its texts by now is sent all the same. */
function giveUpAiWork(job: Job, error: string): void {
  const steps = getStepsForJob(job.id).filter(({ type, status }) => type === 'ai' && status === 'queued');
  const undescribed = new Map(steps.map((step) => [step.id, pathsForAi(step, job)]));
  giveUpTasksOfSteps(undescribed, error);
  endSteps(steps, { status: 'error', error }, [...undescribed.values()].flat());
}

/**
 * Somebody has asked the run to stop, perhaps on its card. From now on the step answers for none of its files, and a
 * restart does not bring it back. Never fails: the stop goes on without it.
 */
export function onStepStopping(stepId: string): void {
  try {
    const step = getStepHead(stepId);
    if (isSuspended() || step?.status !== 'running') return;
    inTransaction(() => {
      updateStepStatus(stepId, 'stopping');
      if (step.type === 'ai') settleDependents([step], { status: 'stopped' });
    });
  } catch (error) {
    debugError('jobs', `the stop of step ${stepId} was not stored: ${errorText(error)}`);
  }
}

export function onStepStopped(stepId: string): void {
  if (isSuspended()) return;
  const step = getStepHead(stepId);
  if (step) {
    endStep(step, { status: 'stopped' });
    // Before the job goes: a step of another job would wait for ever for one that no longer exists.
    promotePendingSteps();
    const isOver = () => getStepHeads(step.jobId).every(({ status }) => isTerminal(status));
    if (getJob(step.jobId)?.status === 'stopping' && isOver()) deleteStoppedJob(step.jobId);
  }
  tick();
}

/** `currentFile` is one that the step has finished. */
export function onStepProgress(stepId: string, progress: StepProgress, currentFile?: string): void {
  if (isSuspended()) return;
  const status = getStepStatus(stepId);
  if (!status || isTerminal(status)) return;
  if (currentFile) noteDescribed(stepId, currentFile);
  updateStepProgress(stepId, progress, currentFile);
  wiring().broadcast();
}

/** False when the job is gone or over. */
export function stopJob(jobId: string): boolean {
  return stopJobs([jobId]) > 0;
}

/** Tells how many of the jobs were under way. */
export function stopJobs(jobIds: Iterable<string>): number {
  const ids = [...jobIds].filter((id) => !isTerminal(getJob(id)?.status ?? 'stopped'));
  if (ids.length === 0) return 0;
  stopSteps(ids.flatMap(getStepHeads), ids);
  wiring().broadcast();
  return ids.length;
}

/**
 * For jobs whose schedules are all cleared. What somebody has started by hand goes on, and so does AI work: another
 * agency may wait for its texts, too.
 */
export function stopSubmissionsOf(jobIds: readonly string[]): void {
  const jobs = jobIds.flatMap((id) => getJob(id) ?? []).filter(({ options }) => options.isScheduled);
  if (jobs.length === 0) return;
  debugLog('jobs', `the schedules of ${jobs.map(({ id }) => id).join(', ')} were cleared`);
  const isOpen = (step: JobStep, job: Job) => step.type !== 'ai' && !hasArrived(step, job);
  stopSteps(jobs.flatMap((job) => getStepsForJob(job.id).filter((step) => isOpen(step, job))));
  tick();
}

/** For files whose schedules were cleared or have a new time. What has not begun yet goes without them. */
export function leaveOutUnscheduled(keys: readonly ScheduleKey[]): void {
  const isGone = namedBy(keys);
  const jobs = getActiveJobs().filter(({ options }) => options.isScheduled);
  const shortened = jobs.flatMap(({ id, folder }) =>
    getStepsForJob(id).flatMap((step) => {
      const files = step.files.filter((file) => !isGone(step, folder, file));
      return isWaiting(step) && files.length < step.files.length ? { ...step, files } : [];
    }),
  );
  if (shortened.length === 0) return;
  debugLog('jobs', `schedules have changed: ${shortened.map(({ id }) => id).join(', ')} lose files`);
  const left = shortened.filter(({ files }) => files.length > 0);
  inTransaction(() => {
    for (const step of left) updateWaitingStep(step.id, step);
  });
  for (const step of left) shortenTaskOfStep(step);
  stopSteps(shortened.filter(({ files }) => files.length === 0));
  tick();
}

/** How many of these files are still to be sent. To be asked once the runs that shall end were stopped. */
export function countStillSent(keys: readonly ScheduleKey[]): number {
  const isNamed = namedBy(keys);
  const steps = getHoldingSteps().filter(({ status }) => status === 'running');
  const running = [
    ...steps.map((step) => ({ ...step, folder: getJob(step.jobId)!.folder })),
    // What a page has started itself has no step.
    ...listTasks(({ status, stepId }) => status === 'running' && !stepId),
  ];
  const counts = running.map(({ type, folder, files }) => {
    const named = files.filter((file) => isNamed({ type }, folder, file));
    const paths = named.map((file) => resolve(folder, file));
    return paths.length - submittedAmong(type, paths).length;
  });
  return counts.reduce((sum, count) => sum + count, 0);
}

function namedBy(keys: readonly ScheduleKey[]) {
  const named = new Set(keys.map(({ filePath, agency }) => `${agency} ${normalizePath(filePath)}`));
  return ({ type }: Pick<JobStep, 'type'>, folder: string, file: string) =>
    named.has(`${type} ${submitFileKey(folder, file)}`);
}

/** Its run has only to come to its end. */
function hasArrived({ type, files }: JobStep, { folder }: Job): boolean {
  const paths = files.map((file) => resolve(folder, file));
  return submittedAmong(type, paths).length === paths.length;
}

/**
 * Only asks: a running step holds its type until its run has reported. All are stored at once, for each change by
 * itself would wait for the disk. `jobIds` are the jobs that end with them.
 */
function stopSteps(steps: readonly StepHead[], jobIds: readonly string[] = []): void {
  const { executor } = wiring();
  const running = steps.filter(({ status }) => status === 'running');
  const waiting = steps.filter(isWaiting);
  const aiSteps = [...running, ...waiting].filter(({ type }) => type === 'ai');
  inTransaction(() => {
    for (const { id } of running) updateStepStatus(id, 'stopping');
    for (const { id } of waiting) updateStepStatus(id, 'stopped');
    for (const id of jobIds) updateJobStatus(id, 'stopping');
    settleDependents(aiSteps, { status: 'stopped' });
  });
  for (const step of waiting) stopTaskOfStep(step);
  // Last, for a run may report at once, and the pass must then find nothing of these jobs to start.
  for (const { type } of running) {
    if (type === 'ai') executor.stopAiBatch();
    else executor.stopSubmissionPipeline(type);
  }
}

/** When Auto has ended for some files. What a submission waits for is described all the same. */
export function stopAutoJobs(isOver: (path: string) => boolean): void {
  const isAwaited = awaitedCheck();
  const isUnwanted = (step: JobStep) => step.files.every(isOver) && !isAwaited(step);
  const jobs = getActiveJobs().filter(({ intent }) => intent === 'auto-watch');
  stopJobs(jobs.filter(({ id }) => getStepsForJob(id).every(isUnwanted)).map(({ id }) => id));
  // A job that only waited has no run whose end would clear it away.
  tick();
}

/** False when the step is gone or holds its type. A job goes with its last step: the pass would never finish it. */
export function removeJobStep(stepId: string): boolean {
  return inTransaction(() => {
    const job = getJobOfStep(stepId);
    const step = getStepHead(stepId);
    // First, while it is known which files it had: they must not be sent without their texts.
    if (step?.type === 'ai' && step.status === 'queued') settleDependents([step], { status: 'stopped' });
    if (!job || !removeStep(stepId)) return false;
    if (getStepHeads(job.id).length === 0) {
      writebackJobTerminal(job.id, 'stopped');
      deleteJob(job.id);
      wiring().broadcast();
    }
    return true;
  });
}
