import { open } from 'node:fs/promises';
import { isIP } from 'node:net';
import { basename } from 'node:path';
import type { Readable } from 'node:stream';
import type { AccessOptions, Client } from 'basic-ftp';
import { debugError, debugLog } from '../../../lib/logger/debug-log';
import { DEFAULT_SILENCE_MS, type Endpoint, resolveAddress, trustedAuthorities } from '../endpoint';
import { ftpMessage, isServerRefusal } from '../transfer-error-kinds';
import { sendWaitingResets, setDataOpener } from './data-connection';

export const DEFAULT_FTP_LOG_TAG = 'ShutterStock';

/**
 * The connection for commands is silent while a file goes over its own, and routers forget a silent one after some
 * minutes. Not more often: a line that is away for ten seconds at that moment costs the whole attempt.
 */
const SIGN_OF_LIFE_MS = 120_000;

export interface FtpsConfig extends Endpoint {
  /** False is plain FTP. Explicit TLS unless given. */
  secure?: boolean | 'implicit';
}

/** A logged-in client, as far as listings and single files need it. */
export interface FtpClientLike extends Pick<Client, 'list' | 'cd' | 'pwd' | 'remove' | 'size' | 'close'> {
  /** For bytes in memory. A file goes through `putFtpFile`. */
  uploadFrom(source: Readable, remotePath: string): Promise<unknown>;
}

export type FtpConnect = () => Promise<FtpClientLike>;

/** A logged-in client, to be closed by the caller. Rejects with the client's own error. */
export async function connectFtps(config: FtpsConfig, logTag = DEFAULT_FTP_LOG_TAG): Promise<Client> {
  debugLog(logTag, `${protocolWord(config)} connecting to ${config.host}:${config.port}`);
  const { Client } = await import('basic-ftp');
  const client = new Client(config.silenceMs ?? DEFAULT_SILENCE_MS);
  await setDataOpener(client);
  try {
    // This also sets binary mode, without which many servers answer SIZE as if the file were absent.
    await client.access(createAccessOptions(config));
    client.ftp.socket.setKeepAlive(true, SIGN_OF_LIFE_MS);
    sendWaitingResets();
    return client;
  } catch (error) {
    if (isServerRefusal(error)) sendWaitingResets();
    closeQuietly(client);
    throw withoutPassword(error, config.password);
  }
}

/** Some servers quote the command that they refuse, and their words go into logs and onto the screen. */
function withoutPassword(error: unknown, password: string): unknown {
  if (!(error instanceof Error)) return error;
  const hide = (text: string) => text.replaceAll(`PASS ${password}`, 'PASS ***');
  return Object.assign(error, { message: hide(error.message), stack: error.stack && hide(error.stack) });
}

/** Whether the login and a listing succeed. Never rejects. */
export async function testFtpsConnection(
  config: FtpsConfig,
  onFailure?: (error: unknown) => void,
): Promise<boolean> {
  let client: Client | undefined;
  try {
    client = await connectFtps(config);
    await client.list();
    debugLog(DEFAULT_FTP_LOG_TAG, `${protocolWord(config)} test connection OK: ${config.host}`);
    return true;
  } catch (error) {
    debugError(DEFAULT_FTP_LOG_TAG, `${protocolWord(config)} test connection failed: ${ftpMessage(error)}`);
    onFailure?.(error);
    return false;
  } finally {
    closeQuietly(client);
  }
}

/**
 * Stores a local file. Never hand basic-ftp 6 a path instead: after a transfer that breaks it closes the file's
 * descriptor twice, and by the second time that number may be another upload's file, a socket or the database.
 */
export async function putFtpFile(
  client: FtpClientLike,
  path: string,
  remotePath = basename(path),
): Promise<void> {
  const file = await open(path, 'r');
  // The client listens for errors only while the transfer lasts.
  const source = file.createReadStream({ autoClose: false }).on('error', () => {});
  try {
    const stats = await file.stat();
    if (!stats.isFile()) throw new Error(`${path} is not a file`);
    await client.uploadFrom(source, remotePath);
    // A file that is still being copied in may have been read faster than it came.
    const { size } = await file.stat();
    if (source.bytesRead !== stats.size || size !== stats.size)
      throw new Error(`${path} changed while it was being uploaded`);
  } finally {
    source.destroy();
    await file.close();
  }
}

export function closeQuietly(client: Pick<Client, 'close'> | null | undefined): void {
  try {
    client?.close();
  } catch {
    // It is of no more use either way.
  }
}

function createAccessOptions(config: FtpsConfig): AccessOptions {
  const { host, username: user, password, secure = true } = config;
  const login = { ...resolveAddress(config), user, password, secure };
  if (!secure) return login;
  // The certificate must name the host that was asked for, wherever the connection goes. An address is no name.
  const name = isIP(host) ? {} : { servername: host };
  return { ...login, secureOptions: { secureContext: trustedAuthorities(), ...name } };
}

function protocolWord({ secure }: FtpsConfig): string {
  return secure === false ? 'FTP' : 'FTPS';
}
