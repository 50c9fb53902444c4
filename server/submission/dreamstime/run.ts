import { resolve } from 'node:path';
import { DREAMSTIME_PROGRESS_CODES } from '../../../common/agencies/deliveries/dreamstime';
import type { UntrackedRunRequest } from '../../../common/agencies/deliveries/untracked';
import { groupBy } from '../../../common/group-by';
import { pathKey } from '../../lib/path-key';
import { namesAt, recordProvenUploads, uploadsTo } from '../../services/status-controller/upload-records';
import { getDb } from '../../services/storage/database';
import { placeNow } from '../../services/storage/moved-files';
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
const NAMESAKE_REASON =
  'another file of this name may wait on Dreamstime: submit or delete that one first, then press Apply CSV';

/** Who sends a folder each day has mostly submitted the last one by then. */
const NAMESAKE_WAITS_MS = 12 * 3_600_000;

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
    const marked = summary.markedUploaded.filter((name) => sentAs(name) === name);
    const there = [...transfer.sent, ...transfer.inFlight, ...marked];
    const held = new Set(there.filter(namesakesSeenFrom(folder)));
    summary.builderSkipped = [...held].map((name) => ({ name, reason: NAMESAKE_REASON }));
    awaited = there.filter((name) => !held.has(name));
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

/** Tells whether a CSV row, which goes by name, might fill the item of another file than the folder's `name`. */
function namesakesSeenFrom(folder: string): (name: string) => boolean {
  const uploads = new Map(groupBy(uploadsTo(getDb(), 'dreamstime'), ({ sentAs }) => sentAs));
  const recently = Date.now() - NAMESAKE_WAITS_MS;
  return (name) => {
    const ownPath = pathKey(placeNow('dreamstime', resolve(folder, name)));
    const sameName = uploads.get(name) ?? [];
    const own = sameName.find(({ path }) => pathKey(path) === ownPath);
    const since = Math.min(recently, own?.uploadedAt ?? recently);
    // The user marks what was mostly submitted long ago.
    return sameName.some((other) => other !== own && other.source === 'run' && other.uploadedAt > since);
  };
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
