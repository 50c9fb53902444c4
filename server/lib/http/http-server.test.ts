import { connect } from 'node:http2';
import type { AddressInfo } from 'node:net';
import { generate } from 'selfsigned';
import { expect, it } from 'vitest';
import { closeHttpServer, createHttpServer } from './http-server';

it('sends a whole page of large previews at once over one connection', async () => {
  const preview = Buffer.alloc(1024 * 1024);
  const { private: key, cert } = await generate([{ name: 'commonName', value: 'localhost' }]);
  const certificate = { key: Buffer.from(key), cert: Buffer.from(cert) };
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
