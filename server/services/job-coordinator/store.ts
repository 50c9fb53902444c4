import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { Job, JobStatus, JobStep, StepProgress, StepStatus, TaskType } from '../../../common/jobs/jobs';
import { submitFileKey } from '../../../common/jobs/submit-file-key';
import { getDb, prepared } from '../storage/database';

/* The two tables of jobs and their steps. Nothing is decided here. */

type JobRow = Omit<Job, 'options'> & { options: string };
type StepRow = Omit<JobStep, 'files' | 'progress'> & { files: string; progress: string | null };

const JOBS = `SELECT id, intent, agency, folder, status, options, total_files AS totalFiles,
  created_at AS createdAt, updated_at AS updatedAt FROM jobs`;
const STEPS = `SELECT s.id, job_id AS jobId, type, s.status, files, depends_on AS dependsOn, seq,
  current_file AS currentFile, progress, error, s.created_at AS createdAt, s.updated_at AS updatedAt
  FROM job_steps s JOIN jobs j ON j.id = job_id`;
/** Fits jobs and steps alike. */
const RUNNING_OR_STOPPING = "('running', 'stopping')";
const TERMINAL = "('done', 'stopped', 'error')";
const UNFINISHED = "('pending', 'queued', 'running', 'stopping')";

let counter = 0;

export function inTransaction<Result>(work: () => Result): Result {
  return getDb().transaction(work)();
}

interface NewJob extends Pick<Job, 'intent' | 'folder' | 'totalFiles'> {
  agency?: TrackedAgency;
  options?: Job['options'];
}

export function insertJob({ intent, agency, folder, options = {}, totalFiles }: NewJob): Job {
  const now = Date.now();
  const id = `job-${now}-${++counter}`;
  prepared(
    `INSERT INTO jobs (id, intent, agency, folder, status, options, total_files, created_at, updated_at)
     VALUES (?, ?, ?, ?, 'running', ?, ?, ?, ?)`,
  ).run(id, intent, agency ?? null, folder, JSON.stringify(options), totalFiles, now, now);
  return getJob(id)!;
}

export function getJob(id: string): Job | undefined {
  return readJobs('WHERE id = ?', id)[0];
}

export function getJobOfStep(stepId: string): Job | undefined {
  return readJobs('WHERE id = (SELECT job_id FROM job_steps WHERE id = ?)', stepId)[0];
}

export function listAllJobs(): Job[] {
  return readJobs('');
}

export function getActiveJobs(): Job[] {
  return readJobs(`WHERE status IN ${RUNNING_OR_STOPPING}`);
}

/** Active jobs that have steps, all of which are over. */
export function getJobsToFinish(): Job[] {
  return readJobs(
    `WHERE status IN ${RUNNING_OR_STOPPING}
       AND NOT EXISTS (SELECT 1 FROM job_steps WHERE job_id = jobs.id AND status NOT IN ${TERMINAL})
       AND EXISTS (SELECT 1 FROM job_steps WHERE job_id = jobs.id)`,
  );
}

export function updateJobStatus(id: string, status: JobStatus): boolean {
  return write('UPDATE jobs SET status = ?, updated_at = ? WHERE id = ?', status, Date.now(), id) > 0;
}

/**
 * Auto Submit was off when a run of the job began. What is left of it is only uploaded too, and its schedule rows can
 * say so.
 */
export function keepToDryRun(stepId: string): void {
  write(
    `UPDATE jobs SET options = json_set(options, '$.dryRun', json('true'))
     WHERE id = (SELECT job_id FROM job_steps WHERE id = ?)`,
    stepId,
  );
}

export function deleteJob(id: string): boolean {
  return deleteJobs('id = ?', id) > 0;
}

export function clearFinishedJobs(): number {
  return deleteJobs(`status IN ${TERMINAL}`);
}

/**
 * Their steps go with them. A submission may name one that is done and still wait for other AI work on its files. It
 * forgets that step, or it would wait for ever, as one does whose step an earlier version has deleted.
 */
function deleteJobs(which: string, ...values: unknown[]): number {
  return inTransaction(() => {
    write(
      `UPDATE job_steps SET depends_on = NULL
       WHERE status = 'pending' AND depends_on NOT IN (SELECT id FROM job_steps WHERE status <> 'done')`,
    );
    return write(`DELETE FROM jobs WHERE ${which}`, ...values);
  });
}

