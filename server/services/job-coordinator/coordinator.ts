import { isTerminal, type Job, type JobStep, type StepProgress } from '../../../common/jobs/jobs';
import { errorText } from '../../lib/error-text';
import { debugError } from '../../lib/logger/debug-log';
import { writebackJobTerminal } from '../schedule/schedule-writeback';
import { awaitedCheck, settleDependents } from './ai-dependents';
import { noteDescribed } from './described-files';
import { deleteStoppedJob, endStep, endSteps } from './endings';
import { pathsForAi, promotePendingSteps, tick } from './pass';
import { giveUpTasksOfSteps, stopTaskOfStep } from './queue-bridge/step-tasks';
import { isSuspended, wiring } from './setup';
import {
  deleteJob,
  getActiveJobs,
  getJob,
  getJobOfStep,
  getStepHead,
  getStepHeads,
  getStepStatus,
  getStepsForJob,
  inTransaction,
  removeStep,
  updateJobStatus,
  updateStepProgress,
  updateStepStatus,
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

/**
 * Only asks: a running step holds its type until its run has reported. All are stored at once, for each change by
 * itself would wait for the disk. Tells how many of the jobs were under way.
 */
export function stopJobs(jobIds: Iterable<string>): number {
  const { executor, broadcast } = wiring();
  const ids = [...jobIds].filter((id) => !isTerminal(getJob(id)?.status ?? 'stopped'));
  if (ids.length === 0) return 0;
  const steps = ids.flatMap(getStepHeads);
  const running = steps.filter(({ status }) => status === 'running');
  const waiting = steps.filter(({ status }) => status === 'queued' || status === 'pending');
  const aiSteps = [...running, ...waiting].filter(({ type }) => type === 'ai');
  inTransaction(() => {
    for (const { id } of running) updateStepStatus(id, 'stopping');
    for (const { id } of waiting) updateStepStatus(id, 'stopped');
    for (const id of ids) updateJobStatus(id, 'stopping');
    settleDependents(aiSteps, { status: 'stopped' });
  });
  for (const step of waiting) stopTaskOfStep(step);
  // Last, for a run may report at once, and the pass must then find nothing of these jobs to start.
  for (const { type } of running) {
    if (type === 'ai') executor.stopAiBatch();
    else executor.stopSubmissionPipeline(type);
  }
  broadcast();
  return ids.length;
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
