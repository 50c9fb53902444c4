import { expect, it } from 'vitest';
import {
  adobeSftpConnectFailure,
  assertTransferConnected,
  destinationConnectFailure,
  shutterstockFtpsConnectFailure,
} from './transfer-login-errors';

const failure = (message: string, code?: string | number) => Object.assign(new Error(message), { code });
const STOPPED = 'The run stopped; no further files were sent.';

it.each([
  [
    adobeSftpConnectFailure,
    failure('All configured authentication methods failed'),
    'submission.adobe.sftpLoginRefused',
  ],
  [
    adobeSftpConnectFailure,
    Object.assign(new AggregateError([failure('no route')]), { code: 'EHOSTUNREACH' }),
    `Adobe Stock's SFTP server could not be reached (no route). Check your internet connection. ${STOPPED}`,
  ],
  [shutterstockFtpsConnectFailure, '530 Login incorrect', 'submission.shutterstock.ftpsLoginRefused'],
  [
    shutterstockFtpsConnectFailure,
    undefined,
    `No FTPS connection to Shutterstock could be opened. Please try again in a few minutes. ${STOPPED}`,
  ],
])('words the failure of an agency %#', (word, error, text) => {
  expect(word(error)).toBe(text);
});

it.each([
  ['ftp', 'Timeout (control socket)', 'test', 'Welcome\r\nSSH-2.0-x', 'wrong-protocol'],
  ['ftp', 'Timeout (control socket)', 'run', 'SSH-2.0-x', 'unreachable'],
  ['ftps', '530 No', 'test', 'SSH-2.0-x', 'login-refused'],
  ['ftp', '530 Non-anonymous sessions must use encryption.', 'run', '', 'other'],
  ['ftps', '5301 files', 'test', '220 Ready', 'other'],
  ['sftp', 'timed out while waiting for handshake', 'test', '220 Ready', 'wrong-protocol'],
  ['sftp', 'timed out while waiting for handshake', 'test', ' ', 'unreachable'],
] as const)('%s destination, "%s", %s, greeted "%s": %s', (protocol, text, variant, greeting, code) => {
  const destination = { name: 'NAS', protocol, host: 'nas', port: 21 };
  expect(destinationConnectFailure(destination, failure(text), { variant, greeting }).code).toBe(code);
});

it('stops a run only when it had files, was not stopped, and nothing connected', () => {
  const assertion = (connectedWorkers: number, attempted: number, aborted: boolean) => () =>
    assertTransferConnected(
      { succeeded: [], failed: [], connectedWorkers, rejectedWorkers: 7, connectError: 'why' },
      { attempted, aborted, failureText: String },
    );
  expect(assertion(0, 1, false)).toThrow('why');
  for (const goesOn of [assertion(1, 1, false), assertion(0, 0, false), assertion(0, 1, true)]) {
    expect(goesOn).not.toThrow();
  }
});
