import { isIP } from 'node:net';
import type { AccessOptions, Client } from 'basic-ftp';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { DEFAULT_SILENCE_MS, type Endpoint, resolveAddress, trustedAuthorities } from './endpoint';
import { ftpMessage } from './transfer-errors';

export const DEFAULT_FTP_LOG_TAG = 'ShutterStock';

export interface FtpsConfig extends Endpoint {
  /** False is plain FTP. Explicit TLS unless given. */
  secure?: boolean | 'implicit';
}

/** A logged-in client, as far as listings and single files need it. */
export type FtpClientLike = Pick<Client, 'list' | 'cd' | 'pwd' | 'uploadFrom' | 'remove' | 'size' | 'close'>;
export type FtpConnect = () => Promise<FtpClientLike>;

/** A logged-in client, to be closed by the caller. Rejects with the client's own error. */
export async function connectFtps(config: FtpsConfig, logTag = DEFAULT_FTP_LOG_TAG): Promise<Client> {
  debugLog(logTag, `${protocolWord(config)} connecting to ${config.host}:${config.port}`);
  const { Client } = await import('basic-ftp');
  const client = new Client(config.silenceMs ?? DEFAULT_SILENCE_MS);
  try {
    // This also sets binary mode, without which many servers answer SIZE as if the file were absent.
    await client.access(createAccessOptions(config));
    return client;
  } catch (error) {
    closeQuietly(client);
    throw error;
  }
}

/** Whether the login and a listing succeed. Never rejects. */
export async function testFtpsConnection(config: FtpsConfig, logTag = DEFAULT_FTP_LOG_TAG): Promise<boolean> {
  let client: Client | undefined;
  try {
    client = await connectFtps(config, logTag);
    await client.list();
    debugLog(logTag, `${protocolWord(config)} test connection OK: ${config.host}`);
    return true;
  } catch (error) {
    debugError(logTag, `${protocolWord(config)} test connection failed: ${ftpMessage(error)}`);
    return false;
  } finally {
    closeQuietly(client);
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
