/* For tests of steps that wait fixed times for a portal: to be put in place of the pauses and the navigations. */
import type { HTTPRequest, Page } from 'puppeteer-core';

const QUIET_MS = 40;
const fetching = new WeakMap<Page, Set<HTTPRequest>>();
let current: Page | undefined;

export const lastOpenedPage = () => current;

/** Waits for no selector, which on a sign-in page would never come. */
export const hurriedNavigation = {
  safeGoto: (page: Page, url: string) => follow(page).goto(url),
  safeReload: (page: Page) => follow(page).reload(),
};

/** Lasts until the page has nothing more to fetch, however slow the machine is. */
export async function hurriedSleep(_ms: number, signal?: AbortSignal): Promise<'done' | 'stopped'> {
  for (let quietLooks = 0; quietLooks < 2 && current?.browser().connected && !current.isClosed(); ) {
    await new Promise((resolve) => setTimeout(resolve, QUIET_MS));
    const isLoaded = await current.evaluate('document.readyState === "complete"').catch(() => false);
    quietLooks = isLoaded && !fetching.get(current)?.size ? quietLooks + 1 : 0;
  }
  return signal?.aborted ? 'stopped' : 'done';
}

/** Not by the driver's own count, which never forgets a request that a navigation has cut off. */
function follow(page: Page): Page {
  current = page;
  if (fetching.has(page)) return page;
  const requests = new Set<HTTPRequest>();
  fetching.set(page, requests);
  page.on('request', (request) => /fetch|document/.test(request.resourceType()) && requests.add(request));
  page.on('response', (response) => requests.delete(response.request()));
  page.on('requestfailed', (request) => requests.delete(request));
  page.on('framenavigated', () => requests.clear());
  const waitForNavigation = page.waitForNavigation.bind(page);
  page.waitForNavigation = (options) => waitForNavigation({ ...options, waitUntil: 'load' });
  return page;
}
