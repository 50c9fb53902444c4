import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, vi } from 'vitest';
import { withStandIns } from '../with-stand-ins';
import {
  address,
  askServer,
  element,
  library,
  openSettings,
  page,
  press,
  runPage,
} from './helpers/page-session';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

runPage();

const NAMES = ['deleted.jpg', 'left.jpg', 'submitted.jpg'];
const AGENCIES = ['AdobeStock', 'ShutterStock', 'Getty / iStock'];

const PATIENT = { timeout: 240_000, interval: 200 };
const says = (area: string, text: string) =>
  expect.poll(() => page.$eval(area, ({ textContent }) => textContent), PATIENT).toContain(text);

const marks = (expected: object) => expect.poll(() => page.evaluate(MARKS), PATIENT).toEqual(expected);
const MARKS = `Object.fromEntries([...document.querySelectorAll('.tile')].map((tile) => [
    tile.querySelector('.tile-name').title,
    [...tile.querySelectorAll('.agency-mark')].map((mark) => mark.className.split('mark-').at(-1)).join(' '),
  ]))`;

async function submit(count: number, isOff = false): Promise<void> {
  await press(`Submit to ASG (${count})`);
  if (isOff) await press('Submit');
  await press('Submit all');
}

async function switchAutoSubmit(): Promise<void> {
  await openSettings();
  await press('Submission');
  await element('switch', 'Auto Submit').click();
  await page.keyboard.press('Escape');
}

it('sends nothing twice that its user has submitted after a run with Auto Submit off', async () => {
  const { adobe, shutterstock, getty, signIn } = await withStandIns('adobe', 'shutterstock', 'getty');
  await signIn();
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const picture = sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal', noise } });
  for (const name of NAMES) await picture.toFile(join(library, name));
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  for (const [key, value] of Object.entries({ readyMinKeywords: '7', defaultCountry: 'Norway' }))
    await askServer('PUT', `/api/settings/${key}`, { value });
  for (const name of NAMES)
    await askServer('PUT', '/api/metadata', {
      path: join(library, name),
      title: 'Snow on the peaks of the Alps',
      description: 'Fresh snow lies on the peaks of the Alps at sunrise',
      keywords: ['alps', 'snow', 'peak', 'winter', 'sunrise', 'mountain', 'cold', 'sky'],
      category: 'Nature',
    });
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await element('tab', 'Operate').click();

  await switchAutoSubmit();
  await submit(3, true);
  for (const agency of AGENCIES) await says(`section[aria-label="${agency}"]`, 'Uploaded but not submitted');
  /** What their user does at the portals. */
  const submitByHand = (name: string) => {
    const atAdobe = adobe.entries('pending').find(({ originalName }) => originalName === name);
    Object.assign(atAdobe ?? {}, { place: 'review', status: 'state_waiting_validation' });
    shutterstock.submit(name);
    for (const file of getty.contributions('pending')) if (file.name === name) file.place = 'review';
  };
  const deleteThere = (name: string) => {
    for (const file of adobe.entries()) if (file.originalName === name) file.place = 'deleted';
    for (const file of shutterstock.assets()) if (file.originalFilename === name) file.place = 'deleted';
    for (const file of getty.contributions()) if (file.name === name) file.place = 'deleted';
  };
  const inReview = () =>
    [adobe.names('review'), shutterstock.names('pending'), getty.names('review')].map((names) =>
      names.toSorted(),
    );
  const waiting = () => [adobe.names('pending'), shutterstock.names('not-submitted'), getty.names('pending')];
  const atAll = (...names: string[]) => AGENCIES.map(() => names);
  expect([inReview(), waiting().map(({ length }) => length)]).toEqual([atAll(), [3, 3, 3]]);

  submitByHand('submitted.jpg');
  deleteThere('deleted.jpg');
  await switchAutoSubmit();
  await submit(3);
  const submitted = 'submitted submitted submitted';
  await marks({ 'deleted.jpg': submitted, 'left.jpg': 'uploaded', 'submitted.jpg': submitted });
  expect([inReview(), waiting()]).toEqual([atAll('deleted.jpg', 'submitted.jpg'), atAll('left.jpg')]);

  submitByHand('left.jpg');
  await switchAutoSubmit();
  await submit(1, true);
  await marks(Object.fromEntries(NAMES.map((name) => [name, submitted])));
  expect([inReview(), waiting()]).toEqual([atAll(...NAMES), atAll()]);
}, 600_000);
