import type { AiRecognitionResult } from '../../../common/ai/recognition';
import { holdsType, isTerminal, type TaskType } from '../../../common/jobs/jobs';
import type { LeftBehind, QueueTaskStatus } from '../../../common/jobs/queue';
import { isAbsoluteEntry, submitFileKey } from '../../../common/jobs/submit-file-key';
import type { ChosenFiles } from '../../../common/library/file-numbers';
import { normalizePath } from '../../../common/paths';

/** "waiting-ai" is the page's own: the server keeps such a task as "queued". */
export type ProcessingTaskStatus = QueueTaskStatus | 'waiting-ai';

export interface RunCounts {
  attempted: number;
  succeeded: number;
  failed: number;
  deferred: number;
  /** Those of the deferred that the history does not know. */
  incomplete?: number;
}

export type PipelineOptions = {
  dryRun?: boolean;
  headless?: boolean;
  force?: boolean;
  keywordsOverride?: string;
  /** The AI leaves what somebody has written. */
  onlyMissing?: boolean;
};

/** A piece of AI or submission work. It is replaced as a whole on every change. */
export interface ProcessingTask extends ChosenFiles {
  /** "pt-…" until the server has given it its own. */
  id: string;
  type: TaskType;
  folder: string;
  /** Full paths, or names in the folder. For an agency, none means the whole folder. */
  files: string[];
  pipelineOptions: PipelineOptions;
  status: ProcessingTaskStatus;
  logs: string[];
  /** The run of equal file errors that the log ends with. */
  logRepeat?: { reason: string; more: number; line: string };
  /** The job ("job-") or the large AI request ("bg-") that it is a part of. */
  batchGroup?: string;
  batchGroupTotal?: number;
  runId?: string;
  aiCompleted?: number;
  aiTotal?: number;
  avgTimeMs?: number;
  currentFile?: string;
  latestResult?: AiRecognitionResult | null;
  latestFileName?: string;
  summary?: string;
  submittedCount?: number;
  runCounts?: RunCounts;
  /** What its run asks its user to do at the agency. */
  advice?: string;
  error?: string;
  leftBehind?: LeftBehind;
  stoppingStartedAt?: number | null;
  /** Called once when it is over; never when it is removed before. */
  onEnded?: (task: ProcessingTask) => void;
}

type WithStatus = { status: ProcessingTaskStatus };
type Place = Pick<ProcessingTask, 'folder' | 'files'>;

export const isFinished = ({ status }: WithStatus) => status !== 'waiting-ai' && isTerminal(status);
/** Running or stopping: no other task of its type may start. */
export const isUnderWay = ({ status }: WithStatus) => status !== 'waiting-ai' && holdsType(status);
export const isWaiting = ({ status }: WithStatus) => status === 'queued' || status === 'waiting-ai';

/** The step of a job: the server starts it, the page only follows. */
export const isCoordinatorManaged = ({ batchGroup }: ProcessingTask) =>
  Boolean(batchGroup?.startsWith('job-'));
export const isServerKnown = ({ id }: ProcessingTask) => !id.startsWith('pt-');

export function fullPathsOf({ folder, files }: Place): string[] {
  const base = folder.replace(/[\\/]+$/, '');
  return files.map((file) => (isAbsoluteEntry(file) ? file : `${base}/${file}`));
}

// A task is replaced with every step of progress, but keeps its list of files.
const knownKeys = new WeakMap<string[], ReadonlySet<string>>();

export function pathKeysOf({ folder, files }: Place): ReadonlySet<string> {
  const keys = knownKeys.get(files) ?? new Set(files.map((file) => submitFileKey(folder, file)));
  knownKeys.set(files, keys);
  return keys;
}

const knownFolders = new WeakMap<string[], readonly string[]>();

/** A task names one folder, but files that a search has found may lie in many. */
export function foldersOf({ folder, files }: Place): string[] {
  const ofFiles = knownFolders.get(files) ?? [...new Set(files.filter(isAbsoluteEntry).map(folderPartOf))];
  knownFolders.set(files, ofFiles);
  return [folder, ...ofFiles].filter(Boolean);
}

/** Whether a submission would send what an AI task has yet to describe. */
export function tasksOverlap(submission: Place, ai: Place): boolean {
  const aiFolder = normalizePath(ai.folder);
  if (submission.files.length === 0) return normalizePath(submission.folder) === aiFolder;
  const keys = pathKeysOf(submission);
  if (ai.files.length > 0) return [...pathKeysOf(ai)].some((key) => keys.has(key));
  return [...keys].some((key) => folderPartOf(key) === aiFolder);
}

/** With "/" for every separator; empty for a bare name. */
export function folderPartOf(path: string): string {
  const slashed = path.replaceAll('\\', '/');
  return slashed.slice(0, Math.max(0, slashed.lastIndexOf('/')));
}
