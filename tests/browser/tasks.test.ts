import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import sharp from 'sharp';
import { afterEach, expect, it, onTestFinished } from 'vitest';
import { insertSubmissionHistory } from '../../server/services/schedule/submission-history';
import { setAgencyLoader } from '../../server/submission/core/pipeline-runs';
import { emitCompleted, emitNews, emitStage, emptySummary } from '../../server/submission/core/run-voice';
import { type KillableServer, startKillableServer } from '../killable-server';
import { startModelServer } from '../stand-ins/models/model-server';
import { address, askServer, element, library, page, press, runPage, shows } from './helpers/page-session';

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
  await allShow('12 sent · ✓12 · ✗0');
  expect([started, startRequests.length]).toEqual([folders, 3]);
});

it('does not rename a folder while it is submitted, and tells how the run went', async () => {
  let finish = () => {};
  setAgencyLoader(async (id) => ({
    id,
    async run({ folder, runId }, emit) {
      emitNews(emit, { type: 'pipeline:started', agency: id, folder, totalFiles: 4, runId });
      await new Promise<void>((resolve) => {
        finish = resolve;
      });
      const counts = { file_count: 4, submitted: 3, failed: 0, skipped: 1 };
      const times = { started_at: new Date().toJSON(), completed_at: new Date().toJSON() };
      insertSubmissionHistory({ agency: id, batch_type: 'none', folder, runId, ...counts, ...times });
      emitCompleted(emit, 'Done.', { ...emptySummary(), totalFiles: 4, submitted: 3, skipped: 1 });
    },
  }));
  const folder = join(library, 'Trip');
  mkdirSync(folder);
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await page.keyboard.press('ArrowRight');
  await press('Processing');
  await askServer('POST', '/api/jobs', { intent: 'submit-only', agency: 'adobe', folder, files: ['a.jpg'] });
  const card = () => textOf(page, 'section[aria-label="AdobeStock"]');
  await shows(async () => (await card()).includes('Processing'), true);
  await page.locator(`[data-folder-path="${folder}"]`).click({ button: 'right' });
  await element('menuitem', 'Rename').click();
  await shows(async () => (await textOf(page, 'body')).includes('being processed or submitted'), true);
  finish();
  await shows(async () => (await card()).includes('4 sent · ✓3 · ✗0 · 1'), true);
});

let server: KillableServer | undefined;

afterEach(() => server?.kill());

async function startServer(home: string): Promise<string> {
  const contents = `import { createServer } from './server/app';
    process.send((await createServer({ port: 0, staticDir: 'dist/page' })).port);`;
  server = await startKillableServer(home, contents);
  return `https://localhost:${server.port}/`;
}

/** Leaves the page at the question about a job of three files, whose first was with the model at the kill. */
async function interruptJob() {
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
  await server?.kill();

  model.state.fault = undefined;
  await page.goto(await startServer(home));
  await shows(
    async () => (await textOf(page, '[role="alertdialog"] li')).includes('ai-only · 3 files'),
    true,
  );
  expect(model.chats()).toHaveLength(1);
  return model;
}

const read = (path: string) => page.evaluate((url) => fetch(url).then((answer) => answer.json()), path);

it('offers to resume the job that a kill has interrupted, and finishes it', async () => {
  await interruptJob();
  await press('Resume');
  await page.locator(`[data-folder-path="${library}"]`).click();
  await shows(() => page.$$eval('.tile-mark-good', (marks) => marks.length), 3);
  expect(await read('/api/jobs/interrupted')).toEqual({ jobs: [] });
});

it('discards that job without starting it', async () => {
  const model = await interruptJob();
  await press('Discard');
  await shows(() => textOf(page, '[role="alertdialog"]'), '');
  expect([await read('/api/jobs'), model.chats().length]).toMatchObject([{ jobs: [], steps: [] }, 1]);
});
