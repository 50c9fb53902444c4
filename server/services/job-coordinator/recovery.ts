import { groupBy } from '../../../common/group-by';
import { type InterruptedJob, isTerminal, type Job } from '../../../common/jobs/jobs';
import { writebackJobTerminal } from '../schedule/schedule-writeback';
import {
  discardRequests,
  getInterruptedRequests,
  recoverTasks,
  resumeRequests,
} from '../status-controller/queue/interrupted-tasks';
import { stopJobs } from './coordinator';
import { forgetNotesOfGoneSteps } from './described-files';
import { endStep } from './endings';
import { holdBackJobs, tick } from './pass';
import { bridgeQueuedStepsForJob } from './queue-bridge/step-tasks';
import { wiring } from './setup';
import {
  clearFinishedJobs,
  deleteJob,
  getActiveJobs,
  getHoldingSteps,
  getJob,
  getStepHeads,
  getStepsForJob,
  inTransaction,
  listAllJobs,
  updateStepStatus,
} from './store';

/* Jobs outlive the process, their runs do not. The user says whether interrupted jobs go on. */

let interrupted: Job[] = [];

/** Starts nothing. That is left to the user's answer. */
export function recoverOnStartup(): void {
  for (const step of getHoldingSteps()) {
    if (step.status === 'stopping') endStep(step, { status: 'stopped' });
    else updateStepStatus(step.id, 'queued');
  }
  askAbout(getActiveJobs().filter(({ id }) => getStepHeads(id).some(({ status }) => !isTerminal(status))));
  for (const { id, status } of listAllJobs()) {
    // The process may have ended between a job's end and the writing of its schedule rows.
    if (status !== 'running' && status !== 'stopping') writebackJobTerminal(id, status);
  }
  clearFinishedJobs();
  forgetNotesOfGoneSteps();
  recoverTasks();
  // A job may only have lacked its end.
  tick();
}

/** With the work that pages had queued by themselves. Auto makes a job of each photo, and they are told by folder. */
export function getInterruptedJobs(): InterruptedJob[] {
  const alike = groupBy(interrupted, ({ id, intent, folder }) => (intent === 'auto-watch' ? folder : id));
  const jobs = alike.map(([, some]) => ({
    ...some[0]!,
    totalFiles: some.reduce((total, { totalFiles }) => total + totalFiles, 0),
  }));
  return [...jobs, ...getInterruptedRequests()];
}

export function resumeInterruptedJobs(): void {
  const ids = interrupted.map(({ id }) => id);
  askAbout([]);
  // First, for what pages had queued may wait for the AI work of these jobs.
  for (const job of ids.flatMap((id) => getJob(id) ?? []))
    bridgeQueuedStepsForJob(job, getStepsForJob(job.id));
  resumeRequests();
  // Recovery has queued their steps again, and nothing would ever start or end those.
  stopJobs(ids.filter((id) => getJob(id)?.status === 'stopping'));
  tick();
}

/** Tells how many jobs go. When a full disk keeps them from it, the question about them stays, and none starts. */
export function discardInterruptedJobs(): number {
  const requests = discardRequests();
  const ids = interrupted.map(({ id }) => id).filter((id) => getJob(id));
  for (const id of ids) writebackJobTerminal(id, 'error');
  stopJobs(ids);
  // Fails the steps of other jobs that wait for these, while they are still there to be seen.
  tick();
  inTransaction(() => {
    for (const id of ids) deleteJob(id);
  });
  askAbout([]);
  wiring().broadcast();
  return ids.length + requests;
}

/** From now on the user is asked about these jobs alone. None of them starts before the answer. */
function askAbout(jobs: Job[]): void {
  interrupted = jobs;
  holdBackJobs(jobs.map(({ id }) => id));
}
