import { t } from 'i18next';
import type { BatchProgress } from '../../../../common/ai/batch';
import { preflightFailureText, readableAiError } from '../../../lib/ai/messages';
import { fileNameOf } from '../../../lib/files/paths';
import { fetchQueueTasks } from '../../../lib/jobs/queue';
import {
  fetchAiBatchStatus,
  isBatch,
  openAiBatch,
  openAiBatchEvents,
  readAiBatchStream,
} from '../../../lib/jobs/runs';
import { folderPartOf, fullPathsOf, isCoordinatorManaged, isServerKnown, type ProcessingTask } from '../task';
import { appendTaskLog, formatElapsed } from '../task-log';
import {
  allTasks,
  deleteTasks,
  failStart,
  findTask,
  forgetTasks,
  logStep,
  ownJobs,
  taskStore,
  tellObservers,
  updateTask,
} from '../task-store';
import {
  type AiFailure,
  type AiRunFailures,
  type AiRunSummary,
  joinSummaries,
  noFailures,
  recordFailure,
  recordUnprocessed,
  summarizeAiRun,
  withoutFiles,
} from './run-summary';

/* An AI task is one batch of the server. The page reads the stream of one batch at a time. */

const TIMED_FILES = 10;
/** A file that is done this fast was replayed, not worked on. */
const REPLAYED_MS = 100;
const NOTABLE_MS = 500;

let stream: AbortController | undefined;
const records = new Map<string, AiRunFailures>();
/**
 * The files that were offered for another try in summaries that the user has dismissed, with the code of their
 * failure. Auto tries them again by itself, and shows no new summary while they fail for the same reason. For another
 * reason it does: when the line is back, the account may be out of money.
 */
const knownToWait = new Map<string, string | undefined>();
/** Why the last batch that was refused at its start could not run. */
let refusal: string | undefined;

const log = (line: string) => logStep(line, 'ai-batch');
const groupKeyOf = ({ batchGroup, id }: ProcessingTask) => batchGroup ?? `single-${id}`;

interface Batch {
  task: ProcessingTask;
  /** Started by somebody else. */
  isFollowed: boolean;
  startedAt: number;
  total: number;
  /** Several servers finish their files in any order. */
  completed: Set<string>;
  failed: Set<string>;
  lastError: string;
  fileStarts: Map<string, number>;
  lastCompletedAt: number;
  /** Of the last photos: how long after the one before it was done. */
  intervals: number[];
  /** Why the rest of its group is not to be tried: the server's code for it, or a text. */
  stopReason: string | null;
  /** By somebody, on another page. */
  isStopped: boolean;
}

export function abortAiStream(): void {
  stream?.abort();
  stream = undefined;
}

/** Resolves when the batch is over. */
export async function runAiTask(task: ProcessingTask): Promise<void> {
  abortAiStream();
  const own = new AbortController();
  stream = own;
  const batch = newBatch(task, false);
  let hasBegun = false;
  try {
    log(`POST /api/ai/batch — ${task.files.length} files`);
    const { keywordsOverride, onlyMissing } = task.pipelineOptions;
    const { ok, status, body } = await openAiBatch(
      { paths: fullPathsOf(task), keywordsOverride, onlyMissing },
      own.signal,
    );
    if (!ok || !body)
      throw new Error(status === 409 ? 'AI batch already running' : `Start failed (${status})`);
    hasBegun = true;
    log('POST /api/ai/batch — SSE stream connected');
    await readBatch(batch, body, own.signal);
  } catch (cause) {
    if (own.signal.aborted) return;
    const error = (cause instanceof Error && cause.message) || 'Batch failed';
    // The batch goes on without its stream, which also breaks at a reload. Taken for over, it would let the
    // submissions that wait for it go out without their texts. The queue tells how it ends.
    if (hasBegun) updateTask(task.id, ({ logs }) => ({ logs: appendTaskLog(logs, `✗ ${error}`) }));
    else {
      log(`POST /api/ai/batch FAILED: ${error}`);
      failStart(task.id, error);
    }
  } finally {
    if (stream === own) stream = undefined;
    endBatch(batch);
  }
}

