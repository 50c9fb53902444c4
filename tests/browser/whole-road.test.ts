import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { monthKeyAgo } from '../../common/reports/earnings';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, press, runPage, shows } from './helpers/page-session';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

runPage();

const NAMES = ['boats.jpg', 'pier.jpg', 'waves.jpg'];
const DESCRIBED = {
  subject: 'Golden harbour at sunset',
  description: 'Fishing boats rest in a calm harbour under a golden evening sky.',
  keywords: ['harbour', 'sunset', 'boat', 'fishing', 'sea', 'golden', 'sky', 'calm', 'evening', 'coast'],
  Category: ['Nature'],
};

const says = (area: string, text: string) =>
  expect
    .poll(() => page.$eval(area, ({ textContent }) => textContent), { timeout: 240_000, interval: 200 })
    .toContain(text);

/** How each tile shows its file at Adobe Stock, Shutterstock and Getty. */
const marks = () =>
  page.evaluate(`Object.fromEntries([...document.querySelectorAll('.tile')].map((tile) => [
    tile.querySelector('.tile-name').title,
    [...tile.querySelectorAll('.agency-mark')].map((mark) => mark.className.split('mark-').at(-1)).join(' '),
  ]))`);

/** In place of the system's own dialog. */
async function answerFolderPicker(path: string): Promise<void> {
  const session = await page.createCDPSession();
  const body = Buffer.from(JSON.stringify({ path })).toString('base64');
  session.on('Fetch.requestPaused', ({ requestId }) =>
    session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, body }),
  );
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*/api/pick-folder*' }] });
}

it('takes a folder from being added, by way of the model and three agencies, to its verdicts and earnings', async () => {
  const { adobe, shutterstock, getty, model, signIn } = await withStandIns(
    'adobe',
    'shutterstock',
    'getty',
    'model',
  );
  await signIn();
  model.state.reply = JSON.stringify(DESCRIBED);
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const picture = sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal', noise } });
  for (const name of NAMES) await picture.toFile(join(library, name));
  page.setDefaultTimeout(60_000);
  await page.goto(address);
  // Only the second of two steps asks for a category, without which Shutterstock takes nothing.
  const settings = {
    aiProvider: 'api',
    aiApiKey: 'key',
    simplePrompt: 'false',
    readyMinKeywords: '7',
    defaultCountry: 'Norway',
  };
  for (const [key, value] of Object.entries(settings))
    await askServer('PUT', `/api/settings/${key}`, { value });
  await page.reload();

  await answerFolderPicker(library);
  await press('Add folder');
  await page.locator('[role="menuitem"]').click();
  // The dialog of the first scan covers the tree until it goes by itself.
  await shows(
    async () => {
      await page.locator(`[data-folder-path="${library}"]`).click();
      return marks();
    },
    Object.fromEntries(NAMES.map((name) => [name, ''])),
  );
  await element('tab', 'Operate').click();
  await press('Generate metadata (3)');
  await says('body', 'Processed 3 files');

  await press('Submit to ASG (3)');
  await press('Submit all');
  for (const agency of ['AdobeStock', 'ShutterStock', 'Getty / iStock'])
    await says(`section[aria-label="${agency}"]`, '3 sent · ✓3 · ✗0');
  await shows(marks, Object.fromEntries(NAMES.map((name) => [name, 'submitted submitted submitted'])));
  const inReview = [adobe.names('review'), shutterstock.names('pending'), getty.names('review')];
  expect(inReview.map((names) => names.toSorted())).toEqual([NAMES, NAMES, NAMES]);
  for (const file of [...adobe.entries(), ...shutterstock.assets(), ...getty.contributions()])
    expect(JSON.stringify(file).toLowerCase()).toContain('harbour');
  expect(JSON.stringify(adobe.entries())).toContain(DESCRIBED.subject);

  for (const portal of [adobe, shutterstock, getty]) portal.approve('boats.jpg');
  adobe.reject('pier.jpg');
  shutterstock.approve('pier.jpg');
  shutterstock.reject('waves.jpg', ['focus']);
  getty.reject('pier.jpg');
  for (const [agency, counts] of [
    ['adobe', '1+1Approved ▾1+1Rejected ▾'],
    ['shutter', '2+2Approved ▾1+1Rejected ▾'],
    ['getty', '1+1Approved ▾1+1Rejected ▾'],
  ] as const) {
    await page.locator(`[role="tab"][id*="-trigger-${agency}"]`).click();
    await press('✓ Check Approval');
    await press('Fetch Selected');
    await says('section[aria-label="Approval Status"]', counts);
  }
  await shows(marks, {
    'boats.jpg': 'approved approved approved',
    'pier.jpg': 'rejected approved rejected',
    'waves.jpg': 'submitted rejected submitted',
  });

  adobe.state.delays.lifetimeMs = 0;
  adobe.bookSale(monthKeyAgo(0), 12.5);
  shutterstock.bookSale(monthKeyAgo(0), 3.25);
  getty.bookSale(monthKeyAgo(2), 40);
  await element('tab', 'MS-Report').click();
  await press('$ Fetch Earnings');
  await says('body', 'Earning History $55.75');
  for (const [agency, figures] of [
    ['Adobe', ['$12.50Unpaid', '3Submitted1Approved1Rejected']],
    ['Shutter', ['$3.25Unpaid', '3Submitted2Approved1Rejected']],
    ['Getty', ['$40.00Last Statement', '3Submitted1Approved1Rejected']],
  ] as const) {
    await page.locator(`[aria-label="Agency filter"] ::-p-text(${agency})`).click();
    for (const figure of figures) await says('body', figure);
  }
}, 600_000);
