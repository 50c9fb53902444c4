import type { TrackedAgency } from '../../../common/agencies/agencies';
import { groupBy } from '../../../common/group-by';
import type {
  CreateJobInput,
  Job,
  JobCoverage,
  JobIntent,
  JobStep,
  TaskType,
} from '../../../common/jobs/jobs';
import { AI_SUB_BATCH_SIZE } from '../../../common/jobs/queue';
import type { ScheduleKey } from '../../../common/jobs/schedule';
import { submitFileKey } from '../../../common/jobs/submit-file-key';
import { stampScheduleJobId } from '../schedule/scheduled-submissions';
import { textsAskedAbout } from '../status-controller/queue/interrupted-tasks';
import { isRequested } from '../status-controller/queue/text-requests';
import { tickOnceThereIsRoom } from './pass';
import { bridgeQueuedStepsForJob } from './queue-bridge/step-tasks';
import { wiring } from './setup';
import {
  type ActiveAiFiles,
  findActiveAiStepForFiles,
  getActiveAiFiles,
  insertJob,
  insertStep,
  inTransaction,
  updateJobStatus,
} from './store';
import { dropActivelyScheduled, type LivePartition, partitionLiveCovered } from './submit-coverage';

/* Turns a request into a job and its steps. No file gets a second step for work that a live one will do. */

interface CreatedJob {
  job: Job;
  coverage?: JobCoverage;
}

/** Stores all or nothing, then starts what can start. Only the intents that submit have a coverage. */
export function createJobWithCoverage(input: CreateJobInput): CreatedJob {
  return createJobs([input])[0]!;
}

export function createJob(input: CreateJobInput): Job {
  return createJobWithCoverage(input).job;
}

/** For many at once: all that is open has to be looked through, and this way it is only once. */
export function createJobs(inputs: readonly CreateJobInput[]): CreatedJob[] {
  wiring(); // Fails before anything is stored when nobody could run the jobs.
  const created = inTransaction(() => {
    let known: ActiveAiFiles | undefined;
    // Read at the first need and then kept up by those who add steps.
    const activeAiFiles = () => {
      known ??= getActiveAiFiles();
      return known;
    };
    return inputs.map((input) => planJob(input, activeAiFiles));
  });
  for (const { job, written } of created) bridgeQueuedStepsForJob(job, written);
  tickOnceThereIsRoom();
  return created.map(({ job, coverage }) => ({ job, coverage }));
}

function planJob(input: CreateJobInput, activeAiFiles: () => ActiveAiFiles) {
  const { files, readyFiles = [], scheduleKeys } = input;
  // It ends when all its schedules are cleared.
  const isScheduled = scheduleKeys?.length === files.length || undefined;
  const options = { ...input.options, isScheduled };
  const job = insertJob({ ...input, options, totalFiles: files.length + readyFiles.length });
  const steps = stepWriter(job, activeAiFiles);
  const coverage = PLANS[job.intent](job, input, steps);
  if (steps.written.length === 0) {
    job.status = 'done';
    updateJobStatus(job.id, job.status);
  }
  return { job, coverage, written: steps.written };
}

type Plan = (job: Job, input: CreateJobInput, steps: StepWriter) => JobCoverage | undefined;

const planAi: Plan = (_job, { files }, steps) => {
  steps.describe(files);
  return undefined;
};

/** Schedules hold nothing back here: this is how their own fires arrive. */
const planSubmission: Plan = (job, { files, scheduleKeys }, steps) => {
  const agency = agencyOf(job);
  const partition = partitionLiveCovered(agency, job.folder, files);
  const queued = partition.newFiles;
  steps.addComplete(agency, queued);
  steps.renewTexts(partition.covered);
  if (scheduleKeys) correlate(job, partition, scheduleKeys);
  const alreadyInFlight = files.length - queued.length;
  return { requested: files.length, queued: queued.length, alreadyInFlight, scheduledSkipped: 0 };
};

