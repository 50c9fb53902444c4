import { errorText } from '../../../lib/error-text';
import { submittedAmong } from '../../../services/schedule/already-submitted';
import { closedWindowText } from '../../browser/session';
import type { PipelineOptions, TrackedRun } from '../../core/agency';
import { leaveOutSubmitted, SENT_BEFORE_ADVICE } from '../../core/files/run-files';
import { resolvePipelineFiles } from '../../core/pipeline-shared';
import {
  type Emit,
  emitBrowser,
  emitCompleted,
  emitEnd,
  emitNews,
  emitStage,
  emptySummary,
} from '../../core/run-voice';
import { ADOBE_LOGIN_ERRORS } from '../portal/session/login';
import { adobeCloseBrowser, adobeOpenBrowser } from '../portal/session/portal-browser';
import { runChunks } from './chunk-loop';
import { type AdobeRun, log, logError } from './context';
import { chooseRoute } from './delivery';
import { settleEarlierSends } from './open-sends';
import { planChunks, readFileMetas } from './plan';
import { createStopGrace } from './stop-grace';
import { noteUnseenDeliveries } from './unseen-deliveries';

/** Takes files to Adobe Stock. Its caller tells the page of what it throws. */
export const runAdobePipeline: TrackedRun = async (options, emit, signal) => {
  try {
    await submitFiles(options, emit, signal);
  } catch (error) {
    // A stop closes the browser, and whatever step was under way throws.
    if (signal.aborted) return log(`Stopped: ${errorText(error)}`);
    logError(`Pipeline error: ${errorText(error)}`);
    throw errorText(error).includes('net::ERR_')
      ? new Error(ADOBE_LOGIN_ERRORS.portalDidNotOpen, { cause: error })
      : error;
  }
};

async function submitFiles(options: PipelineOptions, emit: Emit, signal: AbortSignal): Promise<void> {
  const { folder, dryRun, headless, force, runId, runLog } = options;
  const summary = emptySummary();

  emitStage(emit, 'scanning', `Scanning ${folder} for images…`);
  const found = await resolvePipelineFiles(folder, options.files);
  const totalFiles = found.length;
  emitNews(emit, { type: 'pipeline:started', agency: 'adobe', folder, totalFiles, runId, dryRun });
  log(`scan: ${found.length} files in ${folder}`);
  if (found.length === 0) return emitCompleted(emit, 'No images found in folder.', summary);

  emitStage(emit, 'recovery', `Checking DB status of ${found.length} images…`);
  if (signal.aborted) return;
  const files = await leaveOutSubmitted('adobe', found, force, emit);
  summary.totalFiles = files.length;
  summary.skipped = found.length - files.length;
  log(`recovery: ${files.length} new, ${summary.skipped} skipped`);
  if (files.length === 0) {
    summary.advice = SENT_BEFORE_ADVICE;
    return emitCompleted(emit, 'No new or pending images to process.', summary);
  }
  emitStage(emit, 'recovery', `${files.length} new images found. Processing ${files.length}.`);

  const metas = await readFileMetas(files, options, { emit, signal, summary });
  if (signal.aborted) return;
  if (metas.length === 0) return emitCompleted(emit, 'All images skipped (missing metadata).', summary);
  // After the renames, which the stored rows have followed.
  const paths = metas.map(({ absPath }) => absPath);
  const submittedBefore = new Set(submittedAmong('adobe', paths));

  const plan = planChunks(metas);
  const sizes = plan.map((chunk) => `${chunk.contentType}(${chunk.metas.length})`);
  emitStage(emit, 'uploading', `Grouped into ${plan.length} batch(es): ${sizes.join(', ')}`);
  const route = chooseRoute();

  emitStage(emit, 'browser-submit', dryRun ? 'DRY RUN: Opening portal…' : 'Opening portal for submission…');
  const onStep = (step: string, message: string) => emitBrowser(emit, message, step);
  const grace = createStopGrace(signal);
  const session = await adobeOpenBrowser({ headless, signal: grace.signal, onStep });
  const run: AdobeRun = {
    agency: 'adobe',
    folder,
    runId,
    runLog,
    session,
    route,
    dryRun,
    contentTypeOverride: options.contentTypeOverride,
    submittedBefore,
    lastWholeList: [],
    untakenTypes: new Set(),
    summary,
    signal,
    grace,
    emit,
    onStep,
  };
  const how = route.by === 'sftp' ? `SFTP concurrency: ${route.workers}` : 'browser file-chooser upload';
  log(`${plan.length} batches, ${how}`);
  let hasEnded = false;
  try {
    await noteUnseenDeliveries(run);
    const left = await settleEarlierSends(run, plan, force);
    hasEnded = left !== null && (await runChunks(run, left)) === 'ended';
  } catch (error) {
    const closed = !signal.aborted && (await closedWindowText(session, errorText(error)));
    throw closed ? new Error(closed, { cause: error }) : error;
  } finally {
    grace.release();
    await adobeCloseBrowser(session);
    if (hasEnded || summary.advice) emitEnd(emit, 'Pipeline finished.', summary, signal);
  }
}
