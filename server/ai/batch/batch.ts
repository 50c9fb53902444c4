/*
 * The one AI batch that may run at a time, whether a job or a page started it. This module is loaded at the
 * start of the program; all that talks to a model is loaded with the first batch.
 */
import type { BatchProgress, BatchStatus } from '../../../common/ai/batch';
import { errorText, errorTrace } from '../../lib/error-text';
import type { EventStream } from '../../lib/http/sse-channel';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { createRunSlots, type Run } from '../../lib/turns/run-slot';
import { within } from '../../lib/waits';
import { onStepError, onStepStopping } from '../../services/job-coordinator';
import { followingMoves, placeNow } from '../../services/storage/moved-files';
import { BATCH_HOLDER, clearPendingConsent, isBatchActive, setActiveBatchId } from '../core/batch-state';
import { type BatchEnd, createReporter, type Reporter } from './reports';

export { isBatchActive };

interface PageBatch {
  paths: string[];
  /** In place of the folder's keywords, even when empty. */
  keywordsOverride?: string;
  /** Leaves what somebody has written. */
  onlyMissing?: boolean;
  /** The step of a job that is told of progress and end. */
  stepId?: string;
}

interface Batch extends PageBatch {
  id: string;
  entry: keyof typeof LOG_PREFIX;
  reporter: Reporter;
  /** The files that were begun and those that have their texts, as the batch lists them. */
  begun: Set<string>;
  described: Set<string>;
  /** The highest so far: the frames of several workers overtake one another. */
  completedFiles: number;
  /** What the last failed file said, which is the reason when the loop gives up or no file succeeds. */
  lastError?: string;
  failure?: string;
  /** By the places that they have at the end. */
  undescribed: string[];
}

const SLOT = 'ai';
const LOG_PREFIX = { job: '[startAiBatchDirect]', page: '[route /api/ai/batch]' };

const slots = createRunSlots<Batch>();
let listeners = 0;
let batchEnded: (() => void) | null = null;

/**
 * For the coordinator, with full paths. Returns at once, and the step hears of exactly one end. Whoever starts a job
 * wants the files to be ready, and has not asked for other texts than his own.
 */
export function startAiBatchDirect(paths: string[], stepId: string): void {
  if (refusesBatch('job')) onStepError(stepId, 'AI batch already running');
  else start('job', { paths, stepId, onlyMissing: true }, `stepId=${stepId}`);
}

/** To be called right after `refusesBatch`, without a wait. The batch goes on when the stream's client leaves. */
export function startPageBatch(batch: PageBatch, stream: EventStream): void {
  start('page', batch, `${listeners} existing subscribers`);
  followBatch(stream);
}

/** A second batch is refused, never queued. */
export function refusesBatch(entry: Batch['entry']): boolean {
  const size = runningBatchSize();
  if (size === undefined) return false;
  debugLog('ai', `${LOG_PREFIX[entry]} rejected — batch already running (${size} files)`);
  return true;
}

export function stopAiBatchDirect(): void {
  stopBatch('[stopAiBatchDirect] aborting');
}

/** Only asks; the batch ends by itself. False when none runs. */
export function stopBatch(logPrefix: string): boolean {
  const size = runningBatchSize();
  if (size !== undefined) debugLog('ai', `${logPrefix} batch (${size} files)`);
  const stepId = slots.current(SLOT)?.state.stepId;
  if (stepId) onStepStopping(stepId);
  return slots.stop(SLOT);
}

/** Every frame of the running or the last batch, then what follows. */
export function followBatch(stream: EventStream): void {
  listeners += 1;
  stream.onClose(() => {
    listeners -= 1;
  });
  slots.follow(SLOT, stream);
}

export function runningBatchStatus(): BatchStatus | undefined {
  const run = slots.current(SLOT);
  if (!run) return undefined;
  const { paths, begun, completedFiles } = run.state;
  return {
    running: true,
    stopping: run.signal.aborted,
    totalFiles: paths.length,
    completedFiles,
    pendingPaths: paths.filter((path) => !begun.has(path)),
  };
}

/** The hook is called after every batch, the page's own too, when `isBatchActive` is false again. */
export function setBatchEndedHook(ended: (() => void) | null): void {
  batchEnded = ended;
}

function runningBatchSize(): number | undefined {
  return slots.current(SLOT)?.state.paths.length;
}

