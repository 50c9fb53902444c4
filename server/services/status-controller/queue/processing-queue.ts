import { resolve } from 'node:path';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { holdsType, isTerminal, type TaskType } from '../../../../common/jobs/jobs';
import type { ProcessingQueueTask, QueueTaskStatus } from '../../../../common/jobs/queue';
import { submitFileKey } from '../../../../common/jobs/submit-file-key';
import { normalizePath } from '../../../../common/paths';
import { debugLog } from '../../../lib/logger/debug-log';
import { announceChange } from './queue-news';
import {
  allRecords,
  append,
  drop,
  firstRecord,
  keepFiles,
  recordOf,
  replaceFiles,
  type TaskRecord,
} from './task-list';
import { isRequested, wantedTextsOf } from './text-requests';
import { endWithStoppedAi, leaveBehind, waitsForAi } from './waiting-submissions';

/*
 * The one list of AI and submission work that every open page sees. It records what the pages, the job coordinator
 * and the runs tell it, and guards the two changes they race for, claiming and removing. All that it decides is what
 * may go on when AI work has ended.
 */

export { addQueueSubscriber } from './queue-news';

type NewTask = Pick<ProcessingQueueTask, 'type' | 'folder'> &
  Partial<
    Pick<
      ProcessingQueueTask,
      'files' | 'options' | 'status' | 'batchGroup' | 'batchGroupTotal' | 'stepId' | 'leftBehind'
    >
  > & { askedAt?: number };

let counter = 0;
/** When a page last read the list, and so learned which files had been left behind. */
let lastReadAt = 0;

/**
 * An AI task of a page loses the files for which a page has asked as much before. With none left it comes back "done"
 * and is not added.
 */
export function addTask({
  files: asked = [],
  options = {},
  status = 'queued',
  askedAt = Date.now(),
  ...rest
}: NewTask): ProcessingQueueTask {
  const { type, folder, stepId } = rest;
  const isNew = (key: string) => type !== 'ai' || stepId || !isRequested(key, wantedTextsOf(options));
  const entries = asked
    .map((file) => ({ file, key: submitFileKey(folder, file) }))
    .filter(({ key }) => isNew(key));
  const files = entries.map(({ file }) => file);
  const createdAt = Date.now();
  const id = `sq-${createdAt}-${++counter}`;
  const task: ProcessingQueueTask = { id, ...rest, files, options, status, createdAt };
  if (files.length < asked.length) {
    debugLog('jobs', `addTask: ${asked.length - files.length} of ${asked.length} files are already active`);
    if (files.length === 0) return { ...task, status: 'done' };
  }
  // New work clears away the finished cards of its type, when none of that type is unfinished. Some of them stay:
  // those of its own batch, and of one whose AI work is not over, are the progress of that batch. Those that name
  // files which were left behind stay until a page has read them, and go only for work that was asked for after that
  // loss.
  if (!isTerminal(status) && !firstRecord((other) => other.type === type && !isTerminal(other.status))) {
    const isOver = ({ task: { batchGroup, leftBehind, createdAt: at }, lostAt = at }: TaskRecord) =>
      (!batchGroup || (batchGroup !== rest.batchGroup && !hasAiWorkLeft(batchGroup))) &&
      (!leftBehind || (lostAt <= askedAt && lostAt < lastReadAt));
    for (const record of allRecords()) if (record.task.type === type && isOver(record)) drop(record);
  }
  const keys = entries.map(({ key }) => key);
  append(task, keys);
  announceChange(folder);
  return { ...task };
}

export function removeTask(id: string): boolean {
  const record = recordOf(id);
  if (!record || holdsType(record.task.status)) return false;
  const { type, folder, status } = record.task;
  drop(record);
  debugLog('jobs', `removeTask: ${id} (type=${type}, folder=${folder}, status=${status})`);
  announceChange(folder);
  return true;
}

/**
 * Of all who claim a queued task exactly one wins, and nobody while another task holds its type, or while the AI
 * has yet to describe what it would send.
 */
export function claimTask(id: string): boolean {
  const record = recordOf(id);
  if (record?.task.status !== 'queued' || holderOf(record.task.type) || waitsForAi(record)) return false;
  return updateTaskStatus(id, 'running');
}

/**
 * Sets any status. Only a Stop that comes too late changes nothing: else a task that is over would hold its type again,
 * in place of the one that runs. When AI work fails, all of its files count as `undescribed`, unless it says which.
 */
export function updateTaskStatus(
  id: string,
  status: QueueTaskStatus,
  error?: string,
  undescribed?: readonly string[],
): boolean {
  const record = recordOf(id);
  if (!record) return false;
  if (status === 'stopping' && isTerminal(record.task.status)) return true;
  const failed = undescribed?.map(normalizePath) ?? (status === 'error' ? record.keys : []);
  setStatus(record, status, error, failed);
  return true;
}

