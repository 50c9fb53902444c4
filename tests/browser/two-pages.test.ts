import { existsSync, mkdirSync, rmSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { HTTPRequest, Page } from 'puppeteer-core';
import sharp from 'sharp';
import { beforeEach, expect, it, vi } from 'vitest';
import { getEditableMetadata } from '../../server/services/metadata/metadata-index';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, library, page, press, runPage, shows } from './helpers/page-session';
import { steady } from './helpers/steady-page';

/* What one page edits while another changes the same photos. */

runPage();

const NAMES = ['c.jpg', 'b.jpg', 'a.jpg'];
const local = (name: string) => join(library, 'Shoot', name);
const texts = { description: 'Boats at night', keywords: ['sea', 'boat'] };

/** Three pictures of rising age, the newest first in the grid. */
beforeEach(async () => {
  mkdirSync(join(library, 'Shoot'));
  for (const [at, name] of NAMES.entries()) {
    await sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } })
      // With a date of its own, a picture gets a new file time when texts are written into it.
      .withExif({ IFD2: { DateTimeOriginal: '2023:11:14 10:00:00' } })
      .toFile(local(name));
    utimesSync(local(name), 1_700_000_000 - at, 1_700_000_000 - at);
  }
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await askServer('PUT', '/api/settings/readyMinKeywords', { value: '2' });
});

async function openShoot(on: Page): Promise<void> {
  await on.goto(address);
  await on.locator(`[data-folder-path="${library}"]`).click();
  // Until then the tree may still scroll.
  await on.locator('::-p-text(Subfolders)').wait();
  await on.locator(`[data-folder-path="${join(library, 'Shoot')}"]`).click();
}

async function openSecondPage(): Promise<Page> {
  const second = steady(await page.browserContext().newPage());
  await second.setViewport({ width: 1400, height: 900 });
  await openShoot(second);
  return second;
}

const select = (on: Page, name: string) => on.locator(`[data-file-path="${local(name)}"]`).click();
const field = (on: Page, name: string) => on.locator(`::-p-aria([name="${name}"][role="textbox"])`);
const textIn = (on: Page, name: string) =>
  field(on, name)
    .map((element) => (element as unknown as { value: string }).value)
    .wait();
const stored = (name: string) => getEditableMetadata(local(name));
const filesInGrid = () =>
  page.$$eval('[data-file-path]', (tiles) =>
    tiles.map((tile) => (tile as unknown as { dataset: { filePath: string } }).dataset.filePath.slice(-5)),
  );

it('a text for a photo that is gone reaches no other photo, and can still be copied', async () => {
  await askServer('PUT', '/api/metadata', { path: local('b.jpg'), title: 'Its own', ...texts });
  await openShoot(page);
  await select(page, 'a.jpg');
  await field(page, 'Title').click();
  await page.keyboard.type('Of the deleted one');
  await askServer('POST', '/api/files/delete', { files: [local('a.jpg')] });
  await askServer('POST', '/api/files/rename', { renames: [{ oldPath: local('b.jpg'), newName: 'a.jpg' }] });
  await page.keyboard.press('Tab');
  await page.waitForSelector('.toast ::-p-text(Of the deleted one)');
  // The page may have seen the folder without the photo, which ends the choice. A second click would do so, too.
  for (const name of ['c.jpg', 'a.jpg']) await select(page, name);
  await shows(() => textIn(page, 'Title'), 'Its own');
  expect(stored('a.jpg')?.title).toBe('Its own');
});

it('a text that a closing page sends for a photo that is gone is shown by another page', async () => {
  await openShoot(page);
  const second = await openSecondPage();
  await select(second, 'a.jpg');
  await field(second, 'Title').click();
  await second.keyboard.type('Last words');
  // Else it may read the folder without the photo, and send the text before it closes.
  await second.setRequestInterception(true);
  second.on('request', (request) => void (request.method() === 'GET' || request.continue()));
  rmSync(local('a.jpg'));
  await second.goto('about:blank');
  await page.bringToFront();
  await page.waitForSelector('.toast ::-p-text(Last words)');
});

it('photos that exchange their names while one is edited keep their own texts', async () => {
  await askServer('PUT', '/api/metadata', { path: local('b.jpg'), keywords: ['sea', 'boat'] });
  await openShoot(page);
  await select(page, 'a.jpg');
  await field(page, 'Title').fill('For the first');
  const renames = [
    { oldPath: local('a.jpg'), newName: 'c.jpg' },
    { oldPath: local('b.jpg'), newName: 'a.jpg' },
    { oldPath: local('c.jpg'), newName: 'b.jpg' },
  ];
  await askServer('POST', '/api/files/rename', { renames });
  await field(page, 'Keywords (2)').wait();
  expect(await textIn(page, 'Title')).toBe('');
  await field(page, 'Title').fill('For the second');
  await page.keyboard.press('Tab');
  const titles = () => NAMES.map((name) => stored(name)?.title);
  await vi.waitFor(() => expect(titles()).toEqual(['For the first', '', 'For the second']));
});

