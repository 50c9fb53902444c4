import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import Koa from 'koa';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { isLoopback } from '../../lib/http/loopback';
import { closeDatabase } from '../../services/storage/database';
import { setSetting } from '../../services/storage/settings';
import { settingsRoutes } from './settings';

vi.mock('../../lib/http/loopback', () => ({ isLoopback: vi.fn(() => true) }));

let server: Server;

beforeAll(async () => {
  openMemoryDatabase();
  server = createServer(new Koa().use(settingsRoutes.routes()).callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterAll(() => {
  server.closeAllConnections();
  server.close();
  closeDatabase();
});

it('shows stored credentials to other devices only behind the password', async () => {
  const { port } = server.address() as AddressInfo;
  const reveal = async () => (await fetch(`http://127.0.0.1:${port}/api/settings/aiApiKey/reveal`)).status;
  setSetting('aiApiKey', 'secret');
  expect(await reveal()).toBe(200);

  vi.mocked(isLoopback).mockReturnValue(false);
  expect(await reveal()).toBe(403);
  setSetting('remoteAuthEnabled', '1');
  expect(await reveal()).toBe(403);
  setSetting('remotePassword', 'word');
  expect(await reveal()).toBe(200);
});
