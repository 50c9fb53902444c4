import { AGENCIES } from '../../../common/agencies/agencies';
import {
  type ConnectFailureKind,
  type DestinationFailure,
  type FtpDestination,
  type FtpProtocol,
  PROTOCOL_WORD,
} from '../../../common/agencies/deliveries/destinations';
import { classifyFtpError, classifySftpError, ftpMessage } from './transfer-error-kinds';
import type { UploadResult } from './upload-contract';

/*
 * Why no connection opened, in words that point at the fix. None of them says that the password is wrong: an
 * account without access is refused in the same way.
 */

/** Codes, so that the page can name its own Settings labels in the user's language. */
const ADOBE_SFTP_LOGIN_REFUSED_CODE = 'submission.adobe.sftpLoginRefused';
const SHUTTERSTOCK_FTPS_LOGIN_REFUSED_CODE = 'submission.shutterstock.ftpsLoginRefused';

const STOPPED = 'The run stopped; no further files were sent.';
const SSH_IDENT_LINE = /^SSH-/m;

interface TransferCheck {
  /** How many files the upload was given. */
  attempted: number;
  aborted: boolean;
  failureText(connectError: unknown): string;
}

/** An upload's own connect is the run's login check: throws when it had files, and none of its workers got in. */
export function assertTransferConnected(result: UploadResult, check: TransferCheck): void {
  if (neverConnected(result, check)) throw new Error(check.failureText(result.connectError));
}

export function neverConnected(
  { connectedWorkers, succeeded }: UploadResult,
  { attempted, aborted }: Omit<TransferCheck, 'failureText'>,
): boolean {
  return attempted > 0 && !aborted && connectedWorkers === 0 && succeeded.length === 0;
}

export function adobeSftpConnectFailure(error?: unknown): string {
  const words = {
    target: AGENCIES.adobe.name,
    protocol: 'SFTP',
    loginRefused: ADOBE_SFTP_LOGIN_REFUSED_CODE,
  };
  return connectFailure(classifySftpError(error), error, words);
}

export function shutterstockFtpsConnectFailure(error?: unknown): string {
  const words = {
    target: AGENCIES.shutterstock.name,
    protocol: 'FTPS',
    loginRefused: SHUTTERSTOCK_FTPS_LOGIN_REFUSED_CODE,
  };
  return connectFailure(classifyFtpError(error), error, words);
}

function connectFailure(
  kind: ConnectFailureKind,
  error: unknown,
  { target, protocol, loginRefused }: { target: string; protocol: string; loginRefused: string },
): string {
  if (kind === 'login-refused') return loginRefused;
  const detail = detailInParens(error);
  return kind === 'unreachable'
    ? `${target}'s ${protocol} server could not be reached${detail}. Check your internet connection. ${STOPPED}`
    : `No ${protocol} connection to ${target} could be opened${detail}. Please try again in a few minutes. ${STOPPED}`;
}

/** A refused login proves that the protocol was right, whatever the greeting. */
export function classifyDestinationError(
  protocol: FtpProtocol,
  error: unknown,
  greeting = '',
): DestinationFailure['code'] {
  const kind = protocol === 'sftp' ? classifySftpError(error) : classifyFtpError(error);
  return kind !== 'login-refused' && isWrongProtocolGreeting(protocol, greeting) ? 'wrong-protocol' : kind;
}

/** The variant "test" is read in the settings, and so does not point there. */
export function destinationConnectFailure(
  { name, protocol, host, port }: Pick<FtpDestination, 'name' | 'protocol' | 'host' | 'port'>,
  error: unknown,
  { variant = 'run', greeting }: { variant?: 'run' | 'test'; greeting?: string } = {},
): DestinationFailure {
  const isRun = variant === 'run';
  const code = classifyDestinationError(protocol, error, isRun ? undefined : greeting);
  const word = PROTOCOL_WORD[protocol];
  const messages = {
    'login-refused': `${name} refused the ${word} login — check the username and password${isRun ? ' in Settings → FTP.' : ''}`,
    unreachable: `Could not reach ${host} on port ${port} — check the host and port${isRun ? ' in Settings → FTP, and your internet connection.' : ''}`,
    'wrong-protocol': `${host}:${port} did not answer as an ${word} server — check the protocol and port`,
    other: `Could not connect to ${name}${detailInParens(error)}. Please try again.`,
  };
  return { code, message: messages[code] };
}

/** Silence proves nothing: a server with implicit TLS waits for the client to speak first. */
function isWrongProtocolGreeting(protocol: FtpProtocol, greeting: string): boolean {
  return greeting.trim() !== '' && SSH_IDENT_LINE.test(greeting) !== (protocol === 'sftp');
}

function detailInParens(error: unknown): string {
  const text = error === undefined || error === null ? '' : ftpMessage(error).trim();
  return text && ` (${text})`;
}
