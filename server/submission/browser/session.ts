import type { Browser, Dialog, Page, Viewport } from 'puppeteer-core';
import { AGENCIES, isTrackedAgency } from '../../../common/agencies/agencies';
import type { BrowserAgency } from '../../../common/agencies/browser';
import { errorText } from '../../lib/error-text';
import { getLogger } from '../../lib/logger/registry';
import { within } from '../../lib/waits';
import { recordAgencyPage } from '../recorder/recorder';
import { LAST_PAGE } from '../recorder/steps';
import { DEFAULT_WINDOW, type LaunchMode } from './chrome/command';
import { type BrowserSession, launchBrowser } from './chrome/launcher';
import { closeBrowser } from './chrome/process';
import { restoreCookies, saveCookies } from './cookies';
import { endWaitsOnStop } from './portal-request';
import { assertProfileLockHeld, type LockHolder, signalLockState, withProfileLock } from './profile-lock';
import { PROFILE_DIRS } from './profiles';

export interface SessionOptions extends LockHolder {
  /** Of the first browser. Headless unless given. */
  mode?: LaunchMode;
  /** The user's stop. It closes the browser, so that whatever waits for the page ends at once. */
  signal?: AbortSignal;
  /** For a run that still has something to do in the page after a stop. */
  staysOpenOnStop?: boolean;
  /** Fills each new browser with the saved cookies. `restoreCookies` unless given. */
  restore?: (page: Page, profile: string) => Promise<unknown>;
}

/** One flow's use of a portal. The browser may be swapped: read `page` anew for every step, never keep it. */
export interface PortalSession {
  readonly agency: BrowserAgency;
  readonly page: Page;
  readonly browser: Browser;
  readonly mode: LaunchMode;
  /** Fires when the browser of this moment is gone: closed by the user, by us, or by a crash. */
  readonly gone: AbortSignal;
  readonly signal: AbortSignal | undefined;
  readonly profile: string;
  /** Closes the browser, then starts the next with the saved cookies, on a blank page. Saves nothing. */
  relaunch(mode: LaunchMode): Promise<void>;
  saveCookies(): Promise<number>;
  /** Tells the pages that the flow waits for its user while `wait` lasts. */
  waitingForUser<Result>(wait: () => Promise<Result>): Promise<Result>;
  /** Gives the browser away: the session's end leaves it open, and the taker keeps others off the profile. */
  leaveOpen(): BrowserSession;
  /** Never fails, and may be called again. Also ends a browser that is just starting. */
  close(): Promise<void>;
}

type Body<Result> = (session: PortalSession) => Promise<Result>;
type Unstoppable = SessionOptions & { signal?: undefined };

/**
 * Waits for the agency's profile, starts Chrome on it with the saved cookies, runs the body, and closes whichever
 * browser is open by then before the next flow gets its turn. After a stop no browser is started, and what the
 * body throws for want of one becomes "stopped".
 */
export function withPortal<Result>(options: Unstoppable, body: Body<Result>): Promise<Result>;
export function withPortal<Result>(options: SessionOptions, body: Body<Result>): Promise<Result | 'stopped'>;
export function withPortal<Result>(options: SessionOptions, body: Body<Result>): Promise<Result | 'stopped'> {
  return withProfileLock(PROFILE_DIRS[options.agency], () => withSession(options, body), options);
}

/** The same for a flow that holds the profile's lock already, as every run of a tracked agency does. */
export function withSession<Result>(options: Unstoppable, body: Body<Result>): Promise<Result>;
export function withSession<Result>(options: SessionOptions, body: Body<Result>): Promise<Result | 'stopped'>;
export async function withSession<Result>(
  options: SessionOptions,
  body: Body<Result>,
): Promise<Result | 'stopped'> {
  let session: PortalSession | undefined;
  try {
    session = await openSession(options);
    return await body(session);
  } catch (error) {
    if (options.signal?.aborted) return 'stopped';
    const closed = session && (await closedWindowText(session, errorText(error)));
    throw closed ? new Error(closed, { cause: error }) : error;
  } finally {
    await session?.close();
  }
}

/** Chrome fails the commands under way a moment before it says that the window has gone. */
const CLOSE_NOTICE_MS = 1000;
/** What Chrome says of a page that is no more. No flow words its own errors so. */
const NO_PAGE =
  /detached|(target|session|connection) closed|protocol error|execution context|main frame too early|ERR_ABORTED/i;

/** A page that is only slow says so in other words. */
export function isOfGonePage(error: unknown): boolean {
  return NO_PAGE.test(errorText(error));
}

export async function isGoneSoon({ gone }: Pick<PortalSession, 'gone'>): Promise<boolean> {
  return (await within(CLOSE_NOTICE_MS, new Promise(() => {}), gone)).outcome === 'stopped';
}

/** What the user is to read in place of an error that only says that the page is no more. */
export async function closedWindowText(
  session: Pick<PortalSession, 'agency' | 'gone'>,
  error = '',
): Promise<string | undefined> {
  if (!NO_PAGE.test(error) || !(await isGoneSoon(session))) return undefined;
  return windowClosed(session.agency);
}

