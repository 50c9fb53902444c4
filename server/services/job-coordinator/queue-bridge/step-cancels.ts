import { isWaiting, type JobStep, type TaskType } from '../../../../common/jobs/jobs';
import type { ProcessingQueueTask } from '../../../../common/jobs/queue';
import { debugLog } from '../../../lib/logger/debug-log';
import { removeTask } from '../../status-controller/queue/processing-queue';
import { settleDependents } from '../ai-dependents';
import { tick } from '../pass';
import { getAllActiveSteps, getStep, inTransaction, updateStepStatus } from '../store';
import { stopTaskOfStep } from './step-tasks';

/** The cancellations that begin at the page's cards. */

/**
 * Removes a task, and cancels exactly the step behind it. False when the queue does not let the task go. Submissions
 * that wait for AI work leave its files behind; only a stop ends them.
 */
export function cancelStepOfTask(
  { id, stepId }: ProcessingQueueTask,
  end: 'stopped' | 'error' = 'error',
): boolean {
  if (!removeTask(id)) return false;
  const step = stepId ? getStep(stepId) : undefined;
  if (!step) return true;
  if (isWaiting(step)) {
    inTransaction(() => {
      cancel(step, 'its queue entry was removed');
      if (step.type === 'ai')
        settleDependents([step], end === 'stopped' ? { status: end } : { status: end, error: '' });
    });
  } else debugLog('jobs', `step ${step.id} is ${step.status} and is not cancelled`);
  tick();
  return true;
}

/** Pending steps too: they have no card to remove, and would start as soon as their AI step is done. */
export function cancelAgencyQueuedSteps(type: TaskType): number {
  const steps = getAllActiveSteps().filter((step) => step.type === type && isWaiting(step));
  inTransaction(() => {
    for (const step of steps) cancel(step, `${type} was stopped`);
    if (type === 'ai') settleDependents(steps, { status: 'stopped' });
  });
  debugLog('jobs', `cancelAgencyQueuedSteps: ${steps.length} ${type} step(s) cancelled`);
  tick();
  return steps.length;
}

function cancel(step: JobStep, reason: string): void {
  updateStepStatus(step.id, 'stopped');
  stopTaskOfStep(step);
  debugLog('jobs', `step ${step.id} cancelled: ${reason}`);
}
