import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { getExifTool } from '../../server/services/media/exiftool-client';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, runPage, shows } from './page-session';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

runPage();

const until = (check: () => unknown) => vi.waitFor(check, { timeout: 90_000, interval: 200 });
const local = (name: string) => join(library, 'Shoot', name);
const selected = () =>
  page.$$eval('[data-filepath][aria-pressed="true"]', (tiles) =>
    tiles.map((tile) => tile.getAttribute('aria-label')),
  );

/** Where it lies, once it lies still. */
async function middleOf(role: string, name: string): Promise<[x: number, y: number]> {
  const found = await element(role, name).waitHandle();
  await page.waitForFunction(
    'document.getAnimations().every((one) => one.playState !== "running" || one.effect.getTiming().iterations > 1)',
  );
  const { x, y, width, height } = (await found.boundingBox())!;
  return [x + width / 2, y + height / 2];
}

const tap = async (name: string, role = 'button') => page.touchscreen.tap(...(await middleOf(role, name)));

async function swipeUp([x, y]: [number, number], travel: number): Promise<void> {
  await page.touchscreen.touchStart(x, y);
  for (const part of [0.5, 1]) await page.touchscreen.touchMove(x, y - travel * part);
  await page.touchscreen.touchEnd();
}

it('a shoot is looked through, selected, described and sent off with a finger', async () => {
  const { shutterstock, model, signIn } = await withStandIns('shutterstock', 'model');
  await signIn();
  mkdirSync(join(library, 'Shoot'));
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const picture = sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal', noise } });
  for (const path of [...['a.jpg', 'b.jpg', 'c.jpg'].map(local), join(library, 'd.jpg')])
    await picture.toFile(path);
  await page.setViewport({ width: 390, height: 844, isMobile: true, hasTouch: true });
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  const settings = { aiProvider: 'api', aiApiUrl: model.apiUrl, aiApiKey: 'key', readyMinKeywords: '5' };
  for (const [key, value] of Object.entries(settings))
    await askServer('PUT', `/api/settings/${key}`, { value });
  await askServer('PUT', '/api/folder-data', { path: join(library, 'Shoot'), category: 'Nature' });
  await page.reload();
  await page.locator('main button:has(.lucide-folder)').click();
  await tap('Shoot');

  const [chooser] = await Promise.all([page.waitForFileChooser(), tap('import')]);
  expect(await page.$eval('input[type=file]', ({ accept }) => accept)).not.toMatch(/heic|gif|\*/);
  await chooser.accept([join(library, 'd.jpg')]);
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

  await tap('AI (2)');
  await shows(selected, []);
  for (const name of ['a.jpg', 'b.jpg']) {
    await until(async () =>
      expect((await getExifTool().read(local(name))).Title).toBe('Golden harbour at sunset'),
    );
  }
  expect(model.chats()).toHaveLength(2);

  await page.waitForSelector('[data-filepath] .lucide-sparkles', { hidden: true });
  await page.touchscreen.touchStart(...(await middleOf('button', 'a.jpg')));
  await shows(selected, ['a.jpg']);
  await page.touchscreen.touchEnd();
  await swipeUp(await middleOf('listbox', 'Agency to submit to'), 60);
  await tap('Submit to Shutter (1/1)', 'option');
  await element('alertdialog', 'Submit 1 of 1 selected file(s) to Shutterstock?').wait();
  await tap('Submit');
  await element('dialog', 'Processing').wait();
  await until(() => expect(shutterstock.names('pending')).toEqual(['a.jpg']));
}, 240_000);
