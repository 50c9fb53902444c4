import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  closeSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import { type AddressInfo, connect as connectTcp } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { Job } from '../../common/jobs/jobs';
import type { ProcessingQueueTask } from '../../common/jobs/queue';
import { openWindow } from '../../desktop/window/window-host';
import { findChrome, launchChrome } from '../../server/lib/chrome';
import { startDisplay } from '../stand-ins/display';
import { startModelServer } from '../stand-ins/models/model-server';

// Runs the program as users do. A small script in the browser's place lets the test look into its window.

/** A Chrome that hangs at its start is started again after a minute. */
const WINDOW_PATIENCE_MS = 150_000;

let display: { name: string; program: ChildProcess } | undefined;
let home: string;
let started: Program[];

beforeAll(async () => {
  if (process.platform === 'linux') display = await startDisplay();
});

afterAll(() => void display?.program.kill());

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'corvalo-desktop-'));
  started = [];
  const programs = join(home, 'bin');
  mkdirSync(programs);
  writeScript(
    'chrome',
    `echo $$ >> "${home}/browsers"\nexec "${findChrome()}" --remote-debugging-port=0 "$@"`,
  );
  for (const name of ['zenity', 'osascript']) writeScript(name, `printf '%s\\n' "$@" > "${home}/dialog"`);
  for (const name of ['xdg-open', 'open']) writeScript(name, `echo "$1" >> "${home}/opened"`);
});

afterEach(async () => {
  for (const program of started) await ended(program, 'SIGTERM');
  await rm(home, { recursive: true, force: true, maxRetries: 5 });
});

