import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream';
import { setTimeout } from 'node:timers/promises';
import type { HTTPRequest } from 'puppeteer-core';
import sharp from 'sharp';
import { expect, it, onTestFinished, vi } from 'vitest';
import { getExifTool } from '../../server/services/media/exiftool-client';
import { setSetting } from '../../server/services/storage/settings';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, runPage, shows } from './helpers/page-session';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

runPage();

const until = (check: () => unknown) => vi.waitFor(check, { timeout: 90_000, interval: 200 });
const local = (name: string) => join(library, 'Shoot', name);
const selected = () =>
  page.evaluate(
    `[...document.querySelectorAll('[data-filepath][aria-pressed="true"]')].map((tile) => tile.firstChild.ariaLabel)`,
  );

/** A tile's name goes on with its marks. */
const control = (role: string, name: string) =>
  role === 'button' && name.endsWith('.jpg')
    ? page.locator(`button:has(> [aria-label="${name}"])`)
    : element(role, name);

/** Where it lies, once it lies still. */
async function middleOf(role: string, name: string): Promise<[x: number, y: number]> {
  const found = await control(role, name).waitHandle();
  await page.waitForFunction(
    'document.getAnimations().every((one) => one.playState !== "running" || one.effect.getTiming().iterations > 1)',
  );
  const { x, y, width, height } = (await found.boundingBox())!;
  return [x + width / 2, y + height / 2];
}

/** Not while it is disabled, or a notice or a closing sheet lies over it. */
async function freePoint(name: string, role = 'button'): Promise<[x: number, y: number]> {
  const point = await vi.waitUntil(
    async () => {
      const [x, y] = await middleOf(role, name);
      const touched = await page.evaluateHandle(`document.elementFromPoint(${x}, ${y})`);
      const holds = (target: unknown, other: unknown) => {
        const button = target as { disabled?: boolean; contains(other: unknown): boolean };
        return !button.disabled && button.contains(other);
      };
      const isFree = await (await control(role, name).waitHandle()).evaluate(holds, touched);
      return isFree && ([x, y] as const);
    },
    { interval: 100 },
  );
  return point as [number, number];
}

let lastTap: [x: number, y: number] = [0, 0];

/** A second tap at the same place comes as late as that of somebody who has seen what is there now. */
async function tap(name: string, role?: string): Promise<void> {
  const point = await freePoint(name, role);
  if (Math.hypot(point[0] - lastTap[0], point[1] - lastTap[1]) < 50) await setTimeout(600);
  lastTap = point;
  await page.touchscreen.tap(...point);
}

async function swipeUp([x, y]: [number, number], travel: number): Promise<void> {
  await page.touchscreen.touchStart(x, y);
  for (const part of [0.5, 1]) await page.touchscreen.touchMove(x, y - travel * part);
  await page.touchscreen.touchEnd();
}

async function hold(name: string): Promise<void> {
  await page.touchscreen.touchStart(...(await freePoint(name)));
  await until(async () => expect(await selected()).toContain(name));
  await page.touchscreen.touchEnd();
}

/** Signs in through a relay that calls from another address of this computer, which counts as another device. */
async function openOnPhone(): Promise<void> {
  const port = Number(new URL(address).port);
  const relay = createServer((phone) => {
    pipeline(phone, connect({ port, host: '127.0.0.1', localAddress: '127.0.0.2' }), phone, () => {});
  }).listen(0, '127.0.0.2');
  onTestFinished(() => void relay.close());
  await once(relay, 'listening');
  setSetting('remoteAuthEnabled', '1');
  setSetting('remotePassword', 'sofa');
  await page.setViewport({ width: 390, height: 844, isMobile: true, hasTouch: true });
  await page.goto(`https://127.0.0.2:${(relay.address() as AddressInfo).port}/`);
  await page.type('input[type=password]', 'sofa');
  await Promise.all([page.waitForNavigation(), tap('Continue')]);
}

async function openShoot(names: string[]): Promise<void> {
  mkdirSync(local('Best'), { recursive: true });
  const picture = sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal' } });
  for (const name of names) await picture.toFile(local(name));
  await openOnPhone();
  await askServer('POST', '/api/workspaces', { path: library });
  await page.reload();
  await tap(basename(library));
  await tap('Shoot');
}

