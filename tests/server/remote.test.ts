import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Agent, fetch, type RequestInit } from 'undici';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { createServer, type RunningServer } from '../../server/app';
import { getSetting, setSetting } from '../../server/services/storage/settings';

// A caller from another address of this computer counts as another device: only three addresses are "here".
const elsewhere = new Agent({ localAddress: '127.0.0.2', connect: { rejectUnauthorized: false } });
const here = new Agent({ connect: { rejectUnauthorized: false } });
const page = mkdtempSync(join(tmpdir(), 'corvalo-page-'));

let running: RunningServer;
let base: string;

beforeAll(async () => {
  vi.stubEnv('DDNS_WORKER_URL', '');
  writeFileSync(join(page, 'index.html'), 'the page');
  running = await createServer({ port: 0, staticDir: page, remoteAccess: true });
  base = `https://127.0.0.1:${running.port}`;
});
afterAll(async () => {
  await running.shutdown();
  await Promise.all([elsewhere.destroy(), here.destroy()]);
  rmSync(page, { recursive: true });
});

beforeEach(() => {
  setSetting('remoteAuthEnabled', '1');
  setSetting('remotePassword', 'pässword & more');
});
afterEach(() => vi.useRealTimers());

const PASSWORD = encodeURIComponent('pässword & more');
const REFUSAL = { error: 'Unauthorized — provide token via Authorization header or ?token= query' };

function call(path: string, { headers, ...init }: RequestInit & { headers?: Record<string, string> } = {}) {
  return fetch(base + path, {
    dispatcher: elsewhere,
    redirect: 'manual',
    headers: { Accept: 'text/html', ...headers },
    ...init,
  });
}

const logIn = (token: string, cookie = '') =>
  call('/', {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', Cookie: cookie },
    body: `token=${token}`,
  });

async function sessionCookie(): Promise<string> {
  return (await logIn(PASSWORD)).headers.get('set-cookie')?.split(';')[0] ?? '';
}

describe('a browser on another device', () => {
  it('gets the login page in place of everything, until it sends the password', async () => {
    for (const path of ['/', '/some/view', '/api/settings']) {
      const response = await call(path);
      expect(response.status).toBe(401);
      expect(await response.text()).toMatch(/<title>Corvalo — Login<.* hidden>Incorrect password</s);
    }
    const wrong = await logIn('wrong');
    expect([wrong.status, wrong.headers.get('set-cookie')]).toEqual([401, null]);
    expect(await wrong.text()).toMatch(/role="alert">Incorrect password</);

    const right = await logIn(PASSWORD);
    expect([right.status, right.headers.get('location')]).toEqual([302, '/']);
    const cookie = right.headers.get('set-cookie') ?? '';
    expect(cookie).toMatch(/^cvo_token=[0-9a-f]{64}; Path=\/; HttpOnly; SameSite=Lax$/);

    const headers = { Cookie: `other=1; cvo_token=old; ${cookie.split(';')[0]}` };
    expect(await (await call('/', { headers })).text()).toBe('the page');
  });

  it('is led to the page when it logs in a second time', async () => {
    const again = await logIn('whatever', await sessionCookie());
    expect([again.status, again.headers.get('location')]).toEqual([302, '/']);
    setSetting('remoteAuthEnabled', '0');
    expect((await logIn('whatever')).status).toBe(302);
  });

  it('has to log in again after a change of the password', async () => {
    const headers = { Cookie: await sessionCookie() };
    expect((await call('/', { headers })).status).toBe(200);
    setSetting('remotePassword', 'another');
    expect((await call('/', { headers })).status).toBe(401);
  });

  it.each([
    ['/some/view?a=1%202&token=PASSWORD&b', '/some/view?a=1%202&b'],
    ['/?token=PASSWORD', '/'],
    ['//evil.example/?token=PASSWORD', '/evil.example/'],
  ])('with the access link %s comes to %s', async (link, target) => {
    const response = await call(link.replace('PASSWORD', PASSWORD));
    expect([response.status, response.headers.get('location')]).toEqual([302, target]);
    expect(response.headers.get('set-cookie')).toMatch(/^cvo_token=/);
  });
});

