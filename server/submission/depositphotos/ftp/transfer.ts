import { resolve } from 'node:path';
import { getSetting } from '../../../services/storage/settings';
import { emitFile } from '../../core/run-voice';
import { uploadViaFtps } from '../../transfer/ftp/ftps-uploader';
import { ftpMessage } from '../../transfer/transfer-error-kinds';
import {
  ALL_CONNECTIONS_REJECTED_ERROR,
  RECONNECT_FAILED_ERROR,
  type UploadProgress,
} from '../../transfer/upload-contract';
import { emitPreparing, emitProgress, STOPPED_REASON, stoppingLine, uploadingLine } from '../events';
import { forgetLeaving, noteLeaving } from '../in-transit';
import { log } from '../log';
import type { UnfinishedIndex } from '../portal/unfinished';
import {
  DEPOSITPHOTOS_FTP_CONFIG,
  DEPOSITPHOTOS_LOG_TAG,
  type DepositphotosCredentials,
  resolveDepositphotosConcurrency,
} from './connection';
import { type Failed, listBeforeTransfer, planTransfer, type TransferContext } from './plan';
import { nothingTransferred, type Transferred } from './transferred';

const INTERRUPTED_ADVICE = 'Depositphotos may drop this file; upload it again in about 20 minutes';

type DepositphotosTransferResult = ({ ok: true } & Transferred) | Failed;

/** It fails only before anything was sent. */
export async function runDepositphotosTransfer(
  context: TransferContext,
  credentials: DepositphotosCredentials,
  names: readonly string[],
  unfinished: UnfinishedIndex,
): Promise<DepositphotosTransferResult> {
  const result = nothingTransferred();
  const planned = await planTransfer(context, names, unfinished, result);
  const listed = await listBeforeTransfer(context, credentials, planned, result);
  if (!listed.ok) return listed;
  if (listed.toSend.length > 0) await transfer(context, credentials, listed.toSend, result);
  return { ok: true, ...result };
}

async function transfer(
  { folder, emit, signal }: TransferContext,
  credentials: DepositphotosCredentials,
  names: readonly string[],
  result: Transferred,
): Promise<void> {
  const total = names.length;
  const undecided = new Set(names);
  const inFlight = new Set<string>();

  const tellStopping = () => emitProgress(emit, stoppingLine(inFlight.size));
  function tellNext(): void {
    if (undecided.size > 0 && !signal.aborted)
      emitProgress(emit, uploadingLine(total - undecided.size + 1, total));
  }

  function fail(name: string, reason: string): void {
    // The pool says "uploading" before it knows whether it has a connection.
    const hadConnection = reason !== RECONNECT_FAILED_ERROR && reason !== ALL_CONNECTIONS_REJECTED_ERROR;
    if (inFlight.has(name) && hadConnection) {
      result.interrupted.push(name);
      log().warn(`${name} was cut off mid-upload: ${reason}`);
      emitFile(emit, name, 'error', { error: `upload interrupted: ${reason} — ${INTERRUPTED_ADVICE}` });
    } else {
      forgetLeaving([name]);
      result.notSent.push(name);
      if (signal.aborted) emitFile(emit, name, 'skipped', { error: STOPPED_REASON });
      else emitFile(emit, name, 'error', { error: `not sent: ${reason}` });
    }
  }

  function onProgress({ fileName: name, status, error }: UploadProgress): void {
    if (!undecided.has(name) || status === 'retrying') return;
    noteLeaving(folder, name, status === 'completed');
    if (status === 'uploading') return void inFlight.add(name);
    if (status === 'error') fail(name, error || 'unknown error');
    else {
      result.sent.push(name);
      result.transferredAt.set(name, Date.now());
      emitFile(emit, name, 'uploaded');
    }
    undecided.delete(name);
    inFlight.delete(name);
    tellNext();
  }

  if (!signal.aborted) emitPreparing(emit, total);
  tellNext();
  signal.addEventListener('abort', tellStopping);
  try {
    const paths = names.map((name) => resolve(folder, name));
    const pool = await uploadViaFtps({ ...DEPOSITPHOTOS_FTP_CONFIG, ...credentials }, paths, onProgress, {
      concurrency: resolveDepositphotosConcurrency(getSetting('depositphotosMaxFtpUpload')),
      // A name that comes again right after a broken transfer is dropped without a word.
      maxRetries: 1,
      logTag: DEPOSITPHOTOS_LOG_TAG,
      signal,
      stopWorkerOnReconnectFailure: true,
      holder: 'depositphotos',
    });
    if (pool.rejectedWorkers > 0) {
      const [accepted, requested] = [pool.connectedWorkers, pool.connectedWorkers + pool.rejectedWorkers];
      result.connectionsRefused = { requested, accepted };
      log().warn(`Depositphotos accepted ${accepted} of ${requested} FTP connections`);
    }
  } catch (error) {
    log().error(`upload failed: ${ftpMessage(error)}`);
  } finally {
    signal.removeEventListener('abort', tellStopping);
  }
  for (const name of undecided) {
    fail(
      name,
      inFlight.has(name) ? 'the upload did not report an end' : 'the upload ended before this file started',
    );
  }
}
