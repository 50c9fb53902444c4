/*
 * Starting Chrome costs more than most runs do. For test files that mock the modules `launcher` and `process` with
 * `{ spy: true }`.
 */
import { afterAll, afterEach, beforeAll, vi } from 'vitest';
import { type BrowserSession, launchBrowser } from '../../../server/submission/browser/chrome/launcher';
import { closeBrowser } from '../../../server/submission/browser/chrome/process';

let kept: BrowserSession | undefined;
let clearing: Promise<void> | undefined;

/** How many Chromes run although their session has closed them. */
export const idleChromes = () => (kept && clearing ? 1 : 0);

/** In this block every session gets the same hidden Chrome, without its cookies. */
export function keepOneChrome(): void {
  const [launch, close] = [vi.mocked(launchBrowser), vi.mocked(closeBrowser)];
  const start: typeof launchBrowser = async (options) => {
    launch.mockReset();
    kept = await launchBrowser(options);
    launch.mockImplementation(reuse);
    return kept;
  };
  const reuse = async () => {
    await clearing;
    clearing = undefined;
    return kept as BrowserSession;
  };

  beforeAll(() => {
    launch.mockImplementation(start);
    close.mockImplementation(async (browser) => {
      if (browser !== kept?.browser) return;
      clearing ??= browser.cookies().then((cookies) => browser.deleteCookie(...cookies));
      await clearing;
    });
  });
  // One that hangs would hold up each further test until its limit.
  afterEach(({ task }) => {
    if (!kept || task.result?.state !== 'fail') return;
    kept.browser.process()?.kill('SIGKILL');
    kept = clearing = undefined;
    launch.mockImplementation(start);
  });
  afterAll(async () => {
    launch.mockReset();
    close.mockReset();
    if (kept) await closeBrowser(kept.browser);
    kept = clearing = undefined;
  });
}