it('an edit follows a photo whose folder another page has renamed', async () => {
  await openShoot(page);
  await select(page, 'a.jpg');
  await field(page, 'Title').click();
  await page.keyboard.type('Harbour');
  await askServer('POST', '/api/folders/rename', { source: join(library, 'Shoot'), name: 'Best' });
  await page.keyboard.press('Tab');
  await vi.waitFor(() => expect(getEditableMetadata(join(library, 'Best', 'a.jpg'))?.title).toBe('Harbour'));
});

it('an open editor shows what another page saves, and adds its keyword to the others', async () => {
  await askServer('PUT', '/api/metadata', { path: local('a.jpg'), ...texts });
  await openShoot(page);
  await select(page, 'a.jpg');
  await field(page, 'Keywords (2)').wait();
  const second = await openSecondPage();
  await select(second, 'a.jpg');
  await field(second, 'Title').fill('New');
  await field(second, 'Keywords (2)').fill('night');
  await second.keyboard.press('Enter');
  await page.bringToFront();
  await shows(() => textIn(page, 'Title'), 'New');
  await field(page, 'Keywords (3)').fill('tram');
  await page.keyboard.press('Enter');
  await vi.waitFor(() => expect(stored('a.jpg')?.keywords).toEqual(['sea', 'boat', 'night', 'tram']));
});

it('the hints of the open folder show what another page has written', async () => {
  await openShoot(page);
  await field(page, 'Location').wait();
  await select(page, 'a.jpg');
  await page.locator('[role=note]::-p-text(2023-11-14)').wait();
  const hints = { location: 'Bergen', 'shoot-date': '2018-09-07', 'shoot-date-auto': 'false' };
  await askServer('PUT', '/api/folder-data', { path: join(library, 'Shoot'), ...hints });
  await shows(() => textIn(page, 'Location'), 'Bergen');
  await page.locator('[role=note]::-p-text(2018-09-07)').wait();
});

it('the AI leaves alone a photo whose missing text is still on its way', async () => {
  const { model } = await withStandIns('model');
  const settings = { aiProvider: 'api', aiApiUrl: model.apiUrl, aiApiKey: 'key' };
  for (const [key, value] of Object.entries(settings))
    await askServer('PUT', `/api/settings/${key}`, { value });
  for (const name of NAMES)
    await askServer('PUT', '/api/metadata', {
      path: local(name),
      ...texts,
      title: name === 'a.jpg' ? '' : 'T',
    });
  await openShoot(page);
  await page.locator('::-p-aria([name="Operate"][role="tab"])').click();
  await page.locator('button::-p-text(Generate metadata \\(1\\))').wait();
  await page.locator('::-p-aria([name="Metadata"][role="tab"])').click();
  await select(page, 'a.jpg');
  await page.setRequestInterception(true);
  page.on('request', (request: HTTPRequest) => {
    const isSave = request.method() === 'PUT' && request.url().endsWith('/api/metadata');
    setTimeout(() => void request.continue().catch(() => {}), isSave ? 2000 : 0);
  });
  await field(page, 'Title').fill('Typed by hand');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Escape');
  await page.locator('::-p-aria([name="Operate"][role="tab"])').click();
  await press('Generate metadata (1)');
  await page.locator('button::-p-text(Generate metadata \\(0\\))').wait();
  // Time enough for the AI to take it up.
  await sleep(3000);
  expect([stored('a.jpg')?.title, model.chats()]).toEqual(['Typed by hand', []]);
});

it('a photo keeps its place in the grid after its text was written into it', async () => {
  await openShoot(page);
  await shows(filesInGrid, NAMES);
  await select(page, 'a.jpg');
  await field(page, 'Title').fill('Harbour');
  await page.keyboard.press('Tab');
  await select(page, 'b.jpg');
  await vi.waitFor(() => expect(statSync(local('a.jpg')).mtimeMs).toBeGreaterThan(1_700_000_001_000));
  // Until the listing has been read again.
  await sleep(6000);
  expect(await filesInGrid()).toEqual(NAMES);
  await page.reload();
  await shows(filesInGrid, ['a.jpg', 'c.jpg', 'b.jpg']);
});

