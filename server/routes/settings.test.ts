/*
 * Checks who may read a stored setting in plain form and which addresses count as reachable from
 * the local network. The first test asks a real server over HTTP, with the loopback check replaced
 * so that the same client can play another device. The second hands made-up interfaces to
 * `lanAddresses` and needs no server.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import Koa from 'koa';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { isLoopback } from '../lib/loopback';
import { closeDatabase, initDatabase } from '../services/storage/database';
import { runMigrations } from '../services/storage/migrate';
import { allMigrations } from '../services/storage/migrations';
import { setSetting } from '../services/storage/settings';
import { lanAddresses, settingsRoutes } from './settings';

vi.mock('../lib/loopback', () => ({ isLoopback: vi.fn(() => true) }));

let server: Server;

beforeAll(async () => {
  runMigrations(initDatabase(), allMigrations);
  server = createServer(new Koa().use(settingsRoutes.routes()).callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterAll(() => {
  // `fetch` may keep its connections alive, and `close` alone would wait for them.
  server.closeAllConnections();
  server.close();
  closeDatabase();
});

it('shows stored credentials to other devices only behind the password', async () => {
  const { port } = server.address() as AddressInfo;
  const reveal = async () => (await fetch(`http://127.0.0.1:${port}/api/settings/aiApiKey/reveal`)).status;
  setSetting('aiApiKey', 'secret');
  expect(await reveal()).toBe(200);

  // From here on each request counts as coming from another device.
  vi.mocked(isLoopback).mockReturnValue(false);
  expect(await reveal()).toBe(403);
  // Switching remote access protection on is not enough while no password is set, so the answer
  // stays 403.
  setSetting('remoteAuthEnabled', '1');
  expect(await reveal()).toBe(403);
  setSetting('remotePassword', 'word');
  expect(await reveal()).toBe(200);
});

it('lists the addresses that other devices can reach', () => {
  const address = (text: string, internal = false) => ({
    address: text,
    family: 'IPv4' as const,
    internal,
    netmask: '255.255.255.0',
    mac: '00:00:00:00:00:00',
    cidr: null,
  });
  const interfaces = {
    lo: [address('127.0.0.1', true)],
    'WSL (Hyper-V)': [address('192.168.9.1')],
    docker0: [address('192.168.8.1')],
    eth0: ['172.15.0.1', '172.16.0.1', '172.31.9.9', '172.32.0.1', '169.254.7.7'].map((text) =>
      address(text),
    ),
    wlan0: [{ ...address('fe80::1'), family: 'IPv6' as const, scopeid: 1 }, address('10.0.0.5')],
  };
  // 172.15 and 172.32 lie just outside the excluded range of 172.16 to 172.31. The WSL and Docker
  // addresses would pass by their numbers and fall out by the names of their interfaces.
  expect(lanAddresses(interfaces)).toEqual(['172.15.0.1', '172.32.0.1', '10.0.0.5']);
});
