import { t } from 'i18next';
import { groupBy } from '../../../common/group-by';
import { TASK_TYPES, type TaskType } from '../../../common/jobs/jobs';
import { AI_SUB_BATCH_SIZE, isShortRequest } from '../../../common/jobs/queue';
import type { ChosenFiles } from '../../../common/library/file-numbers';
import { describeServerError, ServerError } from '../../lib/client/api';
import { numbersAmong } from '../../lib/files/numbers';
import { fileNameOf } from '../../lib/files/paths';
import { claimQueueTask, serverAddTask } from '../../lib/jobs/queue';
import { notify } from '../../lib/shell/toast';
import { busyBackoff, runAgencyTask } from './agency/agency-tasks';
import { dismissRunSummary, runAiTask } from './ai/ai-tasks';
import type { AiFailure } from './ai/run-summary';
import {
  isCoordinatorManaged,
  isFinished,
  isServerKnown,
  isWaiting,
  type PipelineOptions,
  type ProcessingTask,
  tasksOverlap,
} from './task';
import { appendTaskLog } from './task-log';
import {
  allTasks,
  appendTasks,
  changingQueue,
  deleteLateRow,
  endClaimed,
  findTask,
  forgetTasks,
  logStep,
  nextBatchGroup,
  nextLocalTaskId,
  taskStore,
  taskUnderWay,
  updateTask,
} from './task-store';

/* How a task comes into the list and gets its turn. Every open page may try; the server's claim decides. */

export interface AddTaskOptions extends PipelineOptions, ChosenFiles, Pick<ProcessingTask, 'onEnded'> {
  files?: readonly string[];
  /** Of AI work that was offered for another try: if the model is still away, no question of the page tells so. */
  isRetry?: boolean;
}

/** From the claim until the end of the run's stream. */
const typesBeingStarted = new Set<TaskType>();
/** Their claim was refused. They are not claimed again before the queue has been read. */
export const refusedClaims = new Set<string>();
/** Tasks that another page runs, or seems to: the server's word on them holds. */
export const runElsewhere = new Set<string>();
/** Tasks whose run this page is reading. */
export const attended = new Set<string>();

/** Resolves, once the server has been told, to the ids of the tasks that it does not know. */
export async function addTask(
  type: TaskType,
  folder: string,
  options: AddTaskOptions = {},
): Promise<string[]> {
  const { files = [], numbers, onEnded, isRetry } = options;
  const { dryRun, headless, force, keywordsOverride, onlyMissing } = options;
  logStep(`useProcessingTasks.addTask: type=${type} folder=${folder} files=${files.length}`);
  const isSplit = type === 'ai' && files.length > AI_SUB_BATCH_SIZE;
  const group = (isSplit || isRetry) && { batchGroup: nextBatchGroup(), batchGroupTotal: files.length };
  const tasks = (isSplit ? slicesOf(files) : [[...files]]).map(
    (slice): ProcessingTask => ({
      id: nextLocalTaskId(),
      type,
      folder,
      files: slice,
      numbers,
      pipelineOptions: { dryRun, headless, force, keywordsOverride, onlyMissing },
      status: 'queued',
      logs: [],
      onEnded,
      ...group,
    }),
  );
  appendTasks(tasks);
  await Promise.all(tasks.map((task) => changingQueue(register(task))));
  // The others have got those of their rows.
  return tasks.map(({ id }) => id);
}

/**
 * Queues the files of the summary that failed through no fault of their own, with the options that they had, a request
 * for each folder and set of options. Those that were not tried come first: a few that always fail end a run.
 */
export function retryRedoable(): void {
  const summary = taskStore.get().aiRunSummary;
  if (!summary) return;
  const { redoable, numbers } = summary;
  const untried = redoable.filter(({ text }) => !text);
  const failures = new Map([...untried, ...redoable].map((failure) => [failure.path, failure]));
  const folderOf = ({ path }: AiFailure) => path.replace(/[\\/]?[^\\/]*$/, '') || summary.folder;
  dismissRunSummary();
  const requestOf = (failure: AiFailure) => JSON.stringify([folderOf(failure), failure.options]);
  for (const [, group] of groupBy([...failures.values()], requestOf)) {
    const files = group.map(({ path }) => path);
    addTask('ai', folderOf(group[0]!), { ...group[0]!.options, files, numbers, isRetry: true });
  }
}

