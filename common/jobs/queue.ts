import type { TaskType } from './jobs';

export const QUEUE_TASK_STATUSES = ['queued', 'running', 'stopping', 'done', 'stopped', 'error'] as const;
export type QueueTaskStatus = (typeof QUEUE_TASK_STATUSES)[number];

/** The error of a step or task that waited for work which has failed. */
export const DEPENDENCY_FAILED = 'dependency failed';

/** A longer request for AI work is done in parts of so many files. */
export const AI_SUB_BATCH_SIZE = 25;

/** What a submission has lost, because the AI work that it waited for brought no texts for it. */
export interface LeftBehind {
  /** Full paths, or names in the folder. */
  files: string[];
  /** The AI work was stopped, and did not fail. */
  stopped?: boolean;
  /** What the AI said last. */
  reason?: string;
}

/** A piece of work as the server's queue in memory holds it and every open page sees it. */
export interface ProcessingQueueTask {
  id: string;
  type: TaskType;
  folder: string;
  /** Full paths, or names in the folder. */
  files: string[];
  options: Record<string, unknown>;
  status: QueueTaskStatus;
  createdAt: number;
  /** The job ("job-") or the page's split of a large request ("bg-") that it is a part of. */
  batchGroup?: string;
  batchGroupTotal?: number;
  /** Only when it mirrors a step of a job. */
  stepId?: string;
  /** Leads to the history of a submission, also for a page that was too late to watch it run. */
  runId?: string;
  currentFile?: string;
  error?: string;
  leftBehind?: LeftBehind;
}

interface AiRequest {
  files: readonly string[];
  batchGroupTotal?: number;
}

/** For a few photos, which do not wait for a whole shoot. */
export function isShortRequest({ files, batchGroupTotal = files.length }: AiRequest): boolean {
  return batchGroupTotal <= AI_SUB_BATCH_SIZE;
}

export interface QueueFrame {
  type: 'queue:snapshot' | 'queue:changed';
  tasks: ProcessingQueueTask[];
}
