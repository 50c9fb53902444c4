import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { TaskType } from '../../../common/jobs/jobs';
import type { ChosenFiles } from '../../../common/library/file-numbers';
import { getClientLogger } from '../../lib/client/client-log';
import { patchQueueTaskStatus, removeQueueTask, type TaskEnd } from '../../lib/jobs/queue';
import { createStore } from '../../lib/view/store';
import { IDLE_PIPELINE, type PipelineRunState } from './agency/pipeline-state';
import type { AiRunSummary } from './ai/run-summary';
import { isServerKnown, isUnderWay, type ProcessingTask } from './task';

export type PipelineStates = Record<TrackedAgency, PipelineRunState>;

interface TaskState {
  /** In the order in which they came. */
  tasks: readonly ProcessingTask[];
  pipelines: PipelineStates;
  aiRunSummary: (AiRunSummary & ChosenFiles & { folder: string }) | null;
}

/** The page's one list of work. It lies outside React, so no number of mountings can start anything twice. */
export const taskStore = createStore<TaskState>({
  tasks: [],
  pipelines: { adobe: IDLE_PIPELINE, shutterstock: IDLE_PIPELINE, getty: IDLE_PIPELINE },
  aiRunSummary: null,
});

export const jobsLog = getClientLogger('jobs');
export const logStep = (line: string, op = 'coordinator') => jobsLog.debug(line, { op });

export const allTasks = () => taskStore.get().tasks;
export const findTask = (id: string) => allTasks().find((task) => task.id === id);
export const taskUnderWay = (type: TaskType) =>
  allTasks().find((task) => task.type === type && isUnderWay(task));

/** Computes once for each state of the list, however often it is asked: with Auto there may be a thousand tasks. */
export function ofAllTasks<Value>(pick: (tasks: readonly ProcessingTask[]) => Value): () => Value {
  let known: { tasks: readonly ProcessingTask[]; value: Value } | undefined;
  return () => {
    const tasks = allTasks();
    if (known?.tasks !== tasks) known = { tasks, value: pick(tasks) };
    return known.value;
  };
}

let localIds = 0;
export const nextLocalTaskId = () => `pt-${++localIds}`;
export const nextBatchGroup = () => `bg-${Date.now()}-${++localIds}`;

/** Jobs that this page has posted. A submission that follows on AI work may be over minutes later, in a moment. */
export const ownJobs = new Set<string>();

export function appendTasks(added: readonly ProcessingTask[]): void {
  if (added.length > 0) taskStore.set({ tasks: [...allTasks(), ...added] });
}

/** The change is made of the task as it is now. Nothing happens for one that has gone, or without a change. */
export function updateTask(
  id: string,
  change: (task: ProcessingTask) => Partial<ProcessingTask> | false,
): void {
  const task = findTask(id);
  const changes = task && change(task);
  if (changes)
    taskStore.set({ tasks: allTasks().map((one) => (one === task ? { ...task, ...changes } : one)) });
}

/** From this page only. */
export function forgetTasks(fits: (task: ProcessingTask) => boolean): ProcessingTask[] {
  const gone = allTasks().filter(fits);
  if (gone.length > 0) taskStore.set({ tasks: allTasks().filter((task) => !fits(task)) });
  return gone;
}

/**
 * How the tasks ended that were given up, by their ids. The server may just be registering such a task, or giving it
 * to this page. It is told of the end after its answer, by `deleteLateRow` or `endClaimed`.
 */
const earlyEnds = new Map<string, TaskEnd>();

/** From the server's queue too. With an `end` they are given up, and hold back what waits for them. */
export function deleteTasks(fits: (task: ProcessingTask) => boolean, end?: TaskEnd): ProcessingTask[] {
  const gone = forgetTasks(fits);
  for (const task of gone) {
    if (end) earlyEnds.set(task.id, end);
    if (isServerKnown(task)) void changingQueue(removeQueueTask(task.id, end));
  }
  return gone;
}

/** For the row of a task that has left the list before it had one. */
export async function deleteLateRow(taskId: string, rowId: string): Promise<void> {
  const end = earlyEnds.get(taskId);
  earlyEnds.delete(taskId);
  await removeQueueTask(rowId, end);
}

/** For a task that has left the list while it was being claimed. The server does not delete what is claimed. */
export async function endClaimed(id: string): Promise<void> {
  const end = earlyEnds.get(id) ?? 'stopped';
  earlyEnds.delete(id);
  await patchQueueTaskStatus(id, end);
  await removeQueueTask(id);
}

/** No run will end the row of a task that could not start, and it would keep every other of its type waiting. */
export function failStart(id: string, error: string): void {
  updateTask(id, () => ({ status: 'error', error, stoppingStartedAt: null }));
  void patchQueueTaskStatus(id, 'error');
}

const queueChanges = { begun: 0, ended: 0 };

/** For work that adds or removes a row. Meanwhile, a row that the page does not list may be just that one. */
export async function changingQueue(work: Promise<void>): Promise<void> {
  queueChanges.begun++;
  await work.finally(() => queueChanges.ended++);
}

/** The answer tells whether this page has been changing the queue at any time since the call. */
export function watchQueueChanges(): () => boolean {
  const { ended } = queueChanges;
  return () => queueChanges.begun > ended;
}

/** Paths are full paths. */
export interface TaskObserver {
  onAiFileProcessing?(path: string): void;
  onAiFileCompleted?(path: string, metadataComplete?: boolean): void;
  onAiBatchDone?(): void;
  onSubmissionDone?(): void;
}

const observers = new Set<TaskObserver>();

export function observeTasks(observer: TaskObserver): () => void {
  observers.add(observer);
  return () => void observers.delete(observer);
}

export function tellObservers(tell: (observer: TaskObserver) => void): void {
  observers.forEach(tell);
}
