import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type StandInAnswer, startStandIn } from '../../../tests/stand-ins/json-service';
import { detectViaUpnp, detectWanIp, isValidPublicIp } from './wan-address';

let echo: Awaited<ReturnType<typeof startStandIn>>;
let answers: Record<string, StandInAnswer>;

beforeEach(async () => {
  answers = {};
  echo = await startStandIn(({ path }) => answers[path] ?? { status: 503 });
  vi.stubEnv('CVO_IP_ECHO_URL', `${echo.url}/own`);
  vi.stubEnv('CVO_PUBLIC_IP_ECHO_URL', `${echo.url}/other`);
});
afterEach(() => {
  echo.close();
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

it.each([
  ['8.8.8.8 172.15.0.1 172.32.0.1 100.63.255.255 100.128.0.0 169.253.1.1 223.255.255.255 01.2.3.4', true],
  ['10.0.0.1 172.16.0.1 172.31.255.255 192.168.1.1 100.64.0.0 100.127.255.255 169.254.1.1', false],
  ['127.0.0.1 0.1.2.3 224.0.0.1 255.255.255.255 1.2.3 1.2.3.4.5 1.2.3.256 1.2.3.+4 1.2..4 ::1', false],
])('%s are public addresses: %s', (addresses, expected) => {
  for (const address of addresses.split(' '))
    expect([address, isValidPublicIp(address)]).toEqual([address, expected]);
});

const ip = (address: unknown) => ({ body: { ip: address } });

describe('the two sources', () => {
  // They have two or three seconds to answer, which says nothing on a busy machine.
  beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] }));

  it.each([
    ['matched', '203.0.113.7', ip('203.0.113.7')],
    ['split', '203.0.113.7', ip('198.51.100.1')],
    ['upnp-only', '203.0.113.7', ip('192.168.1.1')],
    ['external-only', '100.64.3.2', ip('203.0.113.7')],
    ['none', undefined, { body: 'I am no JSON' }],
    ['none', undefined, { ...ip('203.0.113.7'), status: 500 }],
  ])('are %s', async (status, fromRouter, own) => {
    answers = { '/own': own };
    expect((await detectWanIp(async () => fromRouter)).status).toBe(status);
  });

  it('ask the public service when our own gives no public address', async () => {
    answers = { '/own': ip('10.0.0.1'), '/other': ip('203.0.113.7') };
    const brokenRouter = () => Promise.reject(new Error('no network'));
    expect(await detectWanIp(brokenRouter)).toMatchObject({ upnp: null, external: '203.0.113.7' });
  });

  it('ask nobody on the internet while no service is set', async () => {
    vi.stubEnv('CVO_IP_ECHO_URL', '');
    vi.stubEnv('CVO_PUBLIC_IP_ECHO_URL', '');
    expect(await detectWanIp(async () => undefined)).toMatchObject({ status: 'none', external: null });
    expect(echo.requests).toEqual([]);
  });
});

it('gives a silent router three seconds', async () => {
  vi.useFakeTimers();
  let signal: AbortSignal | undefined;
  const answer = detectViaUpnp((given) => {
    signal = given;
    return new Promise(() => {});
  });
  await vi.advanceTimersByTimeAsync(2999);
  expect(signal?.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(await answer).toBeNull();
  expect(signal?.aborted).toBe(true);
});
