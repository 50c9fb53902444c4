import type { RequestListener, Server } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeAll, expect, it } from 'vitest';
import { createCertificate } from '../../server/services/remote/certificate';
import { openAdobeSftpPanel } from './own-server';

let pair: { key: string; cert: string };
let server: Server | undefined;

beforeAll(async () => {
  pair = await createCertificate([], new Date());
});
afterEach(() => void server?.close());

async function listen(answer: RequestListener): Promise<number> {
  const secure = createServer(pair, answer);
  server = secure;
  await new Promise<void>((resolve) => secure.listen(0, '127.0.0.1', resolve));
  return (secure.address() as AddressInfo).port;
}

it.each([
  [500, '{"error":"Sign-in failed"}', 'Sign-in failed'],
  [404, '{"error":{"code":"http.notFound","message":"Nothing there"}}', 'Nothing there'],
  [500, '<html>', 'SFTP panel route failed: HTTP 500'],
])('rejects with what the server says (%i %s)', async (status, body, message) => {
  const port = await listen((_, response) => void response.writeHead(status).end(body));
  await expect(openAdobeSftpPanel({ port, certificate: pair.cert })).rejects.toThrow(message);
});

it('trusts the given certificate and no other', async () => {
  const port = await listen(
    (request, response) => void response.end(JSON.stringify({ ok: request.method === 'POST' })),
  );
  expect(await openAdobeSftpPanel({ port, certificate: pair.cert })).toEqual({ ok: true });
  const other = await createCertificate([], new Date());
  await expect(openAdobeSftpPanel({ port, certificate: other.cert })).rejects.toThrow(
    /self-signed|signature|certificate/,
  );
});
