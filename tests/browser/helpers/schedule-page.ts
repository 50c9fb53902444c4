import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import sharp from 'sharp';
import { listSchedules } from '../../../server/services/schedule/scheduled-submissions';
import { address, askServer, element, library, page } from './page-session';

export const NAMES = ['a.jpg', 'b.jpg', 'c.jpg'];
export const rows = async () => listSchedules().map((row) => `${row.scheduled_at} ${row.status}`);
export const posted: string[] = [];

/** Gives a window a clock that the test sets, and `tick()` in place of the passing minute. */
export async function drive(window: Page, zone: string): Promise<void> {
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

export const pressSchedule = () =>
  page.locator('section[aria-label="AdobeStock"] [aria-label="Schedule"]').click();
export const confirm = () => page.locator('.dialog .btn-primary').click();

/** For three pictures, at 08:20 on 7 March 2037, on a computer in that zone. */
export async function openDialog(zone: string, described: string[]): Promise<void> {
  process.env.TZ = zone;
  const noise = { type: 'gaussian', mean: 128, sigma: 40 } as const;
  const picture = sharp({ create: { width: 2600, height: 1800, channels: 3, background: 'teal', noise } });
  for (const name of NAMES) await picture.toFile(join(library, name));
  await drive(page, zone);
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
