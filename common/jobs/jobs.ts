import { TRACKED_AGENCIES, type TrackedAgency } from '../agencies/agencies';
import type { ScheduleKey } from './schedule';

/** The kinds of work, of which one each runs at a time, in the order in which they are started. */
export const TASK_TYPES = ['ai', ...TRACKED_AGENCIES] as const;
export type TaskType = (typeof TASK_TYPES)[number];

export function isTaskType(value: unknown): value is TaskType {
  return TASK_TYPES.some((type) => type === value);
}

export const JOB_INTENTS = [
  // The AI describes the files.
  'ai-only',
  // The files go to the agency as they are.
  'submit-only',
  // Ready files go at once, the others when the AI has described them.
  'tavik-submit',
  // As "ai-only", for what has come into a watched folder.
  'auto-watch',
] as const;
export type JobIntent = (typeof JOB_INTENTS)[number];

/** "stopped" is never stored: a job whose steps all stopped is deleted. */
export type JobStatus = 'running' | 'stopping' | 'done' | 'stopped' | 'error';

export type StepStatus = 'pending' | 'queued' | 'running' | 'stopping' | 'done' | 'stopped' | 'error';

/** Whether a job, a step or a task of the queue is over. */
export function isTerminal(status: StepStatus): boolean {
  return status === 'done' || status === 'stopped' || status === 'error';
}

/** Whether a step has yet to begin. */
export function isWaiting({ status }: Pick<JobStep, 'status'>): boolean {
  return status === 'queued' || status === 'pending';
}

/** Whether a step or task keeps all others of its type from starting. */
export function holdsType(status: StepStatus): boolean {
  return status === 'running' || status === 'stopping';
}

/** What a user asked for. It outlives a restart. Times are epoch milliseconds. */
export interface Job {
  id: string;
  intent: JobIntent;
  agency: TrackedAgency | null;
  folder: string;
  status: JobStatus;
  options: Record<string, unknown>;
  totalFiles: number;
  createdAt: number;
  updatedAt: number;
}

/** Work that was under way when the program last ended. */
export type InterruptedJob = Pick<Job, 'id' | 'intent' | 'agency' | 'folder' | 'totalFiles'>;

/** Body of POST /api/jobs. */
export interface CreateJobInput {
  intent: JobIntent;
  agency?: TrackedAgency;
  folder: string;
  /** Full paths, or names in the folder. For "tavik-submit" only those whose metadata is incomplete. */
  files: string[];
  /** What "tavik-submit" submits at once. */
  readyFiles?: string[];
  options?: Job['options'];
  /** The schedule rows whose fire this is. */
  scheduleKeys?: ScheduleKey[];
}

export interface StepProgress {
  completed: number;
  total: number;
}

export interface JobStep {
  id: string;
  jobId: string;
  type: TaskType;
  status: StepStatus;
  /** Full paths, or names in the job's folder. */
  files: string[];
  /** The step that this one waits for; it may belong to another job. */
  dependsOn: string | null;
  seq: number;
  currentFile: string | null;
  progress: StepProgress | null;
  error: string | null;
  createdAt: number;
  updatedAt: number;
}

/** An agency whose next queued submission waits for an earlier run that is still closing. */
export interface SubmitSlotWait {
  agency: TrackedAgency;
  reason: 'previous-run-closing';
}

/** What became of the files of a request to submit. */
export interface JobCoverage {
  requested: number;
  /** Carried by the steps of the new job. */
  queued: number;
  /** Left out, because a live step of the agency carries them. */
  alreadyInFlight: number;
  /** Left out, because a schedule waits for them. */
  scheduledSkipped: number;
}
