import { existsSync } from 'node:fs';
import type { Writable } from 'node:stream';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { findChrome, launchChrome } from './chrome';

afterEach(() => vi.unstubAllEnvs());

it('prefers the browser that CVO_CHROME names, and takes no other when it is missing', () => {
  vi.stubEnv('CVO_CHROME', process.execPath);
  expect(findChrome()).toBe(process.execPath);
  vi.stubEnv('CVO_CHROME', '/no/such/browser');
  expect(findChrome()).toBeUndefined();
});

describe.skipIf(!findChrome())('with an installed browser', () => {
  it('runs it on a fresh profile that goes with it', async () => {
    const browser = await launchChrome();
    const flag = '--user-data-dir=';
    const profile =
      browser
        .process()
        ?.spawnargs.find((arg) => arg.startsWith(flag))
        ?.slice(flag.length) ?? '';
    expect(existsSync(profile)).toBe(true);
    const page = await browser.newPage();
    expect(await page.evaluate('6 * 7')).toBe(42);
    await browser.close();
    await vi.waitFor(() => expect(existsSync(profile)).toBe(false), 30_000);
  }, 90_000);

  it.skipIf(process.platform === 'win32')(
    'outlives a browser that is let go of and ends with a message unread',
    async () => {
      const browser = await launchChrome({ pipe: true });
      const { pid = 0, stdio } = browser.process() ?? {};
      const toChrome = stdio?.[3] as Writable;
      const reset = new Promise((resolve) => toChrome.once('close', resolve));
      await browser.disconnect();
      process.kill(pid, 'SIGSTOP');
      await new Promise((resolve) => toChrome.write('{}\0', resolve));
      process.kill(-pid, 'SIGKILL');
      // An error without a listener would fail the run from here.
      expect(await reset).toBe(true);
    },
    90_000,
  );
});
