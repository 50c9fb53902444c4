import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, onTestFinished, vi } from 'vitest';
import { setSetting } from '../../server/services/storage/settings';
import { closeAllBrowsers } from '../../server/submission/browser/chrome/process';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, press, runPage } from './helpers/page-session';

vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return (await import('./helpers/hurried-page')).hurriedWaits(waits, (ms, signal) =>
    waits.sleep(ms / 50, signal),
  );
});

// Chrome starts several times.
vi.setConfig({ testTimeout: 300_000 });

runPage();

const CARD = 'section[aria-label="Pond5"]';
const click = (label: string) => page.locator(`${CARD} button::-p-text(${label})`).click();
const says = (area: string, text: string) =>
  expect
    .poll(() => page.$$eval(area, (all) => all.map(({ textContent }) => textContent).join()), {
      timeout: 60_000,
    })
    .toContain(text);

async function choose(item: string) {
  await press('Choose Pond5 action');
  await page.locator(`[role="menu"] [role^="menuitem"]::-p-text(${item})`).click();
}

it('signs in, uploads, stops, applies through a security check and selects what is ready, all from the card', async () => {
  const { pond5, chrome } = await withStandIns('pond5');
  onTestFinished(closeAllBrowsers);
  setSetting('submission_headless', '0');
  pond5.state.delays.hiddenReads = Infinity;
  pond5.addDescribed('ready.mp4');
  const folder = join(library, 'Shoot');
  const path = join(folder, 'My pier.jpg');
  mkdirSync(folder);
  await sharp({ create: { width: 900, height: 600, channels: 3, background: 'teal' } }).toFile(path);
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await askServer('PUT', '/api/metadata', { path, title: 'A pier', keywords: ['sea'] });
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await page.locator(`[data-folder-path="${folder}"]`).click();
  await element('tab', 'Operate').click();

  await click('Upload and apply CSV');
  await press('Upload');
  await says(CARD, 'Please log in to Pond5');
  pond5.user.click('#login');
  await says(CARD, 'Still waiting for Pond5 to process 1 clip(s)');
  await choose('Stop');
  // Beside the offer to select what was not sent.
  await says(CARD, 'Select 1 filePond5 run stopped. 1 file(s) sent (Apply CSV adds missing texts');
  expect(chrome?.running()).toEqual([]);

  for (const clip of pond5.state.clips) clip.hiddenReads = 0;
  pond5.state.plays.challenge = { at: 'apply-result' };
  await page.locator(`[data-file-path="${path}"]`).click();
  await choose('Apply CSV');
  await click('Apply CSV');
  await says(CARD, 'Pond5 security check');
  pond5.user.click('#solve');
  await says(CARD, 'applied metadata to 1 clip(s).');
  expect(pond5.clip('My pier.jpg')).toMatchObject({ title: 'A pier' });

  await choose('Select ready files');
  await click('Select ready files');
  await says(CARD, 'Selected 1 ready clip(s), skipped 1 incomplete.');
  await click('Select ready files');
  await says('[data-sonner-toast]', 'Select ready files is still open');
});
