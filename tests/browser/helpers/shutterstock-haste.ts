import type { HTTPRequest, Page } from 'puppeteer-core';
import { vi } from 'vitest';
import type * as Waits from '../../../server/lib/waits';
import type * as Launcher from '../../../server/submission/browser/chrome/launcher';
import { USER_PATH } from '../../stand-ins/portal-replies';

/** A pause moves the clock, and lasts only until the page has its answers. The test may act in it. */
export const pauses = {
  page: undefined as Page | undefined,
  answered: async () => {},
  during: (): unknown => undefined,
};

/** To be put in place of the waits. */
export function hastenedWaits(waits: typeof Waits): typeof Waits {
  return {
    ...waits,
    pollUntil: vi.fn(waits.pollUntil) as typeof waits.pollUntil,
    async sleep(ms, signal) {
      await pauses.answered();
      await pauses.during();
      vi.setSystemTime(Date.now() + ms);
      return signal?.aborted ? 'stopped' : 'done';
    },
  };
}

/** To be put in place of the launcher. */
export function hastenedLauncher(launcher: typeof Launcher): typeof Launcher {
  const launchBrowser = vi.fn<typeof Launcher.launchBrowser>(async (options) => {
    const launched = await launcher.launchBrowser(options);
    hasten(launched.page, (ms) => vi.setSystemTime(Date.now() + ms));
    pauses.page = launched.page;
    pauses.answered = watchRequests(launched.page);
    return launched;
  });
  return { ...launcher, launchBrowser };
}

/**
 * The stand-in's pages are whole once they have loaded, and never change by themselves. So nothing needs to wait
 * for a quiet network, or for a card that is not there; `skipped` is told how long the latter would have taken.
 */
export function hasten(page: Page, skipped: (ms: number) => void = () => {}): void {
  const [goto, reload] = [page.goto.bind(page), page.reload.bind(page)];
  page.goto = (url, options) => goto(url, { ...options, waitUntil: 'load' });
  page.reload = (options) => reload({ ...options, waitUntil: 'load' });
  page.waitForSelector = (async (selector: string, { timeout = 0 } = {}) => {
    const element = await page.$(selector);
    if (element) return element;
    skipped(timeout);
    throw new Error(`Timeout: there is no ${selector}`);
  }) as Page['waitForSelector'];
}

/** Gives a wait that lasts until the page has the answers to its own requests. The line to the user never ends. */
export function watchRequests(page: Page): () => Promise<void> {
  const open = new Set<HTTPRequest>();
  page.on('request', (request) => {
    if (request.resourceType() === 'fetch' && !request.url().includes(USER_PATH)) open.add(request);
  });
  page.on('requestfinished', (request) => open.delete(request));
  page.on('requestfailed', (request) => open.delete(request));
  page.on('framenavigated', () => open.clear());
  const letScriptsRun = () => page.evaluate('new Promise((resolve) => setTimeout(resolve, 10))');
  return async () => {
    try {
      do await letScriptsRun();
      while (open.size > 0);
      await letScriptsRun();
    } catch {
      // The page has gone, and its requests with it.
    }
  };
}
