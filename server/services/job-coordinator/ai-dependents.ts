/*
 * Submissions go out only with the texts that they have waited for. A step names one AI step that it depends on, but
 * other AI work may have some of its files, so the files decide. `status-controller/queue/waiting-submissions.ts` does
 * the same for what pages have queued.
 */
import type { JobStep } from '../../../common/jobs/jobs';
import { DEPENDENCY_FAILED } from '../../../common/jobs/queue';
import { submitFileKey } from '../../../common/jobs/submit-file-key';
import { normalizePath } from '../../../common/paths';
import { placesOfSubmissions } from '../status-controller/queue/waiting-submissions';
import { noteLeftBehind, showFailedStep } from './queue-bridge/legacy-bridge';
import type { StepEnd } from './step-events';
import {
  getActiveJobs,
  getJob,
  getPendingSubmitSteps,
  getStep,
  getUnfinishedAiKeys,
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
    const files = hasLost && why.stopped ? [] : step.files.filter((file) => !isLost(file));
    if (hasLost)
      noteLeftBehind(step.id, { files: files.length > 0 ? step.files.filter(isLost) : step.files, ...why });
    if (files.length === 0) {
      updateStepStatus(step.id, 'error', DEPENDENCY_FAILED);
      showFailedStep(step, job, why.stopped ? 'stopped' : 'error');
    } else if (hasLost || (isNext && !isDone)) {
      updateWaitingStep(step.id, { files, dependsOn: isNext ? null : step.dependsOn });
    }
  }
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
