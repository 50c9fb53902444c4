/* Each chunk in turn, on the one open page: same-name check, delivery, the wait for the portal, submit, records. */
import {
  ADOBE_CONTENT_TYPE_MESSAGE,
  ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR,
  ADOBE_LIMIT_MESSAGE,
  ADOBE_PAYMENT_MESSAGE,
  ADOBE_WEEKLY_LIMIT_ERROR,
} from '../../../../common/agencies/adobe';
import type { FailureReason } from '../../../../common/jobs/failure-reasons';
import { ABORTED_ERROR } from '../../../../common/jobs/history';
import { errorText } from '../../../lib/error-text';
import { sleep } from '../../../lib/waits';
import { reportPortalRefusal } from '../../../services/job-coordinator';
import { closedWindowText, type PortalSession, windowClosed } from '../../browser/session';
import { emitBrowser, emitStage } from '../../core/run-voice';
import { acceptedIds } from '../../core/same-name/portal-session-memory';
import { buildAdobeApiFiles, buildAdobeBatchInfo } from '../portal/batch-info';
import { type BatchSubmitResult, emptyBatchResult, joinResults } from '../portal/batch-result';
import {
  type AdobeReadinessOutcome,
  pollAdobeIngestReadiness,
  readinessOf,
} from '../portal/requests/readiness';
import { returnToUploads } from '../portal/session/portal-browser';
import { type ChunkLedger, openLedger } from './chunk-ledger';
import { type AdobeRun, advise, type Chunk, log, logError, type PlannedChunk } from './context';
import { type Delivery, deliver } from './delivery';
import { planChunks, withLatestMetadata } from './plan';
import { adobeRefusalReport, recordUnreachedChunks } from './refusals';
import { type PreparedChunk, prepareAdobeChunk } from './same-name-check';
import { adobeSubmitBatch } from './submit-batch';
import { noteUnseenDeliveries } from './unseen-deliveries';

const NOTHING_ARRIVED = 'No file of this batch reached Adobe Stock';
const LIMIT_ADVICE = `${ADOBE_LIMIT_MESSAGE} A smaller selection may still go: new accounts may have only some 50 files in review.`;

/** A chunk whose delivery has begun always gets its records, also after a stop. */
export async function runChunks(run: AdobeRun, plan: readonly PlannedChunk[]): Promise<'ended' | 'stopped'> {
  for (const [place, planned] of plan.entries()) {
    if (run.signal.aborted) return 'stopped';
    if (run.untakenTypes.has(planned.contentType)) continue;
    if (place > 0) {
      await returnToUploads(run.session, run.onStep);
      // The next check forgets names that are overdue, and the user may have submitted these himself.
      await noteUnseenDeliveries(run);
    }
    const label = `Batch ${place + 1}/${plan.length} [${planned.contentType}](${planned.metas.length})`;
    const result = await runChunk(run, { ...planned, label, startedAt: new Date().toISOString() });
    if (result === 'stopped') return 'stopped';
    if (result === 'nothing-to-submit') continue;

    const refusal = adobeRefusalReport(result.error);
    if (refusal) {
      reportPortalRefusal('adobe', refusal);
      advise(run, refusal.kind === 'limit' ? LIMIT_ADVICE : ADOBE_PAYMENT_MESSAGE);
    }
    const goesOn = tellOutcome(run, label, result);
    if (result.error === ADOBE_PAYMENT_MESSAGE)
      run.summary.limited += recordUnreachedChunks(run, plan.slice(place + 1));
    if (!goesOn) break;
  }
  return 'ended';
}

async function runChunk(
  run: AdobeRun,
  planned: Chunk,
): Promise<BatchSubmitResult | 'stopped' | 'nothing-to-submit'> {
  const prepared = await prepareAdobeChunk(run, planned);
  if (!prepared) return 'stopped';
  if (prepared.metas.length === 0) return 'nothing-to-submit';
  const whole = { ...planned, ...prepared };
  const undelivered = new Map<string, FailureReason>();
  // Of the whole chunk, so that a file that did not arrive is counted as failed.
  const ledger = openLedger(run, whole, undelivered);
  try {
    const result = await deliverAndSubmit(run, whole, undelivered, ledger);
    if (result === 'stopped') await recordBrokenOff(run, ledger, ABORTED_ERROR);
    return typeof result === 'string' ? result : await ledger.close(result);
  } catch (error) {
    await recordBrokenOff(run, ledger, run.signal.aborted ? ABORTED_ERROR : errorText(error));
    throw error;
  }
}

/** Not with Auto Submit off: what has arrived is the user's to submit. */
async function recordBrokenOff(run: AdobeRun, ledger: ChunkLedger, error: string): Promise<void> {
  if (run.dryRun) return;
  const reason = (await closedWindowText(run.session, error)) ?? error;
  await ledger.close({ ...emptyBatchResult(), error: reason });
}

