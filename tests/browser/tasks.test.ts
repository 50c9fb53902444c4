import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { buildSync } from 'esbuild';
import type { Page } from 'puppeteer-core';
import sharp from 'sharp';
import { afterEach, expect, it, onTestFinished } from 'vitest';
import { setAgencyLoader } from '../../server/submission/core/pipeline-runs';
import { emitCompleted, emitNews, emitStage, emptySummary } from '../../server/submission/core/run-voice';
import { startModelServer } from '../stand-ins/model-server';
import { address, askServer, library, page, press, runPage, shows } from './page-session';

runPage();

const textOf = (where: Page, selector: string) =>
  where.$$eval(selector, (found) => found.map(({ textContent }) => textContent).join());

it('two open pages never start one task twice', async () => {
  const started: string[] = [];
  let finish = () => {};
  setAgencyLoader(async (id) => ({
    id,
    async run({ folder, runId }, emit) {
      started.push(folder);
      emitNews(emit, { type: 'pipeline:started', agency: id, folder, totalFiles: 4, runId });
      emitStage(emit, 'uploading', 'Uploading 4 files…');
      emitNews(emit, { type: 'pipeline:upload-progress', completed: 1, total: 4, succeeded: 1, failed: 0 });
      await new Promise<void>((resolve) => {
        finish = resolve;
      });
      emitCompleted(emit, 'Done.', { ...emptySummary(), totalFiles: 4, uploaded: 4, submitted: 4 });
    },
  }));
  const pages = [page, await page.browserContext().newPage({ type: 'window' })];
  const startRequests: string[] = [];
  for (const one of pages) {
    one.on(
      'request',
      (request) => request.url().endsWith('/pipeline/start') && startRequests.push(request.url()),
    );
    await one.setViewport({ width: 1400, height: 900 });
    await one.goto(address);
    await one.locator('::-p-aria([name="Processing"][role="button"])').click();
  }
  const allShow = (words: string) =>
    shows(
      () =>
        Promise.all(
          pages.map(async (one) => (await textOf(one, 'section[aria-label="AdobeStock"]')).includes(words)),
        ),
      [true, true],
    );

  const folders = ['One', 'Two', 'Three'].map((name) => join(library, name));
  for (const folder of folders) await askServer('POST', '/api/processing/queue', { type: 'adobe', folder });
  for (const count of [1, 2, 3]) {
    await shows(async () => started, folders.slice(0, count));
    await allShow('Processing');
    finish();
  }
  await allShow('Done');
  expect([started, startRequests.length]).toEqual([folders, 3]);
});

let server: ChildProcess | undefined;

async function kill(): Promise<void> {
  if (server?.kill('SIGKILL')) await once(server, 'exit');
}

afterEach(kill);

/** A server in a process of its own, which can be killed. */
async function startServer(home: string): Promise<string> {
  const outfile = 'dist/server/killable.js';
  const contents = `import { createServer } from './server/app';
    process.send((await createServer({ port: 0, staticDir: 'dist/page' })).port);`;
  buildSync({
    stdin: { contents, resolveDir: '.' },
    outfile,
    bundle: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
  });
  onTestFinished(() => rmSync(outfile, { force: true }));
  const env = { ...process.env, HOME: home, USERPROFILE: home, APPDATA: home, XDG_CONFIG_HOME: home };
  server = spawn(process.execPath, [outfile], { env, stdio: ['ignore', 'ignore', 'inherit', 'ipc'] });
  const [port] = await once(server, 'message');
  return `https://localhost:${port}/`;
}

it('offers to resume the job that a kill has interrupted, and finishes it', async () => {
  const model = await startModelServer({ fault: ({ method }) => (method === 'POST' ? 'hang' : undefined) });
  onTestFinished(() => model.close());
  const files = ['red', 'green', 'blue'].map((colour) => join(library, `${colour}.jpg`));
  for (const file of files) {
    await sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } }).toFile(file);
  }
  const home = join(library, '.home');
  await page.goto(await startServer(home));
  await askServer('POST', '/api/workspaces', { path: library });
  for (const [key, value] of Object.entries({
    aiProvider: 'api',
    aiApiUrl: model.apiUrl,
    aiApiKey: 'key',
    readyMinKeywords: '5',
  })) {
    await askServer('PUT', `/api/settings/${key}`, { value });
  }
  await askServer('POST', '/api/jobs', { intent: 'ai-only', folder: library, files });
  await shows(async () => model.chats().length, 1);
  await kill();

  model.state.fault = undefined;
  await page.goto(await startServer(home));
  await shows(
    async () => (await textOf(page, '[role="alertdialog"] li')).includes('ai-only · 3 files'),
    true,
  );
  expect(model.chats()).toHaveLength(1);
  await press('Resume');
  await page.locator(`[data-folder-path="${library}"]`).click();
  await shows(() => page.$$eval('.tile-mark-good', (marks) => marks.length), 3);
  expect(await page.evaluate(`fetch('/api/jobs/interrupted').then((answer) => answer.json())`)).toEqual({
    jobs: [],
  });
});
