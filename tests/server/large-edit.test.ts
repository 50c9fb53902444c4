import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it } from 'vitest';

/* Only a built server has processes of its own for the texts of many photos. */

const PHOTOS = 400;
const outfile = 'dist/server/large-edit.js';
const home = mkdtempSync(join(tmpdir(), 'corvalo-large-edit-'));
const photos = Array.from({ length: PHOTOS }, (_, at) => join(home, `${at}.jpg`));
let server: ChildProcess;
let port: number;

beforeAll(async () => {
  const contents = `import { createServer } from './server/app';
    import { draftPlaces } from './server/services/metadata/embedded/drafts/draft-makers';
    process.on('message', () => process.send(draftPlaces()));
    process.send((await createServer({ port: 0 })).port);`;
  buildSync({
    stdin: { contents, resolveDir: '.' },
    outfile,
    bundle: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
  });
  await sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } }).toFile(photos[0]!);
  for (const photo of photos.slice(1)) copyFileSync(photos[0]!, photo);
});

afterAll(async () => {
  await kill();
  for (const path of [outfile, home]) rmSync(path, { recursive: true, force: true, maxRetries: 10 });
});

async function start(): Promise<void> {
  const env = { ...process.env, HOME: join(home, '.home'), APPDATA: join(home, '.home') };
  server = spawn(process.execPath, [outfile], { env, stdio: ['ignore', 'ignore', 'inherit', 'ipc'] });
  [port] = await once(server, 'message');
}

async function kill(): Promise<void> {
  if (server.kill('SIGKILL')) await once(server, 'exit');
}

async function ask(method: string, path: string, body: object): Promise<void> {
  const headers = { 'Content-Type': 'application/json' };
  const init = { method, headers, body: JSON.stringify(body) };
  expect((await fetch(`http://127.0.0.1:${port}${path}`, init)).ok).toBe(true);
}

async function places(): Promise<number> {
  server.send('places');
  return (await once(server, 'message'))[0];
}

it('the texts of many photos reach all of them, though the program is killed meanwhile', async () => {
  const titled = (title: string) => photos.filter((photo) => readFileSync(photo).includes(title)).length;
  await start();
  await ask('POST', '/api/workspaces', { path: home });
  const few = await places();
  await ask('PATCH', '/api/metadata/batch', { paths: photos, patch: { title: 'Harbour' } });
  await expect.poll(places).toBeGreaterThan(few);
  await kill();
  expect(titled('Harbour')).toBeLessThan(PHOTOS);

  await start();
  await expect.poll(() => titled('Harbour'), { timeout: 120_000 }).toBe(PHOTOS);
  await expect.poll(places).toBe(few);
});
