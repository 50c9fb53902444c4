import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, request, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Koa from 'koa';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { servePage } from './static-files';

let folder: string;
let server: Server;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'static-files-'));
  // An installed copy may lie below a folder whose name begins with a dot.
  const page = join(folder, '.app', 'page');
  mkdirSync(join(page, 'assets'), { recursive: true });
  writeFileSync(join(page, 'index.html'), 'entry');
  writeFileSync(join(page, 'assets', 'main file.js'), 'script');
  writeFileSync(join(page, 'assets', 'index-Dk3f.js'), 'script');
  writeFileSync(join(folder, '.app', 'secret.txt'), 'secret');
  server = createServer(new Koa().use(servePage(page)).callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterAll(() => {
  server.closeAllConnections();
  server.close();
  rmSync(folder, { recursive: true });
});

/** A bare request: `fetch` would tidy the path up. */
function get(
  path: string,
  method = 'GET',
  headers = {},
): Promise<[status?: number, type?: string, body?: string]> {
  const { port } = server.address() as AddressInfo;
  return new Promise((resolve, reject) => {
    const sent = request({ host: '127.0.0.1', port, path, method, headers }, async (response) => {
      const body = (await response.toArray()).join('');
      resolve([response.statusCode, response.headers['content-type'], body]);
    });
    sent.on('error', reject).end();
  });
}

const ENTRY = [200, 'text/html; charset=utf-8', 'entry'];

it.each([
  ['/', ...ENTRY],
  ['/assets/main%20file.js', 200, 'text/javascript; charset=utf-8', 'script'],
  ['/workspace/some/view', ...ENTRY],
  ['/assets', ...ENTRY],
  ['/../secret.txt', ...ENTRY],
  ['/%2e%2e/secret.txt', ...ENTRY],
  ['/..%5csecret.txt', ...ENTRY],
  ['//..%5csecret.txt', ...ENTRY],
  ['/%zz%00', ...ENTRY],
  ['/api/unknown', 404, 'text/plain; charset=utf-8', 'Not Found'],
])('answers %s', async (path, ...expected) => {
  expect(await get(path)).toEqual(expected);
});

it('does not answer a POST with the page', async () => {
  expect((await get('/somewhere', 'POST'))[0]).toBe(404);
});

it.each([
  ['/assets/index-Dk3f.js', true],
  // The entry document in the place of a file that is gone.
  ['/assets/index-Dk3e.js', false],
  ['/', false],
])('lets the browser keep %s without asking: %s', async (path, expected) => {
  const { port } = server.address() as AddressInfo;
  const { headers } = await fetch(`http://127.0.0.1:${port}${path}`);
  expect(headers.get('cache-control')?.includes('immutable')).toBe(expected);
});

it('lets the browser keep what has not changed', async () => {
  const { port } = server.address() as AddressInfo;
  const etag = (await fetch(`http://127.0.0.1:${port}/`)).headers.get('etag') ?? '';
  expect(await get('/', 'GET', { 'If-None-Match': etag })).toEqual([304, undefined, '']);
});
