import type { Client, FTPContext } from 'basic-ftp';
import { pollUntil } from '../../../lib/waits';

type Opener = Client['prepareTransfer'];

const REPLY_WAIT_MS = 500;
const ASKED_REPLY_WAIT_MS = 2000;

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
    hearReplyFirst(ftp);
    return reply;
  };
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
