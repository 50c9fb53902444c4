import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import sharp from 'sharp';
import { beforeEach, expect, it, vi } from 'vitest';
import { deleteByKeys, listSchedules } from '../../server/services/schedule/scheduled-submissions';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, press, runPage, shows } from './page-session';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

runPage();

const NAMES = ['a.jpg', 'b.jpg', 'c.jpg'];
const rows = async () => listSchedules().map((row) => `${row.scheduled_at} ${row.status}`);
const posted: string[] = [];

/** Gives a window a clock that the test sets, and `tick()` in place of the passing minute. */
async function drive(window: Page, zone: string): Promise<void> {
  await window.emulateTimezone(zone);
  await window.evaluateOnNewDocument(`{
    const [RealDate, every] = [Date, setInterval];
    const now = () => RealDate.now() + Number(localStorage.clockShift ?? 0);
    Date = class extends RealDate {
      constructor(...given) { super(...(given.length ? given : [now()])); }
      static now = now;
    };
    const minutely = [];
    setInterval = (work, ms) => (ms === 60000 ? -minutely.push(work) : every(work, ms));
    tick = () => minutely.forEach((work) => work());
    setClock = (time) => { localStorage.clockShift = new RealDate(time) - RealDate.now(); };
  }`);
  window.on('request', (request) => {
    if (request.method() === 'POST' && request.url().endsWith('/api/jobs')) {
      posted.push(...JSON.parse(request.postData() ?? '').files);
    }
  });
}

beforeEach(() => {
  posted.length = 0;
  deleteByKeys(listSchedules().map(({ file_path, agency }) => ({ filePath: file_path, agency })));
});

const pressSchedule = () => page.locator('section[aria-label="AdobeStock"] [aria-label="Schedule"]').click();
const confirm = () => page.locator('.dialog .btn-primary').click();

/** For three pictures, at 08:20 on 7 March 2037. */
async function openDialog(zone: string, described: string[]): Promise<void> {
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const picture = sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal', noise } });
  for (const name of NAMES) await picture.toFile(join(library, name));
  await drive(page, zone);
  page.setDefaultTimeout(30_000);
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  const settings = { readyMinKeywords: '7', autoSubmitExpired: 'false', aiProvider: 'api', aiApiKey: 'key' };
  for (const [key, value] of Object.entries(settings))
    await askServer('PUT', `/api/settings/${key}`, { value });
  for (const name of described) {
    await askServer('PUT', '/api/metadata', {
      path: join(library, name),
      title: 'Snow on the peaks of the Alps',
      description: 'Fresh snow lies on the peaks of the Alps at sunrise',
      keywords: ['alps', 'snow', 'peak', 'winter', 'sunrise', 'mountain', 'cold', 'sky'],
      category: 'Nature',
    });
  }
  await page.evaluate(`setClock('2037-03-07T08:20')`);
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await element('tab', 'Operate').click();
  await page.waitForSelector('::-p-text(Submit to ASG \\(3\\))');
  await pressSchedule();
}

it('fires a batch once with two pages open, and asks about the days that were missed', async () => {
  const { adobe, signIn } = await withStandIns('adobe');
  await signIn();
  // Daylight saving time begins the night after.
  await openDialog('America/New_York', NAMES);
  await element('radio', 'Batch').click();
  await element('textbox', 'Batches').fill('3');
  await confirm();
  await shows(rows, ['2037-03-07 09:00 pending', '2037-03-08 09:00 pending', '2037-03-09 09:00 pending']);

  const other = await page.browserContext().newPage();
  await drive(other, 'America/New_York');
  await other.goto(address);
  await other.waitForSelector('[data-folder-path]');
  await page.evaluate(`setClock('2037-03-07T09:00:30')`);
  await Promise.all([page.evaluate('tick()'), other.evaluate('tick()')]);
  await expect.poll(rows, { timeout: 120_000 }).toContain('2037-03-07 09:00 done');
  expect(posted).toEqual([listSchedules()[0]?.file_path]);
  expect(adobe.names('review').map((name) => join(library, name))).toEqual(posted);
  await other.close();

  await page.evaluate(`setClock('2037-03-10T08:20')`);
  await page.reload();
  await page.waitForSelector('section[aria-label="Adobe · 2037-03-08 · 1"]');
  await page.locator('section[aria-label="Adobe · 2037-03-08 · 1"] ::-p-text(Snooze)').click();
  await page.waitForSelector('section[aria-label="Adobe · 2037-03-08 · 1"]', { hidden: true });
  await press('Dismiss');
  await page.evaluate('tick()');
  await page.locator('button[aria-pressed]::-p-text(Schedule)').click();
  await page.locator('article[aria-label="Adobe 2037-03-08"] [aria-label="Expand"]').click();
  await page.locator('article[aria-label="Adobe 2037-03-09"] ::-p-text(Reschedule)').click();
  await confirm();
  await shows(rows, ['2037-03-07 09:00 done', '2037-03-08 09:00 snoozed', '2037-03-10 09:00 pending']);
  expect(posted).toHaveLength(1);
}, 300_000);

it('overwrites and clears a single time, submits at once, and retries a failure with the AI', async () => {
  const { adobe, signIn } = await withStandIns('adobe', 'model');
  await signIn();
  const allAt = (time: string) => shows(rows, Array(3).fill(`2037-03-07 ${time} pending`));
  const closed = () => page.waitForSelector('.dialog', { hidden: true });
  await openDialog('Asia/Hong_Kong', ['a.jpg', 'b.jpg']);
  await confirm();
  await allAt('09:00');
  await closed();
  await pressSchedule();
  await element('textbox', 'Minute').fill('30');
  await confirm();
  await element('button', 'Overwrite').wait();
  await press('Overwrite');
  await allAt('09:30');
  await closed();
  await pressSchedule();
  await press('Clear existing schedules');
  await press('Clear schedules');
  await shows(rows, []);
  await confirm();
  await allAt('09:30');
  await closed();

  const until = (expected: string[]) =>
    expect
      .poll(
        async () => {
          await page.evaluate('tick()');
          return listSchedules()
            .map(({ status }) => status)
            .sort();
        },
        { timeout: 120_000, interval: 1000 },
      )
      .toEqual(expected);
  await page.locator('button[aria-pressed]::-p-text(Schedule)').click();
  await element('switch', 'Auto Run AI').click();
  await press('Expand');
  await press('Submit now');
  await until(['done', 'done', 'pending']);
  await page.evaluate(`setClock('2037-03-07T09:31')`);
  await until(['done', 'done', 'error']);
  await element('button', 'Retry').wait();
  await element('switch', 'Auto Run AI').click();
  await press('Retry');
  await until(['done', 'done', 'done']);
  expect(posted.toSorted()).toEqual(NAMES.map((name) => join(library, name)));
  expect(adobe.names('review').toSorted()).toEqual(NAMES);
}, 300_000);
