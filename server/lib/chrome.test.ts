import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { findChrome, launchChrome } from './chrome';

afterEach(() => vi.unstubAllEnvs());

it('prefers the browser that CVO_CHROME names, and takes no other when that cannot be started', () => {
  vi.stubEnv('CVO_CHROME', process.execPath);
  expect(findChrome()).toBe(process.execPath);
  for (const none of ['/no/such/browser', dirname(process.execPath)]) {
    vi.stubEnv('CVO_CHROME', none);
    expect(findChrome()).toBeUndefined();
  }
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
  });

  it('fetches no language model into a profile that stays', async () => {
    const profile = mkdtempSync(join(process.env.HOME!, 'profile-'));
    const state = join(profile, 'Local State');
    const prepare = () =>
      expect(launchChrome({ profile, executablePath: process.execPath })).rejects.toThrow();
    // The window has settings of its own there before its browser has ever run.
    mkdirSync(join(profile, 'Default'));
    await prepare();
    expect(readFileSync(state, 'utf8')).toContain('"on_device_foundational_model_user_settings":false');

    const damaged = '{"os_crypt":{"encrypted_key":"a2V5';
    writeFileSync(state, damaged);
    await prepare();
    expect(readFileSync(state, 'utf8')).toBe(damaged);

    writeFileSync(state, `${damaged}"}}`);
    await (await launchChrome({ profile })).close();
    expect(JSON.parse(readFileSync(state, 'utf8'))).toMatchObject({
      os_crypt: { encrypted_key: 'a2V5' },
      optimization_guide: { on_device_foundational_model_user_settings: false },
    });
  });

  it.skipIf(process.platform === 'win32').each([
    ['hangs', 'exec sleep 600', 60_000],
    ['ends', 'exit', 0],
  ])('is started once more when it %s at its start', async (_, fault, laterMs) => {
    const folder = mkdtempSync(join(process.env.HOME!, 'chrome-'));
    const [script, first] = [join(folder, 'chrome'), join(folder, 'first')];
    const fail = `[ -e '${first}' ] || { touch '${first}'; ${fault}; }`;
    writeFileSync(script, `#!/bin/sh\n${fail}\nexec '${findChrome()}' "$@"\n`, { mode: 0o755 });
    // The clock stands still for the second start, which takes long on a busy machine.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const starting = launchChrome({ executablePath: script, pipe: true });
    await vi.waitFor(() => expect(existsSync(first)).toBe(true));
    await vi.advanceTimersByTimeAsync(laterMs);
    const browser = await starting;
    vi.useRealTimers();
    expect(await browser.version()).toContain('Chrome');
    await browser.close();
  });

  it.each([{ LC_ALL: 'C' }, { LC_ALL: '', LANG: 'C.UTF-8', LC_TIME: 'xx_XX.UTF-8' }])(
    'gives a page the photos with an "ü" in their path, whatever letters the terminal knows: %j',
    async (terminal) => {
      for (const [name, value] of Object.entries(terminal)) vi.stubEnv(name, value);
      const photo = join(mkdtempSync(join(process.env.HOME!, 'Größe-')), 'Tür.jpg');
      writeFileSync(photo, 'a photo');
      const browser = await launchChrome();
      onTestFinished(() => browser.close());
      const page = await browser.newPage();
      await page.setContent('<input type="file">');
      await (await page.$('input'))!.uploadFile(photo);
      const read = `Promise.all([...document.querySelector('input').files].map(async (file) => [file.name, await file.text()]))`;
      expect(await page.evaluate(read)).toEqual([['Tür.jpg', 'a photo']]);
    },
  );

  it('outlives the reset of its pipes after it was let go of', async () => {
    const browser = await launchChrome({ pipe: true });
    const program = browser.process()!;
    const ended = once(program, 'exit');
    onTestFinished(async () => {
      program.kill();
      await ended;
    });
    await browser.disconnect();
    // As the system tells it when Chrome ends with a message unread, which cannot be brought about every time.
    for (const pipe of program.stdio.slice(3))
      expect(() => pipe?.emit('error', new Error('read ECONNRESET'))).not.toThrow();
  });
});
