/* The start and the end of every Chrome that the server runs. */
import type { Browser } from 'puppeteer-core';
import type { ChromeOptions } from '../../../lib/chrome';
import { within } from '../../../lib/waits';

const CLOSE_LIMIT_MS = 15_000;
/** Inside the few seconds that the whole shutdown has. */
const SHUTDOWN_LIMIT_MS = 2000;

const running = new Set<Browser>();
const closings = new WeakMap<Browser, Promise<void>>();
let shutdowns = 0;

export async function startChrome(options: ChromeOptions): Promise<Browser> {
  const shutdownsBefore = shutdowns;
  // The driver is heavy, and most starts of the program never need it.
  const { launchChrome } = await import('../../../lib/chrome');
  // Steered over a pipe, Chrome ends when the server dies. One that lived on would lose its locks to the next.
  const browser = await launchChrome({ ...options, pipe: true });
  running.add(browser);
  browser.process()?.once('exit', () => running.delete(browser));
  if (shutdowns === shutdownsBefore) return browser;
  await closeBrowser(browser);
  throw new Error('Corvalo is shutting down');
}

/** Asks Chrome to close, and kills it when it does not. Never fails; a second call waits for the first. */
export function closeBrowser(browser: Browser): Promise<void> {
  const closing = closings.get(browser) ?? killUnless(browser, CLOSE_LIMIT_MS, async () => browser.close());
  closings.set(browser, closing);
  return closing;
}

export async function closeAllBrowsers(): Promise<void> {
  shutdowns++;
  await Promise.all(
    [...running].map((browser) => killUnless(browser, SHUTDOWN_LIMIT_MS, () => closeBrowser(browser))),
  );
}

async function killUnless(browser: Browser, limitMs: number, close: () => Promise<void>): Promise<void> {
  const closed = await within(limitMs, close()).catch(() => undefined);
  if (closed?.outcome === 'done') return;
  try {
    browser.process()?.kill('SIGKILL');
  } catch {
    // It has gone meanwhile.
  }
}
