import { afterEach, beforeEach } from 'vitest';
import type { TaskType } from '../common/jobs/jobs';
import {
  broadcastJobEvent,
  getStepsForJob,
  initCoordinator,
  onStepCompleted,
  onStepError,
  onStepStopped,
  setActivePipelineCheck,
  setSubmitSlotWaitProvider,
  suspendCoordinator,
} from '../server/services/job-coordinator';
import {
  clearFinished,
  listTasks,
  onTaskFinished,
  updateTaskStatus,
} from '../server/services/status-controller/queue/processing-queue';
import { closeDatabase, getDb } from '../server/services/storage/database';
import { openMemoryDatabase } from './memory-database';

interface ScriptedRun {
  stepId: string;
  type: TaskType;
  files: string[];
  askedToStop: boolean;
}

/** Runs behind the coordinator that end when the test says so. */
export const runs = {
  active: new Map<TaskType, ScriptedRun>(),
  started: [] as ScriptedRun[],
  /** Starts that came while a run of their type was at work. */
  overlaps: 0,
  released: [] as TaskType[],
  /** Gives the text with which a start is refused. */
  refuse: (_type: TaskType): string | undefined => undefined,
};

/** Ends the run as a real one does: the slot, then the queue, then the coordinator. */
export function endRun(type: TaskType, error?: string): void {
  const run = runs.active.get(type);
  if (!run) throw new Error(`No ${type} run is at work`);
  runs.active.delete(type);
  onTaskFinished(type, error, run.stepId, { stopped: run.askedToStop });
  if (error) onStepError(run.stepId, error);
  else if (run.askedToStop) onStepStopped(run.stepId);
  else onStepCompleted(run.stepId);
}

/** Forgets all that a process holds in memory. */
export function beginProcess(): void {
  for (const { id } of listTasks()) updateTaskStatus(id, 'done');
  clearFinished();
  Object.assign(runs, { active: new Map(), started: [], overlaps: 0, released: [], refuse: () => undefined });
  setActivePipelineCheck(null);
  setSubmitSlotWaitProvider(null);
  initCoordinator(
    {
      startAiBatch: (stepId, files) => start(stepId, 'ai', files),
      startSubmissionPipeline: (stepId, agency, _folder, files) => start(stepId, agency, files),
      stopAiBatch: () => askToStop('ai'),
      stopSubmissionPipeline: askToStop,
      forceReleasePipeline(agency) {
        runs.active.delete(agency);
        runs.released.push(agency);
      },
    },
    broadcastJobEvent,
  );
}

/** Gives each test of the file an empty library and a coordinator with scripted runs. */
export function withScriptedRuns(): void {
  beforeEach(() => {
    openMemoryDatabase();
    beginProcess();
  });
  afterEach(() => {
    suspendCoordinator();
    closeDatabase();
  });
}

export const namesOf = (count: number, prefix = '') =>
  Array.from({ length: count }, (_, at) => `${prefix}${at}.jpg`);
export const stepsOf = ({ id }: { id: string }) =>
  getStepsForJob(id).map((step) => `${step.type} ${step.status}`);
export const taskStates = () => listTasks().map((task) => `${task.type} ${task.status}`);

export function addScheduleRow(filePath: string, status = 'firing', agency = 'adobe'): void {
  getDb()
    .prepare(
      `INSERT INTO scheduled_submissions (file_path, agency, scheduled_at, status, created_at, updated_at)
       VALUES (?, ?, '2026-01-01 10:00', ?, '', '')`,
    )
    .run(filePath, agency, status);
}

/** Status, error and job of each row, by path. */
export function scheduleRows(): unknown[] {
  return getDb()
    .prepare('SELECT status, last_error, job_id FROM scheduled_submissions ORDER BY file_path')
    .raw()
    .all();
}

function start(stepId: string, type: TaskType, files: string[]): void {
  const refusal = runs.refuse(type);
  if (refusal) {
    onStepError(stepId, refusal);
    return;
  }
  if (runs.active.has(type)) runs.overlaps += 1;
  const run = { stepId, type, files, askedToStop: false };
  runs.active.set(type, run);
  runs.started.push(run);
}

function askToStop(type: TaskType): void {
  const run = runs.active.get(type);
  if (run) run.askedToStop = true;
}
