import { mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Page } from 'puppeteer-core';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { setStatus } from '../../server/services/status-controller';
import { getDb } from '../../server/services/storage/database';
import { address, askServer, library, page, runPage, shows } from './helpers/page-session';
import { steady } from './helpers/steady-page';

runPage();

const marksOn = (on: Page) =>
  on.evaluate(`Object.fromEntries([...document.querySelectorAll('.tile')].map((tile) => [
    tile.querySelector('.tile-name').title,
    [...tile.querySelectorAll('.agency-mark')].map((mark) => mark.title).join(', '),
  ]))`);

it('a photo that one page moves to the path of a deleted one shows its own texts on both', async () => {
  mkdirSync(join(library, 'Shoot'));
  for (const path of ['other.jpg', 'Shoot/x.jpg']) {
    await sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } }).toFile(
      join(library, path),
    );
  }
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await askServer('PUT', '/api/metadata', { path: join(library, 'Shoot/x.jpg'), title: 'Its own' });
  // As if it had been deleted while the program was closed.
  const place = join(library, 'x.jpg');
  getDb()
    .prepare(
      "INSERT INTO image_metadata (file_path, file_mtime, title) VALUES (?, 9e15, 'Of the deleted one')",
    )
    .run(place);
  setStatus('adobe', [place], 'submitted');

  await page.reload();
  const root = `[data-folder-path="${library}"]`;
  await page.locator(root).click();
  await shows(() => marksOn(page), { 'other.jpg': '' });

  // The next page opens as this one was left, which is stored a moment later.
  await page.waitForFunction(
    'Object.values(localStorage).some((stored) => stored.includes(\'"expandedPaths":["\'))',
  );
  const second = steady(await page.browserContext().newPage());
  await second.setViewport({ width: 1400, height: 900 });
  await second.goto(address);
  await second.locator(`[data-folder-path="${join(library, 'Shoot')}"]`).click();
  await second.locator(`[data-file-path="${join(library, 'Shoot/x.jpg')}"]`).click({ button: 'right' });
  await second.locator('::-p-aria([name="Move to…"][role="menuitem"])').click();
  await second.locator(`::-p-xpath(//*[@role="dialog"]//*[text()="${basename(library)}"])`).click();
  await second.locator('::-p-aria([name="Move to…"][role="button"])').click();
  await shows(() => marksOn(second), {});
  await second.locator(root).click();

  for (const each of [second, page]) {
    await each.bringToFront();
    await shows(() => marksOn(each), { 'other.jpg': '', 'x.jpg': '' });
    await each.locator(`[data-file-path="${place}"]`).click();
    const title = each.locator('::-p-aria([name="Title"][role="textbox"])');
    await shows(() => title.map((field) => (field as unknown as { value: string }).value).wait(), 'Its own');
  }
  expect(getDb().prepare('SELECT title FROM image_metadata WHERE file_path = ?').pluck().all(place)).toEqual([
    'Its own',
  ]);
});
