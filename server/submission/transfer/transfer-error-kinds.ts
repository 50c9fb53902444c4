import type { ConnectFailureKind } from '../../../common/agencies/deliveries/destinations';

/** Reads the errors of the FTP and the SSH client. Takes any value. */

/** The server was never reached, or dropped the connection at once. */
const NETWORK_CODES: readonly unknown[] = [
  'ENOTFOUND',
  'EAI_AGAIN',
  'ECONNREFUSED',
  'ETIMEDOUT',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETUNREACH',
];

/** The password has not even been looked at. */
const WANTS_ENCRYPTION = /encrypt|\b(TLS|SSL)\b/i;
const SSH_AUTH_FAILED = /All configured authentication methods failed/i;
const SSH_HANDSHAKE_TIMEOUT = /Timed out while waiting for handshake/i;
const SFTP_NO_SUCH_FILE = 2;
/** The FTP reply. Some servers count only at the login, and answer with the code of a refused password. */
const TOO_MANY_CONNECTIONS = /^421\b|already connected/i;
/** The FTP client gives no code for a server that hangs up without a word, as proxies do while it starts anew. */
const HUNG_UP = /^Server (sent FIN packet|closed connection) unexpectedly/;

export function ftpMessage(error: unknown): string {
  // A host with several addresses fails with one error for each, and no text of its own.
  if (error instanceof AggregateError && !error.message) return ftpMessage(error.errors[0]);
  return error instanceof Error ? error.message : String(error);
}

/** A number for the server's own answer (FTP reply, SFTP status), a text for a failure of the socket. */
export function errorCode(error: unknown): unknown {
  return typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
}

export function codedError(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}

export function isServerRefusal(error: unknown): boolean {
  return typeof errorCode(error) === 'number';
}

function isNetworkErrorCode(code: unknown): boolean {
  return NETWORK_CODES.includes(code);
}

export function isFtpNotFound(error: unknown): boolean {
  return errorCode(error) === 550;
}

/** Over SFTP. */
export function isFileNotFoundError(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const code = errorCode(error);
  return code === SFTP_NO_SUCH_FILE || code === 'ENOENT' || /no such file/i.test(error.message);
}

/** Of a transfer: a file that the server no longer finds at its end has been collected, not refused. */
export function isFileRefusal(error: unknown): boolean {
  return isServerRefusal(error) && !isFileNotFoundError(error);
}

export function classifyFtpError(error: unknown): ConnectFailureKind {
  const text = ftpMessage(error);
  const isLoginReply = errorCode(error) === 530 || /^530\b/.test(text);
  if (isLoginReply) return WANTS_ENCRYPTION.test(text) ? 'other' : 'login-refused';
  return isNetworkErrorCode(errorCode(error)) || text.startsWith('Timeout (') ? 'unreachable' : 'other';
}

export function classifySftpError(error: unknown): ConnectFailureKind {
  const text = ftpMessage(error);
  if (SSH_AUTH_FAILED.test(text)) return 'login-refused';
  return isNetworkErrorCode(errorCode(error)) || SSH_HANDSHAKE_TIMEOUT.test(text) ? 'unreachable' : 'other';
}

/** Of a connect: the line is away, or the server still counts connections that broke with it. */
export function mayPass(error: unknown): boolean {
  const kinds = [classifyFtpError(error), classifySftpError(error)];
  const text = ftpMessage(error);
  return kinds.includes('unreachable') || HUNG_UP.test(text) || TOO_MANY_CONNECTIONS.test(text);
}