function start(entry: Batch['entry'], request: PageBatch, note: string): void {
  const id = `batch-${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
  const reporter = createReporter(request.stepId, { withStepEvents: entry === 'job' });
  const untouched = { begun: new Set<string>(), described: new Set<string>(), completedFiles: 0 };
  const run = slots.take(SLOT, { ...request, id, entry, reporter, ...untouched, undescribed: [] });
  if (!run) throw new Error('AI batch already running');
  debugLog('ai', `${LOG_PREFIX[entry]} START — ${request.paths.length} files, ${note}`);
  setActiveBatchId(id);
  followingMoves(BATCH_HOLDER, async () => {
    const completed = await work(run).catch((error) => fail(run, errorText(error)));
    const { paths, described } = run.state;
    run.state.undescribed = paths
      .filter((path) => !described.has(path))
      .map((path) => placeNow(BATCH_HOLDER, path));
    return completed;
  })
    .then((completed) => tearDown(run, completed))
    .catch((error) => debugError('ai', `${LOG_PREFIX[entry]} end not reported: ${errorTrace(error)}`));
}

async function work(run: Run<Batch>): Promise<number> {
  const { state: batch, signal } = run;
  const { preflightAi } = await import('./readiness/preflight');
  // Loading a model may take minutes, which a stop does not wait for.
  const gate = await within(Infinity, preflightAi(), signal);
  if (gate.outcome !== 'done') return 0;
  if (!gate.value.ok) {
    const { code, detail } = gate.value;
    const log = batch.entry === 'page' ? debugError : debugLog;
    log('ai', `${LOG_PREFIX[batch.entry]} pre-flight failed: ${code}`);
    const error = `Pre-flight failed: ${code}`;
    // All that is left of it for those who were not there, like a submission that waited for these texts.
    batch.failure = detail ? `${error} ${detail}` : error;
    tellOfBatch(run, { status: 'preflight_failed', code, detail, error });
    return 0;
  }
  const { recognizeBatch } = await import('./loops');
  const onProgress = (frame: BatchProgress) => broadcastBatchEvent(run, frame);
  return recognizeBatch(batch.paths, onProgress, signal, batch);
}

function fail(run: Run<Batch>, error: string): number {
  debugError('ai', `${LOG_PREFIX[run.state.entry]} batch error: ${error}`);
  run.state.failure = error;
  tellOfBatch(run, { status: 'error', error });
  return 0;
}

function tellOfBatch(run: Run<Batch>, news: Partial<BatchProgress> & Pick<BatchProgress, 'status'>): void {
  broadcastBatchEvent(run, {
    totalFiles: run.state.paths.length,
    completedFiles: 0,
    currentFile: '',
    ...news,
  });
}

/** Never fails: the loop would take that for a failure of the file. */
function broadcastBatchEvent({ state: batch, publish }: Run<Batch>, frame: BatchProgress): void {
  batch.completedFiles = Math.max(batch.completedFiles, frame.completedFiles);
  if (frame.status === 'processing') batch.begun.add(frame.currentFile);
  if (frame.status === 'completed') batch.described.add(frame.currentFile);
  if (frame.status === 'error') batch.lastError = frame.error;
  if (frame.status === 'batch_aborted') batch.failure = batch.lastError ?? 'Unknown error';
  publish(frame.needsConsent ? { batchId: batch.id, ...frame } : frame);
  try {
    batch.reporter.frame(frame);
  } catch (error) {
    debugError('ai', `${LOG_PREFIX[batch.entry]} progress not reported: ${errorTrace(error)}`);
  }
}

/** Without any wait, so that nobody meets half a batch. The reports come last: they may start the next one. */
function tearDown(run: Run<Batch>, completedFiles: number): void {
  const { entry, paths, reporter } = run.state;
  const audience = entry === 'page' ? `, broadcasting batch_done to ${listeners} subscribers` : '';
  debugLog('ai', `${LOG_PREFIX[entry]} FINISHED — ${completedFiles}/${paths.length} files${audience}`);
  const stopped = run.signal.aborted || undefined;
  tellOfBatch(run, { status: 'batch_done', completedFiles, ...(stopped && { stopped }) });
  clearPendingConsent();
  setActiveBatchId(null);
  // The end of the run ends the streams of those who follow it.
  const end = endOf(run);
  if (run.end() !== 'own') return;
  import('./unload').then(({ unloadOllamaModels }) => unloadOllamaModels()).catch(() => {});
  try {
    reporter.end(end);
  } finally {
    batchEnded?.();
  }
}

function endOf({ signal, state: { failure, lastError, described, undescribed } }: Run<Batch>): BatchEnd {
  if (signal.aborted) return { outcome: 'stopped' };
  // Skipped one by one, all files may have failed without any failure of the batch.
  const error = failure ?? (described.size === 0 ? lastError : undefined);
  return error === undefined
    ? { outcome: 'completed', undescribed }
    : { outcome: 'failed', undescribed, error, endsJob: failure !== undefined && listeners > 0 };
}
