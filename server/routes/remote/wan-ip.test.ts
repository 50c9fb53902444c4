/*
 * Runs the WAN address route on a real local server with a counting detector, whose detectedAt
 * tells which detection an answer came from.
 */
import type { AddressInfo } from 'node:net';
import Koa from 'koa';
import { afterEach, expect, it, vi } from 'vitest';
import { createWanIpRouter } from './wan-ip';

afterEach(() => vi.useRealTimers());

it('asks the router once a minute, or when the page insists', async () => {
  // Only Date is faked. The server and fetch need real timers to go on working.
  vi.useFakeTimers({ toFake: ['Date'] });
  let asked = 0;
  const detect = async () => {
    asked += 1;
    return { upnp: null, external: null, status: 'none' as const, detectedAt: `detection ${asked}` };
  };
  const server = new Koa().use(createWanIpRouter(detect).routes()).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const get = async (query = '') => {
    const { port } = server.address() as AddressInfo;
    const response = await fetch(`http://127.0.0.1:${port}/api/wan-ip${query}`);
    return ((await response.json()) as { detectedAt: string }).detectedAt;
  };
  try {
    expect([await get(), await get()]).toEqual(['detection 1', 'detection 1']);
    expect([await get('?refresh=1'), await get()]).toEqual(['detection 2', 'detection 2']);
    // The clock stands still between these calls, so the cached result is now exactly 60,000 ms
    // old, the first age that counts as expired.
    vi.setSystemTime(Date.now() + 60_000);
    expect(await get()).toBe('detection 3');
  } finally {
    server.close();
  }
});
