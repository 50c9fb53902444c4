import { statSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { readMetadata } from '../../../server/services/metadata/embedded/embedded-import';
import { saveMetadataCache } from '../../../server/services/metadata/metadata-index';
import { adobeStoreRead } from '../../../server/services/status-controller';
import { setSetting } from '../../../server/services/storage/settings';
import { isPipelineActive } from '../../../server/submission/core/pipeline-runs';
import { withStandIns } from '../../with-stand-ins';
import { address, askServer, element, library, page, press, runPage } from '../helpers/page-session';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/hurried-page')).hurriedWaits(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runPage();

const PATIENT = { timeout: 100_000 };

const TAB = 'section[aria-label="AdobeStock"]';

async function described(...names: string[]): Promise<string[]> {
  const paths = names.map((name) => join(library, name));
  for (const path of paths) {
    await sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } }).toFile(path);
    const texts = { title: 'The sea', description: 'Waves at dusk', keywords: ['sea', 'sky'] };
    saveMetadataCache(path, statSync(path).mtimeMs, { ...(await readMetadata(path)), ...texts });
  }
  return paths;
}

const submitFolder = () =>
  askServer('POST', '/api/processing/queue', {
    type: 'adobe',
    folder: library,
    options: { dryRun: false, headless: true },
  });

it('shows a run its human check, a Stop after the submit and the weekly limit as the portal has them', async () => {
  const { adobe, chrome, signIn } = await withStandIns('adobe');
  const expectAgreement = async (paths: string[]) => {
    await expect.poll(() => isPipelineActive('adobe'), PATIENT).toBe(false);
    expect(adobe.entries('review').map(({ id }) => adobeStoreRead.findByFileId(String(id)))).toEqual(paths);
    const stored = [...adobeStoreRead.getStatusForFolder(library).values()];
    expect(stored.map(({ status }) => status)).toEqual(paths.map(() => 'submitted'));
    expect(chrome?.running()).toEqual([]);
  };
  await signIn();
  page.setDefaultTimeout(PATIENT.timeout);
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await element('tab', 'Operate').click();

  setSetting('adobeBrowserUpload', 'true');
  adobe.state.challenges = ['image-select'];
  const paths = await described('a.jpg', 'b.jpg');
  await submitFolder();
  await page.waitForSelector('[role="alertdialog"]');
  for (const index of adobe.rightPictures()) await press(`Picture ${index + 1}`);
  await press('Send answer');
  await page.waitForSelector('[role="alertdialog"]', { hidden: true });
  await expectAgreement(paths);

  setSetting('adobeBrowserUpload', 'false');
  adobe.state.plays.submitAnswer = 'never';
  paths.push(...(await described('c.jpg')));
  await submitFolder();
  await expect.poll(() => adobe.names('review'), PATIENT).toContain('c.jpg');
  await page.locator('button::-p-text(Stop All Processes)').click();
  await expectAgreement(paths);

  adobe.state.plays.refusal = { code: 116 };
  await described('d.jpg');
  await submitFolder();
  await expect.poll(() => adobe.names('deleted'), PATIENT).toEqual(['d.jpg']);
  await expectAgreement(paths);
  await page.locator(`${TAB} [aria-label="Submission history"]`).click();
  await page.waitForSelector('::-p-text(Limit reached)');
}, 300_000);
