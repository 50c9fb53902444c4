import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { FFMPEG_BIN, spawnPromise } from '../../server/services/media/ffmpeg';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, press, runPage } from './page-session';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

runPage();

const local = (name: string) => join(library, 'Shoot', name);
const says = (area: string, text: string) =>
  vi.waitFor(async () => expect(await page.$eval(area, ({ textContent }) => textContent)).toContain(text), {
    timeout: 90_000,
    interval: 200,
  });

async function openShoot(): Promise<void> {
  mkdirSync(join(library, 'Shoot'));
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const picture = sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal', noise } });
  for (const name of ['a.jpg', 'b.jpg']) await picture.toFile(local(name));
  await spawnPromise(FFMPEG_BIN, ['-f', 'lavfi', '-i', 'testsrc=s=160x90:d=2', local('short.mp4')]);
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  for (const name of ['a.jpg', 'b.jpg', 'short.mp4'])
    await describeFile(name, name === 'b.jpg' ? '' : 'Nature');
  await askServer('PUT', '/api/settings/getty_enabled', { value: 'false' });
  await askServer('PUT', '/api/settings/readyMinKeywords', { value: '7' });
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await page.locator(`[data-folder-path="${join(library, 'Shoot')}"]`).click();
  await element('tab', 'Operate').click();
}

const describeFile = (name: string, category: string) =>
  askServer('PUT', '/api/metadata', {
    path: local(name),
    title: 'Snow on the peaks of the Alps',
    description: 'Fresh snow lies on the peaks of the Alps at sunrise',
    keywords: ['alps', 'snow', 'peak', 'winter', 'sunrise', 'mountain', 'cold', 'sky'],
    category,
  });

it('submits a folder to two agencies at once, and a failed file again from the history', async () => {
  const { adobe, shutterstock } = await withStandIns('adobe', 'shutterstock');
  adobe.state.plays.userSendsSignIn = true;
  shutterstock.state.plays.userSendsSignIn = true;
  await openShoot();
  await press('Submit to ASG (3)');
  await says('.dialog', 'Shorter than 5sshort.mp4');
  await press('Submit rest');
  await says('.dialog', '1 images missing category');
  await press('Continue');
  await says('section[aria-label="AdobeStock"]', '✓2');
  await says('section[aria-label="ShutterStock"]', '✓1 · ✗1');
  expect(adobe.names('review').toSorted()).toEqual(['a.jpg', 'b.jpg']);

  await page.locator('section[aria-label="ShutterStock"] [aria-label="Submission history"]').click();
  await says('article', 'No category set');
  await describeFile('b.jpg', 'Nature');
  await press('Re-Submit');
  await press('Submit');
  await vi.waitFor(() => expect(shutterstock.names('pending').toSorted()).toEqual(['a.jpg', 'b.jpg']), {
    timeout: 90_000,
  });
  await page.waitForSelector('::-p-text(Re-Submit)', { hidden: true, timeout: 90_000 });
}, 300_000);