async function deliverAndSubmit(
  run: AdobeRun,
  whole: Chunk & PreparedChunk,
  undelivered: Map<string, FailureReason>,
  ledger: ChunkLedger,
): Promise<BatchSubmitResult | 'stopped' | 'nothing-to-submit'> {
  const { label } = whole;
  const delivered = { ...whole, ...(await deliver(run, whole, undelivered)) };
  const isDue = !run.signal.aborted && delivered.metas.length > 0;
  const readiness = isDue ? await waitForPortal(run, delivered, ledger) : undefined;
  const latest = await withLatestMetadata(delivered.metas, run.contentTypeOverride);
  if (run.signal.aborted) return 'stopped';

  if (delivered.metas.length === 0) return { ...emptyBatchResult(), error: NOTHING_ARRIVED };
  const results: BatchSubmitResult[] = [];
  // More than one part when the user has changed the type of some files since the chunk was planned.
  for (const part of planChunks(latest)) {
    const batch = buildAdobeBatchInfo(part.metas, {
      contentType: part.contentType,
      byCsv: !readiness,
      onRefused: ledger.onRefused,
    });
    if (!batch) continue;
    const doing = run.dryRun ? 'Filling in the texts on the portal…' : 'Submitting via portal…';
    emitStage(run.emit, 'browser-submit', `${label}: ${doing}`);
    const own = readiness && readinessOf(batch.filenames, readiness);
    const submit = { chunk: { ...delivered, ...part }, batch, readiness: own, ledger };
    const result = await adobeSubmitBatch(run, submit);
    if (result.error === ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR) {
      run.untakenTypes.add(part.contentType);
      advise(run, ADOBE_CONTENT_TYPE_MESSAGE);
    }
    results.push(result);
  }
  if (results.length === 0) {
    emitBrowser(run.emit, `${label}: every file was refused before the CSV — nothing to submit`);
    return undelivered.size > 0 ? { ...emptyBatchResult(), success: true } : 'nothing-to-submit';
  }
  const result = joinResults(results);
  return run.signal.aborted ? result : nameClosedWindow(run.session, result);
}

/** The submit ends with whatever Chrome says of a page that is no more, or could not ask what became of the files. */
async function nameClosedWindow(
  session: PortalSession,
  result: BatchSubmitResult,
): Promise<BatchSubmitResult> {
  const isOpen = !result.error && result.unknownNames?.length && session.gone.aborted;
  const closed = isOpen ? windowClosed('adobe') : await closedWindowText(session, result.error);
  return closed ? { ...result, success: false, error: closed } : result;
}

/** Chooses the path. Only that of the requests has an answer. */
async function waitForPortal(
  { dryRun, route, signal, emit }: AdobeRun,
  { label, exec, metas, sentAgain }: Chunk & PreparedChunk & Delivery,
  { onListed }: ChunkLedger,
): Promise<AdobeReadinessOutcome | undefined> {
  const onStep = (message: string) => emitStage(emit, 'uploading', `${label}: ${message}`);
  const clearance = await exec.ensureCleared();
  if (clearance.kind === 'aborted') return undefined;
  const byPageFor = clearance.kind === 'denied' ? clearance.reason : dryRun && 'dry run';
  if (byPageFor) log(`${label}: page-driven path — ${byPageFor}`);
  // The chooser has seen the tiles already.
  if (byPageFor && route.by === 'sftp') {
    onStep(`Waiting ${route.ingestSeconds}s for Adobe to process uploaded files…`);
    await sleep(route.ingestSeconds * 1000, signal);
  }
  if (clearance.kind === 'denied') return undefined;

  // In a dry run too: the next run can ask what the user has made of a file only by the id that is listed here.
  onStep('Waiting for Adobe to list the uploaded files…');
  const files = buildAdobeApiFiles(metas);
  const readiness = await pollAdobeIngestReadiness({
    exec,
    files,
    acceptedIds: acceptedIds('adobe'),
    sentAgain,
    signal,
    onStep,
    onListed,
  });
  log(`${label}: ingest poll ${readiness.kind} after ${readiness.waitedMs}ms`);
  return dryRun ? undefined : readiness;
}

/** Answers whether the run goes on. */
function tellOutcome({ emit, dryRun }: AdobeRun, label: string, result: BatchSubmitResult): boolean {
  const say = (line: string) => emitBrowser(emit, `${label}: ${line}`);
  switch (result.error) {
    case ADOBE_WEEKLY_LIMIT_ERROR:
      logError(`${label}: Adobe refused: submission limit — stopping all batches`);
      say('Adobe refused: submission limit — stopping');
      return false;
    case ADOBE_PAYMENT_MESSAGE:
      say('Adobe refused: no payment method set up — stopping');
      return false;
    case ADOBE_CONTENT_TYPE_UNVERIFIED_ERROR:
      logError(`${label}: Content-type control could not be set — no further batch of this type`);
      say(
        'Adobe content-type control could not be set — no further batch of this type is sent, nothing mis-submitted',
      );
      return true;
  }
  if (result.error && !result.success) {
    logError(`${label}: submit error: ${result.error}`);
    say(`Error — ${result.error}`);
  } else {
    log(`${label}: done, ${result.imagesSubmitted} submitted`);
    say(`Done (${result.imagesSubmitted} ${dryRun ? 'uploaded, not submitted' : 'submitted'}).`);
  }
  return true;
}
