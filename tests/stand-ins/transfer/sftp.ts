import { generateKeyPairSync } from 'node:crypto';
import {
  closeSync,
  existsSync,
  openSync,
  readdirSync,
  rmSync,
  statSync,
  unlinkSync,
  writeSync,
} from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join, posix } from 'node:path';
import ssh2, { type Attributes, type FileEntry, type SFTPWrapper } from 'ssh2';
import { createFileServerState, type FileServerFaults, type StoreFault } from './file-server';

const { OK, EOF, NO_SUCH_FILE, PERMISSION_DENIED, FAILURE } = ssh2.utils.sftp.STATUS_CODE;

interface SftpFaults extends FileServerFaults {
  /** As after the server was set up anew. */
  otherHostKey?: boolean;
  /** The password is asked for in a dialog, and taken in no other way. */
  asksForPassword?: boolean;
  /** Requests of these kinds, such as "REMOVE", are never answered. */
  ignore?: string[];
  /** The write at this offset is refused, and those after it are taken. */
  refuseWriteAt?: number;
  /** Every write is taken, and only the close is refused, as with a quota. */
  discardAtClose?: boolean;
}

export type SftpStandIn = Awaited<ReturnType<typeof startSftpStandIn>>;
type State = ReturnType<typeof createFileServerState<SftpFaults>>;

/** An SFTP server on a loopback port. Its login folder is "/". */
export async function startSftpStandIn() {
  const state = createFileServerState<SftpFaults>({ store: {} });
  const { faults, login, journal, root } = state;
  const [usualKey, otherKey] = [newHostKey(), newHostKey()];
  const sockets = new Set<Socket>();

  const server = createServer({ noDelay: true }, (socket) => {
    sockets.add(socket.on('close', () => sockets.delete(socket)));
    const hostKeys = [faults.otherHostKey ? otherKey : usualKey];
    new ssh2.Server({ hostKeys }, (client) => {
      client.on('error', () => {});
      client.on('authentication', (attempt) => {
        const method = faults.asksForPassword ? 'keyboard-interactive' : 'password';
        const check = (password?: string) => {
          journal.push({ verb: 'USER', arg: attempt.username });
          const isRight = attempt.username === login.username && password === login.password;
          if (isRight && !faults.refuseLogin) attempt.accept();
          else attempt.reject([method]);
        };
        if (attempt.method !== method) attempt.reject([method]);
        else if (attempt.method === 'password') check(attempt.password);
        else if (attempt.method === 'keyboard-interactive')
          attempt.prompt([{ prompt: 'Password: ', echo: false }], ([answer]) => check(answer));
      });
      client.on('session', (accept) => accept().on('sftp', (start) => serveFiles(start(), socket, state)));
    }).injectSocket(socket);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  function dropConnections() {
    for (const socket of sockets) socket.destroy();
  }
  return {
    ...state,
    port: (server.address() as AddressInfo).port,
    openConnections: () => sockets.size,
    dropConnections,
    close() {
      dropConnections();
      server.close();
      rmSync(root, { recursive: true, force: true });
    },
  };
}

function newHostKey(): string {
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  return privateKey.export({ type: 'sec1', format: 'pem' }).toString();
}

interface Handle {
  path: string;
  file?: number;
  fault?: StoreFault;
  /** Writes that wait for the end of a hold. */
  waiting?: (() => void)[];
  entries?: FileEntry[];
}

function serveFiles(sftp: SFTPWrapper, socket: Socket, state: State): void {
  const { faults, journal } = state;
  const handles: Handle[] = [];
  const onDisk = (path: string) => join(state.root, path);
  const give = (id: number, handle: Handle) => sftp.handle(id, Buffer.from(String(handles.push(handle) - 1)));
  const closeFile = (handle: Handle) => {
    if (handle.file !== undefined) closeSync(handle.file);
    handle.file = undefined;
  };
  socket.on('close', () => handles.forEach(closeFile));

  /** A request names a path or a handle; `answer` gets both as a handle. */
  function on<Rest extends unknown[]>(verb: string, answer: (id: number, on: Handle, ...rest: Rest) => void) {
    sftp.on(verb, (id: number, target: string | Buffer, ...rest: Rest) => {
      const handle =
        typeof target === 'string' ? { path: posix.resolve('/', target) } : handles[Number(target)];
      if (socket.destroyed) return;
      if (!handle) return sftp.status(id, FAILURE);
      if (verb !== 'WRITE') journal.push({ verb, arg: handle.path });
      if (faults.ignore?.includes(verb)) return;
      try {
        answer(id, handle, ...rest);
      } catch (error) {
        sftp.status(id, (error as NodeJS.ErrnoException).code === 'ENOENT' ? NO_SUCH_FILE : FAILURE);
      }
    });
  }

  on('REALPATH', (id, { path }) => sftp.name(id, [entryOf(path, onDisk(path))]));
  on('STAT', (id, { path }) => sftp.attrs(id, entryOf(path, onDisk(path)).attrs));
  on('REMOVE', (id, { path }) => {
    unlinkSync(onDisk(path));
    sftp.status(id, OK);
  });
  on('OPENDIR', (id, { path }) => {
    if (faults.unreadable?.includes(path)) return sftp.status(id, PERMISSION_DENIED);
    give(id, {
      path,
      entries: readdirSync(onDisk(path)).map((name) => entryOf(name, join(onDisk(path), name))),
    });
  });
  on('READDIR', (id, { entries = [] }) => {
    if (entries.length > 0) sftp.name(id, entries.splice(0, 100));
    else sftp.status(id, EOF);
  });
  on('OPEN', (id, { path }) => {
    const fault = state.nextFault(path);
    if (fault === 'refuse' || (faults.noOverwrite && existsSync(onDisk(path)))) {
      return sftp.status(id, PERMISSION_DENIED);
    }
    give(id, { path, fault, file: openSync(onDisk(path), 'w') });
  });
  on('WRITE', (id, handle, offset: number, data: Buffer) => {
    if (offset === faults.refuseWriteAt) return sftp.status(id, FAILURE);
    const write = (length = data.length) =>
      handle.file !== undefined && writeSync(handle.file, data, 0, length, offset);
    const take = () => write() && sftp.status(id, OK);
    if (handle.fault !== 'drop' && handle.fault !== 'hold') return take();
    if (handle.waiting) return handle.waiting.push(take);
    write(1);
    if (handle.fault === 'drop') return socket.destroy();
    handle.waiting = [take];
    state.hold(handle.path, () => {
      handle.fault = undefined;
      for (const goOn of handle.waiting ?? []) goOn();
    });
  });
  on('CLOSE', (id, handle) => {
    if (faults.discardAtClose && handle.file !== undefined) {
      closeFile(handle);
      rmSync(onDisk(handle.path));
      return sftp.status(id, FAILURE);
    }
    if (handle.file !== undefined) journal.push({ verb: 'stored', arg: handle.path });
    closeFile(handle);
    if (handle.fault === 'collect') rmSync(onDisk(handle.path));
    if (handle.fault === 'collect' || handle.fault === 'drop-at-end') socket.destroy();
    else sftp.status(id, OK);
  });
}

function entryOf(filename: string, pathOnDisk: string): FileEntry {
  const { mode, uid, gid, size, mtimeMs } = statSync(pathOnDisk);
  const time = Math.floor(mtimeMs / 1000);
  const attrs: Attributes = { mode, uid, gid, size, atime: time, mtime: time };
  return { filename, longname: filename, attrs };
}
