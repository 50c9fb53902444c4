/* Starting Chrome costs more than most runs do. For test files that mock its process module with `{ spy: true }`. */
import type { Browser } from 'puppeteer-core';
import { afterAll, beforeAll, vi } from 'vitest';
import * as chrome from '../../server/submission/browser/chrome/process';

let kept: Browser | undefined;
let clearing: Promise<void> | undefined;

/** How many Chromes run although their session has closed them. */
export const idleChromes = () => (kept && clearing ? 1 : 0);

/** In this block every session gets the same hidden Chrome, without its cookies. */
export function keepOneChrome(): void {
  let real: typeof chrome;

  const clear = async (browser: Browser) => browser.deleteCookie(...(await browser.cookies()));

  beforeAll(async () => {
    real = await vi.importActual('../../server/submission/browser/chrome/process');
    vi.mocked(chrome.startChrome).mockImplementation(async (options) => {
      await clearing;
      clearing = undefined;
      kept ??= await real.startChrome(options);
      return kept;
    });
    vi.mocked(chrome.closeBrowser).mockImplementation((browser) => {
      clearing ??= clear(browser);
      return clearing;
    });
  });
  afterAll(async () => {
    vi.mocked(chrome.startChrome).mockReset();
    vi.mocked(chrome.closeBrowser).mockReset();
    if (kept) await real.closeBrowser(kept);
    kept = clearing = undefined;
  });
}
