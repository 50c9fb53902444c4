/* For tests of steps that wait fixed times for a portal: to be put in place of the pauses and the navigations. */
import type { Page } from 'puppeteer-core';
import { vi } from 'vitest';
import type * as Waits from '../../../server/lib/waits';

const LOOK_AGAIN_MS = 50;
const followed = new WeakSet<Page>();
let current: Page | undefined;

export const lastOpenedPage = () => current;

/** Waits for no selector, which on a sign-in page would never come. */
export const hurriedNavigation = {
  safeGoto: async (page: Page, url: string) => (await follow(page)).goto(url),
  safeReload: async (page: Page) => (await follow(page)).reload(),
};

/** Lasts until the page has nothing more to do, however fast or slow the machine is. */
export async function hurriedSleep(_ms: number, signal?: AbortSignal): Promise<'done' | 'stopped'> {
  do await new Promise((resolve) => setTimeout(resolve));
  while (!signal?.aborted && !(await isAtRest()));
  return signal?.aborted ? 'stopped' : 'done';
}

/** The whole module of waits, with short pauses between the looks of a poll too. */
export function hurriedWaits(waits: typeof Waits, sleep = hurriedSleep): typeof Waits {
  return {
    ...waits,
    sleep,
    pollUntil: (look, options) =>
      waits.pollUntil(look, { ...options, everyMs: Math.min(options.everyMs, LOOK_AGAIN_MS) }),
  };
}

/** The same, where a pause also moves the clock. */
export function clockedWaits(waits: typeof Waits): typeof Waits {
  return hurriedWaits(waits, (ms, signal) => {
    vi.setSystemTime(Date.now() + ms);
    return hurriedSleep(ms, signal);
  });
}

async function isAtRest(): Promise<boolean> {
  if (!current?.browser().connected || current.isClosed()) return true;
  return (await current.evaluate(AWAIT_REST).catch(() => false)) === true;
}

/** Counted in the page, where nothing can begin unseen. Corvalo awaits its own requests, which name credentials. */
const COUNT_WORK = `{
  window.__work = 0;
  const count = (owner, name) => {
    const original = owner[name];
    owner[name] = function (...args) {
      const work = original.apply(this, args);
      if (args[1]?.credentials) return work;
      window.__work++;
      return work.finally(() => window.__work--);
    };
  };
  count(window, 'fetch');
  count(Response.prototype, 'text');
  count(Response.prototype, 'json');
  count(Blob.prototype, 'text');
  navigation.addEventListener('navigate', ({ destination }) => { window.__leaves = !destination.sameDocument; });
  navigation.addEventListener('navigateerror', () => { window.__leaves = false; });
}`;

const AWAIT_REST = `(async () => {
  for (let look = 0; look < 20; look++) {
    await new Promise((resolve) => setTimeout(resolve, look && 10));
    if (document.readyState === 'complete' && !window.__work && !window.__leaves) return true;
  }
})()`;

async function follow(page: Page): Promise<Page> {
  current = page;
  if (followed.has(page)) return page;
  followed.add(page);
  await page.evaluateOnNewDocument(COUNT_WORK);
  const waitForNavigation = page.waitForNavigation.bind(page);
  page.waitForNavigation = (options) => waitForNavigation({ ...options, waitUntil: 'load' });
  const goto = page.goto.bind(page);
  page.goto = (url, options) =>
    goto(url, options?.waitUntil === 'networkidle2' ? { ...options, waitUntil: 'load' } : options);
  return page;
}
