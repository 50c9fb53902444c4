import { readdirSync, readFileSync, rmdirSync } from 'node:fs';
import { type IncomingMessage, request } from 'node:http';
import { connect } from 'node:http2';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { generate } from 'selfsigned';
import { afterEach, expect, test, vi } from 'vitest';
import { closeHttpServer, createHttpServer, type HttpServer } from '../../../lib/http/http-server';
import { discardUpload, receiveUpload, type UploadForm } from './upload-form';

let server: HttpServer;

afterEach(() => closeHttpServer(server));

/** Listens and gives the port; `outcome` settles with the first request. */
async function listen(
  limits?: { files: number; fileBytes: number },
  certificate?: { key: Buffer; cert: Buffer },
) {
  const outcome = new Promise<Awaited<ReturnType<typeof receiveUpload>> | Error>((resolve) => {
    server = createHttpServer((req, res) => {
      const upload = receiveUpload(req as IncomingMessage, limits).catch((error: Error) => error);
      void upload.then((result) => {
        res.end('done');
        resolve(result);
      });
    }, certificate);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return { outcome, port: (server.address() as AddressInfo).port };
}

function formWith(files: Record<string, string>, field = 'files'): FormData {
  const form = new FormData();
  for (const [name, content] of Object.entries(files)) form.append(field, new Blob([content]), name);
  form.append('destination', '/photos/Zürich');
  return form;
}

const leftovers = (name: string) =>
  readdirSync(join(tmpdir(), `microstock-upload${process.getuid ? `-${process.getuid()}` : ''}`)).filter(
    (file) => file.endsWith(name),
  );

test('reads names in any script and keeps the order', async () => {
  const { outcome, port } = await listen();
  const body = formWith({ 'Höhle 香港.jpg': 'one', 'folder\\b.mov': 'two' });
  await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body });
  const form = await outcome;
  if (form instanceof Error) throw form;
  expect(form.fields.get('destination')).toBe('/photos/Zürich');
  expect(form.files.map(({ name, path }) => [name, readFileSync(path, 'utf8')])).toEqual([
    ['Höhle 香港.jpg', 'one'],
    ['b.mov', 'two'],
  ]);
  await discardUpload(form);
  expect(leftovers('b.mov')).toEqual([]);
});

test.skipIf(!process.getuid)('does not need the folder of another account', async () => {
  vi.spyOn(process, 'getuid').mockReturnValue(4711);
  const { outcome, port } = await listen();
  await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body: formWith({ 'a.jpg': 'one' }) });
  vi.restoreAllMocks();
  const form = (await outcome) as UploadForm;
  const folder = dirname(form.files[0]!.path);
  await discardUpload(form);
  rmdirSync(folder);
  expect(folder).toMatch(/4711$/);
});

test.each([
  ['a file over the limit', formWith({ 'limit-a.jpg': '12345', 'limit-b.jpg': '123456' }), 'too large'],
  ['too many files', formWith({ 'limit-a.jpg': '', 'limit-b.jpg': '', 'limit-c.jpg': '' }), 'More than 2'],
  ['another field', formWith({ 'limit-a.jpg': '' }, 'photos'), 'Unexpected file field "photos"'],
])('fails as a whole: %s', async (_, body, message) => {
  const { outcome, port } = await listen({ files: 2, fileBytes: 5 });
  const response = await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body });
  expect(await response.text()).toBe('done');
  expect(await outcome).toMatchObject({ message: expect.stringContaining(message) });
  expect(leftovers('.jpg').filter((name) => name.includes('limit-'))).toEqual([]);
});

const HEADERS = { 'content-type': 'multipart/form-data; boundary=x' };
const BEGINNING =
  '--x\r\nContent-Disposition: form-data; name="files"; filename="broken-off.mov"\r\n' +
  'Content-Type: video/quicktime\r\n\r\nthe first bytes of many';

const CLIENTS: [string, (port: number) => { write(text: string): void; leave(): void }][] = [
  [
    'HTTP/1.1',
    (port) => {
      const call = request({ port, method: 'POST', headers: HEADERS }).on('error', () => {});
      return { write: (text) => void call.write(text), leave: () => void call.destroy() };
    },
  ],
  [
    'HTTP/2',
    (port) => {
      const session = connect(`https://127.0.0.1:${port}`, { rejectUnauthorized: false });
      session.on('error', () => {});
      const call = session.request({ ':method': 'POST', ...HEADERS }).on('error', () => {});
      return { write: (text) => void call.write(text), leave: () => session.destroy() };
    },
  ],
];

test.each(CLIENTS)('nothing stays of an upload that breaks off (%s)', async (protocol, open) => {
  const pems =
    protocol === 'HTTP/2' ? await generate([{ name: 'commonName', value: 'localhost' }]) : undefined;
  const certificate = pems && { key: Buffer.from(pems.private), cert: Buffer.from(pems.cert) };
  const { outcome, port } = await listen(undefined, certificate);
  const client = open(port);
  client.write(BEGINNING);
  while (leftovers('broken-off.mov').length === 0) await new Promise((resolve) => setTimeout(resolve, 10));
  client.leave();
  expect(await outcome).toBeInstanceOf(Error);
  expect(leftovers('broken-off.mov')).toEqual([]);
});
