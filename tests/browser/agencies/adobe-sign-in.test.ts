import { mkdirSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { closeDatabase } from '../../../server/services/storage/database';
import { setSetting } from '../../../server/services/storage/settings';
import { adobeListImages, adobeLogin } from '../../../server/submission/adobe/portal/older/operations';
import { adobeSubmit } from '../../../server/submission/adobe/portal/older/submit';
import { testAdobePortalConnection } from '../../../server/submission/adobe/portal/session/login';
import {
  adobeCloseBrowser,
  adobeOpenBrowser,
} from '../../../server/submission/adobe/portal/session/portal-browser';
import { PORTAL_URLS } from '../../../server/submission/adobe/portal/urls';
import { loadAgency } from '../../../server/submission/agencies';
import {
  readSavedCookies,
  type SavedCookie,
  writeSavedCookies,
} from '../../../server/submission/browser/cookies';
import { withProfileLock } from '../../../server/submission/browser/profile-lock';
import { PROFILE_DIRS, resolveProfileDir } from '../../../server/submission/browser/profiles';
import { liveRead } from '../../../server/submission/checks/release-lists';
import { openMemoryDatabase } from '../../memory-database';
import { type AdobeStandIn, startAdobeStandIn } from '../../stand-ins/adobe';
import { prepareChrome, trustStandInsHere } from '../../stand-ins/chrome';
import { lastOpenedPage } from '../helpers/hurried-page';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/hurried-page')).hurriedWaits(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

const PROFILE = PROFILE_DIRS.adobe;
let adobe: AdobeStandIn;
let chrome: Awaited<ReturnType<typeof prepareChrome>>;

beforeAll(async () => {
  openMemoryDatabase();
  adobe = await startAdobeStandIn();
  chrome = await prepareChrome(adobe.ports, { isLean: true });
  Object.assign(process.env, chrome.environment);
});
afterAll(() => {
  adobe.close();
  chrome.close();
  closeDatabase();
});
beforeEach(async () => {
  adobe.reset();
  chrome.reset();
  await rm(resolveProfileDir(PROFILE), { recursive: true, force: true, maxRetries: 5 });
  mkdirSync(resolveProfileDir(PROFILE), { recursive: true });
  setSetting('adobestock_email', adobe.state.account.email);
  setSetting('adobestock_pass', adobe.state.account.password);
});
afterEach(() => expect(chrome.running()).toEqual([]));

const locked = <Result>(flow: () => Promise<Result>) =>
  withProfileLock(PROFILE, flow, { agency: 'adobe', flow: 'submit' });
const saveSession = () => writeSavedCookies(PROFILE, [adobe.sessionCookie() as SavedCookie]);
const savedSession = () => readSavedCookies(PROFILE).find(({ name }) => name === 'session')?.value;
/** A Chrome that hangs at its start is started again after a minute. */
const soon = (check: () => unknown) => vi.waitFor(check, { timeout: 150_000 });
const fieldValues = () =>
  lastOpenedPage()?.evaluate('[...document.querySelectorAll("input:not([hidden])")].map((one) => one.value)');

test('a hidden run without a session goes on in one window, where the user sends what was typed', async () => {
  const { email, password } = adobe.state.account;
  const lines: string[] = [];
  await locked(async () => {
    const opening = adobeOpenBrowser({ headless: true, onStep: (_, line) => lines.push(line) });
    await soon(async () => expect(await fieldValues()).toEqual([email]));
    expect(adobe.requests('POST /email')).toEqual([]);
    adobe.user.click('#continue');
    await soon(async () => expect(await fieldValues()).toEqual([password]));
    adobe.user.click('#continue');
    const session = await opening;
    expect([session.page.url(), savedSession()]).toEqual([PORTAL_URLS.uploads, adobe.state.session]);

    // What a browser holds that has ended on the sign-in site is not saved over the last good cookies.
    await session.browser.deleteCookie(...(await session.browser.cookies()));
    await session.page.reload();
    await adobeCloseBrowser(session);
  });
  expect(savedSession()).toBe(adobe.state.session);
  expect(chrome.modes()).toEqual(['headless', 'visible']);
  expect(lines).toEqual(['Navigating to uploads page…', 'Login required — opening visible browser…']);
});

test("another company's sign-in page is given nothing, and a closed window is said to be one", async () => {
  const testing = locked(testAdobePortalConnection);
  await soon(async () => expect(await fieldValues()).toEqual([adobe.state.account.email]));
  adobe.user.click('#other-sign-in');
  await soon(() => expect(lastOpenedPage()?.url()).toContain('accounts.stand-in.test'));
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(await fieldValues()).toEqual(['', '']);
  chrome.closeWindow();
  expect(await testing).toMatchObject({ ok: false, code: 'signInWindowClosed' });
});

test.each([
  [true, { releases: expect.any(Array) }],
  [false, { reason: 'auth' }],
])('the release list signs in again without a window (renewed: %s)', async (renewsSilently, reply) => {
  await trustStandInsHere();
  await saveSession();
  adobe.endSession();
  Object.assign(adobe.state.plays, { renewsSilently });
  expect(await liveRead('adobe', () => loadAgency('adobe'))).toMatchObject(reply);
  expect(chrome.modes()).toEqual(['headless']);
});

const PROBE = 'GET /en/portfolio';
test.each<[string, () => unknown, string | undefined]>([
  ['a saved session', saveSession, undefined],
  [
    'a session that renews itself',
    () => Object.assign(adobe.state.plays, { renewsSilently: true }),
    undefined,
  ],
  ['no saved password', () => setSetting('adobestock_pass', ''), 'missingCredentials'],
  ['no connection', () => Object.assign(adobe.faults, { 'GET /': { reply: 'drop' } }), 'portalDidNotOpen'],
  [
    'a page in place of the list',
    () => {
      adobe.faults[PROBE] = { reply: { body: '<h1>Hello</h1>' } };
      return saveSession();
    },
    'notConfirmed',
  ],
])('the login test opens no window with %s', async (_, prepare, code) => {
  await prepare();
  expect(await locked(testAdobePortalConnection)).toMatchObject(code ? { ok: false, code } : { ok: true });
  expect(chrome.modes()).toEqual(['headless']);
  if (!code) expect(savedSession()).toBe(adobe.state.session);
});

test('the older sign-in waits in its one window for the user, and saves the session', async () => {
  adobe.state.plays.userSendsSignIn = true;
  expect(await locked(adobeLogin)).toMatchObject({ ok: true, confirmed: true });
  expect([chrome.modes(), savedSession()]).toEqual([['visible'], adobe.state.session]);
});

test("the older operations list the tiles, and submit the CSV's files without deleting a namesake", async () => {
  await saveSession();
  for (const name of ['a.jpg', 'a.jpg', 'stranger.jpg']) adobe.add(name);
  expect((await locked(adobeListImages)).map(({ originalName }) => originalName)).toEqual([
    'stranger.jpg',
    'a.jpg',
    'a.jpg',
  ]);
  const csvPath = join(resolveProfileDir(PROFILE), 'metadata.csv');
  writeFileSync(csvPath, 'Filename,Title,Keywords,Category,Releases\na.jpg,A title,"sea, sky",11,\n');
  const result = await locked(() => adobeSubmit({ csvPath, dryRun: false, headless: true }));
  expect(result).toMatchObject({ success: true, imagesSubmitted: 1 });
  expect([adobe.names('review'), adobe.names('pending')]).toEqual([['a.jpg'], ['a.jpg', 'stranger.jpg']]);
});