const news = /\/api\/events$/;
const list = /\/api\/folders\?/;
const ready = { ...texts, title: 'Harbour', category: 'Nature' };

/** On a slow line, these requests of the page stay without an answer from `begin` on. */
async function holdBack(held: readonly RegExp[]) {
  const waiting: HTTPRequest[] = [];
  let isHolding = false;
  await page.setRequestInterception(true);
  page.on('request', (request) => {
    const isHeld = held.some((address) => address.test(request.url()));
    // What the server has to tell comes over a connection that is there from the start.
    if (isHeld && (isHolding || news.test(request.url()))) waiting.push(request);
    else void request.continue().catch(() => {});
  });
  return {
    begin: () => {
      isHolding = true;
    },
    end: () => {
      isHolding = false;
      held = [];
      for (const request of waiting.splice(0)) void request.continue().catch(() => {});
    },
  };
}

/** The page reads its list anew now and then. Between choice and press that takes the choice away, and nothing is shown. */
const ONCE_MORE = { retry: 1 };

const PRESSES = {
  Delete: {
    ask: (_signal?: AbortSignal) => page.keyboard.press('Delete'),
    confirm: 'Delete',
    route: '/api/files/delete',
  },
  Submit: {
    ask: (signal?: AbortSignal) =>
      page.locator('section[aria-label="AdobeStock"] button::-p-text(1/1)').click({ signal }),
    confirm: 'Submit',
    route: '/api/jobs',
  },
};

it.each(
  (['Delete', 'Submit'] as const).flatMap((action) => [
    { action, when: 'a choice', slow: 'nothing', held: [] },
    { action, when: 'a choice', slow: 'the news', held: [news] },
    { action, when: 'a choice', slow: 'the list', held: [list] },
    { action, when: 'a choice', slow: 'news and list', held: [news, list] },
    { action, when: 'the question', slow: 'the news', held: [news] },
    { action, when: 'the question', slow: 'news and list', held: [news, list] },
  ]),
)(
  '$action reaches no photo that has taken the name after $when, with $slow held back',
  ONCE_MORE,
  async (row) => {
    const { ask, confirm, route } = PRESSES[row.action];
    const { adobe } = await withStandIns('adobe');
    for (const name of NAMES) await askServer('PUT', '/api/metadata', { path: local(name), ...ready });
    const line = await holdBack(row.held);
    await openShoot(page);
    await page.locator('::-p-aria([name="Operate"][role="tab"])').click();
    await select(page, 'b.jpg');
    if (row.when === 'the question') {
      await ask();
      await page.locator(`.dialog button::-p-text(${confirm})`).wait();
    }
    line.begin();
    const renames = ['a.jpg', 'b.jpg', 'c.jpg', 'a.jpg'].flatMap((newName, at, names) =>
      at === 0 ? [] : [{ oldPath: local(names[at - 1]!), newName }],
    );
    await askServer('POST', '/api/files/rename', { renames });
    // Looked for from the start: the notice goes after a few seconds, and a click may take as long.
    const refusal = page.waitForSelector(
      '::-p-text(b.jpg was renamed, moved or deleted a moment ago. Choose it again.)',
    );
    // It is waited for below, unless the press fails before.
    refusal.catch(() => {});
    if (row.when === 'a choice') await ask(AbortSignal.timeout(20_000));
    // Nothing is asked about a photo that is not submitted.
    if (row.action === 'Delete' || row.when === 'the question')
      await page.locator(`.dialog button::-p-text(${confirm})`).click();
    await refusal;
    expect(NAMES.map((name) => existsSync(local(name)))).toEqual([true, true, true]);
    expect(adobe.entries()).toEqual([]);

    // Chosen again it goes through, also on a page that still hears no news.
    if (row.slow.endsWith('list')) line.end();
    let isAccepted: boolean | undefined;
    page.on('response', (response) => {
      if (response.url().endsWith(route)) isAccepted = response.ok();
    });
    // It is refused once more while the page still shows the old list.
    await vi.waitFor(async () => {
      isAccepted = undefined;
      await select(page, 'c.jpg');
      await select(page, 'b.jpg');
      // A list that is read anew just then takes the choice away.
      const signal = AbortSignal.timeout(20_000);
      await ask(signal);
      await page.locator(`.dialog button::-p-text(${confirm})`).click({ signal });
      await vi.waitFor(() => expect(isAccepted).toBeDefined(), 60_000);
      expect(isAccepted).toBe(true);
    }, 120_000);
  },
);
