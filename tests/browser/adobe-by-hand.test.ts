import { statSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { readMetadata } from '../../server/services/metadata/embedded/embedded-import';
import { saveMetadataCache } from '../../server/services/metadata/metadata-index';
import { adobeStoreRead } from '../../server/services/status-controller';
import { setSetting } from '../../server/services/storage/settings';
import { isPipelineActive } from '../../server/submission/core/pipeline-runs';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, library, page, press, runPage } from './page-session';

vi.mock('../../server/lib/waits', async (original) => (await import('./hurried-page')).hurriedWaits(await original()));
vi.mock(
  '../../server/submission/browser/navigation',
  async () => (await import('./hurried-page')).hurriedNavigation,
);

runPage();

const PATIENT = { timeout: 100_000 };

it('a run delivers through the chooser, has its human check answered in the window, and records the ids', async () => {
  const { adobe, chrome, signIn } = await withStandIns('adobe');
  await signIn();
  setSetting('adobeBrowserUpload', 'true');
  adobe.state.challenges = ['image-select'];
  const paths = ['a.jpg', 'b.jpg'].map((name) => join(library, name));
  for (const path of paths) {
    await sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } }).toFile(path);
    const texts = { title: 'The sea', description: 'Waves at dusk', keywords: ['sea', 'sky'] };
    saveMetadataCache(path, statSync(path).mtimeMs, { ...(await readMetadata(path)), ...texts });
  }

  await page.goto(address);
  const task = { type: 'adobe', folder: library, options: { dryRun: false, headless: true } };
  await askServer('POST', '/api/processing/queue', task);
  await page.waitForSelector('[role="alertdialog"]', PATIENT);
  for (const index of adobe.rightPictures()) await press(`Picture ${index + 1}`);
  await press('Send answer');
  await page.waitForSelector('[role="alertdialog"]', { hidden: true, ...PATIENT });
  await expect.poll(() => isPipelineActive('adobe'), PATIENT).toBe(false);

  expect(adobe.entries('review').map(({ id }) => adobeStoreRead.findByFileId(String(id)))).toEqual(paths);
  expect(chrome?.running()).toEqual([]);
});