/** Follows a batch that was started elsewhere, from its first event. Does nothing while another is being read. */
export async function followAiBatchEvents(task: ProcessingTask): Promise<void> {
  // A task is claimed before its batch begins. Until then the events would be those of the last one.
  if (isServerKnown(task) && !isBatch(await fetchAiBatchStatus())) return;
  if (stream || findTask(task.id)?.status !== 'running') return;
  const own = new AbortController();
  stream = own;
  const batch = newBatch(task, true);
  try {
    const { ok, body } = await openAiBatchEvents(own.signal);
    if (ok && body) await readBatch(batch, body, own.signal);
  } catch {
    // The queue tells how it ended.
  }
  if (stream === own) stream = undefined;
  // Without a row on the server, nothing else would ever end it.
  if (!isServerKnown(task))
    updateTask(task.id, ({ status }) => status === 'running' && { status: 'stopped' });
  endBatch(batch);
}

function newBatch(task: ProcessingTask, isFollowed: boolean): Batch {
  return {
    task,
    isFollowed,
    startedAt: Date.now(),
    total: task.aiTotal ?? task.files.length,
    completed: new Set(),
    failed: new Set(),
    lastError: '',
    fileStarts: new Map(),
    lastCompletedAt: 0,
    intervals: [],
    stopReason: null,
    isStopped: false,
  };
}

async function readBatch(batch: Batch, body: ReadableStream<Uint8Array>, signal: AbortSignal): Promise<void> {
  await readAiBatchStream(body.getReader(), signal, (event) => applyEvent(batch, event));
  if (signal.aborted) return;
  const completed = batch.completed.size;
  const elapsed = Date.now() - batch.startedAt;
  const average = completed > 1 ? `, avg ${formatElapsed(elapsed / completed)}/img` : '';
  const line = `Batch complete (${completed} files) — ${formatElapsed(elapsed)}${average}`;
  const failed = [...batch.failed].filter((path) => !batch.completed.has(path)).length;
  const allFailed = completed === 0 && failed > 0 && batch.stopReason === null && !batch.isStopped;
  // The queue may have told of the end a moment before the stream.
  updateTask(
    batch.task.id,
    ({ status, logs, runCounts }) =>
      (status === 'running' || status === 'done' || (status === 'error' && allFailed && !runCounts)) && {
        ...(allFailed
          ? { status: 'error', error: readableAiError(batch.lastError) }
          : { status: batch.isStopped ? 'stopped' : 'done' }),
        summary: `${completed} / ${batch.total} files processed`,
        runCounts: { attempted: batch.total, succeeded: completed, failed, deferred: 0 },
        logs: batch.isFollowed ? logs : appendTaskLog(logs, line),
      },
  );
}

function applyEvent(batch: Batch, event: BatchProgress): void {
  const { task, isFollowed } = batch;
  const { currentFile: path, code } = event;
  const how = isFollowed ? ' (reconnect)' : '';
  batch.total = event.totalFiles || batch.total;
  switch (event.status) {
    case 'processing':
      batch.fileStarts.set(path, Date.now());
      tellObservers((observer) => observer.onAiFileProcessing?.(path));
      updateTask(task.id, ({ folder }) => ({
        folder: folder || folderPartOf(path),
        currentFile: fileNameOf(path),
        aiCompleted: batch.completed.size,
        aiTotal: batch.total,
      }));
      break;
    case 'completed':
      // It may have failed at first, and succeeded once the model's server was back.
      records.get(groupKeyOf(task))?.failures.delete(path);
      completeFile(batch, event);
      break;
    case 'error':
      if (path) {
        batch.failed.add(path);
        batch.lastError = event.error || 'failed';
        failFile(task, event);
      } else failBatch(batch, event.error || 'Batch failed');
      break;
    case 'preflight_failed': {
      log(`SSE preflight_failed${how} — code=${code}`);
      const reason = preflightFailureText(code, event.detail, event.error);
      refusal = reason;
      showFailure(task, reason);
      if (isCoordinatorManaged(task)) batch.stopReason = reason;
      else giveUpRequests(task, reason);
      break;
    }
    case 'batch_aborted': {
      batch.stopReason = event.stopReason ?? 'consecutive-infra-failures';
      log(`SSE batch_aborted${how} — reason=${batch.stopReason}`);
      recordUnfinished(batch);
      const isRefused = batch.stopReason === 'refused';
      showFailure(task, isRefused ? readableAiError(batch.lastError) : t('ai:runSummary.headlineStopped'));
      break;
    }
    case 'batch_done':
      batch.isStopped = Boolean(event.stopped);
      if (!isFollowed) log(`SSE batch_done — ${batch.completed.size}/${batch.total} files`);
  }
}

