import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, onTestFinished, vi } from 'vitest';
import { closeAllBrowsers } from '../../server/submission/browser/chrome/process';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, press, runPage } from './page-session';

vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 20, signal) };
});

runPage();

const CARD = 'section[aria-label="Pond5"]';
const click = (label: string) => page.locator(`${CARD} button::-p-text(${label})`).click();
const says = (area: string, text: string) =>
  expect
    .poll(() => page.$$eval(area, (all) => all.map(({ textContent }) => textContent).join()), {
      timeout: 60_000,
    })
    .toContain(text);

it('uploads and applies from the card, selects what is ready, and is refused while that window is open', async () => {
  const { pond5, signIn } = await withStandIns('pond5');
  onTestFinished(closeAllBrowsers);
  await signIn();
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
  await says(CARD, 'applied metadata to 1 clip(s).');
  expect(pond5.clip('My pier.jpg')).toMatchObject({ title: 'A pier' });

  await press('Choose Pond5 action');
  await page.locator('[role="menu"] ::-p-text(Select ready files)').wait();
  await page.locator('[role="menu"] ::-p-text(Select ready files)').click();
  await click('Select ready files');
  await says(CARD, 'Selected 1 ready clip(s), skipped 1 incomplete.');
  await click('Select ready files');
  await says('[data-sonner-toast]', 'Select ready files is still open');
});
