import { once } from 'node:events';
import { readSync, writeFileSync, writeSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { uploadViaFtps } from '../../server/submission/transfer/ftp/ftps-uploader';
import { startKillableServer } from '../killable-server';

const home = process.env.HOME as string;

async function listen(answer?: (socket: Socket) => void) {
  const server = createServer({ pauseOnConnect: true }, answer).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return { server, port: (server.address() as AddressInfo).port };
}

/** Stands in for a server with a clip on this computer that it takes in. `isAway` leaves new connections without a word. */
async function listenForFile() {
  const files = await listen();
  const arrival = once(files.server, 'connection');
  const replies: Record<string, string> = { PASS: '230', EPSV: `229 (|||${files.port}|)`, STOR: '150' };
  const line = { isAway: false, sessions: [] as Socket[] };
  const { port } = await listen((socket) => {
    line.sessions.push(socket.on('error', () => {}));
    if (line.isAway) return;
    socket.write('220 Welcome\r\n');
    createInterface(socket).on('line', (text) => socket.write(`${replies[text.slice(0, 4)] ?? '200'} \r\n`));
  });
  const path = join(home, 'clip.mov');
  writeFileSync(path, Buffer.alloc(30_000_000));
  const config = { host: '127.0.0.1', port, username: 'jane', password: 'word', secure: false };
  return { line, path, config, file: arrival.then(([socket]) => socket as Socket) };
}

const fdOf = (socket: Socket) => (socket as unknown as { _handle: { fd: number } })._handle.fd;

/**
 * Reads on until `isEnough`, or to the end, and says how that came. Node itself takes a connection that breaks for one that
 * ends in good order, when there is something left to read.
 */
async function read(socket: Socket, isEnough: () => boolean): Promise<string> {
  const fd = fdOf(socket);
  const chunk = Buffer.alloc(100_000);
  for (;;) {
    try {
      if (readSync(fd, chunk) === 0) return 'in good order';
      if (isEnough()) return 'enough';
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException;
      if (code !== 'EAGAIN') return code;
      await sleep(5);
    }
  }
}

it.skipIf(process.platform === 'win32')(
  'the end of the program leaves no half file that an agency takes for whole',
  async () => {
    const { path, config, file: arrival } = await listenForFile();
    const program = await startKillableServer(
      home,
      `import { uploadViaFtps } from './server/submission/transfer/ftp/ftps-uploader';
      process.send(0);
      process.once('message', () => process.exit());
      uploadViaFtps(${JSON.stringify(config)}, [${JSON.stringify(path)}], () => {});`,
    );
    onTestFinished(program.kill);

    const file = await arrival;
    expect(await read(file, () => true)).toBe('enough');
    program.process.send('end');
    await once(program.process, 'exit');
    expect(await read(file, () => false)).toBe('ECONNRESET');
  },
);

it.skipIf(process.platform === 'win32').each(['bytes move again', 'a server answers'])(
  'the reset waits until it can arrive: %s',
  async (sign) => {
    const { line, path, config, file: arrival } = await listenForFile();
    const stop = new AbortController();
    const { signal } = stop;
    // A new connection without an answer outlasts this test, unless Stop ends the wait for it.
    const patient = { ...config, silenceMs: 600_000 };
    const uploading = uploadViaFtps(patient, [path], () => {}, { signal, maxRetries: 1 });
    const file = await arrival;
    expect(await read(file, () => true)).toBe('enough');
    // Until the connection takes no more.
    await sleep(500);

    line.isAway = true;
    line.sessions[0]?.destroy();
    await vi.waitFor(() => expect(line.sessions).toHaveLength(2));
    await sleep(300);
    // A reset that has come fails every write, also an empty one.
    const touch = () => writeSync(fdOf(file), '');
    expect(touch).not.toThrow();

    if (sign === 'a server answers') {
      line.sessions[1]?.write('421 Too many connections\r\n');
      await vi.waitFor(() => expect(touch).toThrow('ECONNRESET'));
    } else expect(await read(file, () => false)).toBe('ECONNRESET');
    stop.abort();
    await uploading;
  },
);
