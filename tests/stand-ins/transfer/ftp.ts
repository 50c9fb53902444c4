import {
  closeSync,
  existsSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeSync,
} from 'node:fs';
import type { AddressInfo, Server, Socket } from 'node:net';
import { join, posix, sep } from 'node:path';
import { Writable } from 'node:stream';
import { TLSSocket } from 'node:tls';
import { FileSystem, type FtpConnection, FtpSrv } from 'ftp-srv';
import { standInCertificate } from '../certificate';
import { createFileServerState, type FileServerFaults } from './file-server';

export type FtpMode = 'plain' | 'explicit' | 'implicit';
export type ListedEntry = Stats & { name: string };

interface FtpFaults extends FileServerFaults {
  /** Logins beyond this many at once are answered 421. */
  maxSessions?: number;
  /** Asked for every command: a reply such as "450 Busy" is sent in its place, and "drop" hangs up. */
  reply?(verb: string, arg: string): string | undefined;
  /** As behind a router: what PASV names can be reached only from the server's own network. */
  namesInnerAddress?: boolean;
  /** How long it takes after the last byte of a file until it answers. */
  confirmsAfterMs?: number;
  /** A file that exists is replaced only when the new one is whole. */
  keepsOlderCopy?: boolean;
  /** Sees every listing, and may give another. */
  listing?(folder: string, entries: ListedEntry[]): ListedEntry[] | undefined;
}

/** What the package has and does not declare. */
interface Session extends FtpConnection {
  authenticated?: boolean;
  fs?: FileSystem;
  commandSocket: Socket;
  connector: { socket: Socket | null; dataServer: Server };
  commands: { handle(line: string): unknown };
}
interface Internals {
  server: Server;
  connections: Record<string, Session>;
  getNextPasvPort(): Promise<number>;
}

/** The replies to PASV and EPSV. */
const PORT_OPENED = [227, 229];

export type FtpStandIn = Awaited<ReturnType<typeof startFtpStandIn>>;
type State = ReturnType<typeof createFileServerState<FtpFaults>>;

/** An FTP server on a loopback port. With TLS it takes no login in the clear; without, it refuses TLS. */
export async function startFtpStandIn(mode: FtpMode = 'explicit') {
  const state = createFileServerState<FtpFaults>({ store: {} });
  const { faults, journal, login, root } = state;
  const ftp = await createFtpServer(mode);
  const tls = await standInCertificate();
  const sessions = () => Object.values(ftp.connections);

  function replyInstead(session: Session, verb: string, arg: string): string | undefined {
    if (verb === 'USER' && mode !== 'plain' && !session.secure) return '530 TLS is required';
    const others = sessions().filter((other) => other !== session && counted.has(other));
    if (verb === 'USER' && others.length >= (faults.maxSessions ?? Infinity))
      return '421 Too many connections';
    if (verb === 'USER') counted.add(session);
    return faults.reply?.(verb, arg);
  }
  const counted = new WeakSet<Session>();

  /** The package takes a size of 0 for no message at all. */
  function sizeOfEmptyFile(session: Session, verb: string, name: string): string | undefined {
    if (verb !== 'SIZE' || !session.fs) return undefined;
    const path = join(root, pathIn(session.fs, name));
    return statSync(path, { throwIfNoEntry: false })?.size === 0 ? '213 0' : undefined;
  }

  ftp.addListener('connect', ({ connection: session }: { connection: Session }) => {
    session.commandSocket.setNoDelay(true);
    const answer = session.reply.bind(session);
    session.reply = (code, ...lines) => {
      if (PORT_OPENED.includes(Number(code))) turnAwayCutConnections(session);
      const namesAddress = faults.namesInnerAddress && Number(code) === 227;
      const sent = namesAddress
        ? answer(code, String(lines[0]).replace('127,0,0,1', '10,9,8,7'))
        : answer(code, ...lines);
      // Until this reply to STOR has left, the package hears a cut data connection, but nobody the promise it breaks.
      return Number(code) === 150 && isStoring ? (sent.constructor as typeof Promise).resolve() : sent;
    };
    let isStoring = false;
    const handle = session.commands.handle.bind(session.commands);
    session.commands.handle = (line) => {
      const [, verb = '', arg = ''] = /^(\S*) ?(.*)$/.exec(line) ?? [];
      journal.push({ verb, arg: verb === 'PASS' ? '' : arg });
      isStoring = verb === 'STOR';
      const reply = replyInstead(session, verb, arg) ?? sizeOfEmptyFile(session, verb, arg);
      if (!reply && verb === 'AUTH' && mode === 'explicit' && !session.secure) return startTls(session, tls);
      if (!reply) return handle(line);
      return reply === 'drop' ? hangUp(session) : session.reply(Number(reply.slice(0, 3)), reply.slice(4));
    };
  });
  ftp.on('login', ({ connection, username, password }, accept, refuse) => {
    if (faults.refuseLogin || username !== login.username || password !== login.password) {
      refuse(new Error('Login incorrect.'));
    } else accept({ fs: new FaultyFiles(connection as Session, state) });
  });
  await ftp.listen();

  const dropConnections = () => sessions().forEach(hangUp);
  return {
    ...state,
    port: (ftp.server.address() as AddressInfo).port,
    openConnections: () => sessions().length,
    dropConnections,
    /** While the sessions go on. */
    breakDataConnections(how: 'destroy' | 'resetAndDestroy') {
      for (const { connector } of sessions()) connector.socket?.[how]();
    },
    close() {
      dropConnections();
      ftp.server.close();
      rmSync(root, { recursive: true, force: true });
    },
  };
}