function failFile(task: ProcessingTask, { currentFile: path, code, error, detail }: BatchProgress): void {
  const text = readableAiError(detail || error || 'failed');
  recordFailure(recordOf(task), path, code, text);
  const line = `✗ ${fileNameOf(path)}: ${text}`;
  updateTask(task.id, ({ logs }) => ({ logs: appendTaskLog(logs, line) }));
}

/** The batch itself has failed, as when none of its servers answers. The rest of its group would fare no better. */
function failBatch(batch: Batch, error: string): void {
  batch.stopReason = readableAiError(error);
  recordUnfinished(batch);
  showFailure(batch.task, error);
}

/** All requests of pages wait for the model that cannot run, and each further try may take minutes. */
function giveUpRequests(failed: ProcessingTask, reason: string): void {
  const waits = (other: ProcessingTask) =>
    other.type === 'ai' && other.status === 'queued' && !isCoordinatorManaged(other);
  const waiting = deleteTasks(waits, 'error');
  // A small request has the page's own question tell why, and no more. A retry has none, but always a group.
  if (waiting.length === 0 && !failed.batchGroup) return;
  const tasks = [failed, ...waiting];
  for (const task of tasks) recordUnprocessed(recordOf(task), fullPathsOf(task), reason);
  for (const task of new Map(tasks.map((task) => [groupKeyOf(task), task])).values()) endWithoutBatch(task);
}

function recordUnfinished({ task, completed, stopReason }: Batch): void {
  const record = recordOf(task);
  const unfinished = fullPathsOf(task).filter((file) => !completed.has(file));
  for (const file of unfinished) {
    const failure = record.failures.get(file);
    // It would count as beyond help, but is what the servers said before they were given up.
    if (failure && !failure.code) failure.isInfra = true;
  }
  recordUnprocessed(record, unfinished, stopReason);
}

function showFailure(task: ProcessingTask, error: string): void {
  updateTask(task.id, ({ logs }) => ({ status: 'error', error, logs: appendTaskLog(logs, `✗ ${error}`) }));
}

/** For a file that has its texts by now: an unread summary names it no longer. */
export function takeFromSummary(path: string): void {
  knownToWait.delete(path);
  const { aiRunSummary } = taskStore.get();
  if (aiRunSummary) taskStore.set({ aiRunSummary: withoutFiles(aiRunSummary, new Set([path])) });
}

/** What was missing is there now. The files are still offered for another try, but without that reason. */
export function forgetRefusal(): void {
  if (!refusal) return;
  forgetTasks((task) => task.type === 'ai' && task.error === refusal && !isCoordinatorManaged(task));
  const { aiRunSummary } = taskStore.get();
  if (aiRunSummary?.stopReason === refusal)
    taskStore.set({ aiRunSummary: { ...aiRunSummary, stopReason: null } });
}

export function dismissRunSummary(): void {
  for (const { path, code } of taskStore.get().aiRunSummary?.redoable ?? []) knownToWait.set(path, code);
  taskStore.set({ aiRunSummary: null });
}

function completeFile(batch: Batch, { currentFile: path, result, metadataComplete }: BatchProgress): void {
  const now = Date.now();
  const begunAt = batch.fileStarts.get(path) ?? now;
  const duration = now - begunAt;
  batch.completed.add(path);
  takeFromSummary(path);
  if (duration > REPLAYED_MS) {
    const interval = now - Math.max(begunAt, batch.lastCompletedAt);
    batch.intervals = [...batch.intervals, interval].slice(-TIMED_FILES);
  }
  batch.lastCompletedAt = now;
  const { intervals, completed, startedAt } = batch;
  const name = fileNameOf(path);
  tellObservers((observer) => observer.onAiFileCompleted?.(path, metadataComplete));
  updateTask(batch.task.id, ({ logs }) => ({
    aiCompleted: completed.size,
    aiTotal: batch.total,
    avgTimeMs: intervals.length > 0 ? usualOf(intervals) : (now - startedAt) / completed.size,
    latestResult: result ?? null,
    latestFileName: name,
    logs: appendTaskLog(logs, `✓ ${name}${duration > NOTABLE_MS ? ` (${formatElapsed(duration)})` : ''}`),
  }));
}

