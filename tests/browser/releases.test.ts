import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Page } from 'puppeteer-core';
import sharp from 'sharp';
import { afterAll, expect, it, vi } from 'vitest';
import { findChrome } from '../../server/lib/chrome';
import { startDisplay } from '../stand-ins/display';
import { standInEnvironment } from '../stand-ins/resolver';
import { steady } from './helpers/steady-page';

// In the program's own window: only its shell can write a release.

const home = mkdtempSync(join(tmpdir(), 'corvalo-releases-'));
const shoot = join(home, 'Shoot');
const photos = Array.from({ length: 20 }, (_, at) => join(shoot, `photo-${at + 10}.jpg`));
const newest = photos.at(-1)!;
const started: ChildProcess[] = [];
let page: Page;

afterAll(async () => {
  for (const program of started.reverse()) {
    if (program.exitCode === null && program.kill()) await once(program, 'exit');
  }
  await rm(home, { recursive: true, force: true, maxRetries: 5 });
});

it.skipIf(process.platform !== 'linux')(
  'takes a model from the first entry to twenty photos, and keeps them tied through a rename',
  { timeout: 240_000 },
  async () => {
    mkdirSync(shoot);
    for (const file of [...photos, join(home, 'portrait.jpg'), join(home, 'scan.JPEG')]) {
      await sharp({ create: { width: 400, height: 300, channels: 3, background: 'teal' } }).toFile(file);
    }
    await openWindow();
    await ask('POST', '/api/workspaces', { path: shoot });
    await page.reload();
    await page.locator(`[data-folder-path="${shoot}"]`).click();
    await switchToDeveloperMode();

    await click('Model releases');
    await click('Add your first model');
    await fill('Full legal name', '陳美玲');
    await fill('Date of birth', '1994-03-08');
    await (await page.waitForSelector('input[accept="image/*"]:not([multiple])'))!.uploadFile(
      join(home, 'portrait.jpg'),
    );
    await click('Use this');
    await named('Replace profile image').wait();

    await click('Set your details…');
    await fill('Full legal name', 'Robin O’Neill');
    await fill('Contact email', 'robin@example.com');
    await sign();
    await click('Save');
    await dialogsAreGone();

    for (const format of ['PDF', 'JPG']) {
      await click('Generate release');
      await fill('Shoot date', '2026-06-05');
      await page.locator(`::-p-aria([name="${format}"][role="radio"])`).click();
      await says('Not signed yet');
      await sign();
      await click('Preview');
      await click('Save 1 file');
      await dialogsAreGone();
      await says('1 release generated.');
    }

    await click('Import existing release');
    await (await page.waitForSelector('input[aria-label="Release document"]'))!.uploadFile(
      join(home, 'scan.JPEG'),
    );
    await fill('Purpose / description', 'Portrait');
    await fill('Shoot date', '2026-06-05');
    await page.locator('::-p-text(No — a standard release)').click();
    await click('Import');
    await says('This file already exists');
    await fill('Purpose / description', 'Harbour');
    await click('Import');
    await dialogsAreGone();

    const [pdf, picture, scan] = [
      'Portrait-20260605.pdf',
      'Portrait-20260605.jpg',
      'Harbour-20260605.jpg',
    ].map((name) => `陳美玲-${name}`) as [string, string, string];
    const folder = join(home, 'corvalo/releases/陳美玲');
    expect(
      readdirSync(folder)
        .filter((name) => name.includes('2026'))
        .sort(),
    ).toEqual([scan, picture, pdf]);
    expect(readFileSync(join(folder, pdf), 'latin1').match(/\/Type \/Page\b/g)).toHaveLength(1);
    expect(await sharp(join(folder, picture)).metadata()).toMatchObject({ width: 2382, height: 3369 });

    await click('Workspace');
    await page.locator(`[data-file-path="${newest}"]`).click();
    await page.locator('[role="tab"][id$="metadata"]').click();
    await chooseRelease(pdf);
    await vi.waitFor(async () => expect(await releasesOf(newest)).toEqual([`陳美玲/${pdf}`]));

    // The photo stays in its editor meanwhile, whose next save must not bring the old path back.
    await click('Manage release');
    await page.keyboard.press('Delete');
    await fill('Full legal name', '陳美鈴');
    await page.keyboard.press('Enter');
    await page.locator('[aria-label="Remove 陳美鈴"]').wait();
    await page.locator('::-p-text(Illustration)').click();
    await vi.waitFor(async () => {
      expect(await metadataOf(newest)).toMatchObject({
        illustration: true,
        gettyReleaseDocs: [`陳美鈴/${pdf}`],
      });
    });

    await click('Workspace');
    await page.locator(`[data-file-path="${newest}"]`).click();
    await withControl(() => page.keyboard.press('a'));
    await click('Edit metadata for these 20 files');
    await chooseRelease(scan);
    await renameFromEditor('陳美琳');
    await click('Save');
    await allHave(`陳美琳/${scan}`);

    // This time the old path stands in the files' records, and the choice is made after the rename.
    await click('Workspace');
    await click('Edit metadata for these 20 files');
    await renameFromEditor('Mei Chan');
    await click('Show Manage release options');
    await page.locator(`[title$="${pdf}"] [role="checkbox"]`).click();
    await click('Save');
    await allHave(`MeiChan/${scan}`, `MeiChan/${pdf}`);

    const moved = join(home, 'corvalo/releases/MeiChan');
    // It says so for a moment only: the page itself must look, and from before the click.
    await Promise.all([
      page.waitForFunction(`document.body.textContent.includes('Copied')`),
      click('Copy path'),
    ]);
    await click('Open');
    await vi.waitFor(() => expect(readFileSync(join(home, 'opened'), 'utf8')).toBe(`${moved}\n`), 60_000);

    for (const way of ['paste', 'drop'] as const) {
      await click('Remove');
      await named('Add profile image').wait();
      await bringPortrait(way);
      await click('Use this');
      await dialogsAreGone();
      await named('Replace profile image').wait();
    }

    await click('Delete');
    await click('Delete record');
    await says('No models yet.');
    expect(readdirSync(moved).sort()).toEqual(['profile.png', scan, picture, pdf]);
  },
);