describe('a script on another device', () => {
  const ask = async (headers: Record<string, string> = {}) =>
    call('/api/settings/agency-enabled', { headers: { Accept: 'application/json', ...headers } });

  it('is refused in JSON, whatever it says about its address', async () => {
    const response = await ask({ 'X-Forwarded-For': '127.0.0.1', Authorization: 'Bearer wrong' });
    expect([response.status, await response.json()]).toEqual([401, REFUSAL]);
  });

  it('passes with the password in its header, but not with the token of a session', async () => {
    const utf8 = Buffer.from('pässword & more').toString('latin1');
    for (const authorization of ['Bearer pässword & more', `bearer   ${utf8}`, utf8]) {
      const response = await ask({ Authorization: authorization });
      expect([response.status, response.headers.get('set-cookie')]).toEqual([200, null]);
    }
    const token = (await sessionCookie()).replace('cvo_token=', '');
    expect((await ask({ Authorization: `Bearer ${token}` })).status).toBe(401);
  });
});

it('leads whoever leaves out "https" to the secure page', async () => {
  const answer = await fetch(`${base.replace('https', 'http')}/`, { dispatcher: elsewhere });
  expect(await answer.text()).toContain("location.protocol = 'https:'");
});

it('lets this computer in without a password', async () => {
  expect(await (await call('/', { dispatcher: here })).text()).toBe('the page');
});

it('packs the texts that other devices read, whose line may be slow', async () => {
  const script = 'play(); '.repeat(500);
  for (const name of ['app.js', 'photo.bmp', 'unknown']) writeFileSync(join(page, name), script);
  const headers = { Cookie: await sessionCookie() };
  const load = async (path: string, init = {}) => {
    const response = await call(path, { headers, ...init });
    expect(await response.text()).toBe(script);
    return [response.headers.get('content-encoding') !== null, response.headers.get('content-length')];
  };
  const whole = [false, String(script.length)];
  expect(await load('/app.js')).toEqual([true, null]);
  expect(await load('/photo.bmp')).toEqual(whole);
  expect(await load('/unknown')).toEqual(whole);
  expect(await load('/app.js', { dispatcher: here })).toEqual(whole);
});

it('shows stored passwords to other devices only behind a password', async () => {
  const reveal = (init = {}) => call('/api/settings/remotePassword/reveal', init);
  const stored = { value: 'pässword & more' };
  expect(await (await reveal({ headers: { Cookie: await sessionCookie() } })).json()).toEqual(stored);
  setSetting('remoteAuthEnabled', '0');
  expect((await call('/api/settings')).status).toBe(200);
  expect((await reveal()).status).toBe(403);
  expect(await (await reveal({ dispatcher: here })).json()).toEqual(stored);
});

describe('the handshake of the dynamic-DNS service', () => {
  const nonce = 'a1'.repeat(8);
  const shake = async (given = nonce) => {
    const response = await call(`/ddns-handshake/${given}`);
    return [response.status, await response.text()];
  };
  const refusal = (status: number, code: string) => [status, JSON.stringify({ error: { code } })];

  it('needs no password, and is answered ten times a minute', async () => {
    vi.useFakeTimers({ toFake: ['Date'] });
    for (const bad of ['a'.repeat(15), 'a'.repeat(33), `A${nonce}`]) {
      expect(await shake(bad)).toEqual(refusal(400, 'invalid_nonce'));
    }
    expect(await shake()).toEqual(refusal(404, 'not_configured'));
    await call('/api/ddns/save-local', {
      dispatcher: here,
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ subdomain: 'me', token: 'T' }),
    });
    // HMAC-SHA256 of the nonce under the key "T".
    const expected = '64deb3eb986d92077887845dc32d052b9e40ad3dbf6aa22bce2609a82dea70cf';
    for (let count = 2; count <= 10; count++) expect(await shake()).toEqual([200, expected]);
    expect(await shake()).toEqual(refusal(429, 'rate_limited'));
    vi.setSystemTime(Date.now() + 60_000);
    expect((await shake())[0]).toBe(200);
  });
});

it('keeps the record of a claimed name', async () => {
  const send = async (action: string, body = {}) => {
    const init = {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    };
    const response = await call(`/api/ddns/${action}`, { dispatcher: here, ...init });
    return [response.status, await response.json()];
  };
  const status = async () => (await call('/api/ddns/status', { dispatcher: here })).json();

  expect(await send('save-local', { subdomain: 'me' })).toEqual([400, { error: expect.anything() }]);
  await send('save-local', { subdomain: 'me', token: 'T', email: 'me@example.org' });
  expect(await status()).toEqual({
    configured: false,
    claimed: true,
    subdomain: 'me',
    claimedBy: { email: 'me@example.org' },
  });
  expect(await send('heartbeat-now')).toEqual([200, { ok: false, error: 'not_configured' }]);
  await send('forget-local');
  expect(await status()).toEqual({
    configured: false,
    claimed: false,
    subdomain: null,
    accountUsage: { current: null, max: null },
  });
  expect(getSetting('ddns_token')).toBeNull();
});
