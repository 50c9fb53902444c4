import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import Koa from 'koa';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Logger } from '../logger/types';
import { createErrorMiddleware } from './error-middleware';
import { bodyOf, readBody } from './request-body';
import { setupSse } from './sse-channel';

const log = { error: vi.fn() };
let server: Server;
let base: string;

beforeEach(async () => {
  log.error.mockClear();
  const app = new Koa();
  app.use(createErrorMiddleware(log as unknown as Logger));
  app.use(readBody);
  app.use((ctx) => {
    if (ctx.path === '/text') throw 'only a text';
    if (ctx.path === '/stream') {
      setupSse(ctx).send({ first: true });
      throw new Error('broke later');
    }
    ctx.body = bodyOf(ctx);
  });
  server = createServer(app.callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterEach(() => {
  server.closeAllConnections();
  server.close();
});

const send = (body?: string, type = 'application/json', path = '/') =>
  fetch(base + path, { method: 'POST', headers: { 'Content-Type': type }, body });

it.each([
  ['no body', undefined, 'application/json', {}],
  ['a list', '[1]', 'application/json', {}],
  ['a bare null', 'null', 'application/json', {}],
  ['an object', '{"a":[1]}', 'Application/JSON; charset=utf-8', { a: [1] }],
  ['nothing of a form', 'token=a', 'application/x-www-form-urlencoded', {}],
  ['another type', '{"a":1}', 'text/plain', {}],
])('hands %s to the routes', async (_name, body, type, expected) => {
  expect(await (await send(body, type)).json()).toEqual(expected);
});

it('reads no form for a route, since any web site can post one', async () => {
  const response = await send('files=x', 'application/x-www-form-urlencoded', '/api/files/delete');
  expect(await response.json()).toEqual({});
});

it.each([
  ['malformed JSON, without a word of it,', '{"a": secret}', /^The request body is not valid JSON$/],
  ['a body over the limit', `"${'x'.repeat(10 * 1024 * 1024)}"`, /too large/],
])('answers %s with 500', async (_name, body, message) => {
  const response = await send(body);
  expect(response.status).toBe(500);
  expect(await response.json()).toEqual({
    error: { code: 'internal.unhandled', message: expect.stringMatching(message) },
  });
});

it('answers and records a thrown text', async () => {
  const response = await fetch(`${base}/text?secret=1`);
  expect(await response.json()).toEqual({ error: { code: 'internal.unhandled', message: 'only a text' } });
  expect(log.error).toHaveBeenCalledExactlyOnceWith(
    'Unhandled route error: only a text',
    expect.objectContaining({ method: 'GET', path: '/text', stack: expect.any(String) }),
  );
});

it('cuts an answer that is under way, and records the failure once', async () => {
  const response = await fetch(`${base}/stream`);
  await expect(response.text()).rejects.toThrow();
  expect(log.error).toHaveBeenCalledOnce();
});
