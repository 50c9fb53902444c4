/*
 * The window that "Select ready files" leaves to the user. It is never closed for them, and no other Chrome starts
 * on the profile until it has exited: the start would take the lock files of a living browser.
 */
import type { Browser } from 'puppeteer-core';
import { BROWSER_LAUNCH_CODES } from '../../../../common/agencies/browser';
import { pollUntil, within } from '../../../lib/waits';
import { closeBrowser } from '../../browser/chrome/process';
import { log } from './log';

/** On macOS Chrome outlives its last window. So long without a tab counts as closed. */
const POND5_REVIEW_CLOSE_GRACE_MS = 2000;
const POND5_LEFTOVER_CLOSE_WAIT_MS = 20_000;
const POND5_LEFTOVER_EXIT_CHECK_MS = 2000;
const EXIT_POLL_MS = 100;

export const POND5_REVIEW_WINDOW_OPEN_MESSAGE =
  'The Pond5 window from Select ready files is still open. Review and submit there, then close that window and try again.';

class Pond5ReviewWindowOpenError extends Error {
  override name = 'Pond5ReviewWindowOpenError';
  constructor() {
    super(POND5_REVIEW_WINDOW_OPEN_MESSAGE);
  }
}

class Pond5LeftoverBrowserError extends Error {
  override name = 'Pond5LeftoverBrowserError';
  constructor() {
    super(BROWSER_LAUNCH_CODES.launchFailed);
  }
}

interface ReviewWindowEntry {
  browser: Browser;
  open: boolean;
  grace?: ReturnType<typeof setTimeout>;
  closing?: Promise<void>;
  stopListening(): void;
}

let registered: ReviewWindowEntry | undefined;

export function isPond5ReviewWindowOpen(): boolean {
  return registered?.open ?? false;
}

export function keepPond5BrowserOpen(browser: Browser): void {
  if (registered) forget(registered);
  if (!browser.connected) return;
  const onExit = () => {
    if (!entry.open) return;
    log().info('Pond5 review window closed by the user (Chrome exited).');
    forget(entry);
  };
  const onTabClosed = () => {
    if (entry.open && !hasTab(browser)) startGrace(entry);
  };
  const entry: ReviewWindowEntry = {
    browser,
    open: true,
    stopListening() {
      browser.off('disconnected', onExit);
      browser.off('targetdestroyed', onTabClosed);
    },
  };
  browser.on('disconnected', onExit);
  browser.on('targetdestroyed', onTabClosed);
  registered = entry;
  onTabClosed();
}

/** Before every start of Chrome on the profile. After a refusal the next call looks again. */
export async function ensurePond5ProfileFree(): Promise<void> {
  const entry = registered;
  if (!entry) return;
  if (entry.open) throw new Pond5ReviewWindowOpenError();
  if (entry.closing && (await within(POND5_LEFTOVER_CLOSE_WAIT_MS, entry.closing)).outcome !== 'done') {
    log().warn('Pond5 leftover Chrome did not close in time — not launching over it.');
    throw new Pond5LeftoverBrowserError();
  }
  if (!(await exitsWithin(entry.browser, POND5_LEFTOVER_EXIT_CHECK_MS))) {
    log().warn('Pond5 leftover Chrome is still running — not launching over it.');
    throw new Pond5LeftoverBrowserError();
  }
  forget(entry);
}

function startGrace(entry: ReviewWindowEntry): void {
  const { browser } = entry;
  clearTimeout(entry.grace);
  entry.grace = setTimeout(() => {
    if (hasTab(browser)) return;
    // First, so that our own close is not taken for the user's.
    entry.open = false;
    if (!browser.connected) return forget(entry);
    log().info('Pond5 review window has no tab left — closing its leftover Chrome.');
    entry.closing = closeBrowser(browser).then(() => {
      if (hasExited(browser)) forget(entry);
    });
  }, POND5_REVIEW_CLOSE_GRACE_MS);
}

function forget(entry: ReviewWindowEntry): void {
  entry.stopListening();
  clearTimeout(entry.grace);
  if (registered === entry) registered = undefined;
}

function hasTab(browser: Browser): boolean {
  return browser.targets().some((target) => target.type() === 'page');
}

function hasExited(browser: Browser): boolean {
  const child = browser.process();
  return child ? child.exitCode !== null || child.signalCode !== null : !browser.connected;
}

async function exitsWithin(browser: Browser, timeoutMs: number): Promise<boolean> {
  return (await pollUntil(() => hasExited(browser), { everyMs: EXIT_POLL_MS, timeoutMs })).outcome === 'done';
}