/** `failedKeys` are the files of an AI task that got no texts. */
function setStatus(
  record: TaskRecord,
  status: QueueTaskStatus,
  error: string | undefined,
  failedKeys: readonly string[],
): void {
  const { task } = record;
  const before = task.status;
  task.status = status;
  if (error) task.error = error;
  announceChange(task.folder);
  if (task.type !== 'ai') return;
  const isItsEnd = !isTerminal(before) && isTerminal(status);
  // The submissions that wait for this AI work end as soon as Stop is pressed. Its run may take a while to end, and
  // what the user asks for in the meantime was not stopped.
  if (status === 'stopping' || (status === 'stopped' && isItsEnd && before !== 'stopping'))
    endWithStoppedAi(record);
  else if (status !== 'stopped' && isItsEnd) leaveBehind(record, failedKeys, error);
}

interface RunEnding {
  /** Somebody asked for this end, whether or not through the task. */
  stopped?: boolean;
  /** The files that an AI run has left without texts. When it failed and does not say, that is all of them. */
  undescribed?: readonly string[];
}

/**
 * A run's last word to the queue; it comes before its report to the coordinator. The run of a step never ends the
 * task of a page: that was claimed and not started, and would be called done with none of its files worked on.
 */
export function onTaskFinished(
  type: TaskType,
  error?: string,
  stepId?: string,
  { stopped, undescribed }: RunEnding = {},
): void {
  const record = firstRecord((task) => task.type === type && holdsType(task.status));
  if (!record || (stepId && !record.task.stepId)) {
    announceChange();
    return;
  }
  const { task, keys } = record;
  delete task.error;
  const withoutError = stopped || task.status === 'stopping' ? 'stopped' : 'done';
  const failed = undescribed?.map(normalizePath) ?? (error ? keys : []);
  setStatus(record, error ? 'error' : withoutError, error, failed);
}

export function setRunId(type: TaskType, runId: string): void {
  const task = holderOf(type);
  if (task) task.runId = runId;
}

export function setCurrentFile(type: TaskType, file: string): void {
  const task = runningRecord(type)?.task;
  if (!task) return;
  task.currentFile = file;
  announceChange(task.folder);
}

export function markFileCompleted(type: TaskType, file: string): void {
  const record = runningRecord(type);
  if (!record) return;
  record.completedFiles.add(submitFileKey(record.task.folder, file));
  announceChange(record.task.folder);
}

/** Removes the runs that broke off, once the agency has all their files. Nobody knows what was in a whole folder. */
export function forgetErrorsOf(agency: TrackedAgency, hasAll: (paths: string[]) => boolean): void {
  for (const record of allRecords()) {
    const { type, status, folder, files, leftBehind } = record.task;
    if (type !== agency || status !== 'error' || leftBehind || files.length === 0) continue;
    // The system's own spelling, which the keys of a record are not.
    if (!hasAll(files.map((file) => resolve(folder, file)))) continue;
    drop(record);
    announceChange(folder);
  }
}

/** Removes all tasks that are over, and tells how many. */
export function clearFinished(): number {
  const finished = allRecords().filter(({ task }) => isTerminal(task.status));
  for (const record of finished) {
    drop(record);
    announceChange(record.task.folder);
  }
  const ids = finished.map(({ task }) => task.id);
  if (ids.length > 0) debugLog('jobs', `clearFinished: removed ${ids.length} (${ids.join(', ')})`);
  return ids.length;
}

/** Copies, oldest first; with `fits` only of those that do. */
export function listTasks(fits?: (task: Readonly<ProcessingQueueTask>) => boolean): ProcessingQueueTask[] {
  const tasks = allRecords().map(({ task }) => task);
  return (fits ? tasks.filter(fits) : tasks).map((task) => ({ ...task }));
}

/** For a page, which shows what cards tell. */
export function readTasks(): ProcessingQueueTask[] {
  lastReadAt = Date.now();
  return listTasks();
}

export function getTask(id: string): ProcessingQueueTask | undefined {
  const task = recordOf(id)?.task;
  return task && { ...task };
}

type Place = Pick<ProcessingQueueTask, 'folder' | 'files'>;

/** Unfinished tasks follow what has moved or is gone. `follow` is asked only for those that it concerns. */
export function repointTasks(hasLeft: (key: string) => boolean, follow: (place: Place) => Place): void {
  for (const record of allRecords()) {
    const { task, keys } = record;
    if (isTerminal(task.status)) continue;
    // A task without files stands for its whole folder.
    const places = keys.length > 0 ? keys : [normalizePath(task.folder)];
    if (!places.some(hasLeft)) continue;
    const { folder, files } = follow(task);
    replaceFiles(record, folder, files);
    announceChange(folder);
  }
}

/** Leaves a waiting task only these of its files. */
export function shortenTask(id: string, files: readonly string[]): void {
  const record = recordOf(id);
  if (!record) return;
  const left = new Set(files);
  keepFiles(record, (file) => left.has(file));
  announceChange(record.task.folder);
}

/** Then more of the batch may follow. */
function hasAiWorkLeft(batchGroup: string): boolean {
  return Boolean(
    firstRecord((task) => task.type === 'ai' && task.batchGroup === batchGroup && !isTerminal(task.status)),
  );
}

function holderOf(type: TaskType): ProcessingQueueTask | undefined {
  return firstRecord((task) => task.type === type && holdsType(task.status))?.task;
}

function runningRecord(type: TaskType) {
  return firstRecord((task) => task.type === type && task.status === 'running');
}
