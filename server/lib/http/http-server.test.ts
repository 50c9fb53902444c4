import { once } from 'node:events';
import { connect } from 'node:http2';
import { type AddressInfo, connect as connectPlain } from 'node:net';
import { connect as connectSecurely } from 'node:tls';
import { generate } from 'selfsigned';
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { closeHttpServer, createHttpServer } from './http-server';

let certificate: { key: Buffer; cert: Buffer };

beforeAll(async () => {
  const { private: key, cert } = await generate([{ name: 'commonName', value: 'localhost' }]);
  certificate = { key: Buffer.from(key), cert: Buffer.from(cert) };
});

it('sends a whole page of large previews at once over one connection', async () => {
  const preview = Buffer.alloc(1024 * 1024);
  const server = createHttpServer((_req, res) => res.end(preview), certificate);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  const { port } = server.address() as AddressInfo;
  const session = connect(`https://127.0.0.1:${port}`, { rejectUnauthorized: false });
  const sizeOfAnswer = async () => Buffer.concat(await session.request({ ':path': '/' }).toArray()).length;
  const sizes = await Promise.all(Array.from({ length: 60 }, sizeOfAnswer));
  expect(sizes).toEqual(sizes.map(() => preview.length));

  session.close();
  await closeHttpServer(server);
});

it('reads what a page has sent as it closed, however busy the server was', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const asked: (string | undefined)[] = [];
  const server = createHttpServer(({ url }, res) => {
    asked.push(url);
    res.end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => closeHttpServer(server));

  const line = connectPlain((server.address() as AddressInfo).port, '127.0.0.1');
  const send = (path: string) => line.write(`GET ${path} HTTP/1.1\r\nHost: localhost\r\n\r\n`);
  send('/first');
  await once(line, 'data');
  await new Promise(setImmediate);
  send('/last');
  line.resetAndDestroy();
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(asked).toEqual(['/first', '/last']));
});

it('ends a stream whose connection breaks as it begins', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const ended: string[] = [];
  const server = createHttpServer(({ url }, res) => {
    res.once('close', () => ended.push(url!));
    if (url === '/broken') broken.resetAndDestroy();
    // The first one fails, and Node 20 never begins with the second, nor reads on.
    res.write('one', () => res.write('two'));
  }, certificate);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => closeHttpServer(server));

  const { port } = server.address() as AddressInfo;
  const open = (path: string) => {
    const line = connectPlain(port, '127.0.0.1');
    const createConnection = () =>
      connectSecurely({ socket: line, ALPNProtocols: ['h2'], rejectUnauthorized: false });
    const session = connect('https://localhost', { createConnection }).on('error', () => {});
    const stream = session.request({ ':path': path }).on('error', () => {});
    return { line, stream };
  };
  await once(open('/whole').stream, 'data');
  const { line: broken, stream } = open('/broken');
  await once(stream, 'close');
  vi.advanceTimersByTime(5000);
  await vi.waitFor(() => expect(ended).toEqual(['/broken']));
});
