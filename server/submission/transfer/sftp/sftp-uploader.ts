import { basename, posix } from 'node:path';
import { AGENCIES } from '../../../../common/agencies/agencies';
import { checkUploadAlreadyComplete } from '../arrived-anyway';
import { isFileNotFoundError } from '../transfer-error-kinds';
import type { Transport, UploadConnection } from '../transport';
import type { ProgressCallback, UploadOptions, UploadResult } from '../upload-contract';
import { runUploadPool } from '../upload-pool';
import { connectSftp, DEFAULT_SFTP_LOG_TAG, type SftpConfig, type SftpConnection } from './sftp-session';

export const ADOBE_SFTP_CONFIG = {
  host: AGENCIES.adobe.transferHost,
  port: 22,
  newKeyAdvice: 'press Test SFTP Login in Settings → Credentials and save the login again',
};

/** Sends the files by their base names over SFTP. Stop cuts the file in flight. */
export function uploadViaSftp(
  config: SftpConfig,
  paths: readonly string[],
  onProgress: ProgressCallback,
  options: Omit<UploadOptions, 'removeBeforeRetry' | 'stopWorkerOnReconnectFailure'> = {},
): Promise<UploadResult> {
  const { logTag = DEFAULT_SFTP_LOG_TAG, signal } = options;
  const abortMode = options.abortMode === 'cut-and-delete' ? 'cut-and-delete' : 'cut-then-check';
  const transport: Transport = {
    word: 'SFTP',
    noConnectionError: 'SFTP reconnect failed — no usable connection',
    open: async () => uploadConnection(await connectSftp(config, logTag, signal), options),
  };
  return runUploadPool(transport, paths, onProgress, { ...options, logTag, abortMode });
}

function sftpRemotePath(remoteDir: string | undefined, name: string): string {
  return remoteDir ? posix.join(remoteDir, name) : `./${name}`;
}

function uploadConnection(
  sftp: SftpConnection,
  { remoteDir, ownServer }: Pick<UploadOptions, 'remoteDir' | 'ownServer'>,
): UploadConnection {
  const remote = (name: string) => sftpRemotePath(remoteDir, name);
  const isThere = (request: Promise<unknown>) =>
    request.then(
      () => true,
      (error) => (isFileNotFoundError(error) ? false : Promise.reject(error)),
    );
  const size = async (name: string) => (await sftp.stat(remote(name))).size;
  return {
    put: (path, trace, onOpened) => sftp.put(path, remote(basename(path)), trace, onOpened),
    arrivedAnyway: (name, failure) =>
      checkUploadAlreadyComplete(() => size(name), failure, ownServer !== undefined),
    remove: async (name) => ((await isThere(sftp.remove(remote(name)))) ? 'removed' : 'not-found'),
    exists: (name) => isThere(sftp.stat(remote(name))),
    size,
    cut: sftp.cut,
    close: sftp.end,
  };
}
