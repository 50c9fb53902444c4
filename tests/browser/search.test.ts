import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { address, askServer, element, library, page, press, runPage, shows } from './helpers/page-session';

runPage();

const SHOOTS = { Alps: ['peak-1', 'peak-2', 'fox'], Beach: ['peak-3', 'surfer'], Town: ['tram'] };

beforeEach(async () => {
  for (const [folder, names] of Object.entries(SHOOTS)) {
    mkdirSync(join(library, folder));
    for (const name of names) {
      const picture = sharp({ create: { width: 60, height: 40, channels: 3, background: 'teal' } });
      await picture.toFile(join(library, folder, `${name}.jpg`));
    }
  }
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await askServer('POST', '/api/metadata/scan-all', { path: library });
  await page.reload();
});

/** The next test would find these files too. */
afterEach(() => askServer('POST', '/api/db/orphan-purge', { prefixes: [library] }));

const tile = (folder: string, name: string) =>
  page.locator(`[data-file-path="${join(library, folder, `${name}.jpg`)}"]`);
const folderRow = (folder: string) => page.locator(`[data-search-folder="${join(library, folder)}"]`);

const files = async () => (await textsOf('[data-file-path] > .tile-name')).sort();
const marks = async () => (await textsOf('.tile-mark-ready')).sort();

function textsOf(selector: string): Promise<(string | null)[]> {
  return page.$$eval(selector, (found) =>
    // The open folder waits behind the results.
    found.filter((element) => element.checkVisibility()).map(({ textContent }) => textContent),
  );
}

async function searchInTitleBar(query: string): Promise<void> {
  await page.locator('[role=combobox][placeholder="Global Search"]').click();
  await page.keyboard.type(query);
  await page.keyboard.press('Enter');
}

it('finds files of all folders and narrows them to some', async () => {
  await searchInTitleBar('peak');
  await shows(files, ['peak-1.jpg', 'peak-2.jpg', 'peak-3.jpg']);
  await folderRow('Beach').click();
  await shows(files, ['peak-3.jpg']);
  await page.keyboard.down('Shift');
  await folderRow('Alps').click();
  await page.keyboard.up('Shift');
  await shows(files, ['peak-1.jpg', 'peak-2.jpg', 'peak-3.jpg']);
  await folderRow('Alps').click({ button: 'right' });
  await element('menuitem', 'Ignore this folder').click();
  await shows(files, ['peak-3.jpg']);

  await folderRow('Alps').click({ button: 'right' });
  await element('menuitem', 'Open in Workspace').click();
  await shows(files, ['fox.jpg', 'peak-1.jpg', 'peak-2.jpg']);

  // Who comes back to the open folder finds there what was chosen.
  await tile('Alps', 'fox').click();
  await searchInTitleBar('peak');
  await folderRow('Alps').click({ button: 'right' });
  await element('menuitem', 'Open in Workspace').click();
  await shows(() => textsOf('[aria-selected="true"] > .tile-name'), ['fox.jpg']);

  // What narrows the folder does not hide what is found elsewhere.
  await page.locator('[placeholder="Search & Replace"]').fill('fox');
  await shows(files, ['fox.jpg']);
  await page.locator('[placeholder="Search & Replace"]').fill('fur');
  await page.waitForSelector('::-p-text(Search in: Filename)');
  await searchInTitleBar('surfer');
  await shows(files, ['surfer.jpg']);
});

it('keeps the results true to what is done with them', async () => {
  await searchInTitleBar('peak');
  // What has not been read yet takes no click.
  await shows(marks, ['!Rdy', '!Rdy', '!Rdy']);
  await tile('Alps', 'peak-1').click();
  const fill = async (placeholder: string, text: string) => {
    await page.locator(`[placeholder="${placeholder}"]`).click();
    await page.keyboard.type(text);
  };
  await fill('Enter title...', 'A peak');
  await fill('Enter description...', 'A high peak');
  await fill('Add keyword...', Array.from({ length: 20 }, (_, at) => `k${at}`).join());
  await page.keyboard.press('Enter');
  await shows(marks, ['!Rdy', '!Rdy', 'Rdy']);

  await tile('Alps', 'peak-2').click();
  await page.keyboard.press('Delete');
  await press('Delete');
  await shows(files, ['peak-1.jpg', 'peak-3.jpg']);
  expect(existsSync(join(library, 'Alps', 'peak-2.jpg'))).toBe(false);

  await tile('Alps', 'peak-1').click();
  await page.keyboard.press('F2');
  await element('textbox', 'File name').fill('peak-2');
  await page.keyboard.press('Enter');
  await shows(files, ['peak-2.jpg', 'peak-3.jpg']);
});

it('forgets a folder that is gone, once the user agrees', async () => {
  await searchInTitleBar('peak');
  await shows(files, ['peak-1.jpg', 'peak-2.jpg', 'peak-3.jpg']);
  rmSync(join(library, 'Alps'), { recursive: true });
  await folderRow('Alps').click();
  await element('alertdialog', 'Folder not found').wait();
  await press('Delete');
  await shows(files, ['peak-3.jpg']);
});
