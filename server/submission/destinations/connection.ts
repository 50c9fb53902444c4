import { connect, type Socket } from 'node:net';
import { posix } from 'node:path';
import { Readable } from 'node:stream';
import type { FtpDestination } from '../../../common/agencies/deliveries/destinations';
import { within } from '../../lib/waits';
import { type Address, type Endpoint, resolveAddress } from '../transfer/endpoint';
import { closeQuietly, connectFtps, type FtpsConfig } from '../transfer/ftp/ftp-session';
import { connectSftp } from '../transfer/sftp/sftp-session';
import { codedError } from '../transfer/transfer-error-kinds';
import { ftpFolderSource, type RemoteFolderSource, sftpFolderSource } from './remote-folders';

const DESTINATION_CONNECT_TIMEOUT_MS = 15_000;
const GREETING_TIMEOUT_MS = 3000;
const IMPLICIT_TLS_PORT = 990;

/** One login for all but the media files: the test, the folder browser, the CSV. Whoever opens it closes it. */
export interface DestinationConnection {
  listLoginFolder(): Promise<unknown>;
  folderSource(): RemoteFolderSource;
  upload(remoteDir: string, name: string, bytes: Buffer): Promise<unknown>;
  /** Never rejects. */
  close(): Promise<void>;
}

export function destinationLogTag(name: string): string {
  return `ftp-dest:${name}`;
}

export function loginOf({ host, port, username }: FtpDestination, password: string): Endpoint {
  return { host, port, username, password };
}

export function ftpSecureFor({ protocol, port }: FtpDestination): FtpsConfig['secure'] {
  if (protocol !== 'ftps') return false;
  return port === IMPLICIT_TLS_PORT ? 'implicit' : true;
}

/** Rejects with the client's own error, or after 15 seconds. */
export async function openDestinationConnection(
  destination: FtpDestination,
  password: string,
): Promise<DestinationConnection> {
  const opening = (destination.protocol === 'sftp' ? openSftp : openFtp)(destination, password);
  const waited = await within(DESTINATION_CONNECT_TIMEOUT_MS, opening);
  if (waited.outcome === 'done') return waited.value;
  opening.then((late) => late.close()).catch(() => {});
  const server = `${destination.host}:${destination.port}`;
  throw codedError(
    'ETIMEDOUT',
    `Timed out after ${DESTINATION_CONNECT_TIMEOUT_MS / 1000} s connecting to ${server}`,
  );
}

/** What the server says first when nothing is said to it; empty when that is nothing. Never rejects. */
export async function readServerGreeting(server: Address): Promise<string> {
  let socket: Socket | undefined;
  const greeting = new Promise<string>((resolve, reject) => {
    socket = connect(resolveAddress(server)).setEncoding('latin1');
    socket.on('data', resolve).on('error', reject).on('close', reject);
  }).catch(() => '');
  const waited = await within(GREETING_TIMEOUT_MS, greeting);
  socket?.destroy();
  return waited.outcome === 'done' ? waited.value : '';
}

async function openFtp(destination: FtpDestination, password: string): Promise<DestinationConnection> {
  const config = { ...loginOf(destination, password), secure: ftpSecureFor(destination) };
  const client = await connectFtps(config, destinationLogTag(destination.name));
  return {
    listLoginFolder: () => client.list(),
    folderSource: () => ftpFolderSource(client),
    upload: (remoteDir, name, bytes) => client.uploadFrom(Readable.from(bytes), posix.join(remoteDir, name)),
    close: async () => closeQuietly(client),
  };
}

async function openSftp(destination: FtpDestination, password: string): Promise<DestinationConnection> {
  const sftp = await connectSftp(loginOf(destination, password), destinationLogTag(destination.name));
  return {
    listLoginFolder: () => sftp.list('.'),
    folderSource: () => sftpFolderSource(sftp),
    upload: (remoteDir, name, bytes) => sftp.write(posix.join(remoteDir, name), bytes),
    close: sftp.end,
  };
}
