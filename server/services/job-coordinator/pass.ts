import { join } from 'node:path';
import { type Job, type JobStep, TASK_TYPES, type TaskType } from '../../../common/jobs/jobs';
import { AI_SUB_BATCH_SIZE, DEPENDENCY_FAILED } from '../../../common/jobs/queue';
import { isAbsoluteEntry } from '../../../common/jobs/submit-file-key';
import { normalizePath } from '../../../common/paths';
import { errorText, errorTrace } from '../../lib/error-text';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { batchCheckMetadataStatus } from '../metadata/metadata-index';
import { textsAskedAbout } from '../status-controller/queue/interrupted-tasks';
import { isRequested } from '../status-controller/queue/text-requests';
import { aiWorkCheck } from './ai-dependents';
import { withoutDescribed } from './described-files';
import { endStep, finishJob } from './endings';
import { doNextPortion, isPortionOwed } from './portions';
import {
  bridgePromotedStep,
  claimTaskOfStep,
  endTasksWithoutRun,
  removeOrphanTasks,
} from './queue-bridge/step-tasks';
import { takePortalRefusal } from './refusals/portal-refusal-latch';
import { cancelQueuedSubmitSteps } from './refusals/refusal-cancel';
import { isBusy, isSuspended, wiring } from './setup';
import {
  getDuePendingSteps,
  getJob,
  getJobsToFinish,
  getStepStatus,
  hasRunning,
  inTransaction,
  nextQueued,
  updateStepStatus,
} from './store';

/** A round waits for the disk several times, and an agency that is switched off may refuse hundreds of steps. */
const ROUNDS_PER_TURN = 4;
const RETRY_MS = 5000;

/** The jobs that were cut off by the end of the program, until the user says whether they go on. */
let heldBack: ReadonlySet<string> = new Set();
/** The photos of Auto that the AI has had since a part of a long request. */
let autoSincePart = 0;
let isPassing = false;
let isWanted = false;
let willGoOn = false;
let retry: NodeJS.Timeout | undefined;

/** Takes the place of the last list: a job that is not named any more may start. */
export function holdBackJobs(ids: readonly string[]): void {
  heldBack = new Set(ids);
}

/**
 * The pass: promotes what has waited, starts one step of each free type, finishes jobs. It has no timer; whoever
 * changes something runs it. Asked for from inside (a refused start reports at once) it goes round again, since
 * nesting would overflow the stack on thousands of queued steps. What is too much for one turn goes on in the next.
 */
export function tick(): void {
  if (isSuspended()) return;
  const { broadcast } = wiring();
  isWanted = true;
  if (isPassing) return;
  isPassing = true;
  try {
    for (let round = 0; isWanted && round < ROUNDS_PER_TURN; round++) {
      isWanted = false;
      promotePendingSteps();
      // Before the starts: the task of a run that was refused or given up would keep the next one from being claimed.
      endTasksWithoutRun();
      for (const type of TASK_TYPES) startNext(type);
      // A job may go only when those who wait for its steps have seen how they ended.
      if (!isWanted) finishJobs();
    }
    removeOrphanTasks();
  } finally {
    isPassing = false;
  }
  if (!willGoOn && (isWanted || isPortionOwed())) {
    willGoOn = true;
    // Twice: after a request, the first still comes before the requests that have waited meanwhile.
    setImmediate(() => setImmediate(goOn));
  }
  broadcast();
}

/** For work that is stored already: a full disk may keep it from starting, but whoever asked for it has it. */
export function tickOnceThereIsRoom(): void {
  clearTimeout(retry);
  try {
    tick();
  } catch (error) {
    debugError('jobs', `tick failed: ${errorTrace(error)}`);
    retry = setTimeout(tickOnceThereIsRoom, RETRY_MS).unref();
  }
}

function finishJobs(): void {
  const jobs = getJobsToFinish();
  if (jobs.length === 0) return;
  // Hundreds may have been stopped, and each change that is stored by itself waits for the disk.
  inTransaction(() => {
    for (const { id } of jobs) finishJob(id);
  });
}