it('a shoot is looked through, selected, described and sent off with a finger', async () => {
  const { shutterstock, model, signIn } = await withStandIns('shutterstock', 'model');
  await signIn();
  mkdirSync(join(library, 'Shoot'));
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const picture = sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal', noise } });
  for (const path of [...['a.jpg', 'b.jpg', 'c.jpg'].map(local), join(library, 'd.jpg')])
    await picture.toFile(path);
  await openOnPhone();
  await askServer('POST', '/api/workspaces', { path: library });
  const settings = { aiProvider: 'api', aiApiUrl: model.apiUrl, aiApiKey: 'key', readyMinKeywords: '5' };
  for (const [key, value] of Object.entries(settings))
    await askServer('PUT', `/api/settings/${key}`, { value });
  await askServer('PUT', '/api/folder-data', { path: join(library, 'Shoot'), category: 'Nature' });
  await page.reload();
  await tap(basename(library));
  await tap('Shoot');

  const [chooser] = await Promise.all([page.waitForFileChooser(), tap('import')]);
  expect(await page.$eval('input[type=file]', ({ accept }) => accept)).not.toMatch(/heic|gif|\*/);
  // Who has taken the photo with the phone held sideways comes back like that.
  await page.setViewport({ width: 844, height: 390, isMobile: true, hasTouch: true });
  await chooser.accept([join(library, 'd.jpg')]);
  await element('dialog', 'Upload complete').wait();
  await page.setViewport({ width: 390, height: 844, isMobile: true, hasTouch: true });
  await until(() => expect(existsSync(local('d.jpg'))).toBe(true));
  await page.reload();
  await tap('Filter');
  await page.locator('.filter-chip::-p-text(Name)').click();
  await page.keyboard.press('Escape');

  const first = await middleOf('button', 'a.jpg');
  await page.mouse.click(...first, { count: 2 });
  await swipeUp(await middleOf('dialog', 'a.jpg'), 120);
  await element('dialog', 'b.jpg').wait();
  await tap('Close');

  // Sliding back over a tile in the same touch leaves it selected, and so does lifting the finger.
  const second = await middleOf('button', 'b.jpg');
  await page.touchscreen.touchStart(...first);
  await shows(selected, ['a.jpg']);
  await page.touchscreen.touchMove(...second);
  await page.touchscreen.touchMove(...first);
  await page.touchscreen.touchEnd();
  await shows(selected, ['a.jpg', 'b.jpg']);

  // Closed before the pause after which typing is saved.
  await tap('Data');
  await element('textbox', 'Location').fill('Bergen');
  await tap('Close');
  await until(() => expect(readFileSync(local('data.txt'), 'utf8')).toContain('Bergen'));

  // The second tap finds no selection any more, and must not describe the whole folder.
  const ai = await freePoint('AI (2)');
  for (const _ of [1, 2]) await page.touchscreen.tap(...ai);
  await shows(selected, []);
  for (const name of ['a.jpg', 'b.jpg']) {
    await until(async () =>
      expect((await getExifTool().read(local(name))).Title).toBe('Golden harbour at sunset'),
    );
  }
  expect(model.chats()).toHaveLength(2);

  await page.waitForSelector('[data-filepath] .lucide-sparkles', { hidden: true });
  await hold('a.jpg');
  await swipeUp(await middleOf('listbox', 'Agency to submit to'), 60);
  await tap('Submit to Shutter (1/1)', 'option');
  await element('alertdialog', 'Submit 1 of 1 selected file(s) to Shutterstock?').wait();
  await tap('Submit');
  await element('dialog', 'Processing').wait();
  await until(() => expect(shutterstock.names('pending')).toEqual(['a.jpg']));
}, 240_000);

it('a selection outlives the file picker, and is downloaded, marked, moved and deleted', async () => {
  await openShoot(['a.jpg', 'b.jpg', 'c.jpg']);
  await hold('a.jpg');
  await Promise.all([page.waitForFileChooser(), tap('import')]);
  await page.reload();
  await until(async () => expect(await selected()).toEqual(['a.jpg']));
  // The banner takes room, and goes by itself.
  await page.waitForSelector('::-p-text(App reloaded during file pick)', { hidden: true });
  await tap('b.jpg');

  const downloadPath = join(library, 'Downloads');
  const browser = await page.browser().target().createCDPSession();
  const browserContextId = page.browserContext().id;
  await browser.send('Browser.setDownloadBehavior', { behavior: 'allow', downloadPath, browserContextId });
  await tap('Tools');
  await tap('Download');
  await until(() => expect(readdirSync(downloadPath).sort()).toEqual(['a.jpg', 'b.jpg']));

  await tap('Tools');
  await tap('MS Status ›');
  await page.locator('fieldset[aria-label="Adobe"] button').click();
  await tap('c.jpg');
  await element('option', 'Submit to Adobe (1/3)').wait();
  await tap('b.jpg');
  await tap('c.jpg');

  for (const name of ['Tools', 'Move', basename(library), 'Shoot', 'Best', 'Move here']) await tap(name);
  await page.waitForSelector('[aria-label="a.jpg"]', { hidden: true });
  expect(existsSync(local('Best/a.jpg'))).toBe(true);

  await hold('b.jpg');
  await tap('Tools');
  await tap('Delete');
  await page.locator('[role=alertdialog] button::-p-text(Delete)').click();
  await page.waitForSelector('[aria-label="b.jpg"]', { hidden: true });
  expect(readdirSync(local('.')).filter((name) => name.endsWith('.jpg'))).toEqual(['c.jpg']);
}, 240_000);

