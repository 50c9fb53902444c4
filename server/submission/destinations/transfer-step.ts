import { join } from 'node:path';
import type {
  CutFile,
  DestinationFailure,
  DestinationFileOutcome,
} from '../../../common/agencies/deliveries/destinations';
import {
  destinationRecordKey,
  forgetDestinationUpload,
  isRecordedAtDestination,
  recordDestinationUploads,
} from '../../services/status-controller/upload-records';
import { uploadViaFtps } from '../transfer/ftp/ftps-uploader';
import { uploadViaSftp } from '../transfer/sftp/sftp-uploader';
import { destinationConnectFailure, neverConnected } from '../transfer/transfer-login-errors';
import type { ProgressCallback, UploadResult } from '../transfer/upload-contract';
import { destinationLogTag, ftpSecureFor, loginOf } from './connection';
import { holdNames, isCopyOfNamesake } from './namesakes';
import type { RunContext } from './run-context';

const ON_ITS_WAY_TEXT = 'a file of this name is on its way there already. Try again later';

type DestinationTransferOutcome =
  | { kind: 'done'; files: DestinationFileOutcome[]; cut: CutFile[] }
  | { kind: 'error'; error: DestinationFailure };

/** Sends the files, and records each the moment it has arrived, so that a stop or a crash keeps the record. */
export async function runDestinationTransfer(
  run: RunContext,
  names: readonly string[],
): Promise<DestinationTransferOutcome> {
  const { destination, folder, signal, log } = run;
  const sendOrder = new Set<string>();
  const errors = new Map<string, string>();
  const { taken, release } = holdNames(run, names);
  const going = names.filter((name) => !taken.has(name));

  const result = await upload(run, going, ({ fileName, status, attempt, size, error = '' }) => {
    sendOrder.add(fileName);
    if (status === 'uploading') {
      run.onProgress({ step: 'transfer', i: sendOrder.size, n: going.length, file: fileName });
    } else if (status === 'completed') recordDestinationUploads(destination.id, folder, [fileName], size);
    else if (status === 'error') {
      // The result may be read on another device, and names no local path.
      const text = error.split(join(folder, fileName)).join(fileName);
      errors.set(fileName, text);
      log.warn(`${fileName} failed after ${attempt} attempt(s): ${text || 'unknown error'}`);
    }
  }).finally(release);

  const { succeeded, failed, cut = [], unsent = [], connectedWorkers, rejectedWorkers } = result;
  const counts = `${succeeded.length} sent, ${failed.length} failed, ${cut.length} cut, ${unsent.length} unsent`;
  log.info(`transfer: ${connectedWorkers}/${connectedWorkers + rejectedWorkers} connection(s), ${counts}`);
  if (neverConnected(result, { attempted: going.length, aborted: signal.aborted })) {
    return { kind: 'error', error: destinationConnectFailure(destination, result.connectError) };
  }

  const sent = new Set(succeeded);
  const files = [...sendOrder].flatMap((name) => {
    if (sent.has(name)) return [{ name, ok: true }];
    return errors.has(name) ? [failedFile(name, errors.get(name))] : [];
  });
  return {
    kind: 'done',
    files: [...[...taken].map((name) => failedFile(name, ON_ITS_WAY_TEXT)), ...files],
    cut,
  };
}

function upload(
  { destination, password, folder, remoteDir, signal }: RunContext,
  names: readonly string[],
  onProgress: ProgressCallback,
): Promise<UploadResult> {
  const login = loginOf(destination, password);
  const paths = names.map((name) => join(folder, name));
  /** Their records were taken back with the copies that are being replaced, so that a power cut leaves no false one. */
  const replaced = new Set<string>();
  const options = {
    concurrency: destination.parallelUploads,
    logTag: destinationLogTag(destination.name),
    abortMode: 'cut-and-delete',
    holder: destinationRecordKey(destination.id),
    remoteDir,
    signal,
    ownServer: {
      isRecorded: (name: string) => isRecordedAtDestination(destination.id, folder, name),
      isOfNamesake: (name: string, size: number) => isCopyOfNamesake(folder, name, size),
      onOlderCopy(name: string, fate: 'lost' | 'kept') {
        if (fate === 'lost') {
          forgetDestinationUpload(destination.id, folder, name);
          replaced.add(name);
        } else if (replaced.delete(name)) recordDestinationUploads(destination.id, folder, [name]);
      },
    },
  } as const;
  return destination.protocol === 'sftp'
    ? uploadViaSftp(login, paths, onProgress, options)
    : uploadViaFtps({ ...login, secure: ftpSecureFor(destination) }, paths, onProgress, options);
}

export function failedFile(name: string, error = ''): DestinationFileOutcome {
  const detail = error.trim() || 'unknown error';
  return /^[45]\d\d\b/.test(detail)
    ? { name, ok: false, reasonCode: 'refused', reason: `the server refused the file: ${detail}`, detail }
    : { name, ok: false, reasonCode: 'failed', reason: `upload failed: ${detail}`, detail };
}
