import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { sleep } from '../../common/within';
import { setApproval, setFileIds, setStatus } from '../../server/services/status-controller';
import { getSetting } from '../../server/services/storage/settings';
import { isProfileLockHeld } from '../../server/submission/browser/profile-lock';
import { PROFILE_DIRS } from '../../server/submission/browser/profiles';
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
  shows,
} from './helpers/page-session';

runPage();

/** Adobe's sign-in alone is nearly a minute of fixed pauses, with two starts of Chrome between them. */
const SIGN_IN_MS = 240_000;
const until = (check: () => unknown) => vi.waitFor(check, { timeout: SIGN_IN_MS, interval: 100 });
const choose = async (...entries: string[]) => {
  for (const entry of entries) await element('menuitem', entry).click();
};
/** The tooltips of each tile's marks, by the tile's name. */
const marks = () =>
  page.evaluate(`Object.fromEntries([...document.querySelectorAll('.tile')].map((tile) => [
    tile.querySelector('.tile-name').title,
    [...tile.querySelectorAll('.agency-mark')].map((mark) => mark.title).join(', '),
  ]))`);

test('marks appear without a reload, filter the grid, and are set and cleared by hand', async () => {
  const [a = '', b = ''] = ['a.jpg', 'b.jpg'].map((name) => join(library, name));
  for (const path of [a, b]) {
    await sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } }).toFile(path);
  }
  await page.goto(address);
  await askServer('POST', '/api/workspaces', { path: library });
  await page.reload();
  const root = page.locator(`[data-folder-path="${library}"]`);
  await root.click();
  await shows(marks, { 'a.jpg': '', 'b.jpg': '' });

  setStatus('adobe', [a], 'submitted');
  await shows(marks, { 'a.jpg': 'Adobe Submitted — no Adobe ID', 'b.jpg': '' });
  setFileIds('adobe', [{ filePath: a, fileId: '4711' }]);
  setApproval('adobe', ['4711'], 'approved');
  await shows(marks, { 'a.jpg': 'Adobe Approved', 'b.jpg': '' });

  await page.locator('[title="Filter: ADOBE none"]').click();
  await shows(marks, { 'b.jpg': '' });
  await page.locator(`[data-file-path="${b}"]`).click({ button: 'right' });
  await choose('MS Status', 'Getty / iStock', 'Mark as Submitted');
  await press('Confirm');
  await press('Clear all');
  await shows(marks, { 'a.jpg': 'Adobe Approved', 'b.jpg': 'Getty Submitted — no Getty ID' });

  await root.click({ button: 'right' });
  await choose('MS Status', 'Getty / iStock', 'Clear MS status');
  await page.locator('input[placeholder*="to confirm"]').fill('Clear');
  await press('Confirm');
  await shows(marks, { 'a.jpg': 'Adobe Approved', 'b.jpg': '' });
});

test('logins are entered and tested, and the SFTP panel keeps the profile until its window closes', async () => {
  const { adobe, shutterstock, chrome } = await withStandIns('adobe', 'shutterstock');
  adobe.state.plays.userSendsSignIn = true;
  shutterstock.state.plays.userSendsSignIn = true;
  await page.goto(address);
  await openSettings();
  await press('Credentials');
  const inCard = (card: string, text: string) =>
    page.locator(`section[aria-label="${card}"] button::-p-text(${text})`);
  const enterPassword = async (password: string) => {
    await page.locator('#shutterstock_pass').click();
    await page.keyboard.type(password);
    await inCard('ShutterStock', 'Save Credentials').click();
    await until(() => expect(getSetting('shutterstock_pass')).toBe(password));
    // The next button has come up in its place, and takes no rest of a double click.
    await sleep(500);
    await inCard('ShutterStock', 'Test login session').click();
  };
  await enterPassword('wrong');
  await inCard('ShutterStock', 'Wrong credentials').wait();
  await enterPassword(shutterstock.ftp.login.password);
  await inCard('ShutterStock', 'Session ready').setTimeout(SIGN_IN_MS).wait();

  await inCard('Adobe Stock', 'Test SFTP Login').click();
  await inCard('Adobe Stock', 'Test login session').click();
  await until(async () =>
    expect(await page.$$('[aria-label="Adobe Stock"] [aria-label="Passed"]')).toHaveLength(2),
  );

  adobe.sftp.faults.otherHostKey = true;
  await inCard('Adobe Stock', 'Test SFTP Login').click();
  await page.waitForSelector('[role="alert"]::-p-text(another key than before)');
  await inCard('Adobe Stock', 'Save Credentials').click();
  await until(async () =>
    expect(await page.$$('[aria-label="Adobe Stock"] [aria-label="Passed"]')).toHaveLength(2),
  );

  await askServer('POST', '/api/microstock/adobe/open-sftp-panel', {});
  expect(isProfileLockHeld(PROFILE_DIRS.adobe)).toBe(true);
  chrome?.closeWindow();
  await until(() => expect(isProfileLockHeld(PROFILE_DIRS.adobe)).toBe(false));
}, 600_000);

test("Getty's login is tested by signing in", async () => {
  await withStandIns('getty');
  await page.goto(address);
  const tested = "fetch('/api/microstock/getty/test-connection', { method: 'POST' }).then((r) => r.json())";
  expect(await page.evaluate(tested)).toEqual({ success: true });
});
