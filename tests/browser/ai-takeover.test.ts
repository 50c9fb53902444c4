import { once } from 'node:events';
import { mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isBatchActive } from '../../server/ai/core/batch-state';
import { getOurSpawnedPid, pingOllama, stopOurSpawnedOllama } from '../../server/ai/ollama/ollama-server';
import { getExifTool } from '../../server/services/media/exiftool-client';
import { getSetting } from '../../server/services/storage/settings';
import { installOllamaScript } from '../stand-ins/models/ollama-script';
import { address, askServer, library, page, press, runPage } from './helpers/page-session';

runPage();

const TITLE = 'Golden harbour at sunset';
const until = (check: () => unknown) => vi.waitFor(check, { timeout: 60_000, interval: 100 });
const pageText = async () => String(await page.evaluate('document.body.innerText'));
const titleIn = async (path: string) => (await getExifTool().read(path)).Title;

test("the user's own Ollama is ended only when the user says so, and a stop takes the question back", async () => {
  const ollama = await installOllamaScript(join(homedir(), 'bin'), { foreignCrashes: true });
  vi.stubEnv('PATH', ollama.searchPath);
  onTestFinished(() => void vi.unstubAllEnvs());
  const shoot = join(library, 'Shoot');
  mkdirSync(shoot);
  const photos = ['a.jpg', 'b.jpg'].map((name) => join(shoot, name));
  for (const path of photos) {
    await sharp({ create: { width: 60, height: 40, channels: 3, background: 'teal' } }).toFile(path);
  }
  const [first, second] = photos as [string, string];
  const untouched = readFileSync(first);

  async function startForeign() {
    await stopOurSpawnedOllama();
    await until(async () => expect(await pingOllama(ollama.url)).toBe(false));
    const foreign = ollama.startForeign();
    onTestFinished(() => void foreign.kill());
    await until(async () => expect(await pingOllama(ollama.url)).toBe(true));
    return { pid: foreign.pid, ended: once(foreign, 'exit') };
  }
  async function describeUntilAsked(path: string, pid?: number): Promise<void> {
    await askServer('POST', '/api/jobs', { intent: 'ai-only', folder: shoot, files: [path] });
    const question = `Ollama (PID ${pid}) is unresponsive. Take over?`;
    await page.locator(`[role="alertdialog"] ::-p-text("${question}")`).wait();
  }

  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await askServer('PUT', '/api/settings/ollamaUrl', { value: ollama.url });
  let foreign = await startForeign();
  await page.reload();

  await describeUntilAsked(first, foreign.pid);
  await askServer('POST', '/api/ai/batch/stop', {});
  await page.waitForSelector('[role="alertdialog"]', { hidden: true });
  expect([isBatchActive(), await pingOllama(ollama.url), readFileSync(first)]).toEqual([
    false,
    true,
    untouched,
  ]);

  for (const [path, answer, setting] of [
    [first, 'Just this time', 'false'],
    [second, 'Always', 'true'],
  ] as const) {
    if (path === second) foreign = await startForeign();
    await page.reload();
    await describeUntilAsked(path, foreign.pid);
    await press(answer);
    await foreign.ended;
    await until(async () => expect(await titleIn(path)).toBe(TITLE));
    await until(() => expect(isBatchActive()).toBe(false));
    expect(getOurSpawnedPid()).toBe(ollama.starts().at(-1));
    expect(getSetting('auto_manage_ollama')).toBe(setting);
    expect(await pageText()).not.toContain('could not be processed');
  }
}, 300_000);