async function createFtpServer(mode: FtpMode): Promise<FtpSrv & Internals> {
  const { key, cert } = await standInCertificate();
  const quiet = () => {};
  const log = { trace: quiet, debug: quiet, info: quiet, warn: quiet, error: quiet, child: () => log };
  const ftp = new FtpSrv({
    url: `${mode === 'implicit' ? 'ftps' : 'ftp'}://127.0.0.1:0`,
    pasv_url: '127.0.0.1',
    tls: mode !== 'plain' && { key, cert },
    log,
  }) as FtpSrv & Internals;
  // It has just made itself the one who ends the process.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGQUIT'] as const) {
    process.off(signal, process.listeners(signal).at(-1) ?? quiet);
  }
  // Its own search for a free port collides with stand-ins of other tests.
  ftp.getNextPasvPort = async () => 0;
  return ftp;
}

/** The package answers first and listens for TLS a moment later: a client in another process can be quicker. */
function startTls(session: Session, { key, cert }: { key: string; cert: string }): void {
  const plain = session.commandSocket;
  plain.write('234 Honored\r\n');
  const secure = new TLSSocket(plain, { isServer: true, key, cert });
  for (const event of ['data', 'timeout', 'end', 'close', 'drain', 'error']) {
    secure.on(event, (...given) => plain.emit(event, ...given));
  }
  Object.assign(session, { commandSocket: secure, secure: true });
}

/** The package compares the addresses of both connections, and throws when one has been cut and has none any more. */
function turnAwayCutConnections({ connector: { dataServer }, commandSocket, secure }: Session): void {
  const event = secure ? 'secureConnection' : 'connection';
  const admit = dataServer.listeners(event)[0] as (socket: Socket) => void;
  dataServer.off(event, admit).prependListener(event, (socket: Socket) => {
    if (socket.remoteAddress && commandSocket.remoteAddress) admit(socket);
    else socket.destroy();
  });
}

function hangUp(session: Session): void {
  session.connector.socket?.destroy();
  session.commandSocket.destroy();
}

/** Before version 24, Node takes a connection that was reset for one that has ended, when there was something left to read. */
function wasReset(socket: Socket): boolean {
  try {
    readSync((socket as unknown as { _handle: { fd: number } })._handle.fd, Buffer.alloc(1));
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ECONNRESET';
  }
}

/** On Windows the package spells the current folder with backslashes. */
function pathIn({ cwd }: FileSystem, name: string): string {
  return posix.resolve(cwd.replaceAll(sep, '/'), name);
}

class FaultyFiles extends FileSystem {
  constructor(
    private readonly session: Session,
    private readonly state: State,
  ) {
    super(session, { root: state.root, cwd: '/' });
  }

  override async chdir(path = '.') {
    if (this.state.faults.unreadable?.includes(pathIn(this, path))) throw new Error('Permission denied');
    return super.chdir(path).catch(() => Promise.reject(new Error('No such directory')));
  }

  override async list(path = '.') {
    const entries: ListedEntry[] = await super.list(path);
    return this.state.faults.listing?.(pathIn(this, path), entries) ?? entries;
  }

  override write(name: string) {
    const { session, state } = this;
    const clientPath = pathIn(this, name);
    const path = join(this.root, clientPath);
    const fault = state.nextFault(clientPath);
    if (fault === 'refuse' || (state.faults.noOverwrite && existsSync(path))) {
      throw new Error('Could not create file');
    }
    const draft = state.faults.keepsOlderCopy && existsSync(path) ? `${path}.new` : path;
    const file = openSync(draft, 'w');
    const data = session.connector.socket;
    let isBroken = false;
    // Heard before the package takes it for the end of the file.
    data?.once('end', () => {
      isBroken = wasReset(data);
    });
    data?.once('error', () => {
      isBroken = true;
    });
    let isWhole = false;
    let isFirst = true;
    const stream = new Writable({
      write(chunk: Buffer, _encoding, taken) {
        const breaks = isFirst && (fault === 'drop' || fault === 'hold');
        isFirst = false;
        writeSync(file, breaks ? chunk.subarray(0, 1) : chunk);
        if (!breaks) return taken();
        if (fault === 'drop') return hangUp(session);
        state.hold(clientPath, () => {
          if (!stream.destroyed) writeSync(file, chunk.subarray(1));
          taken();
        });
      },
      final(done) {
        if (isBroken) return done(new Error('Failure reading network stream'));
        isWhole = true;
        state.journal.push({ verb: 'stored', arg: clientPath });
        if (fault === 'collect') rmSync(path);
        if (fault === 'collect' || fault === 'drop-at-end') hangUp(session);
        setTimeout(done, state.faults.confirmsAfterMs ?? 0);
      },
      destroy(error, done) {
        closeSync(file);
        if (draft !== path && isWhole) renameSync(draft, path);
        else if (draft !== path) rmSync(draft);
        session.commandSocket.off('close', abandon);
        done(error);
      },
    });
    const abandon = () => stream.destroy();
    session.commandSocket.once('close', abandon);
    return { stream, clientPath };
  }
}
