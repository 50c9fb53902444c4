/* What of Pond5's runs depends on Chrome itself: its windows, and its end. */
import type { Page } from 'puppeteer-core';
import { expect, it, vi } from 'vitest';
import { closeAllBrowsers } from '../../../server/submission/browser/chrome/process';
import { lastOpenedPage } from '../helpers/hurried-page';
import { hooks, onceInIngest } from '../helpers/pond5-pauses';
import {
  ask,
  beside,
  described,
  ended,
  hasStalled,
  PATIENT,
  pond5,
  recorded,
  run,
  runAgainstPond5,
  start,
} from '../helpers/pond5-runs';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/pond5-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runAgainstPond5();

it('lets the user sign in and pass two security checks in a step, but gives up at the third', async () => {
  pond5.endSession();
  hooks.user = 'acts';
  pond5.state.plays.bouncesHome = true;
  expect(await ask('login')).toEqual([200, { ok: true, via: 'manual' }]);
  pond5.state.plays.challenge = { at: 'apply-result', times: 3 };
  const { said } = await run(described(['a.jpg']));
  expect(said).toBe('Pond5 security check kept re-appearing — complete it on Pond5 and run again.');
  expect([pond5.requests('POST /challenge').length, pond5.names()]).toEqual([2, ['a.jpg']]);
});

it.each([
  ['the user closes the window', () => lastOpenedPage()?.close()],
  [
    'the page crashes',
    () =>
      lastOpenedPage()
        ?.goto('chrome://crash')
        .catch(() => {}),
  ],
])('says so when %s in the middle', async (_, close) => {
  pond5.state.delays.hiddenReads = 2;
  onceInIngest(close);
  expect((await run(described(['a.jpg']), { headless: false })).said).toBe(
    'The Pond5 window was closed before the work was done.',
  );
});

it('stops in the middle of an upload, and of a page step, with true records', async () => {
  const files = described(['a.jpg', 'stall-1.jpg']);
  let looks = 0;
  hooks.inPause = async () => {
    if (!(await hasStalled()) || ++looks !== 2) return;
    expect(await start(files)).toEqual([409, { error: 'Pond5 run already active' }]);
    expect((await ask('login'))[0]).toBe(409);
    await ask('stop');
  };
  expect(await run(files, { mode: 'upload-only' })).toMatchObject({
    said: expect.stringMatching(/^Pond5 run stopped\. 1 file\(s\) sent .*: a\.jpg\.$/),
    summary: { uploaded: 1, failed: 0 },
  });
  expect(recorded(files)).toEqual(['a.jpg']);

  hooks.inPause = async (ms) => {
    if (ms !== 1000) return;
    await ask('stop');
    await expect.poll(() => beside.chrome?.running(), PATIENT).toEqual([]);
  };
  const { said, text } = await run(files);
  expect([said, text.includes('pipeline:error')]).toEqual(['Pond5 run stopped.', false]);
});

it('leaves the window open on its ticks, and refuses all else until it has gone', async () => {
  pond5.addMany(800);
  const { id } = pond5.addDescribed('ready.mp4');
  pond5.addDescribed('few.mp4', 20);
  await ask('select-ready');
  expect((await ended()).said).toMatch(
    /^Selected 1 ready clip\(s\), skipped 799 incomplete\. More pages follow/,
  );
  expect(await lastOpenedPage()?.$$eval('input:checked', (boxes) => boxes.map(({ value }) => value))).toEqual(
    [`${id}`],
  );
  for (const route of ['upload-apply', 'select-ready', 'login']) {
    expect(await ask(route)).toMatchObject([409, { code: 'reviewWindowOpen' }]);
  }
  // Also when the page crashes: the user may have other tabs there.
  const page = lastOpenedPage() as Page;
  const crash = new Promise((resolve) => page.once('error', resolve));
  page.goto('chrome://crash').catch(() => {});
  await crash;
  await page.browser().newPage();
  await closeAllBrowsers();
  await expect.poll(async () => (await ask('upload-apply'))[0]).toBe(400);
});
