import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Client } from 'basic-ftp';
import { AGENCIES } from '../../../../common/agencies/agencies';
import { debugLog } from '../../../lib/logger/debug-log';
import { sleep } from '../../../lib/waits';
import { checkUploadAlreadyComplete } from '../arrived-anyway';
import { isFtpNotFound } from '../transfer-error-kinds';
import type { Transport, UploadConnection } from '../transport';
import {
  type ProgressCallback,
  RECONNECT_FAILED_ERROR,
  type UploadOptions,
  type UploadResult,
} from '../upload-contract';
import { runUploadPool } from '../upload-pool';
import { closeQuietly, connectFtps, DEFAULT_FTP_LOG_TAG, type FtpsConfig, putFtpFile } from './ftp-session';

export const SHUTTERSTOCK_FTPS_CONFIG = { host: AGENCIES.shutterstock.transferHost, port: 21 };

const DEFAULT_CSV_DELAY_MS = 10_000;

/** Some servers check a file, or move it to its place, before they confirm it. Gives a second for each 10 MB. */
const BYTES_TAKEN_IN_PER_MS = 10_000;

/** The reply to STOR. */
const FILE_OPENED = /^1(50|25)\b/m;

/** Sends the files by their base names over FTP or FTPS. Stop lets the file in flight finish, unless told to cut. */
export function uploadViaFtps(
  config: FtpsConfig,
  paths: readonly string[],
  onProgress: ProgressCallback,
  options: UploadOptions = {},
): Promise<UploadResult> {
  const { logTag = DEFAULT_FTP_LOG_TAG, remoteDir } = options;
  const abortMode = options.abortMode === 'cut-and-delete' ? 'cut-and-delete' : 'finish-file';
  const transport: Transport = {
    word: 'FTPS',
    noConnectionError: RECONNECT_FAILED_ERROR,
    open: async () => {
      const connection = uploadConnection(await openClient(config, logTag, remoteDir));
      return options.ownServer ? withArrivalCheck(connection) : connection;
    },
  };
  return runUploadPool(transport, paths, onProgress, { ...options, logTag, abortMode });
}

/**
 * The media, and after a pause their CSV: the agency applies it only to files that it has already taken in.
 * `writeCsv` is asked for it right before it leaves.
 */
export async function uploadWithCsvDelay(
  config: FtpsConfig,
  mediaPaths: readonly string[],
  csvPath: string,
  onProgress: ProgressCallback,
  { writeCsv, ...options }: UploadOptions & { writeCsv?: () => Promise<void> } = {},
): Promise<UploadResult> {
  const { maxRetries, signal } = options;
  const log = (line: string) => debugLog(DEFAULT_FTP_LOG_TAG, line);
  log(`FTPS uploadWithCsvDelay: ${mediaPaths.length} images, csvDelay=${DEFAULT_CSV_DELAY_MS}ms`);
  const media = await uploadViaFtps(config, mediaPaths, onProgress, options);
  if (signal?.aborted || (mediaPaths.length > 0 && media.connectedWorkers === 0)) return media;

  log(`FTPS images done (${media.succeeded.length} ok), waiting ${DEFAULT_CSV_DELAY_MS}ms before CSV`);
  await sleep(DEFAULT_CSV_DELAY_MS, signal);
  await writeCsv?.();
  log(`FTPS uploading CSV: ${basename(csvPath)}`);
  const csv = await uploadViaFtps(config, [csvPath], onProgress, { maxRetries, signal });
  return {
    succeeded: [...media.succeeded, ...csv.succeeded],
    failed: [...media.failed, ...csv.failed],
    connectedWorkers: media.connectedWorkers,
    rejectedWorkers: media.rejectedWorkers,
  };
}

async function openClient(config: FtpsConfig, logTag: string, remoteDir?: string): Promise<Client> {
  const client = await connectFtps(config, logTag);
  try {
    if (remoteDir) await client.cd(remoteDir);
    return client;
  } catch (error) {
    closeQuietly(client);
    throw error;
  }
}

function uploadConnection(client: Client): UploadConnection {
  const isThere = (request: Promise<unknown>) =>
    request.then(
      () => true,
      (error) => (isFtpNotFound(error) ? false : Promise.reject(error)),
    );
  return {
    async put(path, trace, onOpened) {
      const { timeout } = client.ftp;
      client.trackProgress(({ bytes }) => {
        trace.sent = bytes;
        // The client reads it again when the last byte has left.
        Object.assign(client.ftp, { timeout: timeout + bytes / BYTES_TAKEN_IN_PER_MS });
        if (bytes > 0) trace.wroteRemote = true;
      });
      const localSize = () =>
        stat(path).then(
          ({ size }) => size,
          () => null,
        );
      trace.localSize = await localSize();
      const stopListening = onFileOpened(client, onOpened);
      try {
        await putFtpFile(client, path);
      } catch (error) {
        // The server may have all that there was of a file that is still being copied in.
        if ((await localSize()) !== trace.localSize) trace.localSize = null;
        throw error;
      } finally {
        stopListening();
        Object.assign(client.ftp, { timeout });
      }
    },
    remove: async (name) => ((await isThere(client.remove(name))) ? 'removed' : 'not-found'),
    exists: (name) => isThere(client.size(name)),
    size: (name) => client.size(name),
    cut: () => closeQuietly(client),
    close: async () => closeQuietly(client),
  };
}

/** Not for the agencies: each has rules of its own for a file that may have arrived. */
function withArrivalCheck(connection: UploadConnection): UploadConnection {
  return {
    ...connection,
    arrivedAnyway: (name, failure) => checkUploadAlreadyComplete(() => connection.size(name), failure, true),
  };
}

/** The client itself tells of a transfer only when the data connection is ready as well. Gives a way to stop. */
function onFileOpened({ ftp: { socket } }: Client, tell: () => void): () => void {
  let replies = '';
  const listen = (text: string) => {
    const wasOpened = FILE_OPENED.test(replies);
    replies += text;
    if (!wasOpened && FILE_OPENED.test(replies)) tell();
  };
  socket.on('data', listen);
  return () => socket.off('data', listen);
}