describe.skipIf(process.platform === 'win32')('the desktop program', () => {
  it('shows the page, comes to the front at a second start, and closes when the page agrees', async () => {
    const program = start();
    const page = await openedPage();
    expect(new URL(page.url()).port).toBe(String(await storedPort(page)));
    const protocol = 'performance.getEntriesByType("navigation")[0].nextHopProtocol';
    expect(await page.evaluate(protocol)).toBe('h2');

    const second = start();
    expect(await ended(second)).toBe(0);
    expect(second.output()).toContain('already running');
    // An update must wait, for it would replace the files of the program at work.
    const updated = start({}, updatedCopy());
    expect(await ended(updated)).toBe(0);
    expect(updated.output()).toMatch(/already running.*\n.*Close it, then start it again\.\n$/);
    // Nor does a server without a window work on the same library.
    const server = start({}, 'dist/server/index.js');
    expect(await ended(server)).toBe(1);
    expect(server.output()).toContain('already running');

    // A frame gets no bridge, not even on our own address, and nobody listens to what it sends.
    await page.evaluate(`new Promise((done) => {
      const frame = document.createElement('iframe');
      frame.src = '/api/settings';
      frame.onload = done;
      document.body.append(frame);
    })`);
    expect(await page.evaluate('typeof frames[0].desktopAPI')).toBe('undefined');
    await page.evaluate(`frames[0].cvoSendToShell('{"openExternal":"https://example.com/from-frame"}')`);

    await page.evaluate(`window.open('https://example.com/a?b=c')`);
    await vi.waitFor(() => expect(read('opened')).toBe('https://example.com/a?b=c\n'));

    // The page has work to finish: it asks for time, and says so once for all closes.
    await page.evaluate(`
      window.answer = desktopAPI.sendCloseDecision;
      window.asked = 0;
      desktopAPI.sendCloseDecision = () => { window.asked++; window.answer('defer'); };
    `);
    await closeAsUser(page);
    await vi.waitFor(async () => expect(await page.evaluate('asked')).toBe(1));
    await closeAsUser(page);
    // Longer than a page without an answer could hold the window.
    await new Promise((resolve) => setTimeout(resolve, 6000));
    expect(await page.evaluate('asked')).toBe(1);

    await page.evaluate(`void window.answer('quit')`).catch(() => {});
    expect(await ended(program)).toBe(0);
    expect(JSON.parse(read('corvalo/window-state.json'))).toMatchObject({ isMaximized: false });
    await expectNothingLeft();
  });

  it('reloads without closing, restarts when the page asks, and ends with the terminal', async () => {
    // A browser that was killed has left its lock, and the computer has been renamed since.
    const profile = join(home, 'corvalo/window-profile');
    mkdirSync(profile, { recursive: true });
    symlinkSync('old-name-12345', join(profile, 'SingletonLock'));
    // A process that waits for a share may need a moment to die.
    const program = start(killingBy('setTimeout(() => kill.call(this, signal), 1000);'));
    const page = await openedPage();
    // The browser would ask whether another computer works on its profile.
    expect(existsSync(join(home, 'dialog'))).toBe(false);
    // There is no way back to the opening page, and the browser gets neither its shortcuts nor a dropped photo.
    await vi.waitFor(async () => expect(await page.evaluate('history.length')).toBe(1));
    const reachesBrowser = (event: string) => page.evaluate(`document.body.dispatchEvent(${event})`);
    const key = (code: number) =>
      `new KeyboardEvent('keydown', { keyCode: ${code}, ctrlKey: true, metaKey: true, cancelable: true })`;
    expect([await reachesBrowser(key(82)), await reachesBrowser(key(90))]).toEqual([false, true]);
    const drag = `new DragEvent('dragover', { dataTransfer: new DataTransfer(), bubbles: true, cancelable: true })`;
    expect(await reachesBrowser(drag)).toBe(false);

    await Promise.all([page.waitForNavigation(), page.evaluate('void location.reload()')]);
    expect(await page.evaluate('desktopAPI.isDesktopApp')).toBe(true);

    // Nobody ever writes into it, as a cloud out of reach brings nothing: such a read must hold neither way to end.
    const { readPipe } = makePipe();
    await readPipe(page);
    const starts = browsers().length;
    await page.evaluate('void desktopAPI.restart()').catch(() => {});
    await vi.waitFor(() => expect(browsers()).toHaveLength(starts + 1), WINDOW_PATIENCE_MS);
    const next = await openedPage();
    expect(next.url()).toBe(page.url());

    await readPipe(next);
    expect(await ended(program, 'SIGTERM')).toBe(0);
    await expectNothingLeft();
  });

  it('restarts and ends also while its process waits for a share, which no kill can end', async () => {
    const { pipe, readPipe } = makePipe();
    const program = start(killingBy(''));
    try {
      const page = await openedPage();
      await readPipe(page);
      const starts = browsers().length;
      await page.evaluate('void desktopAPI.restart()').catch(() => {});
      await vi.waitFor(() => expect(browsers()).toHaveLength(starts + 1));

      await readPipe(await openedPage());
      program.kill('SIGTERM');
      await vi.waitFor(() => expect(program.exitCode).toBe(0));
    } finally {
      // The share answers again.
      closeSync(openSync(pipe, 'r+'));
    }
  });

  it('ends at "Close Now" with work waiting, and does all of it once when the next start is told to', async () => {
    const model = await startModelServer({ fault: ({ method }) => (method === 'POST' ? 'hang' : undefined) });
    onTestFinished(() => model.close());
    const shoots = ['Harbour', 'Island'].map((name) => join(home, 'Photos', name));
    const [harbour, island] = await Promise.all(shoots.map(twoPhotos));
    const program = start();
    const page = await openedPage();
    await ask(page, 'POST', '/api/workspaces', { path: join(home, 'Photos') });
    const settings = { aiProvider: 'api', aiApiUrl: model.apiUrl, aiApiKey: 'key', readyMinKeywords: '5' };
    for (const [key, value] of Object.entries(settings))
      await ask(page, 'PUT', `/api/settings/${key}`, { value });
    // What a page has queued by itself is kept in another way than the server's jobs.
    await ask(page, 'POST', '/api/processing/queue', { type: 'ai', ...harbour });
    await vi.waitFor(() => expect(model.chats()).toHaveLength(1));
    await ask(page, 'POST', '/api/processing/queue', { type: 'adobe', ...harbour });
    await ask(page, 'POST', '/api/jobs', { intent: 'ai-only', ...island });
    const watched = join(home, 'Photos', 'Lagoon');
    mkdirSync(watched);
    await switchAutoOn(page, watched);
    const lagoon = await twoPhotos(watched);
    const jobs = async () => ((await ask(page, 'GET', '/api/jobs')) as { jobs: Job[] }).jobs;
    await vi.waitFor(async () => expect(await jobs()).toHaveLength(3));
    await ask(page, 'POST', '/api/jobs', { intent: 'tavik-submit', agency: 'getty', ...lagoon });

    await closeAsUser(page);
    // Its window goes before the press has an answer.
    void press(page, 'Close Now').catch(() => {});
    expect(await ended(program)).toBe(0);
    await expectNothingLeft();

    model.state.fault = undefined;
    start();
    const next = await openedPage();
    await next.waitForSelector('[role="alertdialog"] li');
    const offered = await next.$$eval('[role="alertdialog"] li', (rows) =>
      rows.map((row) => row.textContent),
    );
    expect(offered.sort()).toEqual([
      'Photos/HarbourAdobe Stock · 2 files',
      'Photos/Harbourai-only · 2 files',
      'Photos/Islandai-only · 2 files',
      'Photos/LagoonGetty / iStock · 2 files',
      'Photos/Lagoonauto-watch · 2 files',
    ]);
    await press(next, 'Resume');
    const ends = async () => {
      const queue = await ask(next, 'GET', '/api/processing/queue');
      const { tasks } = queue as { tasks: ProcessingQueueTask[] };
      return tasks.map(({ type, status }) => `${type} ${status}`).sort();
    };
    // Without a login the submission ends as soon as it has its turn.
    const all = ['adobe error', ...Array(4).fill('ai done'), 'getty error'];
    await vi.waitFor(async () => expect(await ends()).toEqual(all), 60_000);
    expect(model.chats()).toHaveLength(1 + 6);
    expect(await ask(next, 'GET', '/api/jobs/interrupted')).toEqual({ jobs: [] });
  });

  it.each([
    ['without a browser', { CVO_CHROME: '/no/such/browser' }, () => {}, 'CVO_CHROME'],
    [
      'with a damaged library',
      {},
      () => {
        mkdirSync(join(home, 'corvalo'));
        writeFileSync(join(home, 'corvalo/microstock.db'), 'no database '.repeat(100));
      },
      'then put back a copy from a backup',
    ],
  ])('says what to do %s', async (_, env, prepare, advice) => {
    prepare();
    const program = start(env);
    expect(await ended(program)).toBe(1);
    expect(program.output()).toContain(advice);
    expect(read('corvalo/log/startup-error.log')).toContain('Error message: ');
    expect(read('dialog')).toContain(advice);
    await expectNothingLeft();
  });
});

