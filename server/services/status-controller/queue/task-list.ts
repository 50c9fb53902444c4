import type { ProcessingQueueTask } from '../../../../common/jobs/queue';
import { submitFileKey } from '../../../../common/jobs/submit-file-key';

/* Where the queue keeps its tasks: in their order, by id and by file. A restart empties it. */

export interface TaskRecord {
  task: ProcessingQueueTask;
  /** The path key of each of its files. */
  keys: string[];
  /** The keys of the files that its run has finished. */
  completedFiles: Set<string>;
  /** When it has lost files while it waited. */
  lostAt?: number;
}

const records = new Map<string, TaskRecord>();
const holders = new Map<string, TaskRecord[]>();

/** Oldest first. */
export function allRecords(): TaskRecord[] {
  return [...records.values()];
}

export function recordOf(id: string): TaskRecord | undefined {
  return records.get(id);
}

export function firstRecord(fits: (task: ProcessingQueueTask) => boolean): TaskRecord | undefined {
  for (const record of records.values()) if (fits(record.task)) return record;
  return undefined;
}

/** The tasks that name a file, oldest first. */
export function holdersOf(key: string): readonly TaskRecord[] {
  return holders.get(key) ?? [];
}

export function append(task: ProcessingQueueTask, keys: string[]): void {
  const record = { task, keys, completedFiles: new Set<string>() };
  records.set(task.id, record);
  index(record);
}

export function drop(record: TaskRecord): void {
  records.delete(record.task.id);
  unindex(record);
}

/** Gives a task the new places of its files, one for each that it had. */
export function replaceFiles(record: TaskRecord, folder: string, files: string[]): void {
  const { task, keys: before, completedFiles } = record;
  const current = task.currentFile ? before.indexOf(submitFileKey(task.folder, task.currentFile)) : -1;
  unindex(record);
  Object.assign(task, { folder, files }, current >= 0 && { currentFile: files[current] });
  record.keys = files.map((file) => submitFileKey(folder, file));
  record.completedFiles = new Set(record.keys.filter((_, at) => completedFiles.has(before[at]!)));
  index(record);
}

/** The others leave the task, which stays where it is among the holders of those that it keeps. */
export function keepFiles(record: TaskRecord, fits: (file: string, at: number) => boolean): void {
  const { task, keys } = record;
  const areKept = task.files.map(fits);
  record.keys = keys.filter((_, at) => !areKept[at]);
  unindex(record);
  record.keys = keys.filter((_, at) => areKept[at]);
  task.files = task.files.filter((_, at) => areKept[at]);
}

function index(record: TaskRecord): void {
  for (const key of record.keys) {
    const others = holders.get(key);
    if (others) others.push(record);
    else holders.set(key, [record]);
  }
}

function unindex(record: TaskRecord): void {
  for (const key of record.keys) {
    const others = holdersOf(key).filter((holder) => holder !== record);
    if (others.length > 0) holders.set(key, others);
    else holders.delete(key);
  }
}