function goOn(): void {
  willGoOn = false;
  if (isSuspended()) return;
  try {
    doNextPortion();
    tick();
  } catch (error) {
    debugError('jobs', `tick failed: ${errorTrace(error)}`);
  }
}

/** Queues the steps whose dependency is done, and fails those whose dependency ended otherwise. */
export function promotePendingSteps(): void {
  const due = getDuePendingSteps().filter(({ jobId }) => !heldBack.has(jobId));
  if (due.length === 0) return;
  const isInAiWork = aiWorkCheck();
  inTransaction(() => {
    for (const step of due) {
      if (step.dependsOn && getStepStatus(step.dependsOn) !== 'done') {
        updateStepStatus(step.id, 'error', DEPENDENCY_FAILED);
      } else if (!isInAiWork(step)) {
        updateStepStatus(step.id, 'queued');
        bridgePromotedStep(step, getJob(step.jobId)!);
      }
    }
  });
}

/** After as many photos as a part has, Auto lets a long request go on, which would else wait for a whole memory card. */
const isAutoLast = () => autoSincePart >= AI_SUB_BATCH_SIZE;

function countForAuto({ intent, totalFiles }: Job): void {
  if (intent === 'auto-watch') autoSincePart += 1;
  else if (totalFiles > AI_SUB_BATCH_SIZE) autoSincePart = 0;
}

/** Whether a long request of a page has its turn. Those of jobs go before it. */
export function isPagePartDue(): boolean {
  const next = isAutoLast() ? nextQueued('ai', heldBack, true) : undefined;
  return next !== undefined && getJob(next.jobId)?.intent === 'auto-watch';
}

/** The page has taken up that turn, or has let it pass. */
export function endPagePartTurn(): void {
  if (isAutoLast()) autoSincePart = 0;
}

function startNext(type: TaskType): void {
  if (hasRunning(type) || (type === 'ai' && textsAskedAbout().size > 0)) return;
  if (isBusy(type)) {
    debugLog('jobs', `tick: ${type} is taken, promotion deferred`);
    return;
  }
  const refusal = takePortalRefusal(type);
  if (refusal) cancelQueuedSubmitSteps(type, refusal, heldBack);
  const step = nextQueued(type, heldBack, isAutoLast());
  if (!step) {
    // Nobody has waited for Auto.
    if (type === 'ai') autoSincePart = 0;
    return;
  }
  try {
    claimAndExecute(step, getJob(step.jobId)!);
  } catch (error) {
    debugError('jobs', `step ${step.id} could not be started: ${errorTrace(error)}`);
    endStep(step, { status: 'error', error: errorText(error) });
    isWanted = true;
  }
}

function claimAndExecute(step: JobStep, job: Job): void {
  const { id, type } = step;
  const files = type === 'ai' ? pathsForAi(step, job) : step.files;
  if (type === 'ai' && files.length === 0) {
    endStep(step, { status: 'done' });
    isWanted = true;
    return;
  }
  updateStepStatus(id, 'running');
  if (type === 'ai') countForAuto(job);
  claimTaskOfStep({ ...step, files }, job);
  const { executor } = wiring();
  if (type === 'ai') executor.startAiBatch(id, files);
  else executor.startSubmissionPipeline(id, type, job.folder, files, job.options);
}

/** What a step would have the AI describe now. */
export function pathsForAi({ id: stepId, files }: JobStep, { intent, folder }: Job): string[] {
  const all = files.map((file) => (isAbsoluteEntry(file) ? file : join(folder, file)));
  const paths = withoutDescribed(stepId, all);
  // Only who asks for nothing but AI work wants new texts for a file that has some.
  if (intent === 'ai-only') return paths;
  // The others want files to be ready. By now some may have been described by other work, or by hand.
  const isReady = batchCheckMetadataStatus(paths);
  return paths.filter((path) => !isReady.get(normalizePath(path)) || isRequested(normalizePath(path)));
}
