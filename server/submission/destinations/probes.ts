import type {
  DestinationTestResult,
  FtpDestination,
  RemoteBrowseResult,
} from '../../../common/agencies/deliveries/destinations';
import { classifyDestinationError, destinationConnectFailure } from '../transfer/transfer-login-errors';
import { type DestinationConnection, openDestinationConnection, readServerGreeting } from './connection';
import { destinationLog } from './log';
import { browseRemoteFolders, RemoteListFailedError } from './remote-folders';
import { getDestinationPassword } from './store';

/* Looks at a destination's server, each time over a connection of its own. Neither changes anything there. */

const NO_PASSWORD = 'no password saved';

export async function testDestination(destination: FtpDestination): Promise<DestinationTestResult> {
  const log = destinationLog(destination);
  const password = getDestinationPassword(destination.id);
  let connection: DestinationConnection | undefined;
  try {
    connection = await open(destination, password);
    await connection.listLoginFolder();
    log.info('test connection ok');
    return { ok: true };
  } catch (error) {
    const mayBeOtherProtocol =
      password && !connection && classifyDestinationError(destination.protocol, error) !== 'login-refused';
    const greeting = mayBeOtherProtocol ? await readServerGreeting(destination) : undefined;
    const failure = destinationConnectFailure(destination, error, { variant: 'test', greeting });
    log.warn(`test connection failed: ${failure.code} — ${failure.message}`);
    return { ok: false, ...failure };
  } finally {
    await connection?.close();
  }
}

export async function browseDestination(
  destination: FtpDestination,
  path: string | undefined,
): Promise<RemoteBrowseResult | { error: { code: string; message: string } }> {
  let connection: DestinationConnection | undefined;
  try {
    connection = await open(destination, getDestinationPassword(destination.id));
    return await browseRemoteFolders(connection.folderSource(), { path, lastFolder: destination.lastFolder });
  } catch (cause) {
    const { code, message } =
      cause instanceof RemoteListFailedError ? cause : destinationConnectFailure(destination, cause);
    const answer = { error: { code, message } };
    destinationLog(destination).warn(
      connection
        ? `browse failed: ${JSON.stringify(answer)}`
        : `browse: connection failed: ${code} — ${message}`,
    );
    return answer;
  } finally {
    await connection?.close();
  }
}

async function open(destination: FtpDestination, password: string | null): Promise<DestinationConnection> {
  if (password === null) throw new Error(NO_PASSWORD);
  return openDestinationConnection(destination, password);
}