it('takes no refusal for the page', async () => {
  const server = createServer(({ url }, answer) => {
    answer.statusCode = Number(url?.slice(1)) || 200;
    answer.end(answer.statusCode === 503 ? '' : '<title>Here</title>');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  if (display) vi.stubEnv('DISPLAY', display.name);
  const state = { width: 800, height: 600, isMaximized: false };
  const window = await openWindow({ profile: join(home, 'profile'), origin, script: '', state });
  try {
    for (const status of [404, 500, 503]) {
      await expect(window.load(`${origin}/${status}`)).rejects.toThrow(`answered ${status}`);
    }
    await window.load(`${origin}/200`);
  } finally {
    await window.close();
    server.close();
    vi.unstubAllEnvs();
  }
});

describe.skipIf(process.platform !== 'linux')('without a window', () => {
  it.each([
    ['a screen', { DISPLAY: undefined }],
    [
      'the desktop that its terminal was opened on',
      {
        DISPLAY: undefined,
        XDG_SESSION_TYPE: 'wayland',
        WAYLAND_DISPLAY: 'wayland-0',
        XDG_RUNTIME_DIR: '/dev/null/nowhere',
      },
    ],
    ['a browser', { CVO_CHROME: undefined, PATH: '/nowhere' }],
  ])('prints where the page works, for want of %s', async (_, env) => {
    const program = start(env);
    const address = await vi.waitFor(() => {
      const found = program.output().match(/https:\/\/localhost:(\d+)/);
      if (!found) throw new Error(`It says: ${program.output()}`);
      return found;
    }, WINDOW_PATIENCE_MS);
    const browser = await launchChrome({ acceptInsecureCerts: true });
    const page = await browser.newPage();
    await page.goto(address[0]);
    await page.waitForSelector('#root button');
    expect(await storedPort(page)).toBe(address[1]);
    await browser.close();

    const second = start(env);
    expect(await ended(second)).toBe(0);
    expect(second.output()).toContain(address[0]);
    // Only this computer gets in: on every interface, this one would be among them.
    const elsewhere = connectTcp(Number(address[1]), '127.0.0.2');
    await expect(once(elsewhere, 'connect')).rejects.toThrow('ECONNREFUSED');
    expect(await ended(program, 'SIGINT')).toBe(0);
  });
});

interface Program extends ChildProcess {
  output(): string;
  /** Gives the exit code once all output has been read, some of which may come after the exit. */
  closed: Promise<number | null>;
}

function start(env: NodeJS.ProcessEnv = {}, file = 'tools/start.mjs'): Program {
  const bin = join(home, 'bin');
  const program = spawn(process.execPath, [file], {
    env: {
      ...process.env,
      HOME: home,
      PATH: `${bin}${delimiter}${process.env.PATH}`,
      CVO_CHROME: join(bin, 'chrome'),
      ...(display && { DISPLAY: display.name }),
      ...env,
    },
  });
  let output = '';
  for (const stream of [program.stdout, program.stderr]) {
    stream.on('data', (part) => {
      output += part;
    });
  }
  const closed = new Promise<number | null>((resolve) => program.once('close', resolve));
  started.push(Object.assign(program, { output: () => output, closed }));
  return started.at(-1)!;
}

/** A folder with the same build that lacks the packages of its sources. Gives what starts it. */
function updatedCopy(): string {
  const copy = join(home, 'updated');
  cpSync('tools', join(copy, 'tools'), { recursive: true });
  for (const name of ['package.json', 'package-lock.json']) cpSync(name, join(copy, name));
  symlinkSync(resolve('dist'), join(copy, 'dist'));
  writeScript('npm', 'echo "npm $1"; exit 1');
  return join(copy, 'tools/start.mjs');
}

function ended(program: Program, signal?: NodeJS.Signals): Promise<number | null> {
  if (signal) program.kill(signal);
  return program.closed;
}

/** What is done in place of a SIGKILL by the program that starts the others. */
function killingBy(code: string): NodeJS.ProcessEnv {
  const preload = join(home, 'kill.mjs');
  writeFileSync(
    preload,
    `import { ChildProcess } from 'node:child_process';
    const { kill } = ChildProcess.prototype;
    if (process.argv[1]?.endsWith('start.mjs'))
      ChildProcess.prototype.kill = function (signal) {
        if (signal !== 'SIGKILL') return kill.call(this, signal);
        ${code}
        return true;
      };`,
  );
  return { NODE_OPTIONS: `--import ${pathToFileURL(preload)}` };
}

/** A file whose reads never end. */
function makePipe() {
  const pipe = join(home, 'pipe.jpg');
  execFileSync('mkfifo', [pipe]);
  const readPipe = async (reader: Page) => {
    await reader.evaluate(`void fetch('/api/metadata?path=${encodeURIComponent(pipe)}')`);
    await ask(reader, 'GET', '/api/settings');
  };
  return { pipe, readPipe };
}

function openedPage(): Promise<Page> {
  const find = async () => {
    const browser = await connect();
    const pages = await browser.pages();
    const page = pages.find((candidate) => candidate.url().startsWith('https://localhost:'));
    const isShown = page && (await page.evaluate('!!window.root?.childElementCount'));
    if (isShown) return page;
    await browser.disconnect();
    throw new Error(`The page is not there yet, but ${pages.map((other) => other.url()).join(', ')}`);
  };
  return vi.waitFor(find, { timeout: WINDOW_PATIENCE_MS, interval: 300 }).catch((error: Error) => {
    throw new Error(`${error.message}\n${describeBrowsers()}`, { cause: error });
  });
}

/** For a window that does not come: whether its browser hangs, works or has gone, and what the program says of it. */
function describeBrowsers(): string {
  const columns = 'pid,stat,etime,time,args';
  const { stdout } = spawnSync('ps', ['-o', columns, '-g', browsers().join()], { encoding: 'utf8' });
  const processes = stdout.replace(/^(.{150}).*/gm, '$1');
  return `Started: ${browsers().join()}. Left of them:\n${processes}The program: ${started.at(-1)?.output()}`;
}

function connect(): Promise<Browser> {
  const [port, path] = read('corvalo/window-profile/DevToolsActivePort').split('\n');
  return puppeteer.connect({ browserWSEndpoint: `ws://127.0.0.1:${port}${path}`, defaultViewport: null });
}

const storedPort = (page: Page) =>
  page.evaluate(`fetch('/api/settings').then((answer) => answer.json()).then((all) => all.remotePort)`);

/** Asks a route of the server, as the page itself would. */
function ask(page: Page, method: string, path: string, body?: object) {
  const send = async (method: string, path: string, body?: object) => {
    const headers = { 'Content-Type': 'application/json' };
    const answer = await fetch(path, { method, headers, body: body && JSON.stringify(body) });
    if (!answer.ok) throw new Error(`${path}: ${answer.status}`);
    return answer.json();
  };
  return page.evaluate(send, method, path, body);
}

const press = (page: Page, name: string) =>
  page.locator(`::-p-aria([name="${name}"][role="button"])`).click();

/** As a request names them. */
async function twoPhotos(folder: string): Promise<{ folder: string; files: string[] }> {
  mkdirSync(folder, { recursive: true });
  const files = ['a.jpg', 'b.jpg'].map((name) => join(folder, name));
  for (const file of files)
    await sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } }).toFile(file);
  return { folder, files };
}