/** Starts the next task of every type that is free. A submission waits for the AI work on its files. */
export function promote(): void {
  putShortAiWorkFirst();
  const aiWork = allTasks().filter((task) => task.type === 'ai' && !isFinished(task));
  const waitsForAi = (task: ProcessingTask) =>
    task.type !== 'ai' && aiWork.some((ai) => tasksOverlap(task, ai));
  for (const task of allTasks()) {
    if (task.status === 'waiting-ai' && !waitsForAi(task)) updateTask(task.id, () => ({ status: 'queued' }));
  }
  for (const type of TASK_TYPES) {
    if (taskUnderWay(type)) continue;
    const next = allTasks().find(
      (task) =>
        task.type === type && task.status === 'queued' && isServerKnown(task) && !isCoordinatorManaged(task),
    );
    if (!next || refusedClaims.has(next.id)) continue;
    if (waitsForAi(next)) {
      logStep(`auto-promote: ${type} ${next.id} → waiting-ai (AI overlap)`);
      updateTask(next.id, () => ({ status: 'waiting-ai' }));
    } else if (!typesBeingStarted.has(type) && (type === 'ai' || !busyBackoff.holds(type))) {
      logStep(`auto-promote: starting ${type} ${next.id}`);
      typesBeingStarted.add(type);
      void startTask(next).finally(() => {
        typesBeingStarted.delete(type);
        attended.delete(next.id);
        taskStore.set({ tasks: [...allTasks()] });
      });
    }
  }
}

/**
 * A few photos do not wait for a whole shoot: they go before its parts that still wait, as on the server. They also
 * stand there in the list, for the card tells of the last.
 */
function putShortAiWorkFirst(): void {
  const tasks = allTasks();
  const at = tasks.findIndex((task) => task.type === 'ai' && isWaiting(task) && !isShortRequest(task));
  const passes = (task: ProcessingTask) => task.type === 'ai' && isShortRequest(task);
  const rest = at < 0 ? [] : tasks.slice(at);
  const [short, others] = [rest.filter(passes), rest.filter((task) => !passes(task))];
  if (short.length > 0) taskStore.set({ tasks: [...tasks.slice(0, at), ...short, ...others] });
}

async function startTask(queued: ProcessingTask): Promise<void> {
  const { id, type } = queued;
  const claim = await claimQueueTask(id);
  if (claim.outcome !== 'won') {
    // Without an answer nobody knows what the server would have let go. The next look at the queue tells.
    refusedClaims.add(id);
    if (claim.outcome === 'refused') runElsewhere.add(id);
    return;
  }
  if (!findTask(id)) {
    await changingQueue(endClaimed(id));
    return;
  }
  const { folder, files, leftBehind } = claim.task ?? queued;
  const task = { ...queued, folder, files };
  logStep(`startTask: ${type} ${id} folder=${folder} files=${files.length}`);
  runElsewhere.delete(id);
  attended.add(id);
  updateTask(id, ({ logs }) => ({
    ...{ folder, files, leftBehind },
    status: 'running',
    logs: appendTaskLog(logs, `Starting: ${fileNameOf(folder)}`),
  }));
  await (type === 'ai' ? runAiTask(task) : runAgencyTask(type, task));
}

/** Whether the claim of a task may be on its way, so that a "running" on the server may be this page's own doing. */
export const isBeingStarted = ({ type, status }: ProcessingTask) =>
  status === 'queued' && typesBeingStarted.has(type);

async function register(task: ProcessingTask): Promise<void> {
  const { id, type, folder, files, pipelineOptions: options, batchGroup, batchGroupTotal } = task;
  const numbers = numbersAmong(files, task.numbers);
  const row = await serverAddTask({ type, folder, files, numbers, options, batchGroup, batchGroupTotal });
  if (row instanceof ServerError) {
    forgetTasks((other) => other.id === id);
    notify.error(describeServerError(row, t));
    return;
  }
  if (!row) return;
  if (!findTask(id)) await deleteLateRow(id, row.id);
  // A row that is over at once was not kept: other AI tasks hold all of its files.
  else if (findTask(row.id) || isFinished(row)) forgetTasks((other) => other.id === id);
  else updateTask(id, () => ({ id: row.id, files: row.files }));
}

function slicesOf(files: readonly string[]): string[][] {
  return Array.from({ length: Math.ceil(files.length / AI_SUB_BATCH_SIZE) }, (_, at) =>
    files.slice(at * AI_SUB_BATCH_SIZE, (at + 1) * AI_SUB_BATCH_SIZE),
  );
}
