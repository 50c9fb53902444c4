import { once } from 'node:events';
import { readSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import { startKillableServer } from '../killable-server';

const home = process.env.HOME as string;

async function listen(answer?: (socket: Socket) => void) {
  const server = createServer({ pauseOnConnect: true }, answer).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return { server, port: (server.address() as AddressInfo).port };
}

/**
 * Reads on until `isEnough`, or to the end, and says how that came. Node itself takes a connection that breaks for one that
 * ends in good order, when there is something left to read.
 */
async function read(socket: Socket, isEnough: () => boolean): Promise<string> {
  const { fd } = (socket as unknown as { _handle: { fd: number } })._handle;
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
    const files = await listen();
    const arrival = once(files.server, 'connection');
    const replies: Record<string, string> = { PASS: '230', EPSV: `229 (|||${files.port}|)`, STOR: '150' };
    const { port } = await listen((socket) => {
      socket.on('error', () => {}).write('220 Welcome\r\n');
      createInterface(socket).on('line', (line) =>
        socket.write(`${replies[line.slice(0, 4)] ?? '200'} \r\n`),
      );
    });
    const path = join(home, 'clip.mov');
    writeFileSync(path, Buffer.alloc(30_000_000));
    const config = { host: '127.0.0.1', port, username: 'jane', password: 'word', secure: false };
    const program = await startKillableServer(
      home,
      `import { uploadViaFtps } from './server/submission/transfer/ftp/ftps-uploader';
      process.send(0);
      process.once('message', () => process.exit());
      uploadViaFtps(${JSON.stringify(config)}, [${JSON.stringify(path)}], () => {});`,
    );
    onTestFinished(program.kill);

    const [file] = await arrival;
    expect(await read(file, () => true)).toBe('enough');
    program.process.send('end');
    await once(program.process, 'exit');
    expect(await read(file, () => false)).toBe('ECONNRESET');
  },
);