/** Resolves when the folder is watched, as it is until the page goes. */
async function switchAutoOn(page: Page, folder: string): Promise<void> {
  await page.evaluate(async (folder) => {
    const body = JSON.stringify({ folders: [folder] });
    const headers = { 'Content-Type': 'application/json' };
    const answer = await fetch('/api/ai/watch/start-multi', { method: 'POST', headers, body });
    await answer.body?.getReader().read();
  }, folder);
}

/** What the window's close button does. */
async function closeAsUser(page: Page): Promise<void> {
  const session = await page.createCDPSession();
  await session.send('Page.close').catch(() => {});
}

function browsers(): number[] {
  return existsSync(join(home, 'browsers')) ? read('browsers').trim().split('\n').map(Number) : [];
}

async function expectNothingLeft(): Promise<void> {
  // A slow one may still be ending.
  await vi.waitFor(() => {
    for (const pid of browsers()) expect(() => process.kill(pid, 0)).toThrow('ESRCH');
  });
  // A backup with the file manager would end at it.
  expect(existsSync(join(home, 'corvalo/window.sock'))).toBe(false);
}

function read(path: string): string {
  return readFileSync(join(home, path), 'utf8');
}

function writeScript(name: string, body: string): void {
  const file = join(home, 'bin', name);
  writeFileSync(file, `#!/bin/sh\n${body}\n`);
  chmodSync(file, 0o755);
}
