import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { address, askServer, library, page, runPage } from './helpers/page-session';

runPage();

it('names the files that did not take an edit, in one notice', async () => {
  const paths = ['export.jpg', 'fine.png', 'logo final.jpg'].map((name) => join(library, name));
  const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } }).png();
  for (const path of paths) await picture.toFile(path);
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await askServer('PATCH', '/api/metadata/batch', { paths, patch: { title: 'Harbour' } });

  await page.waitForSelector('.toast-error');
  const notices = await page.$$eval('.toast-error', (toasts) =>
    toasts.map((toast) => (toast as unknown as { textContent: string }).textContent),
  );
  expect(notices).toEqual([expect.stringContaining('could not be written into 2 files')]);
  for (const name of ['export.jpg', 'logo final.jpg'])
    expect(notices[0]).toContain(`${name}: Not a valid JPG`);
});
