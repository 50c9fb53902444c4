import { open } from 'node:fs/promises';
import type { SFTPWrapper } from 'ssh2';
import { isServerRefusal } from '../transfer-error-kinds';
import type { PutTrace } from '../transport';
import type { SshLink } from './ssh-link';

/**
 * Below every server's limit for one write. ssh2 2.0 splits a larger chunk and sends its rest later, so that a
 * file could reach its full size while it still has holes.
 */
const CHUNK_BYTES = 31 * 1024;

/** The file is read in blocks of chunks; 256 chunks, 8 MB, are on their way at most. */
const BLOCK_BYTES = 16 * CHUNK_BYTES;
const BLOCKS_IN_FLIGHT = 16;

/**
 * Writes many chunks without waiting for each answer, and strictly in order: a remote file of the full size is
 * then a whole one. The client's `fastPut` promises no order, and does not tell whether the server opened the file.
 */
export async function putFile(
  link: SshLink,
  sftp: SFTPWrapper,
  paths: { local: string; remote: string },
  trace: PutTrace,
  onOpened: () => void,
): Promise<void> {
  const local = await open(paths.local, 'r');
  try {
    const stats = await local.stat();
    if (!stats.isFile()) throw new Error(`${paths.local} is not a file`);
    const { size } = stats;
    const changed = () => new Error(`${paths.local} changed while it was being uploaded`);
    const remote = await link.request<Buffer>((answer) => sftp.open(paths.remote, 'w', answer));
    trace.wroteRemote = true;
    trace.localSize = size;
    onOpened();

    const writeBlock = (block: Buffer, length: number, position: number) => {
      const writes = Array.from({ length: Math.ceil(length / CHUNK_BYTES) }, async (_, chunk) => {
        const offset = chunk * CHUNK_BYTES;
        const bytes = Math.min(CHUNK_BYTES, length - offset);
        await link.request((answer) => sftp.write(remote, block, offset, bytes, position + offset, answer));
        trace.acknowledged += bytes;
      });
      const written = Promise.all(writes).then(() => block);
      written.catch((error) => {
        // After a write that was refused the file has a hole, whatever size it reaches.
        if (isServerRefusal(error)) trace.localSize = null;
      });
      return written;
    };

    const inFlight: Promise<Buffer>[] = [];
    for (let position = 0; position < size; ) {
      const free = inFlight.length < BLOCKS_IN_FLIGHT ? undefined : await inFlight.shift();
      const block = free ?? Buffer.allocUnsafe(Math.min(BLOCK_BYTES, size));
      const { bytesRead } = await local.read(block, 0, Math.min(block.length, size - position), position);
      if (bytesRead === 0) throw changed();
      inFlight.push(writeBlock(block, bytesRead, position));
      position += bytesRead;
      trace.sent = position;
    }
    await Promise.all(inFlight);
    if ((await local.stat()).size !== size) {
      trace.localSize = null;
      throw changed();
    }
    await link.request((answer) => sftp.close(remote, answer));
  } finally {
    await local.close();
  }
}
