import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import puppeteer, { type Page } from 'puppeteer-core';
import { findChrome } from '../../server/lib/chrome';
import { programFile } from '../../server/lib/program-dir';
import { atEnd } from '../endings';
import { type Finding, sideBySide } from '../findings';
import { drawPhotos } from '../photos';

const FIRST_FILE = '[data-file-path]';

export async function starting(folder: string): Promise<Finding[]> {
  if (process.platform === 'win32') return [{ what: 'measured on Linux and macOS only', value: '' }];
  const photos = drawPhotos(folder, 200);
  if (process.platform === 'linux' && !process.env.DISPLAY) await openDisplay();
  const corvalo: Program = {
    folder: programFile('.'),
    profile: join(folder, 'corvalo/window-profile'),
    page: /^https:\/\/localhost:\d+\/$/,
  };
  const empty = emptyProgram(join(folder, 'empty'));
  // In two starts: after a reload, the browser would keep more of the page's compiled script than it does for users.
  await run(corvalo, (page) => addWorkspace(page, photos));
  await run(corvalo, (page) => openFolder(page, photos));
  return sideBySide(
    {
      what: 'until the files are on screen',
      run: () => run(corvalo, (page) => page.waitForSelector(FIRST_FILE)),
    },
    {
      what: 'an "npm start" that opens an empty page',
      // Asked anew at each frame.
      run: () => run(empty, (page) => page.waitForFunction('document.title === "Empty"')),
    },
    { rounds: 5, aim: 'at most 1.5' },
  );
}

/** What \`npm start\` starts in its folder. */
interface Program {
  folder: string;
  /** Of its browser. */
  profile: string;
  /** The address of the page that it shows. */
  page: RegExp;
}

function emptyProgram(folder: string): Program {
  mkdirSync(folder);
  const start = `node "${programFile('dist/bench/empty-window.js')}"`;
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { start } }));
  return { folder, profile: join(folder, 'window-profile'), page: /^data:/ };
}

/** Starts the program as users do, and ends it when the work with its page is done. Gives the time up to there. */
async function run(
  { folder, profile, page }: Program,
  work: (page: Page) => Promise<unknown>,
): Promise<number> {
  // Programs steer their browser alone; with a port, somebody else can look in as well.
  const chrome = join(process.env.HOME!, 'chrome');
  writeFileSync(chrome, `#!/bin/sh\nexec "${findChrome()}" --remote-debugging-port=0 "$@"\n`);
  chmodSync(chrome, 0o755);
  const portFile = join(profile, 'DevToolsActivePort');
  rmSync(portFile, { force: true });

  const started = performance.now();
  const program = spawn('npm', ['start'], {
    cwd: folder,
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
  await work(await openedPage(program, portFile, page));
  const time = performance.now() - started;
  await end();
  return time;
}

async function openedPage(program: ChildProcess, portFile: string, address: RegExp): Promise<Page> {
  while (!existsSync(portFile) || !readFileSync(portFile, 'utf8').includes('\n')) {
    if (program.exitCode !== null) throw new Error('The program ended before it showed its window');
    await sleep(10);
  }
  const [port, path] = readFileSync(portFile, 'utf8').split('\n');
  const browserWSEndpoint = `ws://127.0.0.1:${port}${path}`;
  const browser = await puppeteer.connect({ browserWSEndpoint, defaultViewport: null });
  const target = await browser.waitForTarget(
    (target) => target.type() === 'page' && address.test(target.url()),
  );
  return (await target.page())!;
}

async function addWorkspace(page: Page, photos: string): Promise<void> {
  await page.waitForSelector('#root > *');
  await page.evaluate(`fetch('/api/workspaces', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: ${JSON.stringify(JSON.stringify({ path: photos }))},
  })`);
}

/** The next start comes back to this folder. */
async function openFolder(page: Page, photos: string): Promise<void> {
  await page.locator(`[data-folder-path="${photos}"]`).click();
  await page.waitForSelector(FIRST_FILE);
  // The page writes down what it shows a moment later.
  await sleep(1000);
}

async function openDisplay(): Promise<void> {
  const display = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-noreset'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  atEnd(() => {
    display.kill();
    delete process.env.DISPLAY;
  });
  const [number] = await once(display.stdio[3]!, 'data');
  process.env.DISPLAY = `:${String(number).trim()}`;
}
