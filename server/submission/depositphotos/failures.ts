import { AGENCIES } from '../../../common/agencies/agencies';
import type {
  DepositphotosErrorCode,
  DepositphotosFailure,
} from '../../../common/agencies/deliveries/depositphotos';
import { classifyFtpError, errorCode, ftpMessage } from '../transfer/transfer-error-kinds';

const HOST = AGENCIES.depositphotos.transferHost;
const LOGIN_REFUSED = 'Depositphotos refused the FTP login — check the FTP username and password';
const TOO_MANY_CONNECTIONS =
  'Depositphotos allows 40 FTP connections per IP address and they are in use — close other FTP programs or lower Parallel uploads';

export const missingCredentialsFailure = (): DepositphotosFailure => ({
  code: 'missingCredentials',
  error:
    'Depositphotos FTP credentials are missing — add your FTP username and password in Settings → Credentials.',
});

export const portalChangingFailure = (): DepositphotosFailure => ({
  code: 'portalChanging',
  error:
    "Depositphotos' Unfinished list kept changing while it was being read (for example while files were being submitted). Nothing was sent — try again in a minute.",
});

export const busyFailure = (): DepositphotosFailure => ({
  code: 'busy',
  error: 'A Depositphotos run is already in progress.',
});

export const loginInProgressFailure = (): DepositphotosFailure => ({
  code: 'loginInProgress',
  error: 'A Depositphotos login is waiting in its window — finish it or close the window, then try again.',
});

export function otherFailure(detail: string): DepositphotosFailure {
  return { code: 'other', error: detail, params: { detail } };
}

export function browserFailure(error: unknown): DepositphotosFailure {
  return beforeSending('browserFailed', 'Could not open the Depositphotos browser', error);
}

export function portalUnreadableFailure(error: unknown): DepositphotosFailure {
  return beforeSending('portalUnreadable', "Could not read Depositphotos' Unfinished list", error);
}

/** 421 is the limit of connections, and says nothing about the login. */
function classifyDepositphotosFtpError(error: unknown) {
  const isFull = errorCode(error) === 421 || /^421\b/.test(ftpMessage(error));
  return isFull ? 'too-many-connections' : classifyFtpError(error);
}

export function testConnectionFailure(error: unknown): DepositphotosFailure {
  switch (classifyDepositphotosFtpError(error)) {
    case 'too-many-connections':
      return { code: 'ftpTooManyConnections', error: TOO_MANY_CONNECTIONS };
    case 'login-refused':
      return { code: 'ftpLoginRefused', error: LOGIN_REFUSED };
    case 'unreachable':
      return { code: 'ftpUnreachable', error: `Could not reach ${HOST}` };
    default:
      return otherFailure(ftpMessage(error));
  }
}

export function listingFailure(error: unknown): DepositphotosFailure {
  switch (classifyDepositphotosFtpError(error)) {
    case 'too-many-connections':
      return {
        code: 'ftpTooManyConnections',
        error: `${TOO_MANY_CONNECTIONS} in Settings → Submission. Nothing was sent.`,
      };
    case 'login-refused':
      return {
        code: 'ftpLoginRefused',
        error: `${LOGIN_REFUSED} in Settings → Credentials, then use Test connection. Nothing was sent.`,
      };
    case 'unreachable':
      return beforeSending('ftpUnreachable', `Could not reach ${HOST}`, error);
    default:
      return beforeSending('ftpListFailed', "Could not list Depositphotos' FTP folder", error);
  }
}

function beforeSending(code: DepositphotosErrorCode, lead: string, error: unknown): DepositphotosFailure {
  const detail = ftpMessage(error);
  return { code, error: `${lead} (${detail}). Nothing was sent.`, params: { detail } };
}
