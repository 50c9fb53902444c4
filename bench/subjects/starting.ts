import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import puppeteer, { type Page } from 'puppeteer-core';
import { findChrome, launchChrome } from '../../server/lib/chrome';
import { programFile } from '../../server/lib/program-dir';
import { atEnd } from '../endings';
import { type Finding, sideBySide } from '../findings';
import { drawPhotos } from '../photos';

const FIRST_FILE = '[data-file-path]';

export async function starting(folder: string): Promise<Finding[]> {
  if (process.platform === 'win32') return [{ what: 'measured on Linux and macOS only', value: '' }];
  const photos = drawPhotos(folder, 200);
  if (process.platform === 'linux' && !process.env.DISPLAY) await openDisplay();
  await run(folder, (page) => openFolder(page, photos));
  return sideBySide(
    {
      what: 'until the files are on screen',
      run: () => run(folder, (page) => page.waitForSelector(FIRST_FILE)),
    },
    { what: 'until an empty page is on screen', run: () => showEmptyPage(join(folder, 'empty')) },
    { rounds: 5, aim: 'at most 1.5' },
  );
}

/** Starts the program as users do, and ends it when the work with its page is done. Gives the time up to there. */
async function run(folder: string, work: (page: Page) => Promise<unknown>): Promise<number> {
  // The shell steers its browser alone; with a port, somebody else can look in as well.
  const chrome = join(folder, 'chrome');
  writeFileSync(chrome, `#!/bin/sh\nexec "${findChrome()}" --remote-debugging-port=0 "$@"\n`);
  chmodSync(chrome, 0o755);
  const portFile = join(folder, 'corvalo/window-profile/DevToolsActivePort');
  rmSync(portFile, { force: true });

  const started = performance.now();
  const program = spawn('npm', ['start'], {
    cwd: programFile('.'),
    env: { ...process.env, CVO_CHROME: chrome },
    detached: true,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  program.stdout.resume();
  const ended = once(program, 'close');
  const end = atEnd(async () => {
    // All that npm started, which has the same output and is gone when that closes.
    if (program.exitCode === null) process.kill(-program.pid!, 'SIGTERM');
    await ended;
  });
  await work(await openedPage(program, portFile));
  const time = performance.now() - started;
  await end();
  return time;
}

async function openedPage(program: ChildProcess, portFile: string): Promise<Page> {
  while (!existsSync(portFile) || !readFileSync(portFile, 'utf8').includes('\n')) {
    if (program.exitCode !== null) throw new Error('The program ended before it showed its window');
    await sleep(10);
  }
  const [port, path] = readFileSync(portFile, 'utf8').split('\n');
  const browserWSEndpoint = `ws://127.0.0.1:${port}${path}`;
  const browser = await puppeteer.connect({ browserWSEndpoint, defaultViewport: null });
  const target = await browser.waitForTarget(
    (target) => target.type() === 'page' && /^https:\/\/localhost:\d+\/$/.test(target.url()),
  );
  return (await target.page())!;
}

/** The next start comes back to this folder. */
async function openFolder(page: Page, photos: string): Promise<void> {
  await page.evaluate(`fetch('/api/workspaces', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: ${JSON.stringify(JSON.stringify({ path: photos }))},
  })`);
  await page.reload();
  await page.locator(`[data-folder-path="${photos}"]`).click();
  await page.waitForSelector(FIRST_FILE);
  // The page writes down what it shows a moment later.
  await sleep(1000);
}

async function showEmptyPage(profile: string): Promise<number> {
  const args = ['--app=data:text/html,<title>Empty</title>'];
  const started = performance.now();
  const browser = await launchChrome({ profile, headless: false, pipe: true, defaultViewport: null, args });
  const close = atEnd(() => browser.close());
  const [page] = await browser.pages();
  await page!.evaluate('new Promise(requestAnimationFrame)');
  const time = performance.now() - started;
  await close();
  return time;
}

async function openDisplay(): Promise<void> {
  const display = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  atEnd(() => {
    display.kill();
    delete process.env.DISPLAY;
  });
  const [number] = await once(display.stdio[3]!, 'data');
  process.env.DISPLAY = `:${String(number).trim()}`;
}