const planAiThenSubmission: Plan = (job, { files, readyFiles = [] }, steps) => {
  const agency = agencyOf(job);
  const incomplete = dropActivelyScheduled(agency, job.folder, files);
  const ready = dropActivelyScheduled(agency, job.folder, readyFiles);
  const { newFiles: newReady, covered } = partitionLiveCovered(agency, job.folder, ready);
  steps.addComplete(agency, newReady);
  steps.renewTexts(covered);
  steps.addIncomplete(agency, incomplete);
  return {
    requested: job.totalFiles,
    queued: newReady.length + incomplete.length,
    alreadyInFlight: ready.length - newReady.length,
    scheduledSkipped: job.totalFiles - ready.length - incomplete.length,
  };
};

const PLANS: Record<JobIntent, Plan> = {
  'ai-only': planAi,
  'auto-watch': planAi,
  'submit-only': planSubmission,
  'tavik-submit': planAiThenSubmission,
};

type StepWriter = ReturnType<typeof stepWriter>;

function stepWriter({ id: jobId, folder }: Job, activeAiFiles: () => ActiveAiFiles) {
  const written: JobStep[] = [];

  function add(type: TaskType, files: string[], dependsOn?: string): JobStep {
    const step = insertStep({ jobId, type, files, dependsOn, seq: written.length + 1 });
    written.push(step);
    return step;
  }

  /** They go at once, but for those that a page wants to have described anew, or may want to. */
  function addComplete(agency: TrackedAgency, files: string[]): void {
    const askedAbout = textsAskedAbout();
    const keys = files.map((file) => submitFileKey(folder, file));
    const waits = keys.map((key) => isRequested(key) || askedAbout.has(key));
    const ready = files.filter((_, at) => !waits[at]);
    if (ready.length > 0) add(agency, ready);
    addIncomplete(
      agency,
      files.filter((_, at) => waits[at]),
    );
  }

  /** Each slice goes when it is described. */
  function addIncomplete(agency: TrackedAgency, files: string[]): void {
    for (const slice of slicesOf(files)) add(agency, slice, ensureAi(slice));
  }

  /** A submission that still waits for the AI then waits for the texts, too, that a page wants since. */
  function renewTexts(covered: string[]): void {
    describe(covered.filter((file) => isRequested(submitFileKey(folder, file))));
  }

  function describe(files: string[]): void {
    for (const slice of slicesOf(files)) ensureAi(slice);
  }

  /** Gives the id of a new AI step for the files that none carries; without such files, of the first that does. */
  function ensureAi(slice: string[]): string | undefined {
    const active = activeAiFiles();
    const keys = slice.map((file) => submitFileKey(folder, file));
    // The model may be at a photo already, without the words that a page has typed for it since.
    const isLate = (key: string) => active.get(key)?.status === 'running' && isRequested(key);
    const files = slice.filter((_, at) => !active.has(keys[at]!) || isLate(keys[at]!));
    if (files.length === 0) return findActiveAiStepForFiles(active, keys);
    const step = add('ai', files);
    for (const key of keys) if (!active.has(key)) active.set(key, step);
    return step.id;
  }

  return { addComplete, addIncomplete, renewTexts, describe, written };
}

/** Ties each fired row to the job that really carries its file: the new one, or a live one that had it before. */
function correlate(job: Job, { ownKeys, owners }: LivePartition, scheduleKeys: readonly ScheduleKey[]): void {
  const byOwner = groupBy(scheduleKeys, ({ filePath }) => {
    const key = submitFileKey(job.folder, filePath);
    return ownKeys.has(key) ? job.id : owners.get(key);
  });
  for (const [owner, keys] of byOwner) if (owner) stampScheduleJobId(owner, keys);
}

function agencyOf({ intent, agency }: Job): TrackedAgency {
  if (!agency) throw new Error(`${intent} intent requires agency`);
  return agency;
}

function* slicesOf(files: string[]): Generator<string[]> {
  for (let at = 0; at < files.length; at += AI_SUB_BATCH_SIZE) yield files.slice(at, at + AI_SUB_BATCH_SIZE);
}
