import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type StandInAnswer, startStandIn } from '../../../tests/stand-ins/json-service';
import { closeDatabase, initDatabase } from '../storage/database';
import { deleteSetting, getSetting, setSetting } from '../storage/settings';
import {
  computeExpected,
  DDNS_SETTINGS,
  forgetDdnsClaim,
  HEARTBEAT_INTERVAL_MS,
  isHeartbeatRunning,
  NONCE_REGEX,
  readDdnsStatus,
  saveDdnsClaim,
  startDdnsHeartbeat,
  stopDdnsHeartbeat,
  triggerHeartbeatNow,
} from './ddns';
import { detectWanIp } from './wan-address';

vi.mock('./wan-address', () => ({ detectWanIp: vi.fn() }));

let service: Awaited<ReturnType<typeof startStandIn>>;
const accepted: StandInAnswer = { body: { reachable: true, ip: '203.0.113.7' } };

beforeAll(async () => {
  initDatabase({ dbPath: ':memory:' }).exec(
    'CREATE TABLE settings (key TEXT PRIMARY KEY, value TEXT NOT NULL)',
  );
  service = await startStandIn(() => accepted);
});
afterAll(() => {
  service.close();
  closeDatabase();
});

beforeEach(() => {
  vi.stubEnv('DDNS_WORKER_URL', `${service.url}/`);
  service.answer = () => accepted;
  service.requests.length = 0;
  seesAddresses('203.0.113.7', null);
  setSetting(DDNS_SETTINGS.token, 'T1');
  setSetting(DDNS_SETTINGS.subdomain, 'me');
});
afterEach(() => {
  forgetDdnsClaim();
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

function seesAddresses(upnp: string | null, external: string | null): void {
  vi.mocked(detectWanIp).mockResolvedValue({ upnp, external, status: 'none', detectedAt: '' });
}

const lastStatus = () => readDdnsStatus().lastStatus;

describe('a heartbeat', () => {
  it('tells the service where this computer is and how to recognise it', async () => {
    setSetting('remotePort', '');
    setSetting('httpsEnabled', '1');
    expect(await triggerHeartbeatNow()).toEqual({ ok: true });
    const [{ path, headers, text }] = service.requests as [(typeof service.requests)[0]];
    const { nonce, ...told } = JSON.parse(text);
    expect([path, headers.authorization, headers['content-type']]).toEqual([
      '/ddns/update',
      'Bearer T1',
      'application/json',
    ]);
    expect(nonce).toMatch(NONCE_REGEX);
    expect(told).toEqual({
      candidates: { upnp: '203.0.113.7', external: null },
      port: '5000',
      protocol: 'https',
      expected: computeExpected('T1', nonce),
    });
    expect(lastStatus()).toEqual({ reachable: true, ip: '203.0.113.7', lastHeartbeat: expect.any(Number) });
  });

  it.each<[string, StandInAnswer, object]>([
    ['nothing to tell', { body: {} }, { reachable: 'unknown', ip: null }],
    ['no JSON', { body: 'fine' }, { error: 'invalid_json' }],
    ['a list', { body: [] }, { error: 'invalid_json' }],
    ['a failure', { status: 503, body: 'busy' }, { error: 'http_503' }],
    ['a failure with its code', { status: 409, body: { error: 'too_fast' } }, { error: 'too_fast' }],
  ])('answered with %s is kept for the page', async (_, answer, expected) => {
    service.answer = () => answer;
    expect(await triggerHeartbeatNow()).toEqual({ ok: !('error' in expected) });
    expect(lastStatus()).toMatchObject({ reachable: 'unknown', ip: null, ...expected });
  });

  it('without a connection says so', async () => {
    vi.stubEnv('DDNS_WORKER_URL', 'http://127.0.0.1:1');
    expect(await triggerHeartbeatNow()).toEqual({ ok: false });
    expect(lastStatus()?.error).toMatch(/^network: ./);
  });

  it('asks nobody without an address, a service or a token', async () => {
    seesAddresses(null, null);
    expect(await triggerHeartbeatNow()).toEqual({ ok: false });
    expect(lastStatus()?.error).toBe('no_candidates');

    seesAddresses('203.0.113.7', null);
    vi.stubEnv('DDNS_WORKER_URL', '');
    expect(await triggerHeartbeatNow()).toEqual({ ok: false });
    expect(readDdnsStatus().configured).toBe(false);

    vi.stubEnv('DDNS_WORKER_URL', service.url);
    deleteSetting(DDNS_SETTINGS.token);
    expect(await triggerHeartbeatNow()).toEqual({ ok: false });
    expect(lastStatus()?.error).toBe('no_candidates');
    expect(service.requests).toEqual([]);
  });
});

describe('a revoked token', () => {
  beforeEach(() => {
    service.answer = () => ({ status: 401 });
  });

  it('is forgotten, and the heartbeat stays off until the next claim', async () => {
    startDdnsHeartbeat();
    await vi.waitFor(() => expect(isHeartbeatRunning()).toBe(false), 60_000);
    expect(getSetting(DDNS_SETTINGS.token)).toBeNull();
    expect(readDdnsStatus()).toMatchObject({ claimed: false, lastStatus: { error: 'token_revoked' } });
    setSetting(DDNS_SETTINGS.token, 'T1');
    startDdnsHeartbeat();
    expect(isHeartbeatRunning()).toBe(false);

    service.answer = () => accepted;
    saveDdnsClaim({ subdomain: 'new', token: 'T2', sub: 'account' });
    expect(isHeartbeatRunning()).toBe(true);
    expect(readDdnsStatus()).toMatchObject({
      claimed: true,
      subdomain: 'new',
      claimedBy: { sub: 'account' },
    });
    await vi.waitFor(() => expect(lastStatus()?.reachable).toBe(true), 60_000);
  });

  it('does not take the token of a claim with it that was saved meanwhile', async () => {
    service.answer = ({ headers }) => {
      if (headers.authorization !== 'Bearer T1') return accepted;
      saveDdnsClaim({ subdomain: 'new', token: 'T2' });
      return { status: 401 };
    };
    expect(await triggerHeartbeatNow()).toEqual({ ok: false });
    expect(getSetting(DDNS_SETTINGS.token)).toBe('T2');
    expect(isHeartbeatRunning()).toBe(true);
    await vi.waitFor(() => expect(lastStatus()?.reachable).toBe(true), 60_000);
  });
});

it('beats at once and then every hour, until it is stopped', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  startDdnsHeartbeat();
  startDdnsHeartbeat();
  await vi.waitFor(() => expect(service.requests).toHaveLength(1), 60_000);
  vi.advanceTimersByTime(HEARTBEAT_INTERVAL_MS);
  await vi.waitFor(() => expect(service.requests).toHaveLength(2), 60_000);
  stopDdnsHeartbeat();
  expect(vi.getTimerCount()).toBe(0);
  await vi.waitFor(() => expect(lastStatus()?.reachable).toBe(true), 60_000);
});
