import type { Socket } from 'node:net';
import type { Client, FTPContext } from 'basic-ftp';
import { pollUntil } from '../../../lib/waits';

type Opener = Client['prepareTransfer'];

const REPLY_WAIT_MS = 500;
const ASKED_REPLY_WAIT_MS = 2000;
const RESET_WAIT_MS = 10 * 60_000;

/** The data connection of a file that the server has not confirmed. */
interface Upload {
  data: Socket;
  /** Its session is over. */
  hasBrokenOff: boolean;
  reset(): void;
}

const uploads = new Set<Upload>();

// The system would close their connections in good order. A file whose last byte has left needs nothing more.
process.once('exit', () => {
  for (const { data, reset } of uploads) if (!data.writableFinished) reset();
});

/** Replaces the client's own way to open the connection for each file and listing. */
export async function setDataOpener(client: Client): Promise<void> {
  const { connectForPassiveTransfer, enterPassiveModeIPv6, parsePasvResponse } = await import(
    'basic-ftp/dist/transfer.js'
  );
  /** Behind a router, servers name an address that only their own network knows. So only the port counts. */
  const openByPasv: Opener = async (ftp) => {
    const reply = await ftp.request('PASV');
    const { port } = parsePasvResponse(reply.message);
    await connectForPassiveTransfer(ftp.socket.remoteAddress ?? '', port, ftp);
    return reply;
  };

  let open: Opener = async (ftp) => {
    try {
      return await enterPassiveModeIPv6(ftp);
    } catch (error) {
      if (ftp.closed) throw error;
      const reply = await openByPasv(ftp);
      open = openByPasv;
      return reply;
    }
  };
  let isUpload = false;
  const upload = client.uploadFrom.bind(client);
  client.uploadFrom = (...given) => {
    isUpload = true;
    return upload(...given).finally(() => {
      isUpload = false;
    });
  };
  client.prepareTransfer = async (ftp) => {
    const reply = await open(ftp);
    // Otherwise a hang-up without an error would end the file here, as if all of it had been written.
    if (ftp.dataSocket) ftp.dataSocket.allowHalfOpen = isUpload;
    if (isUpload) resetUnlessSettled(ftp);
    hearReplyFirst(ftp);
    return reply;
  };
}

/**
 * In FTP the orderly close of the data connection is the end of the file: half of one would count as whole. But a reset
 * is sent only once, and one that a broken line swallows leaves the file locked at the server. So it waits until bytes
 * move again, or a server has answered. What had left whole may still be on its way, and would hold the lock for minutes.
 */
function resetUnlessSettled(ftp: FTPContext): void {
  const data = ftp.dataSocket;
  if (!data) return;
  const destroy = data.destroy.bind(data);
  // A TLS socket cannot be reset, only the TCP socket beneath it.
  const tcp = (data as { _parent?: Socket | null })._parent ?? data;
  const upload: Upload = {
    data,
    hasBrokenOff: false,
    reset() {
      if (!uploads.delete(upload)) return;
      data.destroy = destroy;
      try {
        tcp.resetAndDestroy();
      } catch {
        tcp.destroy();
      }
      destroy();
    },
  };
  uploads.add(upload);
  data.destroy = (error) => {
    if (!ftp.closed) {
      // The server has got the file or refused it, or the connection broke by itself.
      uploads.delete(upload);
      return destroy(error);
    }
    if (upload.hasBrokenOff) return data;
    upload.hasBrokenOff = true;
    const waiting = data.writableLength;
    const hasMoved = () => data.destroyed || data.writableLength !== waiting;
    void pollUntil(hasMoved, { everyMs: 100, timeoutMs: RESET_WAIT_MS }).then(upload.reset);
    return data;
  };
}

/** To be told of every answer to a new connection, a refusal too: what is sent arrives again. */
export function sendWaitingResets(): void {
  for (const { hasBrokenOff, reset } of uploads) if (hasBrokenOff) reset();
}

/**
 * A server that refuses a file also hangs up the data connection, and that is often heard first. basic-ftp 6 would
 * then end the whole session, and never read the reason.
 */
function hearReplyFirst(ftp: FTPContext): void {
  const data = ftp.dataSocket;
  if (!data) return;
  const destroy = data.destroy.bind(data);
  let isWaiting = false;
  data.destroy = (error) => {
    if (!error) return destroy();
    if (!isWaiting) void awaitReply(ftp, data).then(() => destroy(error));
    isWaiting = true;
    return data;
  };
}

async function awaitReply(ftp: FTPContext, data: FTPContext['dataSocket']): Promise<void> {
  // The client lets go of the data connection as soon as a reply has settled the transfer.
  const isSettled = () => ftp.closed || ftp.dataSocket !== data;
  const early = await pollUntil(isSettled, { everyMs: 20, timeoutMs: REPLY_WAIT_MS });
  if (early.outcome === 'done') return;
  ftp.send('NOOP');
  await pollUntil(isSettled, { everyMs: 20, timeoutMs: ASKED_REPLY_WAIT_MS });
}
