import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { FFMPEG_BIN, spawnPromise } from '../../server/services/media/ffmpeg';
import { adobeStoreRead, gettyStoreRead, shutterStoreRead } from '../../server/services/status-controller';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, press, runPage, shows } from './helpers/page-session';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

runPage();

const local = (name: string) => join(library, 'Shoot', name);
const says = (area: string, text: string) =>
  vi.waitFor(async () => expect(await page.$eval(area, ({ textContent }) => textContent)).toContain(text), {
    timeout: 240_000,
    interval: 200,
  });

const NAMES = ['bare.jpg', 'dreamt.jpg', 'loud.mp4', 'plain.jpg', 'ready.jpg', 'short.mp4'];

/** One file of each kind that a submission must treat in its own way. */
async function openShoot(): Promise<void> {
  mkdirSync(join(library, 'Shoot'));
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const picture = sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal', noise } });
  for (const name of NAMES.filter((name) => name.endsWith('.jpg'))) await picture.toFile(local(name));
  const source = (filter: string) => ['-f', 'lavfi', '-i', filter];
  await spawnPromise(FFMPEG_BIN, [...source('testsrc=s=160x90:d=2'), local('short.mp4')]);
  await spawnPromise(FFMPEG_BIN, [
    ...source('testsrc=s=160x90:d=6'),
    ...source('sine=d=6'),
    local('loud.mp4'),
  ]);
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  for (const name of ['ready.jpg', 'loud.mp4', 'short.mp4']) await describeFile(name);
  await describeFile('plain.jpg', { category: '' });
  await describeFile('dreamt.jpg', { aiGenerated: true });
  const settings = { aiProvider: 'api', aiApiKey: 'key', readyMinKeywords: '7', defaultCountry: 'Norway' };
  for (const [key, value] of Object.entries(settings))
    await askServer('PUT', `/api/settings/${key}`, { value });
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await page.locator(`[data-folder-path="${join(library, 'Shoot')}"]`).click();
  // Until it has been read, the bare file counts as ready, and would leave without the AI.
  await page.waitForSelector('.tile-mark-ready.tile-mark-bad');
  await element('tab', 'Operate').click();
}

const describeFile = (name: string, fields?: object) =>
  askServer('PUT', '/api/metadata', {
    path: local(name),
    title: 'Snow on the peaks of the Alps',
    description: 'Fresh snow lies on the peaks of the Alps at sunrise',
    keywords: ['alps', 'snow', 'peak', 'winter', 'sunrise', 'mountain', 'cold', 'sky'],
    category: 'Nature',
    ...fields,
  });

/** The letters of each tile's marks, by the tile's name. */
const marks = () =>
  page.evaluate(`Object.fromEntries([...document.querySelectorAll('.tile')].map((tile) => [
    tile.querySelector('.tile-name').title,
    [...tile.querySelectorAll('.agency-mark')].map((mark) => mark.title.charAt(0)).join(''),
  ]))`);

/** Name and id of each file that is stored as submitted. */
function stored(store: typeof adobeStoreRead | typeof shutterStoreRead | typeof gettyStoreRead): string[] {
  const statuses = store.getStatusForFiles(NAMES.map(local));
  return NAMES.flatMap((name) => {
    const entry = statuses.get(local(name));
    return entry?.status === 'submitted' ? `${name} ${entry.fileId}` : [];
  });
}

it('submits a mixed folder to three agencies at once, and the failed files again from the history', async () => {
  const { adobe, shutterstock, getty, signIn } = await withStandIns(
    'adobe',
    'shutterstock',
    'getty',
    'model',
  );
  await signIn();
  await openShoot();
  await press('Submit to ASG (6)');
  await says('.dialog', 'Shorter than 5sshort.mp4');
  await press('Submit rest');
  await press('Mute & submit');
  await says('.dialog', '2 images missing category');
  await press('Continue');
  await press('Submit all');
  // The file that is described first goes in a run of its own.
  await says('section[aria-label="AdobeStock"]', '5 sent · ✓5 · ✗0');
  await says('section[aria-label="ShutterStock"]', '4 sent · ✓2 · ✗2');
  await says('section[aria-label="Getty / iStock"]', '4 sent · ✓4 · ✗0');
  const leftOver = { 'bare.jpg': 'AG', 'dreamt.jpg': 'A', 'plain.jpg': 'AG', 'short.mp4': '' };
  await shows(marks, { ...leftOver, 'loud.mp4': 'ASG', 'ready.jpg': 'ASG' });
  await page.locator('[title="Filter: SHUTTER none"]').click();
  await shows(marks, leftOver);

  await page.locator('section[aria-label="ShutterStock"] [aria-label="Submission history"]').click();
  await says('article', 'No category set');
  for (const name of ['bare.jpg', 'plain.jpg']) {
    await describeFile(name);
    await page.locator(`article:has([title*="${name}"]) button::-p-text(Re-Submit)`).click();
    await press('Submit');
    await page.waitForSelector(`article [title*="${name}"]`, { hidden: true, timeout: 240_000 });
  }
  await shows(marks, { 'dreamt.jpg': 'A', 'short.mp4': '' });

  // Each portal holds what the library says, once, and nothing else.
  const atAdobe = adobe.entries().map((file) => `${file.originalName} ${file.id}`);
  const atShutterstock = shutterstock.assets().map((file) => `${file.originalFilename} ${file.mediaId}`);
  const atGetty = getty.contributions().map((file) => `${file.name} ${file.masterId}`);
  expect([atAdobe, atShutterstock, atGetty].map((files) => files.toSorted())).toEqual(
    [adobeStoreRead, shutterStoreRead, gettyStoreRead].map(stored),
  );
  const inReview = [adobe.names('review'), shutterstock.names('pending'), getty.names('review')];
  expect(inReview.map(({ length }) => length)).toEqual([5, 4, 4]);
}, 600_000);

it('tells of a run that refused every file before the page could see it under way', async () => {
  await withStandIns('shutterstock');
  await openShoot();
  await page.locator(`[data-file-path="${local('plain.jpg')}"]`).click();
  await page.locator('section[aria-label="ShutterStock"] button::-p-text(1/1)').click();
  await press('Submit');
  await press('Continue');
  await says('section[aria-label="ShutterStock"]', '1 sent · ✓0 · ✗1');
  await says('section[aria-label="ShutterStock"]', 'Files with no categories were not sent');
});
