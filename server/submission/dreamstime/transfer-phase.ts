import { resolve } from 'node:path';
import { DREAMSTIME_PROGRESS_CODES as CODES } from '../../../common/agencies/deliveries/dreamstime';
import { countOf, type Emit, emitFile } from '../core/run-voice';
import { readSizes } from '../core/untracked/files';
import { emitCode, emitStageCode } from '../core/untracked/voice';
import type { FtpConnect } from '../transfer/ftp/ftp-session';
import { uploadViaFtps } from '../transfer/ftp/ftps-uploader';
import { ftpMessage } from '../transfer/transfer-error-kinds';
import type { UploadProgress } from '../transfer/upload-contract';
import { DREAMSTIME_FTPS_CONFIG, type DreamstimeCredentials, LOG_TAG, log } from './connection';
import { DIR_ORDER, namesFor } from './folders';
import { mayHaveArrivedText, type OpenTransfers, openTransfersFrom } from './in-transit';
import { preflight } from './preflight';

const DREAMSTIME_FTP_CONCURRENCY = 6;

const IN_FLIGHT_REASON = 'already uploaded, still being processed by Dreamstime';
const NAME_TAKEN_REASON = 'another file of this name is still being processed by Dreamstime';
const STOPPED_REASON = 'stopped — not sent';

/** The CSV would name it as it is called now, and so fill nothing. */
const renamedReason = (sentAs: string) =>
  `already uploaded as ${sentAs}, before it was renamed — not sent again; fill in its texts on Dreamstime`;

interface TransferOptions {
  folder: string;
  /** Only those that have a target folder. */
  names: readonly string[];
  credentials: DreamstimeCredentials;
  connect: FtpConnect;
  emit: Emit;
  signal: AbortSignal;
  /** Told of each file once, as soon as a whole copy is known to be on the server. */
  onConfirmed(names: string[]): void;
}

interface Sending extends TransferOptions {
  transfers: OpenTransfers;
  sizes: ReadonlyMap<string, number>;
}

interface Transferred {
  sent: string[];
  inFlight: string[];
  failed: string[];
  /** Those of the failed that an earlier run may have sent. */
  doubtful: string[];
  notSent: string[];
  /** When each sent file was confirmed. */
  transferredAt: Map<string, number>;
}

export async function runTransferPhase(
  options: TransferOptions,
): Promise<({ ok: true } & Transferred) | { ok: false; error: string }> {
  const { folder, emit } = options;
  const lists = { sent: [], inFlight: [], failed: [], doubtful: [], notSent: [] };
  const result: Transferred = { ...lists, transferredAt: new Map() };
  const fail = (name: string, error: string) => {
    result.failed.push(name);
    log().warn(`${name} was not sent: ${error}`);
    emitFile(emit, name, 'error', { error });
  };

  const unreadable = (name: string, error: unknown) =>
    fail(name, `upload failed: the local file could not be read (${ftpMessage(error)})`);
  const sizes = await readSizes(folder, options.names, unreadable);
  if (sizes.size === 0) return { ok: true, ...result };

  const transfers = openTransfersFrom(folder, sizes.keys());
  const plan = await preflight(folder, sizes, options.connect, transfers);
  if (!plan.ok) return plan;
  const sentAs = (name: string) => transfers.of(name)?.name ?? name;
  for (const name of plan.doubtful) fail(name, mayHaveArrivedText(name, sentAs(name)));
  for (const name of plan.renamed) fail(name, renamedReason(sentAs(name)));
  for (const name of plan.nameTaken) fail(name, NAME_TAKEN_REASON);
  for (const name of plan.inFlight) emitFile(emit, name, 'skipped', { error: IN_FLIGHT_REASON });
  const whole = [...plan.inFlight, ...plan.renamed];
  if (whole.length > 0) options.onConfirmed(whole);
  for (const name of whole) transfers.close(name);
  result.inFlight = plan.inFlight;
  result.doubtful = plan.doubtful;

  if (plan.toSend.length > 0) await send(plan.toSend, { ...options, transfers, sizes }, result);
  return { ok: true, ...result };
}

/** The videos, then the photos. Stop lets a file in flight finish: Dreamstime would take in half a video. */
async function send(names: readonly string[], options: Sending, result: Transferred): Promise<void> {
  const { folder, credentials, emit, signal, transfers, sizes } = options;
  const total = names.length;
  const fates = new Map<string, 'sent' | 'failed' | 'notSent'>();
  let done = 0;

  const tellNext = () => {
    const current = done + 1;
    if (current <= total)
      emitCode(emit, CODES.uploading, `Uploading ${current} of ${total}`, { current, total });
  };
  const tellStopping = () => emitCode(emit, CODES.stopping, 'Stopping — finishing the file in progress');

  function leaveUnsent(name: string, error: string): void {
    if (fates.has(name)) return;
    fates.set(name, signal.aborted ? 'notSent' : 'failed');
    if (signal.aborted) emitFile(emit, name, 'skipped', { error: STOPPED_REASON });
    else emitFile(emit, name, 'error', { error });
  }

  function onProgress({ fileName, status, attempt, error, wroteRemote }: UploadProgress): void {
    if (status === 'uploading') transfers.begin(fileName, sizes.get(fileName));
    if (status === 'completed') {
      fates.set(fileName, 'sent');
      result.transferredAt.set(fileName, Date.now());
      // Not at the end of the batch: the program may be closed before that, and the file would be sent twice.
      options.onConfirmed([fileName]);
      transfers.close(fileName);
      emitFile(emit, fileName, 'uploaded');
    } else if (status === 'error') {
      if (!wroteRemote) transfers.close(fileName);
      const reason = error || 'unknown error';
      leaveUnsent(fileName, `upload failed: ${reason}`);
      if (signal.aborted) return;
      log().warn(`${fileName} failed after ${attempt} attempt(s): ${reason}`);
    } else {
      if (status === 'retrying' && error && !signal.aborted)
        emitFile(emit, fileName, status, { error, attempt });
      return;
    }
    done++;
    tellNext();
  }

  if (!signal.aborted) {
    const message = `Uploading ${countOf(total)} to Dreamstime…`;
    emitStageCode(emit, 'uploading', CODES.preparing, message, { count: total, total });
    tellNext();
  }
  signal.addEventListener('abort', tellStopping);
  try {
    for (const remoteDir of DIR_ORDER) {
      const batch = namesFor(remoteDir, names);
      if (batch.length > 0 && !signal.aborted) {
        const paths = batch.map((name) => resolve(folder, name));
        await uploadViaFtps({ ...DREAMSTIME_FTPS_CONFIG, ...credentials }, paths, onProgress, {
          concurrency: DREAMSTIME_FTP_CONCURRENCY,
          signal,
          remoteDir,
          logTag: LOG_TAG,
          removeBeforeRetry: true,
          holder: 'dreamstime',
        });
      }
      for (const name of batch) {
        leaveUnsent(name, 'upload failed');
        result[fates.get(name) ?? 'failed'].push(name);
      }
    }
  } finally {
    signal.removeEventListener('abort', tellStopping);
  }
}
