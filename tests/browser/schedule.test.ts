import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { listSchedules } from '../../server/services/schedule/scheduled-submissions';
import { withStandIns } from '../with-stand-ins';
import { address, element, library, page, press, runPage, shows } from './helpers/page-session';
import { confirm, drive, NAMES, openDialog, posted, rows } from './helpers/schedule-page';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

runPage();

it('fires a batch once and on time with a page open in another zone, and asks about the days that were missed', async () => {
  const { adobe, signIn } = await withStandIns('adobe');
  await signIn();
  // Daylight saving time begins the night after.
  await openDialog('America/New_York', NAMES);
  await element('radio', 'Batch').click();
  await element('textbox', 'Batches').fill('3');
  await confirm();
  await shows(rows, ['2037-03-07 09:00 pending', '2037-03-08 09:00 pending', '2037-03-09 09:00 pending']);

  const other = await page.browserContext().newPage();
  // There it is evening already.
  await drive(other, 'Asia/Hong_Kong');
  await other.goto(address);
  await other.waitForSelector('[data-folder-path]');
  await other.evaluate('tick()');
  await other.locator('button[aria-pressed]::-p-text(Schedule)').click();
  await other.waitForSelector('::-p-text(\\(America/New_York\\). It is now 2037-03-07 08:2)');
  expect(posted).toEqual([]);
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
  await page.locator('article[aria-label="Adobe 2037-03-08"] [title="Expand"]').click();
  await page.locator('article[aria-label="Adobe 2037-03-09"] ::-p-text(Reschedule)').click();
  await confirm();
  await shows(rows, ['2037-03-07 09:00 done', '2037-03-08 09:00 snoozed', '2037-03-10 09:00 pending']);
  expect(posted).toHaveLength(1);
}, 300_000);
