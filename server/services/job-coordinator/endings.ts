import type { JobStep } from '../../../common/jobs/jobs';
import { writebackJobTerminal, writebackStepError } from '../schedule/schedule-writeback';
import { forgetDescribed } from './described-files';
import { removeLegacyTaskForStep } from './legacy-bridge';
import { emitStepEnd, type StepEnd } from './step-events';
import { deleteJob, getStepsForJob, inTransaction, updateJobStatus, updateStepStatus } from './store';

/** All that belongs to the end of a step or a job. None of it runs the pass. */

export function endStep(step: JobStep, end: StepEnd): void {
  inTransaction(() => {
    updateStepStatus(step.id, end.status, end.status === 'error' ? end.error : undefined);
    forgetDescribed(step.id);
    if (end.status === 'error') writebackStepError(step.jobId, end.error);
  });
  // The card of a run that came to its end stays on the page; that of a stopped one goes.
  removeLegacyTaskForStep(step, end.status === 'stopped' ? undefined : ['queued']);
  emitStepEnd(step, end);
}

/** For a job whose steps are all over. */
export function finishJob(jobId: string): void {
  const steps = getStepsForJob(jobId);
  if (steps.every(({ status }) => status === 'stopped')) {
    for (const step of steps) removeLegacyTaskForStep(step);
    deleteStoppedJob(jobId);
    return;
  }
  const status = steps.some((step) => step.status === 'error') ? 'error' : 'done';
  updateJobStatus(jobId, status);
  writebackJobTerminal(jobId, status);
}

export function deleteStoppedJob(jobId: string): void {
  writebackJobTerminal(jobId, 'stopped');
  deleteJob(jobId);
}
