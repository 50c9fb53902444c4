/* A run to Shutterstock: files go over FTPS, and are then readied and submitted on its portal, chunk by chunk. */
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { isVideoFile } from '../../../services/sources/scanner';
import { getSetting, wordMissing } from '../../../services/storage/settings';
import type { TrackedRun } from '../../core/agency';
import { leaveOutSubmitted, SENT_BEFORE_ADVICE } from '../../core/files/run-files';
import { resolvePipelineFiles } from '../../core/pipeline-shared';
import { emitBrowser, emitCompleted, emitEnd, emitNews, emitStage, emptySummary } from '../../core/run-voice';
import type { FtpsConfig } from '../../transfer/ftp/ftp-session';
import { SHUTTERSTOCK_FTPS_CONFIG } from '../../transfer/ftp/ftps-uploader';
import { inState } from '../portal/batch-files';
import { log, TAG } from '../portal/log';
import { recordDeferredChunk } from './records/chunk-row';
import { LIMIT_ADVICE } from './records/limit-report';
import { chunksOf, leaveOutGenerated, readRows } from './run-rows';
import type { Chunk, Run } from './run-state';
import { type SendingRun, SUBMIT_FAILED, sendChunk } from './send-chunk';
import { createShutterstockSubmitGate } from './submit-gate';

/** The caller tells the page of what it throws. */
export const runShutterstockPipeline: TrackedRun = async (options, emit, signal) => {
  try {
    await carryOut({ ...options, agency: 'shutterstock', emit, signal, summary: emptySummary() });
  } catch (error) {
    debugError(TAG, `pipeline error: ${errorText(error)}`);
    throw error;
  }
};

async function carryOut(run: Run): Promise<void> {
  const { agency, folder, runId, dryRun, emit, summary, signal } = run;
  emitStage(emit, 'scanning', `Scanning ${folder} for media files…`);
  const files = await resolvePipelineFiles(folder, run.files);
  emitNews(emit, { type: 'pipeline:started', agency, folder, totalFiles: files.length, runId, dryRun });
  const videos = files.filter(({ basename }) => isVideoFile(basename)).length;
  log(`scan: ${files.length} files in ${folder} (${files.length - videos} image, ${videos} video)`);
  if (files.length === 0) return emitCompleted(emit, 'No media files found in folder.', summary);

  emitStage(emit, 'recovery', `Checking DB status of ${files.length} images…`);
  if (signal.aborted) return;
  const fresh = await leaveOutSubmitted(agency, files, run.force, emit);
  log(`recovery: ${fresh.length} new, ${files.length - fresh.length} skipped`);
  if (fresh.length === 0) {
    summary.advice = SENT_BEFORE_ADVICE;
    return emitCompleted(emit, 'No new or pending images to process.', summary);
  }

  const rows = await readRows(run, fresh);
  if (!rows) return;
  if (rows.length === 0) return emitCompleted(emit, 'All files skipped (missing metadata).', summary);
  summary.totalFiles += rows.length;

  const ftps = getFtpsConfig();
  const chunks = chunksOf(rows);
  log(`Split into ${describeChunks(chunks)}`);
  emitStage(emit, 'csv-generation', `Grouped into ${describeChunks(chunks)}`);

  const gate = createShutterstockSubmitGate({ ...run, onStatus: (line) => emitBrowser(emit, line) });
  try {
    const sending: SendingRun = {
      ...run,
      gate,
      ftps,
      sameNames: { lastWhole: {}, hasLoggedFields: false },
      idsAskedFor: new Set(),
      exhausted: new Set(),
      takenEarlier: new Set(),
    };
    await sendChunks(sending, chunks);
  } finally {
    await gate.close();
  }
}

async function sendChunks(run: SendingRun, chunks: readonly Chunk[]): Promise<void> {
  const { emit, summary, signal } = run;
  let delivered = 0;
  let failure: string | undefined;
  for (const [index, planned] of chunks.entries()) {
    if (signal.aborted) return;
    if (run.exhausted.has(planned.mediaType)) {
      holdForLimit(run, planned, index);
      continue;
    }
    const chunk = leaveOutGenerated(run, planned);
    if (chunk.rows.length === 0) continue;
    const result = await sendChunk(run, chunk, countFiles(chunks.slice(index + 1)));
    if (result === 'stopped') return;
    if (result === 'all-refused') continue;
    delivered += result.imagesSubmitted;
    if (!result.success || (result.error && inState(result.files, 'limited').length === 0))
      failure ??= result.error ?? SUBMIT_FAILED;
  }
  const { submitted, uploaded, failed, skipped } = summary;
  log(`final summary: submitted=${submitted}, uploaded=${uploaded}, failed=${failed}, skipped=${skipped}`);
  if (failure && delivered === 0 && !signal.aborted) throw new Error(failure);
  emitEnd(emit, 'Pipeline finished.', summary, signal);
}

/** Its upload would spend gigabytes on files that the portal has refused already. */
function holdForLimit(run: Run, chunk: Chunk, index: number): void {
  const { mediaType, rows } = chunk;
  log(`skipping ${mediaType} chunk ${index + 1} — limit already confirmed this run`);
  emitStage(
    run.emit,
    'browser-submit',
    `Skipping ${rows.length} ${mediaType} file(s) — Shutterstock's submission limit was reached earlier in this run.`,
  );
  run.summary.skipped += rows.length;
  run.summary.advice ??= LIMIT_ADVICE;
  recordDeferredChunk(run, chunk);
}

function getFtpsConfig(): FtpsConfig {
  const username = getSetting('shutterstock_user');
  const password = getSetting('shutterstock_pass');
  if (username && password) return { ...SHUTTERSTOCK_FTPS_CONFIG, username, password };
  debugError(TAG, 'missing FTPS credentials');
  throw new Error(wordMissing('shutterstock_pass', 'Missing FTPS credentials. Set in Settings or env vars.'));
}

/** "3 batch(es): photo(150), video(10)" */
function describeChunks(chunks: readonly Chunk[]): string {
  const types = [...new Set(chunks.map(({ mediaType }) => mediaType))];
  const groups = types.map(
    (type) => `${type}(${countFiles(chunks.filter(({ mediaType }) => mediaType === type))})`,
  );
  return `${chunks.length} batch(es): ${groups.join(', ')}`;
}

function countFiles(chunks: readonly Chunk[]): number {
  return chunks.reduce((count, { rows }) => count + rows.length, 0);
}
