import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { setSetting } from '../../server/services/storage/settings';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, press, runPage } from './helpers/page-session';

vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 20, signal) };
});

// Each test starts Chrome several times.
vi.setConfig({ testTimeout: 300_000 });

runPage();

const CARD = 'section[aria-label="Depositphotos"]';
const says = (area: string, text: string) =>
  expect
    .poll(() => page.$$eval(area, (all) => all.map(({ textContent }) => textContent).join()), {
      timeout: 60_000,
    })
    .toContain(text);

async function openShoot(names: string[]): Promise<string> {
  const folder = join(library, 'Shoot');
  mkdirSync(folder);
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  for (const name of names) {
    const path = join(folder, name);
    await sharp({ create: { width: 900, height: 600, channels: 3, background: 'teal' } }).toFile(path);
    await askServer('PUT', '/api/metadata', { path, description: `All about ${name}`, keywords: ['alps'] });
  }
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await page.locator(`[data-folder-path="${folder}"]`).click();
  await element('tab', 'Operate').click();
  return folder;
}

it('logs in, uploads and applies from the card, and finds the run again after a reload', async () => {
  const { depositphotos: agency } = await withStandIns('depositphotos');
  agency.state.plays.userLogsIn = true;
  agency.ftp.faults.store['a.jpg'] = ['hold'];
  agency.add('c.jpg');
  await openShoot(['a.jpg', 'b.jpg', 'c.jpg']);

  await page.locator(`${CARD} ::-p-text(Upload and apply CSV)`).click();
  await press('Upload');
  await says('[data-sonner-toast]', 'the run carries on once you are logged in');
  await expect.poll(() => agency.ftp.seen('held'), { timeout: 60_000 }).toHaveLength(1);
  await page.reload();
  await element('tab', 'Operate').click();
  await says(CARD, 'Uploading 2 of 2');
  agency.ftp.release();
  await says(CARD, '2 of 3 on Depositphotos · metadata applied to 2');
  expect(await page.$('[data-sonner-toast] ::-p-text(Log in to Depositphotos)')).toBeNull();
  expect(agency.item('a.jpg')).toMatchObject({ description: 'All about a.jpg', keywords: ['alps'] });
});

it('sends through the website, stops in the wait, and fills the files with Apply CSV', async () => {
  const { depositphotos: agency, signIn, chrome } = await withStandIns('depositphotos');
  await signIn();
  setSetting('depositphotosPortalUpload', 'true');
  setSetting('depositphotos_ftp_pass', '');
  agency.state.delays.hiddenReads = Infinity;
  const folder = await openShoot(['a.jpg', 'b.jpg']);
  async function choose(item: string) {
    await press('Choose Depositphotos action');
    await page.locator(`[role="menu"] [role^="menuitem"]::-p-text(${item})`).click();
  }

  await page.locator(`${CARD} ::-p-text(Upload and apply CSV)`).click();
  await press('Upload');
  await says(CARD, 'Waiting for Depositphotos to process 2 files');
  await choose('Stop');
  await says(CARD, 'Stopped · 2 files sent');
  expect(chrome?.running()).toEqual([]);

  for (const item of agency.state.items) item.hiddenReads = 0;
  await page.locator(`[data-file-path="${join(folder, 'a.jpg')}"]`).click();
  await element('tab', 'Operate').click();
  await choose('Apply CSV');
  await page.locator(`${CARD} button ::-p-text(Apply CSV)`).click();
  await says(CARD, 'Metadata applied and checked · 1 file');
  expect(agency.state.items).toHaveLength(2);
  expect(agency.item('a.jpg')).toMatchObject({ via: 'website', description: 'All about a.jpg' });
  expect(agency.item('b.jpg')).toMatchObject({ via: 'website', description: '' });
});
