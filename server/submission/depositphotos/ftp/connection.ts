import { AGENCIES } from '../../../../common/agencies/agencies';
import type { DepositphotosFailure } from '../../../../common/agencies/depositphotos';
import { getSetting } from '../../../services/storage/settings';
import { createLine, type Line } from '../../transfer/ftp-line';
import { connectFtps, type FtpConnect } from '../../transfer/ftp-session';
import { ftpMessage } from '../../transfer/transfer-errors';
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
export type RootListing = { ok: true; files: Map<string, number> } | { ok: false; error: unknown };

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

/** Never fails. */
export async function listRoot(line: Line): Promise<RootListing> {
  try {
    const entries = await (await line.client()).list('/');
    return { ok: true, files: new Map(entries.map(({ name, size }) => [name, size])) };
  } catch (error) {
    return { ok: false, error };
  }
}

/** Over a connection that is closed again, so that it takes none from the uploads. */
export function listRootOnce(connect: FtpConnect): Promise<RootListing> {
  const line = createLine(connect);
  return listRoot(line).finally(line.close);
}

/** Without this, a wait with a wrong login would last its 20 minutes and call every file "still processing". */
export async function checkFtpLogin(connect: FtpConnect): Promise<DepositphotosFailure | undefined> {
  const listing = await listRootOnce(connect);
  if (listing.ok) return undefined;
  const failure = listingFailure(listing.error);
  if (failure.code !== 'ftpListFailed') return failure;
  log().warn(`FTP listing failed before the wait — left to the wait: ${ftpMessage(listing.error)}`);
}
