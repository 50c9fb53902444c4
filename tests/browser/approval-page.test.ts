import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, it, vi } from 'vitest';
import type { TrackedAgency } from '../../common/agencies/agencies';
import { setFileIds } from '../../server/services/status-controller';
import { batchSetStatus } from '../../server/services/status-controller/statuses/status-store';
import { forgetVerdicts } from '../server/approval-client';
import { withStandIns } from '../with-stand-ins';
import { address, askServer, element, library, page, press, runPage } from './helpers/page-session';

/** These pauses only spare the portals. */
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 20, signal) };
});

runPage();
beforeEach(forgetVerdicts);

const says = (area: string, text: string) =>
  expect.poll(() => page.$eval(area, ({ textContent }) => textContent), { timeout: 90_000 }).toContain(text);

async function submitted(agency: TrackedAgency, name: string, id: unknown, batchId?: number): Promise<void> {
  const filePath = join(library, name);
  await sharp({ create: { width: 90, height: 60, channels: 3, background: 'teal' } }).toFile(filePath);
  batchSetStatus(agency, [filePath], 'submitted', { batchId: batchId?.toString(), isConfirmed: true });
  setFileIds(agency, [{ filePath, fileId: String(id) }]);
}

it('checks the approvals of two agencies, lists them, and updates the status of a folder', async () => {
  const { adobe, getty, signIn } = await withStandIns('adobe', 'getty');
  await signIn();
  await submitted('adobe', 'good.jpg', adobe.add('good.jpg', { place: 'approved' }).id);
  await submitted('adobe', 'blurred.jpg', adobe.add('blurred.jpg', { place: 'rejected', cause: 16 }).id);
  await submitted('adobe', 'waiting.jpg', adobe.add('waiting.jpg', { place: 'review' }).id);
  const batch = getty.addBatch(['lake.jpg']);
  await submitted('getty', 'lake.jpg', batch.files[0]?.masterId, batch.id);
  getty.approve('lake.jpg');
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await page.reload();
  await page.locator(`[data-folder-path="${library}"]`).click();
  await element('tab', 'Operate').click();

  const counts = 'section[aria-label="Approval Status"]';
  await page.locator('[role="tab"][id$="-adobe"]').click();
  await press('✓ Check Approval');
  await press('Fetch Selected');
  await says(counts, '1+1Approved ▾1+1Rejected ▾');
  await page.locator(`${counts} ::-p-text(Rejected)`).click();
  await says(counts, 'blurred.jpg');

  adobe.approve('waiting.jpg');
  await press('Update Status');
  await says('.dialog', '(1\u00a0file)');
  await press('Confirm');
  await says('body', 'Adobe: 1 checked — 1 approved');
  await says(counts, '2+1Approved');

  await page.locator('[role="tab"][id$="-getty"]').click();
  await press('✓ Check Approval');
  await says('.dialog', '1 page with new reviews auto-selected');
  await press('Fetch Selected');
  await says(counts, '1+1Approved ▾0+0Rejected ▾');
}, 300_000);

it('checks from the report, through a sign-in, and the report counts what was found', async () => {
  const { shutterstock, getty, signIn } = await withStandIns('shutterstock', 'getty');
  await signIn();
  for (const name of ['kept.jpg', 'soft.jpg'])
    await submitted('shutterstock', name, shutterstock.add(name, { place: 'pending' }).mediaId);
  shutterstock.approve('kept.jpg');
  shutterstock.reject('soft.jpg', ['focus']);
  shutterstock.addMany(5, { place: 'catalog' });
  shutterstock.endSession();
  shutterstock.state.plays.userSendsSignIn = true;
  const batch = getty.addBatch(['hill.jpg']);
  await submitted('getty', 'hill.jpg', batch.files[0]?.masterId, batch.id);
  getty.approve('hill.jpg');
  await page.goto(address);
  await element('tab', 'MS-Report').click();

  for (const [agency, counts] of [
    ['Shutter', '2Submitted1Approved1Rejected'],
    ['Getty', '1Submitted1Approved0Rejected'],
  ] as const) {
    await page.locator(`[aria-label="Agency filter"] ::-p-text(${agency})`).click();
    await says('body', `${agency} — Submit Volume`);
    await press('✓ Check Approval');
    await press('Fetch Selected');
    await says('body', counts);
  }
}, 300_000);
