import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sleep } from '../../common/within';
import { FFMPEG_BIN, spawnPromise } from '../../server/services/media/ffmpeg';
import { LOGIN } from '../stand-ins/transfer/file-server';
import { withStandIns } from '../with-stand-ins';
import {
  address,
  askServer,
  element,
  library,
  openSettings,
  page,
  press,
  runPage,
  shows,
} from './helpers/page-session';

/** Dreamstime's waits between two listings would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 20, signal) };
});

runPage();

const FILES = ['a.jpg', 'b.jpg', 'c.jpg', 'clip.mp4'];
const local = (name: string) => join(library, 'Shoot', name);

beforeEach(async () => {
  mkdirSync(join(library, 'Shoot'));
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  for (const name of FILES.slice(0, 3)) {
    await sharp({ create: { width: 900, height: 600, channels: 3, background: 'teal', noise } }).toFile(
      local(name),
    );
  }
  await spawnPromise(FFMPEG_BIN, [
    '-f',
    'lavfi',
    '-i',
    'testsrc=s=160x90:d=6',
    '-pix_fmt',
    'yuv420p',
    local('clip.mp4'),
  ]);
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  for (const name of FILES) {
    const texts = { title: `Title of ${name}`, description: `All about ${name}`, keywords: ['alps', 'snow'] };
    await askServer('PUT', '/api/metadata', { path: local(name), ...texts });
  }
});

afterEach(() => askServer('POST', '/api/db/orphan-purge', { prefixes: [library] }));

async function openOperate(): Promise<void> {
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await page.locator(`[data-folder-path="${join(library, 'Shoot')}"]`).click();
  await element('tab', 'Operate').click();
}

const card = (name: string) => `section[aria-label="${name}"]`;
const pressIn = (area: string, name: string) =>
  page.locator(`${area} ::-p-aria([name="${name}"][role="button"])`).click();
const says = (area: string, text: string) =>
  shows(
    () => page.$$eval(area, (all) => all.map(({ textContent }) => textContent).join()),
    expect.stringContaining(text),
  );
const DIALOG = '.dialog';
const TOAST = '[data-sonner-toast]';

async function stop(name: string): Promise<void> {
  await press(`Choose ${name} action`);
  await element('menuitem', 'Stop').click();
}

it('exports the selection in all ten formats', async () => {
  await openOperate();
  await press('Choose agencies');
  await page.waitForSelector('[role=menuitemcheckbox]');
  for (const item of await page.$$('[role=menuitemcheckbox][aria-checked=false]')) await item.click();
  await page.keyboard.press('Escape');
  await pressIn(card('Dreamstime'), 'Select 4 files');
  await press('Export CSV (4)');
  await says(TOAST, 'Exported 12 CSVs');
  expect(readdirSync(join(library, 'Shoot')).filter((name) => name.endsWith('.csv'))).toHaveLength(12);
  expect(readFileSync(local('Shoot_adobe.csv'), 'utf8')).toContain('a.jpg');
});

it('exports from the toolbar, marks by hand, and applies the CSV alone', async () => {
  const { dreamstime } = await withStandIns('dreamstime');
  dreamstime.uploads.set('a.jpg', { bytes: Buffer.alloc(0) });
  await openOperate();
  await page.locator(`[data-file-path="${local('a.jpg')}"]`).click();
  await page.locator('[role=toolbar] button[aria-label^="Export"]').click();
  await says(TOAST, 'Shoot_pond5.csv');
  expect(readFileSync(local('Shoot_pond5.csv'), 'utf8').trim().split('\n')).toHaveLength(2);

  await page.locator(`[data-file-path="${local('a.jpg')}"]`).click({ button: 'right' });
  await page.locator('[role=menuitem]::-p-text(MS Status)').click();
  await element('menuitem', 'Dreamstime').click();
  await element('menuitem', 'Mark as Uploaded').click();
  await press('Confirm');
  await says(card('Dreamstime'), '(0/1)');

  await press('Choose Dreamstime action');
  await page.locator('[role=menuitemradio]::-p-text(Apply CSV)').click();
  await pressIn(card('Dreamstime'), 'Apply CSV');
  await page.waitForSelector(`${card('Dreamstime')} [role=status]`, { timeout: 60_000 });
  await says(card('Dreamstime'), 'CSV sent · check Uploads');
  expect(dreamstime.uploads.get('a.jpg')?.row?.['Image Name']).toBe('Title of a.jpg');
  expect(dreamstime.seen('stored')).toEqual([expect.stringMatching(/\.csv$/)]);
});

it.each(['ftp', 'ftps', 'sftp'] as const)(
  'sets up a server of %s, uploads, stops and sends the rest',
  async (protocol) => {
    const server = (await withStandIns(protocol))[protocol];
    mkdirSync(join(server.root, 'incoming'));
    const remote = (name: string) => join(server.root, 'incoming', name);
    await openOperate();

    const openFtpSettings = async () => {
      await openSettings();
      await page.keyboard.down('Control');
      for (let clicks = 0; clicks < 5; clicks++) await pressIn(DIALOG, 'Settings');
      await page.keyboard.up('Control');
      await pressIn(DIALOG, 'FTP');
    };
    const save = async () => {
      await press('Save Credentials');
      // The next button comes up in its place, and takes no rest of a double click.
      await sleep(500);
    };
    await openFtpSettings();
    await press('Add destination');
    await element('radio', protocol.toUpperCase()).click();
    const typed = { name: 'Studio', host: `${protocol}.stand-in.test`, ...LOGIN, password: 'wrong' };
    for (const [field, text] of Object.entries(typed)) await page.locator(`input[name=${field}]`).fill(text);
    await save();
    await says(DIALOG, 'Edit Studio');
    await press('Test connection');
    await says('[role=alert]', 'refused');
    await page.type('input[name=password]', LOGIN.password);
    await save();
    await press('Test connection');
    await page.waitForSelector('[data-test=ok]');
    if (protocol === 'sftp') {
      Object.assign(server.faults, { otherHostKey: true });
      await press('Test connection');
      await says('[role=alert]', 'save this destination again');
      await save();
      await page.waitForSelector('[data-test=idle]');
      await press('Test connection');
      await page.waitForSelector('[data-test=ok]');
    }
    await page.keyboard.press('Escape');

    server.faults.store['c.jpg'] = ['hold'];
    await pressIn(card('Studio'), 'Upload (4)');
    await pressIn(DIALOG, 'incoming');
    await says(DIALOG, '4 files → /incoming');
    await pressIn(DIALOG, 'Upload');
    await says(card('Studio'), 'Upload (1)');
    await shows(async () => server.seen('held').length, 1);
    await stop('Studio');
    await says(card('Studio'), '3 of 4 sent to /incoming · stopped');
    server.release();
    expect(existsSync(remote('c.jpg'))).toBe(false);

    await pressIn(card('Studio'), 'Upload (1)');
    await element('checkbox', 'Also upload a CSV').click();
    await element('combobox', 'CSV format').click();
    await element('option', '123RF format').click();
    await says(DIALOG, '1 file + CSV → /incoming');
    await says(DIALOG, 'Left out: 3 already sent to Studio');
    await pressIn(DIALOG, 'Upload');
    await says(card('Studio'), '1 file + CSV sent to /incoming');
    for (const name of FILES) expect(readFileSync(remote(name)).equals(readFileSync(local(name)))).toBe(true);

    await page.locator(`[data-file-path="${local('a.jpg')}"]`).click({ button: 'right' });
    await page.locator('[role=menuitem]::-p-text(MS Status)').click();
    await element('menuitem', 'Studio').click();
    await element('menuitem', 'Clear Uploaded').click();
    await page.locator(`${DIALOG} input`).fill('Clear');
    await press('Confirm');
    await says(card('Studio'), 'Upload (1/1)');

    await openFtpSettings();
    await press('Edit Studio');
    await pressIn(DIALOG, 'Delete');
    await says(DIALOG, 'record of the 3 files sent to it');
    await page.locator('[role=alertdialog] input').fill('Confirm Delete');
    await press('Delete destination');
    await page.waitForSelector(card('Studio'), { hidden: true });
  },
);

it('sends photos and a clip to Dreamstime, and finds the run again after a reload', async () => {
  const { dreamstime } = await withStandIns('dreamstime');
  dreamstime.faults.store['b.jpg'] = ['hold'];
  await openOperate();
  await pressIn(card('Dreamstime'), 'Upload and apply CSV (4)');
  await element('radio', 'Editorial').click();
  await pressIn(DIALOG, 'Upload');
  await shows(async () => dreamstime.seen('held').length, 1);

  await page.reload();
  await says(card('Dreamstime'), 'Uploading');
  dreamstime.release();
  await page.waitForSelector(`${card('Dreamstime')} [role=status]`, { timeout: 60_000 });
  await says(card('Dreamstime'), '4 files sent · metadata picked up');
  await says(card('Dreamstime'), 'Nothing to upload');
  expect(dreamstime.complaints).toEqual([]);
  for (const name of FILES) {
    expect(dreamstime.uploads.get(name)?.bytes.equals(readFileSync(local(name)))).toBe(true);
    expect(dreamstime.uploads.get(name)?.row?.Editorial).toBe('1');
  }

  await page.locator(`[data-folder-path="${library}"]`).click({ button: 'right' });
  await element('menuitem', 'MS Status').click();
  await element('menuitem', 'Dreamstime').click();
  await element('menuitem', 'Clear Uploaded').click();
  await says(DIALOG, 'ALL files in this folder and every subfolder');
  await page.locator(`${DIALOG} input`).fill('Clear');
  await press('Confirm');
  await page.locator(`[data-folder-path="${join(library, 'Shoot')}"]`).click();
  await says(card('Dreamstime'), 'Select 4 files');

  dreamstime.faults.store['b.jpg'] = ['hold'];
  await pressIn(card('Dreamstime'), 'Upload and apply CSV (4)');
  await pressIn(DIALOG, 'Upload');
  await shows(async () => dreamstime.seen('held').length, 2);
  await stop('Dreamstime');
  await says(card('Dreamstime'), 'Stopping');
  dreamstime.release();
  await says(card('Dreamstime'), 'sent · stopped');
  expect(await page.$(TOAST)).toBeNull();

  await press('Choose which agencies to show');
  await page.locator('[role=menuitemcheckbox]::-p-text(Dreamstime)').click();
  await page.waitForSelector(card('Dreamstime'), { hidden: true });
});
