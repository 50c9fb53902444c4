import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { monthKeyAgo } from '../../common/reports/earnings';
import { outwaitMidnight } from '../midnight';
import type { ModelRequest } from '../stand-ins/models/model-server';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, press, runPage, shows } from './helpers/page-session';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

// By the clock of Shutterstock, whose running month is then the one of this test.
vi.stubEnv('TZ', 'America/New_York');
runPage();

const HEIGHT = 1800;
/** The model tells them apart by their shape, and gives each a word of its own. */
const PHOTOS = [
  { name: 'boats.jpg', width: 2600, word: 'trawler' },
  { name: 'pier.jpg', width: 2800, word: 'jetty' },
  { name: 'waves.jpg', width: 3000, word: 'breakwater' },
];
const NAMES = PHOTOS.map(({ name }) => name);
const wordsIn = (texts: unknown) =>
  PHOTOS.map(({ word }) => word).filter((word) => JSON.stringify(texts ?? '').includes(word));

/** The first step shows the picture, the second only what was said of it. */
async function describePhoto({ body }: ModelRequest): Promise<string> {
  const sent = /;base64,([^"]+)/.exec(JSON.stringify(body))?.[1];
  const seen = sent ? await sharp(Buffer.from(sent, 'base64')).metadata() : undefined;
  const word = seen
    ? PHOTOS.find(({ width }) => Math.abs(width / HEIGHT - seen.width / seen.height) < 0.02)?.word
    : wordsIn(body)[0];
  return JSON.stringify({
    subject: `Golden harbour with a ${word} at sunset`,
    description: `A ${word} lies in a calm harbour under a golden evening sky.`,
    keywords: [word, 'harbour', 'sunset', 'boat', 'fishing', 'sea', 'golden', 'sky', 'calm', 'coast'],
    Category: ['Nature'],
  });
}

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
  model.state.reply = describePhoto;
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  for (const { name, width } of PHOTOS) {
    const create = { width, height: HEIGHT, channels: 3, background: 'teal', noise } as const;
    await sharp({ create }).toFile(join(library, name));
  }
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
  // Of the first scan. Then the folder opens by itself.
  await press('Close');
  await shows(marks, Object.fromEntries(NAMES.map((name) => [name, ''])));
  await element('tab', 'Operate').click();
  await press('Generate metadata (3)');
  await says('body', 'Processed 3 files');

  await press('Submit to ASG (3)');
  await press('Submit all');
  for (const agency of ['AdobeStock', 'ShutterStock', 'Getty / iStock'])
    await says(`section[aria-label="${agency}"]`, '3 sent · ✓3 · ✗0');
  await shows(marks, Object.fromEntries(NAMES.map((name) => [name, 'submitted submitted submitted'])));
  // Each agency holds each file once, in review, with the text and the keywords of that very picture.
  const held = (name: string, place: string, text: unknown, keywords: unknown) =>
    `${name} ${place} ${wordsIn(text)} ${wordsIn(keywords)}`;
  const allIn = (place: string) => PHOTOS.map(({ name, word }) => held(name, place, word, word));
  expect(
    [
      adobe.entries().map((file) => held(file.originalName, file.place, file.title, file.keywords)),
      shutterstock
        .assets()
        .map((file) => held(file.originalFilename, file.place, file.description, file.keywords)),
      getty.contributions().map((file) => held(file.name, file.place, file.fields.caption, file.keywords)),
    ].map((files) => files.toSorted()),
  ).toEqual([allIn('review'), allIn('pending'), allIn('review')]);

  // No two agencies decide alike, so that one's verdicts cannot pass for another's.
  for (const portal of [adobe, shutterstock, getty]) portal.approve('boats.jpg');
  adobe.reject('pier.jpg');
  shutterstock.approve('pier.jpg');
  shutterstock.reject('waves.jpg', ['focus']);
  getty.reject('pier.jpg');
  getty.reject('waves.jpg');
  for (const [agency, counts] of [
    ['adobe', '1+1Approved ▾1+1Rejected ▾'],
    ['shutter', '2+2Approved ▾1+1Rejected ▾'],
    ['getty', '1+1Approved ▾2+2Rejected ▾'],
  ] as const) {
    await page.locator(`[role="tab"][id*="-trigger-${agency}"]`).click();
    await press('✓ Check Approval');
    await press('Fetch Selected');
    await says('section[aria-label="Approval Status"]', counts);
  }
  await shows(marks, {
    'boats.jpg': 'approved approved approved',
    'pier.jpg': 'rejected approved rejected',
    'waves.jpg': 'submitted rejected rejected',
  });

  await outwaitMidnight(2);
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
    ['Getty', ['$40.00Last Statement', '3Submitted1Approved2Rejected']],
  ] as const) {
    await page.locator(`[aria-label="Agency filter"] ::-p-text(${agency})`).click();
    for (const figure of figures) await says('body', figure);
  }
}, 600_000);
