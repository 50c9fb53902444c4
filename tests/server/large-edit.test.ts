import { once } from 'node:events';
import { copyFileSync, mkdtempSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type KillableServer, startKillableServer } from '../killable-server';

/* Only a built server has processes of its own for the texts of many photos. */

const PHOTOS = 400;
const home = mkdtempSync(join(tmpdir(), 'corvalo-large-edit-'));
const photos = Array.from({ length: PHOTOS }, (_, at) => join(home, `${at}.jpg`));
let server: KillableServer;

beforeAll(async () => {
  await sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } }).toFile(photos[0]!);
  for (const photo of photos.slice(1)) copyFileSync(photos[0]!, photo);
});

afterAll(async () => {
  await server.kill();
  await rm(home, { recursive: true, force: true, maxRetries: 10 });
});

async function start(): Promise<void> {
  const contents = `import { createServer } from './server/app';
    import { draftPlaces } from './server/services/metadata/embedded/drafts/draft-makers';
    process.on('message', () => process.send(draftPlaces()));
    process.send((await createServer({ port: 0 })).port);`;
  server = await startKillableServer(join(home, '.home'), contents);
}

async function ask(method: string, path: string, body: object): Promise<void> {
  const headers = { 'Content-Type': 'application/json' };
  const init = { method, headers, body: JSON.stringify(body) };
  expect((await fetch(`http://127.0.0.1:${server.port}${path}`, init)).ok).toBe(true);
}

async function places(): Promise<number> {
  server.process.send('places');
  return (await once(server.process, 'message'))[0];
}

it('the texts of many photos reach all of them, though the program is killed meanwhile', async () => {
  const titled = (title: string) => photos.filter((photo) => readFileSync(photo).includes(title)).length;
  await start();
  await ask('POST', '/api/workspaces', { path: home });
  const few = await places();
  await ask('PATCH', '/api/metadata/batch', { paths: photos, patch: { title: 'Harbour' } });
  await expect.poll(places).toBeGreaterThan(few);
  await server.kill();
  expect(titled('Harbour')).toBeLessThan(PHOTOS);

  await start();
  await expect.poll(() => titled('Harbour'), { timeout: 120_000 }).toBe(PHOTOS);
  await expect.poll(places).toBe(few);
});
