import { AGENCIES } from '../../../common/agencies/agencies';
import { getLogger } from '../../lib/logger/registry';
import { getSetting } from '../../services/storage/settings';
import { connectFtps, type FtpConnect } from '../transfer/ftp/ftp-session';

export const DREAMSTIME_FTPS_CONFIG = { host: AGENCIES.dreamstime.transferHost, port: 21, secure: true };
export const LOG_TAG = 'Dreamstime';

/** The pause between two listings, and after a failed attempt to deliver a CSV. */
export const DREAMSTIME_POLL_MS = 10_000;

export const log = () => getLogger('dreamstime');

export interface DreamstimeCredentials {
  /** The account number. */
  username: string;
  password: string;
}

export function readDreamstimeCredentials(): DreamstimeCredentials | null {
  const username = getSetting('dreamstime_ftp_user')?.trim();
  const password = getSetting('dreamstime_ftp_pass');
  return username && password?.trim() ? { username, password } : null;
}

export function dreamstimeConnect(credentials: DreamstimeCredentials): FtpConnect {
  return () => connectFtps({ ...DREAMSTIME_FTPS_CONFIG, ...credentials }, LOG_TAG);
}
