/*
 * Checks three rules of the settings router over HTTP: who can start a new look for the
 * credentials key, what the pages hear after a write, and who may reveal a stored value. All
 * requests come from this computer, so the loopback check is replaced and the tests decide whom
 * they play. The key lookup is replaced as well, and only its calls count.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import Koa from 'koa';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { busEmit } from '../../lib/http/event-bus';
import { isLoopback } from '../../lib/http/loopback';
import { readBody } from '../../lib/http/request-body';
import { closeDatabase } from '../../services/storage/database';
import { lookForKeyAgain } from '../../services/storage/sealed-settings';
import { setSetting } from '../../services/storage/settings';
import { settingsRoutes } from './settings';

// `spy` keeps the real functions of the bus at work and merely records their calls.
vi.mock('../../lib/http/event-bus', { spy: true });
vi.mock('../../lib/http/loopback', () => ({ isLoopback: vi.fn(() => true) }));
vi.mock('../../services/storage/sealed-settings', () => ({ lookForKeyAgain: vi.fn() }));

let server: Server;

beforeAll(async () => {
  openMemoryDatabase();
  server = createServer(new Koa().use(readBody).use(settingsRoutes.routes()).callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterAll(() => {
  server.closeAllConnections();
  server.close();
  closeDatabase();
});

it('looks for the key of the credentials only for somebody at this computer', async () => {
  const { port } = server.address() as AddressInfo;
  const press = () => fetch(`http://127.0.0.1:${port}/api/settings/unlock`, { method: 'POST' });
  // Holds for one call only; the second press below counts as local again.
  vi.mocked(isLoopback).mockReturnValueOnce(false);
  // Another device gets an ordinary answer, not a refusal, but no lookup is started for it.
  expect(await (await press()).json()).toEqual({ locked: [] });
  // Reading the settings must not start a lookup either, which the next line checks together with
  // the press.
  await fetch(`http://127.0.0.1:${port}/api/settings`);
  expect(lookForKeyAgain).not.toHaveBeenCalled();
  await press();
  expect(lookForKeyAgain).toHaveBeenCalledOnce();
});

it('tells all pages of a setting that one of them has changed, but not what it is', async () => {
  const { port } = server.address() as AddressInfo;
  const put = async (key: string) => {
    const headers = { 'Content-Type': 'application/json' };
    const init = { method: 'PUT', headers, body: JSON.stringify({ value: 'gemini' }) };
    return (await fetch(`http://127.0.0.1:${port}/api/settings/${key}`, init)).status;
  };
  // This key is refused, and a write that stored nothing must not be announced.
  expect(await put('ftpDestinations')).toBe(400);
  expect(busEmit).not.toHaveBeenCalled();
  expect(await put('aiActiveProviderKey')).toBe(200);
  const payload = { type: 'settings:changed' };
  // The payload carries its type and nothing else: neither the key nor the value 'gemini' goes
  // over the bus.
  expect(busEmit).toHaveBeenCalledExactlyOnceWith('status', { type: payload.type, payload });
});

it('shows stored credentials to other devices only behind the password', async () => {
  const { port } = server.address() as AddressInfo;
  const reveal = async () => (await fetch(`http://127.0.0.1:${port}/api/settings/aiApiKey/reveal`)).status;
  setSetting('aiApiKey', 'secret');
  expect(await reveal()).toBe(200);

  // Unlike the single use in the first test, this holds for all the requests that follow.
  vi.mocked(isLoopback).mockReturnValue(false);
  expect(await reveal()).toBe(403);
  setSetting('remoteAuthEnabled', '1');
  // The switch without a password does not open the route; both settings are needed.
  expect(await reveal()).toBe(403);
  setSetting('remotePassword', 'word');
  expect(await reveal()).toBe(200);
});
