import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Agent, fetch, type RequestInit } from 'undici';
import { afterEach, describe, expect, it } from 'vitest';
import { createServer, type RunningServer } from '../../server/app';
import { busEmit, hasBusReader, hasBusSubscribers } from '../../server/lib/http/event-bus';
import { broadcastFolderChange } from '../../server/services/library/folders/folder-events';
import { followEvents } from '../event-frames';
import { outwaitMidnight } from '../midnight';

await outwaitMidnight();

let running: RunningServer;
let base: string;
let agent: Agent;

afterEach(async () => {
  await running.shutdown();
  await agent.destroy();
});

async function start(options: { staticDir?: string; allowH2?: boolean } = {}): Promise<void> {
  const { staticDir, allowH2 = false } = options;
  running = await createServer({ port: 0, staticDir });
  base = `${staticDir ? 'https' : 'http'}://127.0.0.1:${running.port}`;
  agent = new Agent({ allowH2, connect: { rejectUnauthorized: false } });
}

const call = (path: string, init: RequestInit = {}) => fetch(base + path, { dispatcher: agent, ...init });

const send = (method: string, path: string, body: string) =>
  call(path, { method, headers: { 'Content-Type': 'application/json' }, body });

/** Opens the page's event stream; the reader gives one event at a time. */
async function openEvents() {
  const response = await call('/api/events');
  const events = followEvents(response);
  return {
    response,
    async next(): Promise<unknown> {
      const { done, value } = await events.next();
      if (done) throw new Error('The stream has ended');
      return value;
    },
  };
}

const SNAPSHOT = {
  channel: 'jobs',
  type: 'jobs:snapshot',
  payload: { jobs: [], steps: [], pendingAgencies: [], slotWaits: [] },
};

describe('the stand-alone server', () => {
  it('keeps settings, masks credentials and refuses what must not be written', async () => {
    await start();
    const put = async (key: string, body: object) => {
      const response = await send('PUT', `/api/settings/${encodeURIComponent(key)}`, JSON.stringify(body));
      return [response.status, await response.json()];
    };
    const refusal = (code: string) => [400, { error: { code, message: expect.any(String) } }];

    expect(await put('aiApiKey:a/b', { value: 5 })).toEqual([
      200,
      { ok: true, key: 'aiApiKey:a/b', value: '••••••' },
    ]);
    expect(await put('ftpDestinations', {})).toEqual(refusal('settings.missingValue'));
    expect(await put('ftpDestinations', { value: '[]' })).toEqual(refusal('settings.serverOwnedKey'));
    expect(await put('remotePassword', { value: '••••••x' })).toEqual(refusal('settings.maskedPlaceholder'));
    expect(await put('language', { value: '••••••' })).toEqual([200, expect.anything()]);

    expect(await (await call('/api/settings')).json()).toMatchObject({
      'aiApiKey:a/b': '••••••',
      language: '••••••',
    });
    const reveal = await call(`/api/settings/${encodeURIComponent('aiApiKey:a/b')}/reveal`);
    expect(await reveal.json()).toEqual({ value: '5' });
    expect(await (await call('/api/settings/unknown/reveal')).json()).toEqual({ value: '' });
  });

  it('answers what it cannot serve in the one error form', async () => {
    await start();
    const missing = await call('/api/nothing');
    expect([missing.status, await missing.json()]).toEqual([
      404,
      { error: { code: 'http.notFound', message: 'Nothing answers GET /api/nothing' } },
    ]);
    const broken = await send('PUT', '/api/settings/language', '{"value":');
    expect([broken.status, await broken.json()]).toEqual([
      500,
      { error: { code: 'internal.unhandled', message: expect.stringContaining('JSON') } },
    ]);
    // The failure is in today's log, where the user can read it.
    expect(await (await call('/api/error-log')).json()).toEqual({
      lines: expect.stringContaining('Unhandled route error'),
    });
  });

  it('leaves its API to its own page', async () => {
    await start();
    const ask = async (site: string, path = '/api/workspaces') => {
      const response = await call(path, { method: 'POST', headers: { 'Sec-Fetch-Site': site } });
      return [response.status, await response.json()];
    };
    const refusal = [403, { error: { code: 'http.foreignSite', message: expect.any(String) } }];
    expect(await ask('cross-site')).toEqual(refusal);
    // Another port of this computer, or another name below the same domain.
    expect(await ask('same-site', '/API/ddns/forget-local')).toEqual(refusal);
    expect(await ask('same-origin', '/API/ddns/forget-local')).toEqual([200, { ok: true }]);
  });

  it('sends a page the state of the jobs first and live events afterwards, and ends with it open', async () => {
    await start();
    const events = await openEvents();
    expect(events.response.headers.get('content-type')).toBe('text/event-stream');
    expect(await events.next()).toEqual(SNAPSHOT);
    const change = { type: 'folder:changed', payload: { type: 'folder:changed', parentPath: '/a' } };
    busEmit('folders', change);
    expect(await events.next()).toEqual({ channel: 'folders', ...change });

    const ended = expect(events.next()).rejects.toThrow();
    await Promise.all([running.shutdown(), running.shutdown()]);
    await ended;
    await expect(call('/api/settings')).rejects.toThrow();
  });
});

it.each([
  ['server', 'dist/server/index.js', 1],
  ['window', 'dist/desktop/main.js', 0],
])('a %s that starts beside it leaves its library alone and says where it runs', async (_, program, code) => {
  await start();
  const second = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'pipe'] });
  const [output, errors, [exitCode]] = await Promise.all([
    text(second.stdout),
    text(second.stderr),
    once(second, 'exit'),
  ]);
  expect(output + errors).toContain(`without a window, at http://localhost:${running.port}.`);
  expect(exitCode).toBe(code);
});

describe('the installed server', () => {
  it.each([true, false])('serves page, streams and requests over HTTPS (HTTP/2: %s)', async (allowH2) => {
    const staticDir = join(process.env.HOME as string, '.page');
    mkdirSync(staticDir, { recursive: true });
    writeFileSync(join(staticDir, 'index.html'), '<title>Corvalo</title>');
    await start({ staticDir, allowH2 });

    const streams = await Promise.all(Array.from({ length: 20 }, openEvents));
    expect(await Promise.all(streams.map((stream) => stream.next()))).toEqual(streams.map(() => SNAPSHOT));
    expect(await (await call('/some/view')).text()).toBe('<title>Corvalo</title>');
    expect((await call('/api/nothing')).status).toBe(404);
    expect((await send('DELETE', '/api/debug-log', '{}')).status).toBe(200);
  });

  it.each([true, false])(
    'lets go of a page that is frozen, and of no other stream that waits (HTTP/2: %s)',
    async (allowH2) => {
      await start({ staticDir: process.env.HOME, allowH2 });
      const page = await openEvents();
      await page.next();
      expect(hasBusReader()).toBe(true);
      const follower = await call('/api/folders/events');
      const news = 'x'.repeat(2 ** 20);
      for (let sent = 0; sent < 40; sent++) {
        broadcastFolderChange(news);
        await nextTurn();
        // Still there, but what is told only once waits for somebody who reads.
        if (sent === 24) expect([hasBusSubscribers(), hasBusReader()]).toEqual([true, false]);
      }
      expect(hasBusSubscribers()).toBe(false);

      let received = 0;
      for await (const part of follower.body!) {
        received += part.length;
        if (received > 40 * news.length) break;
      }
      expect(received).toBeGreaterThan(40 * news.length);
      expect(await (await openEvents()).next()).toEqual(SNAPSHOT);
    },
  );
});