/**
 * The longest counts as the next one, for the computer may have slept in it. Of two, it may be the first photo of two
 * servers.
 */
function usualOf(intervals: readonly number[]): number {
  const most = intervals.length > 2 ? intervals.toSorted((a, b) => b - a)[1]! : Infinity;
  return intervals.reduce((sum, ms) => sum + Math.min(ms, most), 0) / intervals.length;
}

/** The last batch of a request sums up all of them. A task without a group is its whole group. */
function endBatch(batch: Batch): void {
  const { task, stopReason, total } = batch;
  const key = groupKeyOf(task);
  const isStillToCome = (other: ProcessingTask) =>
    other.type === 'ai' && other.status === 'queued' && groupKeyOf(other) === key;
  const rest = stopReason !== null ? deleteTasks(isStillToCome, 'error') : [];
  if (rest.length > 0) {
    // Who is offered the rest is offered the part that has failed, too. A small request has its card alone tell.
    recordUnfinished(batch);
    recordUnprocessed(recordOf(task), rest.flatMap(fullPathsOf), stopReason);
  }
  // The next one may have been started since this one's last event.
  const goesOn = (other: ProcessingTask) =>
    isStillToCome(other) ||
    (other.type === 'ai' && other.id !== task.id && other.status === 'running' && groupKeyOf(other) === key);
  if (allTasks().some(goesOn)) return;
  // Its stream broke: it is joined again, and summed up then.
  if (findTask(task.id)?.status === 'running') return;
  tellObservers((observer) => observer.onAiBatchDone?.());
  const record = records.get(key);
  records.delete(key);
  if (record) void showSummary(record, task, task.batchGroupTotal ?? total);
}

async function showSummary(record: AiRunFailures, task: ProcessingTask, total: number): Promise<void> {
  if (record.stopReason !== null && isCoordinatorManaged(task))
    recordUnprocessed(record, await leftBehindBy(task), record.stopReason);
  const summary = summarizeAiRun(record, total);
  const isFromAuto = isCoordinatorManaged(task) && !ownJobs.has(groupKeyOf(task));
  if (!summary || (isFromAuto && saysNothingNew(summary))) return;
  const { aiRunSummary: unread } = taskStore.get();
  const numbers = { ...unread?.numbers, ...task.numbers };
  taskStore.set({ aiRunSummary: { ...joinSummaries(unread, summary), numbers, folder: task.folder } });
}

/**
 * The AI work of a long job is listed little by little, and may be given up before the page has seen all of it. By then
 * the job's submissions name every file that has got no texts.
 */
async function leftBehindBy({ batchGroup }: ProcessingTask): Promise<string[]> {
  const rows = (await fetchQueueTasks()) ?? [];
  return rows
    .filter((row) => row.batchGroup === batchGroup)
    .flatMap(({ folder, leftBehind }) => fullPathsOf({ folder, files: leftBehind?.files ?? [] }));
}

/** For a task that has waited until others had described its files. Its request may have been summed up only then. */
export const endWithoutBatch = (task: ProcessingTask) => endBatch(newBatch(task, true));

function saysNothingNew({ redoable, contentErrors }: AiRunSummary): boolean {
  const isKnown = ({ path, code }: AiFailure) => knownToWait.has(path) && knownToWait.get(path) === code;
  // Who culls the photos in another program knows what has left. A renamed one is taken once more.
  return contentErrors.every(({ code }) => code === 'file-left') && redoable.every(isKnown);
}

function recordOf(task: ProcessingTask): AiRunFailures {
  const { keywordsOverride, onlyMissing } = task.pipelineOptions;
  const options = { keywordsOverride, onlyMissing: isCoordinatorManaged(task) || onlyMissing };
  const record = records.get(groupKeyOf(task)) ?? noFailures(options);
  records.set(groupKeyOf(task), record);
  return record;
}
