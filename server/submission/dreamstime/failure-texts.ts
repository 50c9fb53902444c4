import { classifyFtpError, ftpMessage } from '../transfer/transfer-error-kinds';
import { DREAMSTIME_FTPS_CONFIG } from './connection';

/* A refused login points at the credentials; a fault of the network is never blamed on them. */

export const DREAMSTIME_MISSING_CREDENTIALS =
  'Dreamstime FTP credentials are missing — add your account number and password in Settings → Credentials.';
const DREAMSTIME_LOGIN_REFUSED = 'Dreamstime refused the login — check the account number and password';
const DREAMSTIME_UNREACHABLE = `Could not reach ${DREAMSTIME_FTPS_CONFIG.host}`;
export const DREAMSTIME_LOGIN_REFUSED_RUN = `${DREAMSTIME_LOGIN_REFUSED} in Settings → Credentials, then use Test connection. Nothing was sent.`;

export function testConnectionError(error: unknown): string {
  const kind = classifyFtpError(error);
  if (kind === 'login-refused') return DREAMSTIME_LOGIN_REFUSED;
  return kind === 'unreachable' ? DREAMSTIME_UNREACHABLE : ftpMessage(error);
}

/** Why a run ended before its first transfer. */
export function listingFailureMessage(error: unknown, dir?: string): string {
  const kind = classifyFtpError(error);
  if (kind === 'login-refused') return DREAMSTIME_LOGIN_REFUSED_RUN;
  const what = dir
    ? `Could not read Dreamstime's ${dir} folder`
    : 'Could not open the Dreamstime FTP session';
  return `${kind === 'unreachable' ? DREAMSTIME_UNREACHABLE : what} (${ftpMessage(error)}). Nothing was sent.`;
}