async function openWindow(): Promise<void> {
  const display = await startDisplay();
  const chrome = join(home, 'chrome');
  // The window can be looked into; the hidden browsers that render are left as they are.
  const script = `case "$*" in *window-profile*) set -- --remote-debugging-port=0 "$@";; esac\nexec "${findChrome()}" "$@"`;
  writeFileSync(chrome, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  writeFileSync(join(home, 'xdg-open'), `#!/bin/sh\necho "$1" > "${home}/opened"\n`, { mode: 0o755 });
  // No agency can be reached: the pickers ask for their lists.
  const env = {
    ...process.env,
    ...(await standInEnvironment({})),
    HOME: home,
    PATH: `${home}:${process.env.PATH}`,
    CVO_CHROME: chrome,
    DISPLAY: display.name,
  };
  started.push(display.program, spawn(process.execPath, ['tools/start.mjs'], { env, stdio: 'ignore' }));
  const find = async () => {
    const [port, path] = readFileSync(join(home, 'corvalo/window-profile/DevToolsActivePort'), 'utf8').split(
      '\n',
    );
    const browser = await puppeteer.connect({
      browserWSEndpoint: `ws://127.0.0.1:${port}${path}`,
      defaultViewport: null,
    });
    const found = (await browser.pages()).find((candidate) =>
      candidate.url().startsWith('https://localhost:'),
    );
    if (await found?.evaluate('!!window.root?.childElementCount')) return found!;
    await browser.disconnect();
    throw new Error('The page is not there yet');
  };
  // A Chrome that hangs at its start is started again after a minute.
  page = steady(await vi.waitFor(find, { timeout: 150_000, interval: 300 }));
  await page.setViewport({ width: 1400, height: 900 });
}

const named = (name: string, role = 'button') => page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
const click = (name: string) => named(name).click();
const says = (text: string) => page.locator(`::-p-text(${text})`).wait();
const dialogsAreGone = () => page.waitForSelector('[role="dialog"]', { hidden: true });

async function fill(label: string, text: string): Promise<void> {
  const within = (await page.$('[role="dialog"]')) ? '[role="dialog"] ' : '';
  const field = await page.locator(`${within}input[aria-label="${label}"]`).waitHandle();
  await field.focus();
  if (/^Shoot date/.test(label)) return page.keyboard.type(text.replace(/(\d+)-(\d+)-(\d+)/, '$2$3$1'));
  await withControl(() => page.keyboard.press('a'));
  await page.keyboard.sendCharacter(text);
}

async function withControl(action: () => Promise<unknown>): Promise<void> {
  await page.keyboard.down('Control');
  await action();
  await page.keyboard.up('Control');
}

async function switchToDeveloperMode(): Promise<void> {
  await page.waitForSelector('img[alt="CVO"]');
  await page.evaluate(`for (let n = 0; n < 5; n++) {
    document.querySelector('img[alt="CVO"]').dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true }));
  }`);
}

async function sign(): Promise<void> {
  const pad = page.locator('canvas[aria-label="Signature"]');
  await pad.hover();
  const { x, y } = (await (await pad.waitHandle()).boundingBox())!;
  await page.mouse.move(x + 80, y + 75);
  await page.mouse.down();
  for (let step = 0; step < 30; step++) {
    await page.mouse.move(x + 60 + step * 12 + 20 * Math.cos(step), y + 75 + (45 - step) * Math.sin(step));
  }
  await page.mouse.up();
}

async function chooseRelease(fileName: string): Promise<void> {
  const box = named('Attach Model Release:', 'checkbox');
  await box.click();
  type Placed = { getBoundingClientRect(): { top: number } };
  const distance = async () =>
    page.evaluate(
      (row, options) =>
        (options as unknown as Placed).getBoundingClientRect().top -
        (row as unknown as Placed).getBoundingClientRect().top,
      await box.waitHandle(),
      await named('Show Manage release options').waitHandle(),
    );
  const before = await distance();
  // The agencies' lists stand between, and it takes them seconds to fail. The user may be aiming already.
  await page.waitForFunction(
    `document.querySelectorAll('[aria-label^="Refresh Manage"]:enabled').length === 3`,
  );
  expect(await distance()).toBe(before);
  await failureCanBeReadByKeyboard();
  await click('Show Manage release options');
  await page.locator(`[title$="${fileName}"] [role="checkbox"]`).click();
}

async function failureCanBeReadByKeyboard(): Promise<void> {
  const text = (await page.waitForSelector('[role="status"] summary'))!;
  const isCut = () => text.evaluate(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth);
  expect(await isCut()).toBe(true);
  await text.press('Enter');
  expect(await isCut()).toBe(false);
}

async function renameFromEditor(name: string): Promise<void> {
  await click('Manage release');
  await fill('Full legal name', name);
  await page.keyboard.press('Enter');
  await page.locator(`[aria-label="Remove ${name}"]`).wait();
}

function allHave(...documents: string[]): Promise<void> {
  return vi.waitFor(async () => {
    for (const photo of photos) expect(await releasesOf(photo)).toEqual(documents);
  }, 60_000);
}

async function bringPortrait(way: 'paste' | 'drop'): Promise<void> {
  const png = (await sharp(join(home, 'portrait.jpg')).png().toBuffer()).toString('base64');
  const file = `new File([Uint8Array.from(atob('${png}'), (c) => c.charCodeAt(0))], 'a.png', { type: 'image/png' })`;
  if (way === 'paste') {
    await page.evaluate(`navigator.clipboard.write([new ClipboardItem({ 'image/png': ${file} })])`);
    return click('Paste');
  }
  await page.evaluate(`{
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(${file});
    const drop = new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true });
    document.querySelector('[aria-label="Add profile image"]').dispatchEvent(drop);
  }`);
}

function ask(method: string, path: string, body?: object): Promise<unknown> {
  const init = { method, headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) };
  return page.evaluate(async (path, init) => (await fetch(path, init)).json(), path, init);
}

const metadataOf = (path: string) => ask('GET', `/api/metadata?path=${encodeURIComponent(path)}`);
const releasesOf = async (path: string) =>
  ((await metadataOf(path)) as { gettyReleaseDocs: string[] }).gettyReleaseDocs;
