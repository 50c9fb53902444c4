import { AGENCIES } from '../../../../common/agencies/agencies';
import type { DepositphotosFailure } from '../../../../common/agencies/deliveries/depositphotos';
import { within } from '../../../lib/waits';
import { getSetting } from '../../../services/storage/settings';
import { createLine, type Line } from '../../transfer/ftp/ftp-line';
import { connectFtps, type FtpConnect } from '../../transfer/ftp/ftp-session';
import { ftpMessage } from '../../transfer/transfer-error-kinds';
import { listingFailure } from '../failures';
import { log } from '../log';

/** The server refuses TLS. */
export const DEPOSITPHOTOS_FTP_CONFIG = {
  host: AGENCIES.depositphotos.transferHost,
  port: 21,
  secure: false,
};
export const DEPOSITPHOTOS_LOG_TAG = 'Depositphotos';

/** Each connection is throttled to about 1 MB/s; beyond some thirty the user's own disk thrashes. */
const DEPOSITPHOTOS_DEFAULT_CONCURRENCY = 20;
/** For one IP address. */
const DEPOSITPHOTOS_MAX_CONNECTIONS = 40;

export interface DepositphotosCredentials {
  username: string;
  password: string;
}

/** `files` holds the sizes by name. */
type RootListing = { ok: true; files: Map<string, number> } | { ok: false; error: unknown };

export function readDepositphotosCredentials(): DepositphotosCredentials | undefined {
  const username = getSetting('depositphotos_ftp_user')?.trim();
  const password = getSetting('depositphotos_ftp_pass');
  return username && password?.trim() ? { username, password } : undefined;
}

export function resolveDepositphotosConcurrency(setting?: string | null): number {
  if (!/^-?\d+$/.test(setting?.trim() ?? '')) return DEPOSITPHOTOS_DEFAULT_CONCURRENCY;
  return Math.min(DEPOSITPHOTOS_MAX_CONNECTIONS, Math.max(1, Number(setting)));
}

export function depositphotosConnect(credentials: DepositphotosCredentials): FtpConnect {
  return () => connectFtps({ ...DEPOSITPHOTOS_FTP_CONFIG, ...credentials }, DEPOSITPHOTOS_LOG_TAG);
}

/** Never fails. A stop does not wait for a server that has gone silent: look at the signal before the answer. */
export async function listRoot(line: Line, signal?: AbortSignal): Promise<RootListing> {
  const listing = line.client().then((client) => client.list('/'));
  try {
    const waited = await within(Infinity, listing, signal);
    if (waited.outcome === 'done') {
      return { ok: true, files: new Map(waited.value.map(({ name, size }) => [name, size])) };
    }
    // The connection may still come.
    listing.then(line.close, line.close);
    return { ok: false, error: new Error('stopped') };
  } catch (error) {
    return { ok: false, error };
  }
}

/** Over a connection that is closed again, so that it takes none from the uploads. */
export function listRootOnce(connect: FtpConnect, signal?: AbortSignal): Promise<RootListing> {
  const line = createLine(connect);
  return listRoot(line, signal).finally(line.close);
}

/** Without this, a wait with a wrong login would last its 20 minutes and call every file "still processing". */
export async function checkFtpLogin(
  connect: FtpConnect,
  signal: AbortSignal,
): Promise<DepositphotosFailure | undefined> {
  const listing = await listRootOnce(connect, signal);
  if (listing.ok || signal.aborted) return undefined;
  const failure = listingFailure(listing.error);
  if (failure.code !== 'ftpListFailed') return failure;
  log().warn(`FTP listing failed before the wait — left to the wait: ${ftpMessage(listing.error)}`);
}
