import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import { patchMetadata } from '../../server/services/metadata/metadata-edits';
import { getEditableMetadata } from '../../server/services/metadata/metadata-index';
import { listSchedules } from '../../server/services/schedule/scheduled-submissions';
import { withStandIns } from '../with-stand-ins';
import { element, library, page, press, runPage, shows } from './helpers/page-session';
import { confirm, NAMES, openDialog, posted, pressSchedule, rows } from './helpers/schedule-page';

/** The pauses between two looks at a portal would make minutes of this. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 10, signal) };
});

runPage();

/** Once the dialog no longer takes it for a part of the one that opened it. */
async function doubleClick(name: string): Promise<void> {
  await setTimeout(600);
  await element('button', name).click({ count: 2 });
}

it('overwrites and clears a single time, submits at once, and retries a failure with the AI', async () => {
  const { adobe, signIn } = await withStandIns('adobe', 'model');
  await signIn();
  const allAt = (time: string) => shows(rows, Array(3).fill(`2037-03-07 ${time} pending`));
  const closed = () => page.waitForSelector('.dialog', { hidden: true });
  await openDialog('Asia/Hong_Kong', ['a.jpg', 'b.jpg']);
  await page.waitForSelector('::-p-text(1 image missing category)');
  const undescribed = join(library, 'c.jpg');
  await patchMetadata([undescribed], { title: 'Mine' });
  await confirm();
  await allAt('09:00');
  await closed();
  await pressSchedule();
  await element('textbox', 'Minute').fill('30');
  await doubleClick('Schedule');
  await element('button', 'Overwrite').wait();
  await press('Overwrite');
  await allAt('09:30');
  await closed();
  await pressSchedule();
  await doubleClick('Clear existing schedules');
  expect(await page.$$('.dialog .btn-destructive:enabled')).toHaveLength(1);
  await press('Clear schedules');
  await shows(rows, []);
  // As long as the page does not know, it would ask whether to overwrite them.
  await page.waitForSelector('::-p-text(Clear schedules)', { hidden: true });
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
  await page.locator('article [title="Expand"]').click();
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
  expect(getEditableMetadata(undescribed)?.title).toBe('Mine');
}, 300_000);
