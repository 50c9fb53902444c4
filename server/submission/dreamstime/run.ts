import { DREAMSTIME_PROGRESS_CODES } from '../../../common/agencies/deliveries/dreamstime';
import type { UntrackedRunRequest } from '../../../common/agencies/deliveries/untracked';
import { namesAt, recordProvenUploads, uploadsTo } from '../../services/status-controller/upload-records';
import { getDb } from '../../services/storage/database';
import { countOf, type Emit, emitError } from '../core/run-voice';
import { leaveOutUnsupported, MARKED_REASON } from '../core/untracked/files';
import { emitCode, emitOutcome, logLists, minutesAndSeconds } from '../core/untracked/voice';
import { ftpMessage } from '../transfer/transfer-error-kinds';
import { dreamstimeConnect, log, readDreamstimeCredentials } from './connection';
import { csvPhase, type RunContext } from './csv-phase';
import { DREAMSTIME_LOGIN_REFUSED_RUN, DREAMSTIME_MISSING_CREDENTIALS } from './failure-texts';
import { dreamstimeTargetDir } from './folders';
import { forgetTransfers } from './in-transit';
import { type IngestProgress, waitForIngest } from './ingest-gate';
import { buildDreamstimeResult, emptyDreamstimeSummary } from './summary';
import { runTransferPhase } from './transfer-phase';

const UNSUPPORTED_REASON = 'Dreamstime does not accept this file type here';

/**
 * Sends the files, waits until Dreamstime has taken them in, and only then delivers their CSV: one that comes
 * earlier leaves nearly every field empty, and nobody is told. Ends with exactly one final event.
 */
export async function runDreamstimePipeline(
  options: UntrackedRunRequest,
  emit: Emit,
  signal: AbortSignal,
): Promise<void> {
  const { folder, files, mode } = options;
  const credentials = readDreamstimeCredentials();
  if (!credentials) {
    log().warn('run refused: Dreamstime FTP credentials are not set');
    return emitError(emit, 'error', DREAMSTIME_MISSING_CREDENTIALS);
  }
  log().info(`run start: mode=${mode} folder="${folder}" ${files.length} file(s)`);

  const isSupported = (name: string) => dreamstimeTargetDir(name) !== null;
  const { supported, unsupported } = leaveOutUnsupported(files, isSupported, UNSUPPORTED_REASON, emit);
  const summary = { ...emptyDreamstimeSummary(mode, files.length), unsupported };
  const connect = dreamstimeConnect(credentials);
  const run: RunContext = { options, summary, connect, emit, signal };

  let awaited = supported;
  let transferredAt: Map<string, number> | undefined;
  let doubtful: string[] = [];
  if (mode === 'upload-apply') {
    const sentAs = namesAt('dreamstime', folder);
    const sorted = leaveOutUnsupported(supported, (name) => !sentAs(name), MARKED_REASON, emit);
    summary.markedUploaded = sorted.unsupported;
    const transfer = await runTransferPhase({
      folder,
      names: sorted.supported,
      credentials,
      connect,
      emit,
      signal,
      onConfirmed: (names) => recordProvenUploads('dreamstime', folder, names),
    });
    if (!transfer.ok) {
      log().error(`run ended before any transfer: ${transfer.error}`);
      return emitError(emit, 'uploading', transfer.error);
    }
    summary.sent = transfer.sent;
    summary.alreadyInFtp = transfer.inFlight;
    summary.failed = transfer.failed;
    summary.notSent = transfer.notSent;
    // The CSV goes by name, and would fill the item of another folder's file that was sent under it.
    const uploads = uploadsTo(getDb(), 'dreamstime');
    const isOnlyOne = (name: string) =>
      sentAs(name) === name && uploads.filter((upload) => upload.sentAs === name).length === 1;
    awaited = [...transfer.sent, ...transfer.inFlight, ...summary.markedUploaded.filter(isOnlyOne)];
    ({ transferredAt, doubtful } = transfer);
  }
  if (awaited.length === 0 || signal.aborted) return finish(run, doubtful);

  const onProgress = (progress: IngestProgress) => emitIngest(emit, progress);
  const gate = await waitForIngest(awaited, { connect, signal, transferredAt, onProgress });
  summary.gate = gate.status;
  if (gate.status === 'error') {
    log().warn(`ingest gate could not read Dreamstime's folder: ${gate.error || 'unknown error'}`);
  }
  // Without a transfer, the gate was the first to log in.
  if (mode === 'apply-only' && gate.reason === 'login-refused') {
    log().error(`run ended: Dreamstime refused the login — ${gate.error || '530'}`);
    return emitError(emit, 'error', DREAMSTIME_LOGIN_REFUSED_RUN);
  }
  if (gate.status === 'ingested' || gate.status === 'timeout') {
    summary.pending = gate.pending;
    await csvPhase(gate.ingested, run).catch((error) => {
      summary.csvError = ftpMessage(error);
      log().error(`CSV step failed: ${summary.csvError}`);
    });
  }
  finish(run, doubtful);
}

function emitIngest(emit: Emit, { remaining: count, total, elapsedSec }: IngestProgress): void {
  const elapsed = minutesAndSeconds(elapsedSec);
  const message = `Waiting for Dreamstime to process ${countOf(count)} — usually about 2–3 minutes (${elapsed} elapsed)`;
  emitCode(emit, DREAMSTIME_PROGRESS_CODES.ingesting, message, { count, total, elapsed, elapsedSec });
}

function finish({ options, summary, emit, signal }: RunContext, doubtful: readonly string[]): void {
  summary.stopped = signal.aborted;
  const { outcome, message } = buildDreamstimeResult(summary);
  logLists(log(), {
    sent: summary.sent,
    'already in FTP': summary.alreadyInFtp,
    'marked as uploaded': summary.markedUploaded,
    unsupported: summary.unsupported,
    'failed to send': summary.failed,
    'not sent (stopped)': summary.notSent,
    'without a title': summary.untitled,
    'still processing at timeout': summary.pending,
  });
  const gate = summary.gate ?? 'not reached';
  log().info(`run end: outcome=${outcome} gate=${gate} stopped=${summary.stopped} — ${message}`);
  emitOutcome(emit, outcome, message, { dreamstime: summary });
  // The user has been told, and the next start is their answer. A stop may be the program's end, with nobody there.
  if (!signal.aborted) forgetTransfers(options.folder, doubtful);
}
