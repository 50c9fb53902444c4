import type { FileEntryWithStats, Stats } from 'ssh2';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import { withinAfterStop } from '../../../lib/waits';
import { ftpMessage } from '../transfer-error-kinds';
import type { PutTrace } from '../transport';
import { putFile } from './sftp-put';
import { dialSsh, type SftpConfig } from './ssh-link';

export type { SftpConfig };

export const DEFAULT_SFTP_LOG_TAG = 'AdobeStock';

/** How long each step may take once Stop has come. Before that, only a silent server ends it. */
const SFTP_STOP_GRACE_MS = 5000;
const SFTP_STOP_CONNECT_TIMEOUT_MS = 10_000;
const SFTP_STOP_REQUEST_TIMEOUT_MS = 5000;

class SftpStopAbandonedError extends Error {
  override name = 'SftpStopAbandonedError';
  constructor(ms: number) {
    super(`SFTP step did not end within ${ms} ms of Stop`);
  }
}

/** The server's own refusals carry its status as a numeric `code`. */
export interface SftpConnection {
  list(folder: string): Promise<FileEntryWithStats[]>;
  stat(path: string): Promise<Stats>;
  realPath(path: string): Promise<string>;
  remove(path: string): Promise<void>;
  write(path: string, bytes: Buffer): Promise<void>;
  put(local: string, remote: string, trace: PutTrace, onOpened: () => void): Promise<void>;
  /** Tears it down at once: a graceful end need not release a put that waits for the server. */
  cut(): void;
  /** Never rejects. */
  end(): Promise<void>;
}

/** A logged-in connection, to be ended by the caller. With a signal, every step after Stop is bounded in time. */
export async function connectSftp(
  config: SftpConfig,
  logTag = DEFAULT_SFTP_LOG_TAG,
  signal?: AbortSignal,
): Promise<SftpConnection> {
  const server = `${config.host}:${config.port}`;
  debugLog(logTag, `SFTP connecting to ${server}`);
  const link = await dialSsh(config);

  async function bounded<Value>(ms: number, step: Promise<Value>, giveUpLine: string): Promise<Value> {
    const waited = await withinAfterStop(ms, step, signal);
    if (waited.outcome === 'done') return waited.value;
    link.cut(new Error('not sent — the connection was cut after a request got no answer'));
    debugLog(logTag, giveUpLine);
    throw new SftpStopAbandonedError(ms);
  }
  const boundedStep = <Value>(what: string, step: Promise<Value>, ms = SFTP_STOP_REQUEST_TIMEOUT_MS) =>
    bounded(ms, step, `SFTP Stop: ${what} gave up after ${ms} ms — connection cut`);

  const sftp = await boundedStep('connect', link.ready, SFTP_STOP_CONNECT_TIMEOUT_MS);
  const ask = <Value>(what: string, send: Parameters<typeof link.request<Value>>[0]) =>
    boundedStep(what, link.request(send));
  let isCut = false;

  return {
    list: (folder) => ask(`list ${folder}`, (answer) => sftp.readdir(folder, answer)),
    stat: (path) => ask(`stat ${path}`, (answer) => sftp.stat(path, answer)),
    realPath: (path) => ask(`realpath ${path}`, (answer) => sftp.realpath(path, answer)),
    remove: (path) => ask(`delete ${path}`, (answer) => sftp.unlink(path, answer)),
    async write(path, bytes) {
      const file = await ask<Buffer>(`open ${path}`, (answer) => sftp.open(path, 'w', answer));
      if (bytes.length > 0) {
        await ask(`write ${path}`, (answer) => sftp.write(file, bytes, 0, bytes.length, 0, answer));
      }
      await ask(`close ${path}`, (answer) => sftp.close(file, answer));
    },
    put: (local, remote, trace, onOpened) =>
      bounded(
        SFTP_STOP_GRACE_MS,
        putFile(link, sftp, { local, remote }, trace, onOpened),
        `SFTP ${remote}: transfer did not end within ${SFTP_STOP_GRACE_MS} ms of Stop — abandoned`,
      ),
    cut() {
      if (!isCut) debugLog(logTag, 'SFTP Stop: connection cut');
      isCut = true;
      link.cut();
    },
    end: () => boundedStep(`end ${server}`, link.end()).catch(() => {}),
  };
}

/** Whether the login and a listing succeed. Never rejects. */
export async function testSftpConnection(
  config: SftpConfig,
  onFailure?: (error: unknown) => void,
): Promise<boolean> {
  let connection: SftpConnection | undefined;
  try {
    connection = await connectSftp(config);
    await connection.list('.');
    debugLog(DEFAULT_SFTP_LOG_TAG, `SFTP test connection OK: ${config.host}`);
    return true;
  } catch (error) {
    debugError(DEFAULT_SFTP_LOG_TAG, `SFTP test connection failed: ${ftpMessage(error)}`);
    onFailure?.(error);
    return false;
  } finally {
    await connection?.end();
  }
}
