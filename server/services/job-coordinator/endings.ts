import type { StepStatus } from '../../../common/jobs/jobs';
import { DEPENDENCY_FAILED } from '../../../common/jobs/queue';
import { writebackJobTerminal, writebackStepError } from '../schedule/schedule-writeback';
import { settleDependents } from './ai-dependents';
import { forgetDescribed } from './described-files';
import { workInPortions } from './portions';
import { removeTaskOfStep } from './queue-bridge/step-tasks';
import { emitStepEnd, type StepEnd } from './step-events';
import {
  deleteJob,
  getStepHeads,
  inTransaction,
  type StepHead,
  updateJobStatus,
  updateStepStatus,
} from './store';

/* All that belongs to the end of a step or a job. None of it runs the pass. */

export const ROWS_PER_TURN = 1000;

/** `undescribed` are the files that AI steps have left without texts. */
export function endSteps(steps: readonly StepHead[], end: StepEnd, undescribed?: readonly string[]): void {
  const error = end.status === 'error' ? end.error : undefined;
  // What had waited for a stopped step has ended with the stop. What waits by now was asked for later.
  const awaited = steps.filter(({ type, status }) => type === 'ai' && status !== 'stopping');
  inTransaction(() => {
    for (const { id } of steps) {
      updateStepStatus(id, end.status, error);
      forgetDescribed(id);
    }
    settleDependents(awaited, end, undescribed);
  });
  for (const step of steps) {
    // The card of a run that came to its end stays on the page; that of a stopped one goes.
    removeTaskOfStep(step, end.status === 'stopped' ? undefined : ['queued']);
    emitStepEnd(step, end);
  }
}

export function endStep(step: StepHead, end: StepEnd, undescribed?: readonly string[]): void {
  endSteps([step], end, undescribed);
}

/** For a job whose steps are all over. */
export function finishJob(jobId: string): void {
  const steps = getStepHeads(jobId);
  if (steps.every(({ status }) => status === 'stopped')) {
    for (const step of steps) removeTaskOfStep(step);
    deleteStoppedJob(jobId);
    return;
  }
  const status = steps.some((step) => step.status === 'error') ? 'error' : 'done';
  writeRowsInTurns(jobId, () => updateJobStatus(jobId, status));
}

export function deleteStoppedJob(jobId: string): void {
  writeRowsInTurns(jobId, () => deleteJob(jobId));
}

/**
 * Writes into the schedule what has become of the job's files, a portion of the rows in each turn. To be called when
 * all steps are over, for until then the job may still send any of its files. `then` ends or deletes the job, and is
 * called after the last row: as soon as a job is over, pages resolve by themselves the rows that still read "firing".
 */
function writeRowsInTurns(jobId: string, then: () => void): void {
  const steps = getStepHeads(jobId);
  const error = steps.find((step) => step.error && step.error !== DEPENDENCY_FAILED)?.error;
  const has = (status: StepStatus) => steps.some((step) => step.status === status);
  // Without an error of its own, the job has a submission that waited for the AI work of others, and never ran.
  const neverRan = steps.some((step) => step.error === DEPENDENCY_FAILED);
  const kind = has('stopped') || neverRan ? 'stopped' : has('error') ? 'error' : 'done';
  workInPortions(`rows of ${jobId}`, () => {
    const written = error
      ? writebackStepError(jobId, error, ROWS_PER_TURN)
      : writebackJobTerminal(jobId, kind, ROWS_PER_TURN);
    if (written === ROWS_PER_TURN) return true;
    then();
    return false;
  });
}
