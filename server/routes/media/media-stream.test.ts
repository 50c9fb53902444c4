import { createReadStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Koa from 'koa';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeHttpServer, createHttpServer, type HttpServer } from '../../lib/http/http-server';
import { addWorkspace } from '../../services/sources/workspaces';
import { closeDatabase } from '../../services/storage/database';
import { streamRoutes } from './media-stream';

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  return { ...fs, createReadStream: vi.fn(fs.createReadStream) };
});

let folder: string;
let server: HttpServer;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-stream-'));
  openMemoryDatabase();
  addWorkspace(folder);
  server = createHttpServer(new Koa().use(streamRoutes.routes()).callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterAll(async () => {
  await closeHttpServer(server);
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

test('a file that cannot be read answers with an empty error, not with half an answer', async () => {
  const path = join(folder, 'clip.mp4');
  writeFileSync(path, 'video');
  const fs = await vi.importActual<typeof import('node:fs')>('node:fs');
  vi.mocked(createReadStream).mockImplementationOnce((file, options) =>
    fs.createReadStream(`${file}.locked`, options),
  );
  const { port } = server.address() as AddressInfo;
  const url = `http://127.0.0.1:${port}/api/stream?path=${encodeURIComponent(path)}`;
  const response = await fetch(url, { headers: { Range: 'bytes=0-' } });
  expect([response.status, response.headers.get('content-range'), await response.text()]).toEqual([
    500,
    null,
    '',
  ]);
  expect(await (await fetch(url)).text()).toBe('video');
});
