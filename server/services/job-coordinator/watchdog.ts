import { holdsType, type JobStep } from '../../../common/jobs/jobs';
import type { ProcessingQueueTask } from '../../../common/jobs/queue';
import { errorTrace } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import { listTasks, updateTaskStatus } from '../status-controller/queue/processing-queue';
import { settleDependents } from './ai-dependents';
import { tick } from './pass';
import { requeueTaskOfStep } from './queue-bridge/step-tasks';
import { type ActiveCheck, wiring } from './setup';
import { getHoldingSteps, getStep, updateStepStatus } from './store';

/* Bounds the two ways in which a step, or the task of a page, can hang: running with no run behind it, and stopping without end. */

const WATCHDOG_INTERVAL_MS = 60_000;
const WATCHDOG_STUCK_THRESHOLD_MS = 300_000;
const WATCHDOG_MAX_RETRIES = 2;
const WATCHDOG_TEARDOWN_GRACE_MS = 120_000;

let timer: NodeJS.Timeout | undefined;
/** How often each step was queued again. */
const retries = new Map<string, number>();
/** Since when each task has been found stopping, or claimed without a run; by id and status. */
let suspects = new Map<string, number>();

/** `isActive` tells whether a run of a type is at work. */
export function startWatchdog(isActive: ActiveCheck): void {
  clearInterval(timer);
  timer = setInterval(() => inspect(isActive), WATCHDOG_INTERVAL_MS).unref();
  const [seconds, minutes] = [WATCHDOG_INTERVAL_MS / 1000, WATCHDOG_STUCK_THRESHOLD_MS / 60_000];
  getLogger('jobs').info(
    `watchdog: started (interval=${seconds}s, threshold=${minutes}min, maxRetries=${WATCHDOG_MAX_RETRIES})`,
  );
}

export function stopWatchdog(): void {
  clearInterval(timer);
  timer = undefined;
  retries.clear();
  suspects.clear();
  getLogger('jobs').info('watchdog: stopped');
}

function inspect(isActive: ActiveCheck): void {
  try {
    const now = Date.now();
    for (const step of getHoldingSteps()) {
      const elapsedMs = now - step.updatedAt;
      if (step.status === 'stopping') {
        // A run that is still at work after the grace is the hang itself.
        if (elapsedMs >= WATCHDOG_TEARDOWN_GRACE_MS) forceStop(step, elapsedMs);
      } else if (elapsedMs >= WATCHDOG_STUCK_THRESHOLD_MS && !isActive(step.type)) retryOrFail(step);
    }
    inspectTasks(isActive, now);
  } catch (error) {
    getLogger('jobs').error('watchdog: pass failed', { op: 'watchdog', error: errorTrace(error) });
  }
}

/** The steps do not show all: a page runs tasks of its own, and Stop on a card marks the task alone. */
function inspectTasks(isActive: ActiveCheck, now: number): void {
  const earlier = suspects;
  suspects = new Map();
  for (const task of listTasks(({ status }) => holdsType(status))) {
    const { id, type, status, stepId } = task;
    const isAbandoned = !stepId && !isActive(type);
    if (!isAbandoned && status !== 'stopping') continue;
    const key = `${id} ${status}`;
    const since = earlier.get(key);
    suspects.set(key, since ?? now);
    // At first sight its start, or its run's end, may be on its way.
    if (since === undefined) continue;
    if (isAbandoned) releaseClaim(task);
    else if (now - since >= WATCHDOG_TEARDOWN_GRACE_MS) forceStopTask(task, now - since);
  }
}

/** The page that claimed it went away before the start. Any page that is open, or opens later, takes it up. */
function releaseClaim({ id, type, status }: ProcessingQueueTask): void {
  getLogger('jobs').warn(`watchdog: task ${id} (${type}) is ${status} without a run`, { op: 'watchdog' });
  updateTaskStatus(id, status === 'running' ? 'queued' : 'stopped');
  // The steps of jobs have waited for the claim, too.
  tick();
}

function forceStopTask({ id, type, stepId }: ProcessingQueueTask, elapsedMs: number): void {
  const step = stepId ? getStep(stepId) : undefined;
  if (step?.status === 'running') forceStop(step, elapsedMs);
  // The Stop came after the step's end. The slot is not its own any more, and the pass ends the task.
  else if (stepId) tick();
  // An AI batch cannot be released, and the next task would only be refused.
  else if (type !== 'ai') {
    updateTaskStatus(id, 'stopped');
    wiring().executor.forceReleasePipeline(type);
    tick();
  }
}

function forceStop(step: JobStep, elapsedMs: number): void {
  const { id, type, status } = step;
  getLogger('jobs').warn(
    `watchdog: teardown grace expired — forcing step ${id} (${type}) to stopped after ${elapsedMs}ms`,
    { op: 'watchdog', stepId: id, agency: type, elapsedMs },
  );
  updateStepStatus(id, 'stopped');
  if (type === 'ai' && status === 'running') settleDependents([step], { status: 'stopped' });
  if (type !== 'ai') wiring().executor.forceReleasePipeline(type);
  tick();
}

function retryOrFail(step: JobStep): void {
  const count = retries.get(step.id) ?? 0;
  const context = { op: 'watchdog', stepId: step.id };
  if (count >= WATCHDOG_MAX_RETRIES) {
    getLogger('jobs').error(`watchdog: step ${step.id} (${step.type}) is stuck again and fails`, context);
    const error = 'stuck: exceeded retry limit';
    updateStepStatus(step.id, 'error', error);
    if (step.type === 'ai') settleDependents([step], { status: 'error', error });
    retries.delete(step.id);
  } else {
    getLogger('jobs').warn(
      `watchdog: step ${step.id} (${step.type}) has no run and is queued again`,
      context,
    );
    updateStepStatus(step.id, 'queued');
    requeueTaskOfStep(step);
    retries.set(step.id, count + 1);
  }
  tick();
}
