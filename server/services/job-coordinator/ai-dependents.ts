/*
 * Submissions go out only with the texts that they have waited for. A step names one AI step that it depends on, but
 * other AI work may have some of its files, so the files decide. `status-controller/queue/waiting-submissions.ts` does
 * the same for what pages have queued.
 */
import type { Job, JobStep } from '../../../common/jobs/jobs';
import { DEPENDENCY_FAILED } from '../../../common/jobs/queue';
import { submitFileKey } from '../../../common/jobs/submit-file-key';
import { normalizePath } from '../../../common/paths';
import { batchCheckMetadataStatus } from '../metadata/metadata-index';
import { placesOfSubmissions, type WhyLost } from '../status-controller/queue/waiting-submissions';
import { noteLeftBehind, showFailedStep } from './queue-bridge/step-tasks';
import { isSuspended } from './setup';
import type { StepEnd } from './step-events';
import {
  getActiveJobs,
  getJob,
  getPendingSubmitSteps,
  getStep,
  getUnfinishedAiKeys,
  inTransaction,
  type StepHead,
  updateStepStatus,
  updateWaitingStep,
} from './store';

/** AI steps that do not say what they have left `undescribed` have described nothing, unless they are done. */
export function settleDependents(
  ended: readonly StepHead[],
  end: StepEnd,
  undescribed?: readonly string[],
): void {
  const isDone = end.status === 'done';
  const lost = new Set(
    undescribed?.map(normalizePath) ?? (isDone ? [] : ended.flatMap(({ id }) => keysOf(getStep(id)!))),
  );
  if (ended.length === 0 || (isDone && lost.size === 0)) return;
  const why = { stopped: end.status === 'stopped', reason: end.status === 'error' ? end.error : undefined };
  const dependents = getPendingSubmitSteps();
  // As when Auto is switched off, which stops a job for each new file.
  if (dependents.length === 0) return;
  const ids = new Set(ended.map(({ id }) => id));
  const jobs = new Map(getActiveJobs().map((job) => [job.id, job]));
  for (const step of dependents) {
    const isNext = step.dependsOn !== null && ids.has(step.dependsOn);
    const job = jobs.get(step.jobId)!;
    const isLost = (file: string) => lost.has(submitFileKey(job.folder, file));
    const hasLost = step.files.some(isLost);
    // After a stop not even the described files go on.
    const stays = (file: string) => hasLost && (why.stopped || isLost(file));
    if (hasLost || (isNext && !isDone)) leaveOut(step, job, stays, why, isNext ? null : step.dependsOn);
  }
}

/**
 * For files that a page wanted to have described anew, and that are left as they are. Those without texts are described
 * for their submission all the same; the others would leave with their old ones.
 */
export function settleLostTexts(paths: readonly string[], why: WhyLost): void {
  const dependents = isSuspended() ? [] : getPendingSubmitSteps();
  if (dependents.length === 0) return;
  const isComplete = batchCheckMetadataStatus(paths);
  inTransaction(() => {
    for (const step of dependents) {
      const job = getJob(step.jobId)!;
      const isLost = (file: string) => isComplete.get(submitFileKey(job.folder, file)) === true;
      if (step.files.some(isLost)) leaveOut(step, job, isLost, why);
    }
  });
}

/** Tells it on the agency's card. With all of its files gone, the submission has failed. */
function leaveOut(
  step: JobStep,
  job: Job,
  stays: (file: string) => boolean,
  why: WhyLost,
  dependsOn = step.dependsOn,
): void {
  const lost = step.files.filter(stays);
  if (lost.length > 0) noteLeftBehind(step.id, { files: lost, ...why });
  if (lost.length < step.files.length) {
    updateWaitingStep(step.id, { files: step.files.filter((file) => !stays(file)), dependsOn });
    return;
  }
  updateStepStatus(step.id, 'error', DEPENDENCY_FAILED);
  showFailedStep(step, job, why.stopped ? 'stopped' : 'error');
}

type StepFiles = Pick<JobStep, 'jobId' | 'files'>;

/** Answers whether AI work still has some of a step's files. */
export function aiWorkCheck(): (step: StepFiles) => boolean {
  const busy = getUnfinishedAiKeys();
  return (step) => {
    if (busy.length === 0) return false;
    const keys = keysOf(step);
    return busy.some((other) => keys.some((key) => other.has(key)));
  };
}

/** Answers whether a submission waits for some of a step's files, be it that of a job or of a page. */
export function awaitedCheck(): (step: StepFiles) => boolean {
  const awaited = new Set([...getPendingSubmitSteps().flatMap(keysOf), ...placesOfSubmissions()]);
  return (step) => [normalizePath(folderOf(step)), ...keysOf(step)].some((key) => awaited.has(key));
}

function keysOf(step: StepFiles): string[] {
  const folder = folderOf(step);
  return step.files.map((file) => submitFileKey(folder, file));
}

function folderOf({ jobId }: StepFiles): string {
  return getJob(jobId)?.folder ?? '';
}