interface NewStep extends Pick<JobStep, 'jobId' | 'type' | 'files' | 'seq'> {
  dependsOn?: string;
}

export function insertStep({ jobId, type, files, dependsOn, seq }: NewStep): JobStep {
  const now = Date.now();
  const id = `step-${now}-${++counter}`;
  const status = dependsOn ? 'pending' : 'queued';
  prepared(
    `INSERT INTO job_steps (id, job_id, type, status, files, depends_on, seq, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(id, jobId, type, status, JSON.stringify(files), dependsOn ?? null, seq, now, now);
  const untouched = { currentFile: null, progress: null, error: null, createdAt: now, updatedAt: now };
  return { id, jobId, type, status, files, dependsOn: dependsOn ?? null, seq, ...untouched };
}

export function getStep(id: string): JobStep | undefined {
  return readSteps('WHERE s.id = ?', id)[0];
}

/** A step without its files, which may be ten thousand. */
export type StepHead = Pick<JobStep, 'id' | 'jobId' | 'type' | 'status' | 'error'>;

const HEADS = 'SELECT id, job_id AS jobId, type, status, error FROM job_steps';

export function getStepHead(id: string): StepHead | undefined {
  return prepared<StepHead>(`${HEADS} WHERE id = ?`).get(id);
}

export function getStepHeads(jobId: string): StepHead[] {
  return prepared<StepHead>(`${HEADS} WHERE job_id = ? ORDER BY seq`).all(jobId);
}

export function getStepStatus(id: string): StepStatus | undefined {
  return getStepHead(id)?.status;
}

export function getStepsForJob(jobId: string): JobStep[] {
  return readSteps('WHERE job_id = ? ORDER BY seq', jobId);
}

/** Every step of every active job, the finished ones too. */
export function getAllActiveSteps(): JobStep[] {
  return readSteps(`WHERE j.status IN ${RUNNING_OR_STOPPING} ORDER BY seq`);
}

export function listJobs(): { jobs: Job[]; steps: JobStep[] } {
  return { jobs: getActiveJobs(), steps: getAllActiveSteps() };
}

/** The steps that hold their type, whatever their job's status. */
export function getHoldingSteps(): JobStep[] {
  return readSteps(`WHERE s.status IN ${RUNNING_OR_STOPPING} ORDER BY seq`);
}

export function getUnfinishedStepIds(): Set<string> {
  const rows = prepared<{ id: string }>(`SELECT id FROM job_steps WHERE status IN ${UNFINISHED}`).all();
  return new Set(rows.map(({ id }) => id));
}

/** The pending steps of running jobs that have nothing left to wait for. One whose dependency is gone waits on. */
export function getDuePendingSteps(): JobStep[] {
  return readSteps(
    `WHERE s.status = 'pending' AND j.status = 'running' AND (depends_on IS NULL
       OR EXISTS (SELECT 1 FROM job_steps d WHERE d.id = s.depends_on AND d.status IN ${TERMINAL}))
     ORDER BY seq`,
  );
}

/** The submissions of running jobs that wait for AI work. */
export function getPendingSubmitSteps(): JobStep[] {
  return readSteps("WHERE s.status = 'pending' AND type <> 'ai' AND j.status = 'running' ORDER BY seq");
}

/** Agencies whose submission waits for AI work. */
export function getPendingSubmitAgencies(): TrackedAgency[] {
  return prepared<{ type: TrackedAgency }>(
    `SELECT DISTINCT type FROM job_steps s JOIN jobs j ON j.id = job_id
     WHERE s.status = 'pending' AND type <> 'ai' AND j.status = 'running'`,
  )
    .all()
    .map(({ type }) => type);
}

/**
 * AI goes by the place in the job, so that the single files of a watched folder do not wait behind a long job, or with
 * `isAutoLast` what Auto has found comes after all else. An agency takes its jobs in the order in which they came. Those
 * that are held back are passed over.
 */
export function nextQueued(
  type: TaskType,
  heldBack: Iterable<string> = [],
  isAutoLast = false,
): JobStep | undefined {
  const aiOrder = isAutoLast ? "j.intent = 'auto-watch', seq, s.rowid" : 'seq, s.rowid';
  const order = type === 'ai' ? aiOrder : 'j.created_at, j.rowid, seq, s.id';
  const next = prepared<{ id: string }>(
    `SELECT s.id FROM job_steps s JOIN jobs j ON j.id = job_id
     WHERE s.status = 'queued' AND type = ? AND j.status = 'running'
       AND j.id NOT IN (SELECT value FROM json_each(?)) ORDER BY ${order} LIMIT 1`,
  ).get(type, JSON.stringify([...heldBack]));
  return next && getStep(next.id);
}

export function hasRunning(type: TaskType): boolean {
  const sql = `SELECT 1 FROM job_steps WHERE status IN ${RUNNING_OR_STOPPING} AND type = ?`;
  return prepared(sql).get(type) !== undefined;
}

/** Without a text the old one is cleared. */
export function updateStepStatus(id: string, status: StepStatus, error?: string): void {
  const sql = 'UPDATE job_steps SET status = ?, error = ?, updated_at = ? WHERE id = ?';
  write(sql, status, error ?? null, Date.now(), id);
}

export function updateStepProgress(id: string, progress: StepProgress, currentFile?: string): void {
  const sql = 'UPDATE job_steps SET progress = ?, current_file = ?, updated_at = ? WHERE id = ?';
  write(sql, JSON.stringify(progress), currentFile ?? null, Date.now(), id);
}

export function updateWaitingStep(
  id: string,
  { files, dependsOn }: Pick<JobStep, 'files' | 'dependsOn'>,
): void {
  const sql = 'UPDATE job_steps SET files = ?, depends_on = ?, updated_at = ? WHERE id = ?';
  write(sql, JSON.stringify(files), dependsOn, Date.now(), id);
}

export function removeStep(id: string): boolean {
  return write(`DELETE FROM job_steps WHERE id = ? AND status NOT IN ${RUNNING_OR_STOPPING}`, id) > 0;
}

export type ActiveAiFiles = Map<string, Pick<JobStep, 'id' | 'seq' | 'status'>>;

/** The key of each file that a queued or running AI step of a running job carries, with the first such step. */
export function getActiveAiFiles(): ActiveAiFiles {
  const rows = prepared<Pick<JobStep, 'id' | 'seq' | 'status'> & { files: string; folder: string }>(
    `SELECT s.id, seq, s.status, files, folder FROM job_steps s JOIN jobs j ON j.id = job_id
     WHERE s.status IN ('queued', 'running') AND type = 'ai' AND j.status = 'running' ORDER BY seq DESC`,
  ).all();
  const active: ActiveAiFiles = new Map();
  for (const { files, folder, ...step } of rows) {
    for (const file of JSON.parse(files) as string[]) active.set(submitFileKey(folder, file), step);
  }
  return active;
}

/** By folder and list of files: a large job asks at the end of each of its steps, and most lists are those of before. */
let aiKeys = new Map<string, ReadonlySet<string>>();

/** The keys of the files that AI work still has, a set for each step, also for such as is being stopped. */
export function getUnfinishedAiKeys(): ReadonlySet<string>[] {
  const rows = prepared<{ files: string; folder: string }>(
    `SELECT files, folder FROM job_steps s JOIN jobs j ON j.id = job_id
     WHERE type = 'ai' AND (s.status IN ${RUNNING_OR_STOPPING} OR s.status = 'queued' AND j.status = 'running')`,
  ).all();
  const known = aiKeys;
  aiKeys = new Map(
    rows.map(({ files, folder }) => {
      const id = `${folder}\n${files}`;
      const read = () => (JSON.parse(files) as string[]).map((file) => submitFileKey(folder, file));
      return [id, known.get(id) ?? new Set(read())];
    }),
  );
  return [...aiKeys.values()];
}

export function findActiveAiStepForFiles(active: ActiveAiFiles, keys: readonly string[]): string | undefined {
  return keys.flatMap((key) => active.get(key) ?? []).sort((a, b) => a.seq - b.seq)[0]?.id;
}

function readJobs(where: string, ...values: unknown[]): Job[] {
  const rows = prepared<JobRow>(`${JOBS} ${where} ORDER BY created_at, rowid`).all(...values);
  return rows.map((row) => ({ ...row, options: JSON.parse(row.options || '{}') }));
}

function readSteps(rest: string, ...values: unknown[]): JobStep[] {
  const rows = prepared<StepRow>(`${STEPS} ${rest}`).all(...values);
  return rows.map((row) => ({
    ...row,
    files: JSON.parse(row.files),
    progress: row.progress ? JSON.parse(row.progress) : null,
  }));
}

function write(sql: string, ...values: unknown[]): number {
  return prepared(sql).run(...values).changes;
}
