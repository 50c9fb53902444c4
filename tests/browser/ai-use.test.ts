import { copyFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isBatchActive } from '../../server/ai/core/batch-state';
import { getExifTool } from '../../server/services/media/exiftool-client';
import { FFMPEG_BIN, spawnPromise } from '../../server/services/media/ffmpeg';
import { STOCK_REPLY, startModelServer } from '../stand-ins/models/model-server';
import { address, askServer, element, library, page, press, runPage } from './helpers/page-session';

runPage();

const TITLE = 'Golden harbour at sunset';
const until = (check: () => unknown) => vi.waitFor(check, { timeout: 90_000, interval: 100 });
const pageSays = (text: string) =>
  until(async () =>
    expect(String(await page.evaluate('document.body.innerText')).replace(/\s+/g, ' ')).toContain(text),
  );
const titleIn = async (path: string) => (await getExifTool().read(path)).Title;
const openTab = (name: string) => page.locator(`[role="tab"]::-p-text(${name})`).click();

async function makePhoto(path: string, hue = 0): Promise<string> {
  const background = `hsl(${hue}, 50%, 50%)`;
  await sharp({ create: { width: 300, height: 200, channels: 3, background } }).toFile(path);
  return path;
}

test('a shoot is described, stopped and finished; a photo is talked about; Auto takes a new one', async () => {
  const [shoot, inbox, personal] = [join(library, 'Shoot'), join(library, 'Inbox'), join(library, 'Private')];
  for (const folder of [shoot, inbox, personal]) mkdirSync(folder);
  const files = await Promise.all(
    Array.from({ length: 60 }, (_, at) => makePhoto(join(shoot, `photo-${at}.jpg`), at * 6)),
  );
  const clip = join(shoot, 'clip.mp4');
  const source = ['-f', 'lavfi', '-i', 'testsrc=d=6:s=320x240:r=25'];
  await spawnPromise(FFMPEG_BIN, [...source, '-pix_fmt', 'yuv420p', clip]);

  const model = await startModelServer();
  onTestFinished(() => model.close());
  let release = () => {};
  const holdReplies = (after: number) => {
    const held = new Promise<void>((resolve) => {
      release = resolve;
    });
    model.state.reply = async () => {
      if (model.chats().length > after) await held;
      return STOCK_REPLY;
    };
  };

  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  const settings = { aiProvider: 'api', aiApiUrl: model.apiUrl, aiApiKey: 'key', readyMinKeywords: '5' };
  for (const [key, value] of Object.entries(settings))
    await askServer('PUT', `/api/settings/${key}`, { value });
  await page.reload();
  const row = (folder: string) => `[data-folder-path="${folder}"]`;
  await page.locator(row(library)).click();
  await page.locator(row(shoot)).click();

  // Stopped within the second of three parts.
  holdReplies(30);
  await openTab('Operate');
  await press('Generate metadata (61)');
  await until(() => expect(model.chats()).toHaveLength(31));
  await page.locator('::-p-aria([role="tabpanel"]) [role="tab"][id$="-ai"]').click();
  await pageSays(TITLE);
  await press('Stop All');
  await pageSays('Generate metadata (31)');
  // The page may say so first. A reply that came before the stop would describe one file more.
  await until(() => expect(isBatchActive()).toBe(false));
  release();
  await press('Generate metadata (31)');
  // The texts of a clip stay in the library.
  await pageSays('61 ready');
  // One at a time: these reads stand in the same queue as the writes that they wait for.
  for (const file of files) await until(async () => expect(await titleIn(file), file).toBe(TITLE));
  expect(model.chats()).toHaveLength(62);
  await pageSays('Done');

  // What was typed is stored before the AI starts, and the fields wait for its result.
  await page.locator('[role="gridcell"][data-file-path$=".jpg"]').click();
  await openTab('metadata');
  const title = 'textarea[placeholder="Enter title..."]';
  await page.locator(title).click({ count: 3 });
  await page.keyboard.type('By hand');
  holdReplies(62);
  await press('AI generate');
  await pageSays('AI is writing this file.');
  const field = () => page.$eval(title, ({ value, disabled }) => ({ value, disabled }));
  expect(await field()).toEqual({ value: 'By hand', disabled: true });
  release();
  await until(async () => expect(await field()).toEqual({ value: TITLE, disabled: false }));

  await page.locator('[role="gridcell"][data-file-path$=".jpg"]').click({ button: 'right' });
  await element('menuitem', 'Generate AI with Hints').click();
  await element('textbox', 'AI Hints').fill('lighthouse');
  await press('Generate');
  await until(() => expect(JSON.stringify(model.chats().at(-1)?.body)).toContain('lighthouse'));
  await until(async () => expect((await field()).disabled).toBe(false));

  model.state.reply = 'A calm harbour.';
  await openTab('Details');
  await element('textbox', 'Ask about this image...').fill('What is this?');
  await page.keyboard.press('Enter');
  await pageSays('A calm harbour.');
  expect(JSON.stringify(model.chats().at(-1)?.body)).toContain('data:image/jpeg');

  holdReplies(model.chats().length);
  await page.locator(`${row(library)} [aria-label="Add to watch list"]`).click();
  await page.locator(`${row(personal)} [aria-label="Remove from watch list"]`).click();
  await openTab('Operate');
  await press('Auto');
  await pageSays('Auto · Log');
  // While photos come, somebody may be about to press a button in the overview.
  await page.locator('::-p-aria([role="tabpanel"]) [role="tab"][id$="-all"]').click();
  await page.evaluate(`tops = new Set();
    (function look() {
      const cards = document.querySelectorAll('[aria-label="ShutterStock"], [aria-label="Pond5"]');
      tops.add([...cards].map((card) => card.getBoundingClientRect().top).join());
      requestAnimationFrame(look);
    })()`);
  const original = await makePhoto(join(library, '.new.jpg'));
  for (const folder of [personal, inbox]) copyFileSync(original, join(folder, 'new.jpg'));
  await pageSays('Processing 0/1');
  release();
  await until(async () => expect(await titleIn(join(inbox, 'new.jpg'))).toBe(TITLE));
  await page.waitForSelector(`${row(inbox)}[aria-selected="true"]`);
  await page.waitForSelector('.tile-mark-good');
  await pageSays('Processed 1 file');
  expect(await page.evaluate('[...tops]')).toEqual([expect.stringMatching(/\d,\d/)]);
  await page.locator('::-p-aria([role="tabpanel"]) [role="tab"][id$="-ai"]').click();
  await press('Stop Auto');
  await element('button', 'Auto').wait();
  expect(await titleIn(join(personal, 'new.jpg'))).toBeUndefined();
}, 600_000);
