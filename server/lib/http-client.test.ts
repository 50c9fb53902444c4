import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { type HttpFailure, type HttpRequest, httpRequest } from './http-client';
import { parseResolverRules } from './resolver-rules';

let server: Server;
let otherServer: Server;
let handle: (req: IncomingMessage, res: ServerResponse) => void;

async function start(): Promise<Server> {
  const started = createServer((req, res) => handle(req, res));
  await new Promise<void>((resolve) => started.listen(0, '127.0.0.1', resolve));
  return started;
}

const at = (target: Server, path = '/') =>
  `http://127.0.0.1:${(target.address() as AddressInfo).port}${path}`;

beforeAll(async () => {
  server = await start();
  otherServer = await start();
});
afterEach(() => server.closeAllConnections());
afterAll(() => {
  server.close();
  otherServer.closeAllConnections();
  otherServer.close();
});

async function failureOf(url: string, request?: HttpRequest): Promise<HttpFailure> {
  const answer = httpRequest(url, request).then((response) => response.text());
  return answer.then(
    (text) => {
      throw new Error(`Answered: ${text}`);
    },
    (error: HttpFailure) => error,
  );
}

describe('httpRequest', () => {
  it('gives every status as an answer, and the address that answered', async () => {
    handle = (req, res) => {
      if (req.url === '/old') res.writeHead(302, { Location: '/new' }).end();
      else res.writeHead(418).end('{"path":"new"}');
    };
    const answer = await httpRequest(at(server, '/old'));
    expect([answer.status, answer.ok, answer.url]).toEqual([418, false, at(server, '/new')]);
    expect(await answer.json()).toEqual({ path: 'new' });

    const refused = await httpRequest(at(server, '/old'), { redirect: 'manual' });
    expect([refused.status, refused.headers.location]).toEqual([302, '/new']);
    await refused.text();
  });

  it('leaves credentials behind when it is led to another host, and keeps the rest', async () => {
    const seen: IncomingMessage[] = [];
    handle = (req, res) => {
      seen.push(req);
      if (req.url === '/start') res.writeHead(307, { Location: at(server, '/same') }).end();
      else if (req.url === '/same') res.writeHead(307, { Location: at(otherServer, '/end') }).end();
      else res.end();
    };
    const headers = { Cookie: 'id=1', Authorization: 'x', Origin: 'https://a.example', 'User-Agent': 'Me' };
    await (await httpRequest(at(server, '/start'), { headers })).text();
    expect(seen.map((req) => [req.headers.cookie, req.headers.authorization, req.headers.origin])).toEqual([
      ['id=1', 'x', 'https://a.example'],
      ['id=1', 'x', 'https://a.example'],
      [undefined, undefined, 'https://a.example'],
    ]);
    expect(seen[2]?.headers['user-agent']).toBe('Me');
  });

  it('streams a file, again after a redirect that asks for it again', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'http-client-'));
    const file = join(folder, 'clip.bin');
    writeFileSync(file, Buffer.alloc(300_000, 7));
    const received: number[] = [];
    handle = (req, res) => {
      let size = 0;
      req.on('data', (chunk: Buffer) => {
        size += chunk.length;
      });
      req.on('end', () => {
        received.push(size, Number(req.headers['content-length']));
        if (req.url === '/a') res.writeHead(308, { Location: '/b' }).end();
        else res.end();
      });
    };
    await (await httpRequest(at(server, '/a'), { method: 'PUT', body: { file } })).text();
    expect(received).toEqual([300_000, 300_000, 300_000, 300_000]);
    rmSync(folder, { recursive: true });
    expect(await failureOf(at(server), { method: 'PUT', body: { file } })).toMatchObject({
      reason: 'invalid',
      sent: false,
    });
  });

  it('frames a file without holding it in memory, and never completes one that shrank on the way', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'http-client-'));
    const file = join(folder, 'clip.bin');
    const body = { file, frame: { head: Buffer.from('<'), tail: Buffer.from('>') } };
    writeFileSync(file, 'clip');
    handle = (req, res) => req.pipe(res);
    expect(await (await httpRequest(at(server), { method: 'POST', body })).text()).toBe('<clip>');

    // A client that had read it all beforehand would not notice.
    truncateSync(file, 500_000_000);
    handle = (req, res) => {
      truncateSync(file, 0);
      req.resume().on('end', () => res.end('taken'));
    };
    expect(await failureOf(at(server), { method: 'POST', body })).toMatchObject({ sent: true });
    rmSync(folder, { recursive: true });
  });

  it('tells a stop from a lack of time, before and during the answer', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    handle = () => vi.advanceTimersByTime(50);
    expect(await failureOf(at(server), { timeoutMs: 50 })).toMatchObject({ reason: 'timeout', sent: true });

    handle = (_req, res) => res.write('half');
    const late = (await httpRequest(at(server), { timeoutMs: 50 })).text();
    vi.advanceTimersByTime(50);
    await expect(late).rejects.toMatchObject({ reason: 'timeout', sent: true });
    const user = new AbortController();
    const stopped = (await httpRequest(at(server), { signal: user.signal })).text();
    user.abort();
    await expect(stopped).rejects.toMatchObject({ reason: 'stopped', sent: true });
    expect(await failureOf(at(server), { signal: user.signal })).toMatchObject({
      reason: 'stopped',
      sent: false,
    });
  });

  it('tells a server that may have seen the request from one that cannot have', async () => {
    handle = (req) => req.socket.destroy();
    expect(await failureOf(at(server))).toMatchObject({ reason: 'unreachable', sent: true });

    const gone = await start();
    const address = at(gone);
    await new Promise((resolve) => gone.close(resolve));
    expect(await failureOf(address)).toMatchObject({ reason: 'unreachable', sent: false });
    expect(await failureOf('ftp://127.0.0.1/')).toMatchObject({ reason: 'invalid', sent: false });
  });
});

describe('parseResolverRules', () => {
  const resolve = parseResolverRules(
    'MAP api.example.com 127.0.0.1:8001, MAP *.example.com [::1]:8002,MAP gone.test ~NOTFOUND, MAP * 127.0.0.2 , EXCLUDE localhost',
  );
  it.each([
    ['API.example.com', '127.0.0.1:8001'],
    ['www.example.com', '::1:8002'],
    ['elsewhere.test', '127.0.0.2:443'],
    ['localhost', 'localhost:443'],
    ['gone.test', undefined],
  ])('leads %s to %s', (hostname, expected) => {
    const target = resolve({ hostname, port: '443' });
    expect(target && `${target.hostname}:${target.port}`).toBe(expected);
  });
});
