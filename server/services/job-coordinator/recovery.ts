import { holdsType, type InterruptedJob, type Job } from '../../../common/jobs/jobs';
import { writebackJobTerminal } from '../schedule/schedule-writeback';
import {
  discardAiWork,
  getInterruptedAiWork,
  recoverAiTasks,
  resumeAiWork,
} from '../status-controller/queue/interrupted-ai';
import { stopJobs } from './coordinator';
import { forgetDescribedOfGoneSteps } from './described-files';
import { setRecoveredJobs, tick } from './pass';
import { wiring } from './setup';
import {
  clearFinishedJobs,
  deleteJob,
  getActiveJobs,
  getHoldingSteps,
  getJob,
  getStepHeads,
  inTransaction,
  listAllJobs,
  updateStepStatus,
} from './store';

/** Jobs outlive the process, their runs do not. The user says whether interrupted jobs go on. */

let interrupted: Job[] = [];

/** Starts nothing. That is left to the user's answer, or to the first pass for any other reason. */
export function recoverOnStartup(): void {
  for (const { id } of getHoldingSteps()) updateStepStatus(id, 'queued');
  interrupted = getActiveJobs();
  setRecoveredJobs(interrupted);
  for (const { id, status } of listAllJobs()) {
    // The process may have ended between a job's end and the writing of its schedule rows.
    if (status !== 'running' && status !== 'stopping') writebackJobTerminal(id, status);
  }
  clearFinishedJobs();
  forgetDescribedOfGoneSteps();
  recoverAiTasks();
}

/** With the AI work that pages had started by themselves. */
export function getInterruptedJobs(): InterruptedJob[] {
  return [...interrupted, ...getInterruptedAiWork()];
}

export function resumeInterruptedJobs(): void {
  resumeAiWork();
  // Recovery has queued their steps again, and nothing would ever start or end those.
  stopJobs(clearInterruptedJobs().filter((id) => getJob(id)?.status === 'stopping'));
  tick();
}

/** Tells how many jobs go. One that has started meanwhile is stopped, and goes when its run has ended. */
export function discardInterruptedJobs(): number {
  const requests = discardAiWork();
  const ids = clearInterruptedJobs().filter((id) => getJob(id));
  for (const id of ids) writebackJobTerminal(id, 'error');
  stopJobs(ids);
  // Fails the steps of other jobs that wait for these, while they are still there to be seen.
  tick();
  inTransaction(() => {
    for (const id of ids) if (!getStepHeads(id).some(({ status }) => holdsType(status))) deleteJob(id);
  });
  wiring().broadcast();
  return ids.length + requests;
}

/** Gives the ids that were listed. */
function clearInterruptedJobs(): string[] {
  const ids = interrupted.map(({ id }) => id);
  interrupted = [];
  return ids;
}
