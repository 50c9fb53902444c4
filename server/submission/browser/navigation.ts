/* Portals are slow, and some never finish loading. The next step reads whatever the page holds by then. */
import type { Page, WaitForOptions } from 'puppeteer-core';
import { errorText } from '../../lib/error-text';
import { sleep } from '../../lib/waits';
import { loadDocument } from './document-load';
import { logBrowser } from './log';

export interface NavigationOptions {
  /** For the navigation, and again for the selector. */
  timeout?: number;
  /** In place of waiting for a quiet network, which a portal with analytics never has. */
  waitForSelector?: string;
  selectorGraceMs?: number;
}

const SETTLE_MS = 3000;

/** Fails when no new document comes, but not for its being slow. */
export function safeGoto(page: Page, url: string, options: NavigationOptions = {}): Promise<void> {
  return navigate(page, url, (wait) => page.goto(url, wait), `Navigation timeout for ${url}`, options);
}

export function safeReload(page: Page, options: NavigationOptions = {}): Promise<void> {
  return navigate(
    page,
    page.url(),
    (wait) => page.reload(wait),
    'Reload timeout — proceeding anyway',
    options,
  );
}

/** Whether the selector appeared. */
export async function navigateAndWait(
  page: Page,
  url: string,
  selector: string,
  timeout = 15_000,
): Promise<boolean> {
  await safeGoto(page, url);
  await sleep(SETTLE_MS);
  return page.waitForSelector(selector, { timeout }).then(
    () => true,
    () => false,
  );
}

async function navigate(
  page: Page,
  url: string,
  go: (wait: WaitForOptions) => Promise<unknown>,
  timeoutLine: string,
  { timeout = 60_000, waitForSelector, selectorGraceMs = 1000 }: NavigationOptions,
): Promise<void> {
  const waitUntil = waitForSelector ? 'domcontentloaded' : 'networkidle2';
  if ((await loadDocument(page, url, go, { waitUntil, timeout })) === 'slow') logBrowser(timeoutLine);
  if (!waitForSelector) return;
  try {
    await page.waitForSelector(waitForSelector, { timeout });
    if (selectorGraceMs > 0) await sleep(selectorGraceMs);
  } catch (error) {
    logBrowser(`Selector ${waitForSelector} not found: ${errorText(error).slice(0, 120)}`);
  }
}
