import { mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { broadcast } from '../../../server/services/status-controller/broadcast';
import { setSetting } from '../../../server/services/storage/settings';
import {
  readSavedCookies,
  type SavedCookie,
  writeSavedCookies,
} from '../../../server/submission/browser/cookies';
import { withProfileLock } from '../../../server/submission/browser/profile-lock';
import { PROFILE_DIRS, resolveProfileDir } from '../../../server/submission/browser/profiles';
import { withPortal } from '../../../server/submission/browser/session';
import { isShutterstockSessionWarm } from '../../../server/submission/shutterstock/portal/session/cookies';
import {
  shutterstockListImages,
  shutterstockLogin,
} from '../../../server/submission/shutterstock/portal/session/stand-alone';
import { PORTAL_URLS } from '../../../server/submission/shutterstock/portal/urls';
import { shutterstockSubmit } from '../../../server/submission/shutterstock/run/legacy-submit';
import {
  ensureShutterstockLoggedIn,
  openShutterstockSession,
  shutterstockSession,
} from '../../../server/submission/shutterstock/sign-in';
import { openMemoryDatabase } from '../../memory-database';
import { prepareChrome } from '../../stand-ins/chrome';
import { type ShutterstockStandIn, startShutterstockStandIn } from '../../stand-ins/shutterstock';

const waitedInVain = vi.hoisted((): number[] => []);
vi.mock('../../../server/services/status-controller/broadcast');
vi.mock('../../../server/submission/browser/chrome/launcher', async (original) => {
  const real = await original<typeof import('../../../server/submission/browser/chrome/launcher')>();
  const launchBrowser: typeof real.launchBrowser = async (options) => {
    const launched = await real.launchBrowser(options);
    (await import('../helpers/shutterstock-haste')).hasten(launched.page, (ms) => waitedInVain.push(ms));
    return launched;
  };
  return { ...real, launchBrowser };
});
vi.mock('../../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../../server/lib/waits')>();
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(signal ? ms : 100, signal) };
});

const PROFILE = PROFILE_DIRS.shutterstock;
const FLOW = { agency: 'shutterstock', flow: 'submit' } as const;

let ss: ShutterstockStandIn;
let chrome: Awaited<ReturnType<typeof prepareChrome>>;

beforeAll(async () => {
  ss = await startShutterstockStandIn();
  chrome = await prepareChrome(ss.ports, { isLean: true });
  Object.assign(process.env, chrome.environment);
  openMemoryDatabase();
  setSetting('shutterstock_user', ss.ftp.login.username);
  setSetting('shutterstock_pass', ss.ftp.login.password);
});
afterAll(() => {
  ss.close();
  chrome.close();
});
beforeEach(async () => {
  ss.reset();
  chrome.reset();
  vi.mocked(broadcast).mockClear();
  await rm(resolveProfileDir(PROFILE), { recursive: true, force: true, maxRetries: 5 });
  mkdirSync(resolveProfileDir(PROFILE), { recursive: true });
  await writeSavedCookies(PROFILE, [ss.sessionCookie() as SavedCookie]);
});
afterEach(() => expect(chrome.running()).toEqual([]));

const locked = <Result>(work: () => Promise<Result>) => withProfileLock(PROFILE, work, FLOW);
const savedSession = () => readSavedCookies(PROFILE).find(({ name }) => name === 'nextc.sid')?.value;
const waitsForUser = () => JSON.stringify(vi.mocked(broadcast).mock.calls).includes('waiting-for-input');
/** A Chrome that hangs at its start is started again after a minute. */
const untilWindowWaits = () => vi.waitUntil(waitsForUser, { timeout: 150_000 });

test('a saved sign-in opens no window, and leads on to the page that was asked for', async () => {
  expect(isShutterstockSessionWarm()).toBe(true);
  await locked(async () => {
    const opened = await openShutterstockSession(PORTAL_URLS.uploadsVideo, { flow: 'earnings-live' });
    if (!opened.ok) throw new Error(opened.error);
    const url = opened.session.page.url();
    await opened.session.close();
    expect(url).toBe(PORTAL_URLS.uploadsVideo);
  });
  expect(chrome.modes()).toEqual(['headless']);
});

test('an expired sign-in gets one window with the login typed in, and waits for the user to send it', async () => {
  ss.endSession();
  const onLoginWindow = vi.fn();
  const entering = withPortal(shutterstockSession({ flow: 'submit' }), async (session) => ({
    ...(await ensureShutterstockLoggedIn(session, { onLoginWindow })),
    url: session.page.url(),
  }));
  await untilWindowWaits();
  expect(ss.requests('POST /login')).toEqual([]);
  ss.user.click('#login');

  expect(await entering).toEqual({ ok: true, url: PORTAL_URLS.dashboard });
  expect(onLoginWindow).toHaveBeenCalledOnce();
  expect(chrome.modes()).toEqual(['headless', 'visible']);
  expect(savedSession()).toBe(ss.state.session);
});

test('a window that the user closes ends the wait, and leaves the saved cookies alone', async () => {
  const before = readSavedCookies(PROFILE);
  ss.endSession();
  const opening = locked(() => openShutterstockSession(PORTAL_URLS.uploads, { flow: 'earnings-live' }));
  await untilWindowWaits();
  chrome.closeWindow();

  expect(await opening).toEqual({ ok: false, error: 'Shutterstock login not completed' });
  expect(readSavedCookies(PROFILE)).toEqual(before);
});

test("the stand-alone sign-in lets the older operations in, on Chrome's own cookies", async () => {
  ss.endSession();
  ss.add('a.jpg', { description: 'A', keywords: ['a'], categories: ['12'] });
  const { username: user, password } = ss.ftp.login;
  ss.state.plays.userSendsSignIn = true;
  await locked(async () => {
    expect(await shutterstockLogin({ user, password })).toEqual({ ok: true });
    // The form is filled at once, not after a wait for cards that it cannot have.
    expect(waitedInVain.filter((ms) => ms > 1000)).toEqual([]);
    expect(savedSession()).toBe(ss.state.session);
    expect(await shutterstockListImages()).toEqual([{ index: 0, originalName: 'a.jpg', selected: false }]);
    expect(await shutterstockSubmit({ dryRun: false, headless: true })).toEqual({
      success: true,
      imagesFound: 1,
      imagesSubmitted: 1,
      limitReached: false,
      imagesLimited: 0,
      submittedNames: [],
      limitedNames: [],
    });
  });
  await expect.poll(() => ss.state.submissions.map(({ names }) => names)).toEqual([['a.jpg']]);
});