it('files go to Pond5 from the wheel, and to a destination from its sheet', async () => {
  const { pond5, ftp, signIn } = await withStandIns('pond5', 'ftp');
  await signIn();
  await openShoot(['a.jpg']);
  const keywords = ['alps', 'snow', 'peak', 'sky', 'ridge', 'winter'];
  await askServer('PUT', '/api/metadata', {
    path: local('a.jpg'),
    title: 'Alps',
    description: 'The Alps',
    keywords,
  });
  await swipeUp(await middleOf('listbox', 'Agency to submit to'), 210);
  await tap('Pond5: Upload and apply (1)', 'option');
  await tap('Upload');
  await until(() => expect(pond5.names()).toEqual(['a.jpg']));

  for (const name of ['More', 'FTP destinations (1)', 'Upload (1)', 'Upload']) await tap(name);
  await until(() => expect(ftp.seen('stored')).toHaveLength(1));
  await page.locator('[role=dialog] [role=status]::-p-text(1 file sent)').wait();
}, 240_000);

it('after a new password it signs in where it stands, and what was typed gets through', async () => {
  await openShoot(['a.jpg']);
  await tap('Data');
  const field = element('textbox', 'Location');
  await field.wait();
  const endSignIn = (request: HTTPRequest) => {
    if (request.method() === 'PUT') setSetting('remotePassword', 'table');
    void request.continue();
  };
  await page.setRequestInterception(true);
  page.on('request', endSignIn);
  await field.fill('Bergen');
  await page.locator('[role=dialog] input[type=password]').fill('table');
  await tap('Sign in');
  await until(() => expect(readFileSync(local('data.txt'), 'utf8')).toContain('Bergen'));

  // Back is not to send the mistyped password again.
  page.off('request', endSignIn);
  await page.setRequestInterception(false);
  setSetting('remotePassword', 'chair');
  await page.reload();
  for (const password of ['chaos', 'chair']) {
    await page.type('input[type=password]', password);
    await Promise.all([page.waitForNavigation(), tap('Continue')]);
  }
  await page.goBack();
  await element('button', 'Go home').wait();
}, 240_000);

it('a finger that scrolls the settings changes none of them', async () => {
  await openOnPhone();
  for (const name of ['Settings', 'Submission']) await tap(name);
  const stored = () => page.evaluate('fetch("/api/settings").then((answer) => answer.json())');
  const before = (await stored()) as object;
  await page.waitForSelector('.slider');
  // The last ones stand where the page ends, and scrolls no further.
  const sliders = await page.$$('.slider');
  const draw = async (at: number, aside: number, up: number) => {
    await sliders[at]!.scrollIntoView();
    const { x, y, width, height } = (await sliders[at]!.boundingBox())!;
    const [startX, startY] = [x + width / 2, y + height / 2];
    await page.touchscreen.touchStart(startX, startY);
    for (const part of [0.1, 0.5, 1])
      await page.touchscreen.touchMove(startX + aside * part, startY - up * part);
    // Else the page scrolls on.
    await setTimeout(100);
    await page.touchscreen.touchEnd();
  };
  for (const at of sliders.keys()) await draw(at, 40, 200);
  await draw(0, 200, 40);
  await until(async () => expect(await stored()).toEqual({ ...before, readyMinKeywords: '60' }));
}, 240_000);

it('a message leaves the buttons of a page free that lies over the screen', async () => {
  await openShoot([]);
  await page.setRequestInterception(true);
  page.on('request', (request) =>
    request.url().includes('MsReportScreen') ? request.abort() : request.continue(),
  );
  await tap('Go home');
  await tap('MS-Report');
  await page.waitForSelector('.toast ::-p-text(could not be loaded)');
  await tap('Back');
  await tap(basename(library));
  for (const name of ['Processing', 'Refresh status', 'Close']) await tap(name);
}, 240_000);

// Nothing else would tell: without the worker every tile still gets its picture, only later.
it('pictures beyond the view are fetched ahead, with the sign-in, and each goes to its own tile', async () => {
  await page.evaluateOnNewDocument(`window.Worker = class extends Worker {
    constructor(...made) {
      super(...made);
      this.addEventListener('message', ({ data }) => { window.hasDelivered ||= data.pictures.every(Boolean); });
    }
  }`);
  // Each is as wide as its name says, and too small to be made smaller.
  mkdirSync(local('.'));
  for (let width = 100; width < 160; width++) {
    const create = { width, height: 100, channels: 3, background: 'teal' } as const;
    await sharp({ create }).toFile(local(`${width}.jpg`));
  }
  await openShoot([]);
  await page.waitForFunction('window.hasDelivered');
  await page.$eval('main', (main) => main.scrollTo(0, main.scrollHeight));
  await until(async () => {
    const fetchedAhead = (await page.evaluate(
      `[...document.querySelectorAll('.thumb > img[src^="data:"]')]
        .map((image) => [image.parentElement.ariaLabel, image.naturalWidth + '.jpg'])`,
    )) as [tile: string, picture: string][];
    expect(fetchedAhead.length).toBeGreaterThan(1);
    expect(fetchedAhead.filter(([tile, picture]) => tile !== picture)).toEqual([]);
  });
}, 240_000);