export function windowClosed(agency: BrowserAgency): string {
  return `The ${AGENCIES[agency].name} window was closed before the work was done.`;
}

/** A portal may draw only the cards on the screen: this is enough for a hundred. */
const ROOM_FOR_A_BATCH = 12_000;

/** For a flow whose browser does not fit into one block. It holds the lock until it has closed the session. */
export async function openSession(options: SessionOptions): Promise<PortalSession> {
  const { agency, flow, signal, staysOpenOnStop, restore = restoreCookies } = options;
  const profile = PROFILE_DIRS[agency];
  assertProfileLockHeld(profile);

  let live: LiveBrowser | undefined;
  let isOver = false;
  let isGivenAway = false;
  let isUsersTurn = false;
  let launching: Promise<unknown> = Promise.resolve();

  const refuseWhenOver = () => {
    if (isOver || signal?.aborted) throw new Error('The browser session has ended');
  };
  const closeLive = async () => {
    if (!live) return;
    if (!signal?.aborted && !live.gone.aborted) await recordLastPage(live.page, options);
    await closeBrowser(live.browser);
  };
  const replace = async (mode: LaunchMode) => {
    refuseWhenOver();
    await closeLive();
    refuseWhenOver();
    live = watch(await launchBrowser({ mode, profileDir: profile }), mode);
    const { browser, page } = live;
    // A crashed page never answers again, and every step would wait for it. A user has other tabs, and can load it anew.
    page.once('error', () => void (isGivenAway || closeBrowser(browser)));
    page.on('dialog', (box) => isUsersTurn || isGivenAway || answerForRun(box, agency, mode));
    if (signal) endWaitsOnStop(live.page, signal);
    refuseWhenOver();
    if (mode === 'headless' && flow === 'submit' && isTrackedAgency(agency))
      await page.setViewport({ ...DEFAULT_WINDOW, height: ROOM_FOR_A_BATCH });
    await restore(live.page, profile);
  };
  const relaunch = (mode: LaunchMode) => {
    // One after the other, so that there are never two on the profile.
    const done = launching.then(() => replace(mode));
    launching = done.catch(() => {});
    return done;
  };
  const close = async () => {
    isOver = true;
    signal?.removeEventListener('abort', close);
    await launching;
    if (!isGivenAway) await closeLive();
  };

  if (!staysOpenOnStop) signal?.addEventListener('abort', close);
  try {
    await relaunch(options.mode ?? 'headless');
  } catch (error) {
    await close();
    throw error;
  }

  const current = () => live as LiveBrowser;
  /** Without a size it is as large as its window. Not awaited: the page may never answer, or be closed. */
  const resizePage = (size: Viewport | null) => {
    const { page } = current();
    page.setViewport(size).catch(() => {});
  };
  return {
    agency,
    get page() {
      return current().page;
    },
    get browser() {
      return current().browser;
    },
    get mode() {
      return current().mode;
    },
    get gone() {
      return current().gone;
    },
    signal,
    profile,
    relaunch,
    close,
    saveCookies: () => saveCookies(current().page, profile),
    async waitingForUser(wait) {
      signalLockState('waiting-for-input', { agency, flow, profileDir: profile });
      isUsersTurn = true;
      resizePage(null);
      try {
        return await wait();
      } finally {
        isUsersTurn = false;
        // The runs know the portals' wide pages.
        resizePage(DEFAULT_WINDOW);
        signalLockState('running', { agency, flow, profileDir: profile });
      }
    },
    leaveOpen() {
      isGivenAway = true;
      resizePage(null);
      return { browser: current().browser, page: current().page };
    },
  };
}

/**
 * The page stands still until somebody answers, and a run goes on in the window in which its user has signed in. What
 * leaves a choice is for the flow, which knows what it wants, or for who sees the window.
 */
async function answerForRun(box: Dialog, agency: BrowserAgency, mode: LaunchMode): Promise<void> {
  getLogger(agency).info(`The page shows a box (${box.type()}): ${box.message()}`);
  // Refused where the flow has answered already.
  if (['alert', 'beforeunload'].includes(box.type())) return box.accept().catch(() => {});
  // By then all others who listen have had their turn.
  await Promise.resolve();
  if (mode === 'headless') await box.dismiss().catch(() => {});
}

/** Of runs only: other flows show earnings and logins. The page of Depositphotos holds the session's token. */
async function recordLastPage(page: Page, { agency, flow }: LockHolder): Promise<void> {
  if (flow === 'submit' && agency !== 'depositphotos')
    await recordAgencyPage(page, { agency, step: LAST_PAGE });
}

interface LiveBrowser extends BrowserSession {
  mode: LaunchMode;
  gone: AbortSignal;
}

/** On macOS Chrome outlives its last window, so the page's end counts as well as the browser's. */
function watch({ browser, page }: BrowserSession, mode: LaunchMode): LiveBrowser {
  const gone = new AbortController();
  page.once('close', () => gone.abort());
  browser.once('disconnected', () => gone.abort());
  if (page.isClosed() || !browser.connected) gone.abort();
  return { browser, page, mode, gone: gone.signal };
}
