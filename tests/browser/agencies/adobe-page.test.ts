import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, Page } from 'puppeteer-core';
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest';
import type { CaptchaChallenge } from '../../../common/jobs/pipeline';
import type { BatchInfo } from '../../../server/submission/adobe/portal/batch-info';
import { uploadViaBrowser } from '../../../server/submission/adobe/portal/page/chooser-upload';
import {
  type PageSubmitOptions,
  UPLOADS_UNREADABLE_MESSAGE,
} from '../../../server/submission/adobe/portal/page/chunk';
import { submitOnPage } from '../../../server/submission/adobe/portal/page/submit-on-page';
import { PORTAL_URLS } from '../../../server/submission/adobe/portal/urls';
import { launchBrowser } from '../../../server/submission/browser/chrome/launcher';
import { closeBrowser } from '../../../server/submission/browser/chrome/process';
import { type SavedCookie, setLiveCookies } from '../../../server/submission/browser/cookies';
import { withProfileLock } from '../../../server/submission/browser/profile-lock';
import { PROFILE_DIRS } from '../../../server/submission/browser/profiles';
import { answerCaptcha } from '../../../server/submission/core/human-check';
import { type AdobeStandIn, startAdobeStandIn } from '../../stand-ins/adobe';
import { prepareChrome } from '../../stand-ins/chrome';
import { hurriedNavigation } from '../helpers/hurried-page';

/** While a test sets it: how long tiles are waited for. Then polls are unhurried, as a page takes a moment to begin. */
const forTiles = vi.hoisted((): { ms?: number } => ({}));
vi.mock('../../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../../server/lib/waits')>();
  const hurried = (await import('../helpers/hurried-page')).hurriedWaits(waits);
  const pollUntil: typeof waits.pollUntil = (look, options) => {
    const { ms } = forTiles;
    if (!ms) return hurried.pollUntil(look, options);
    const timeoutMs = options.timeoutMs === 60_000 ? ms : options.timeoutMs;
    return waits.pollUntil(look, { ...options, everyMs: 1000, timeoutMs });
  };
  return { ...hurried, pollUntil };
});
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

let adobe: AdobeStandIn;
let chrome: Awaited<ReturnType<typeof prepareChrome>>;
let browser: Browser;
let page: Page;
let folder: string;

beforeAll(async () => {
  adobe = await startAdobeStandIn();
  chrome = await prepareChrome(adobe.ports, { hasScreen: true });
  Object.assign(process.env, chrome.environment);
  const profileDir = PROFILE_DIRS.adobe;
  ({ browser, page } = await withProfileLock(
    profileDir,
    () => launchBrowser({ mode: 'headless', profileDir }),
    {
      agency: 'adobe',
      flow: 'submit',
    },
  ));
});
afterAll(async () => {
  await closeBrowser(browser);
  adobe.close();
  chrome.close();
});
beforeEach(async () => {
  adobe.reset();
  await setLiveCookies(page, [adobe.sessionCookie() as SavedCookie]);
  folder = mkdtempSync(join(tmpdir(), 'adobe-page-'));
  vi.stubEnv('TMPDIR', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  const csvFiles = readdirSync(folder).filter((name) => name.endsWith('.csv'));
  rmSync(folder, { recursive: true });
  expect(csvFiles).toEqual([]);
});

const CAFE = 'Café.jpg'.normalize('NFD');

/** Submits files that lie on the portal, and tells what was reported of them. */
async function submit(
  filenames: string[],
  batch: Partial<BatchInfo> = {},
  more: Partial<PageSubmitOptions> = {},
) {
  const rowOf = (name: string) => `${name.normalize()},A title,"sea, sky",11,\n`;
  const submitted: Record<string, string | undefined> = {};
  const failed: Record<string, string> = {};
  await hurriedNavigation.safeGoto(page, PORTAL_URLS.uploads);
  const result = await submitOnPage({
    page,
    batch: {
      contentType: 'none',
      csvOf: (names) => `Filename,Title,Keywords,Category,Releases\n${[...names].map(rowOf).join('')}`,
      filenames,
      aiGenerated: false,
      editorial: false,
      illustration: false,
      hasVideo: false,
      hasRelease: false,
      ...batch,
    },
    dryRun: false,
    cleanChecked: new Set(filenames),
    sentAgain: new Set(filenames),
    onSubmitted: ({ filenames, fileIdMap }) => {
      for (const name of filenames) submitted[name] = fileIdMap.get(name);
    },
    onFailed: (names, reason) => {
      for (const name of names) failed[name] = reason;
    },
    ...more,
  });
  return { result, submitted, failed };
}

const add = (name: string) => String(adobe.add(name).id);

describe('the submit on the uploads page', () => {
  test('submits the keeper of each name, accents included, and leaves what is not its own', async () => {
    add('stranger.jpg');
    adobe.add('a.jpg', { place: 'review' });
    const surplus = add('a.jpg');
    const ids = { 'a.jpg': add('a.jpg'), [CAFE]: add(CAFE) };
    const batch = { contentType: 'ai', aiGenerated: true, illustration: true } as const;

    const { result, submitted, failed } = await submit(['a.jpg', CAFE, 'lost.jpg'], batch);

    expect(submitted).toEqual(ids);
    expect(failed).toEqual({
      'lost.jpg': 'Silently lost by Adobe — reset to new: look under "Upload issues" there',
    });
    expect(result).toMatchObject({ success: true, imagesSubmitted: 2 });
    const flags = { isGenTech: true, isGenTechPropertyRelease: true, contentType: 2, title: 'A title' };
    expect(adobe.entries('review').slice(1)).toMatchObject([flags, flags]);
    expect(adobe.entries('deleted').map(({ id }) => String(id))).toEqual([surplus]);
    expect(adobe.names('pending')).toEqual(['stranger.jpg']);
  });

  test('a look before the CSV that breaks off is taken again', async () => {
    const id = add('a.jpg');
    adobe.faults['GET /en/uploads'] = { reply: 'drop', after: 1, times: 2 };
    expect(await submit(['a.jpg'])).toMatchObject({ submitted: { 'a.jpg': id }, failed: {} });
  });

  test.each([
    'edit-menu-upload-csv',
    'has-release-no',
    'save-work',
    'tc-reviewed-guidelines',
    'send-moderation-button',
  ])('a session that is renewed at the click on %s costs no photo', async (control) => {
    const id = add('a.jpg');
    Object.assign(adobe.state.plays, { renewsSilently: true, sessionEndsAtClick: control });
    const { submitted, failed } = await submit(['a.jpg']);
    expect([submitted, failed, adobe.names('deleted')]).toEqual([{ 'a.jpg': id }, {}, []]);
    expect(adobe.requests('POST /en/content/submit')).toHaveLength(1);
    expect(adobe.state.plays.sessionEndsAtClick).toBeUndefined();
  });

  test('nor does a page that moves on again meanwhile', async () => {
    const id = add('a.jpg');
    const left = vi.fn(() => void page.evaluate('void location.reload()'));
    const onStep = (key: string) => key === 'select-all' && left.mock.calls.length < 2 && left();
    expect(await submit(['a.jpg'], {}, { onStep })).toMatchObject({ submitted: { 'a.jpg': id }, failed: {} });
    expect(left).toHaveBeenCalledTimes(2);
  });

  test('a dry run sets the flags, and neither sends nor deletes', async () => {
    add('a.jpg');
    const id = add('a.jpg');
    const { submitted } = await submit(
      ['a.jpg'],
      { contentType: 'editorial', editorial: true },
      { dryRun: true },
    );
    expect(submitted).toEqual({ 'a.jpg': id });
    expect(adobe.entries()).toMatchObject([{ place: 'pending' }, { place: 'pending', isIllustrative: true }]);
  });

  const DISABLED = expect.stringContaining('Submit button stayed disabled');
  test.each([
    { plays: { reviewUnreadable: true }, place: 'review', isSubmitted: true },
    {
      plays: { failing: { save: {}, delete: {}, submit: { 'a.jpg': 1 } } },
      place: 'review',
      isSubmitted: true,
    },
    { plays: { declined: 'all' }, place: 'pending', unknown: ['a.jpg'] },
    { plays: { submitDisabled: true }, place: 'deleted', reason: DISABLED, error: DISABLED },
    {
      plays: { neverListed: 'all' },
      place: 'pending',
      error: 'No images found on portal after retries: look under "Upload issues" there',
    },
    {
      plays: { sessionEndsAtClick: 'send-moderation-button' },
      place: 'pending',
      error: UPLOADS_UNREADABLE_MESSAGE,
      unknown: ['a.jpg'],
    },
    { plays: { lost: 'all' }, place: 'deleted', unknown: ['a.jpg'] },
  ])('under $plays', async ({ plays, place, isSubmitted, reason, error, unknown }) => {
    adobe.add('older.jpg', { place: 'review' });
    const entry = adobe.add('a.jpg');
    Object.assign(adobe.state.plays, plays);
    const { result, submitted, failed } = await submit(['a.jpg']);
    expect(submitted).toEqual(isSubmitted ? { 'a.jpg': String(entry.id) } : {});
    expect([failed['a.jpg'], result.error, result.unknownNames]).toEqual([reason, error, unknown]);
    expect(entry.place).toBe(place);
  });

  test('a batch that the page saves for long is submitted afterwards', async () => {
    const id = add('a.jpg');
    const onStep = (_: string, message: string) => {
      if (!message.endsWith('Looking for submit button…')) return;
      void page.evaluate(`{
        const button = document.querySelector('[data-t="submit-moderation-button"]');
        const next = Object.assign(button.cloneNode(true), { onclick: button.onclick });
        button.disabled = true;
        fetch('/en/uploads/releases').then(() => button.replaceWith(next));
      }`);
    };
    expect(await submit(['a.jpg'], {}, { onStep })).toMatchObject({ submitted: { 'a.jpg': id }, failed: {} });
  });

  test.each([
    ['the retry', 'Post-verify: navigating', { declined: 'all' }],
    ['the last account', 'Match loop #2', {}],
  ])('a session that ends before %s makes nothing submitted or lost', async (_, moment, plays) => {
    adobe.add('older.jpg', { place: 'review' });
    add('a.jpg');
    Object.assign(adobe.state.plays, plays);
    const onStep = (_: string, message: string) => {
      if (!message.includes(moment)) return;
      if ('declined' in plays) adobe.state.plays.sessionEndsAtClick = 'edit-menu-upload-csv';
      else adobe.endSession();
    };
    const { result, submitted, failed } = await submit(['a.jpg', 'late.jpg'], {}, { onStep });
    expect(Object.keys(submitted)).toEqual(adobe.names('review').slice(1));
    expect([failed, result.error]).toEqual([{}, UPLOADS_UNREADABLE_MESSAGE]);
  });

  test('a session that is renewed during the retry does not end the batch', async () => {
    add('a.jpg');
    Object.assign(adobe.state.plays, { renewsSilently: true, declined: 'all' });
    const onStep = (_: string, message: string) => {
      if (message.includes('Uploading retry CSV'))
        adobe.state.plays.sessionEndsAtClick = 'tc-reviewed-guidelines';
    };
    const { result, failed } = await submit(['a.jpg'], {}, { onStep });
    expect([result.error, result.unknownNames, failed]).toEqual([undefined, ['a.jpg'], {}]);
  });

  test('a content type that did not take stops before Submit, and clears only clean-checked files', async () => {
    adobe.state.plays.banner = true;
    add('a.jpg');
    add('unchecked.jpg');
    const onStep = (key: string, message: string) => key === 'cleanup' && lines.push(message);
    const lines: string[] = [];
    const { result, failed } = await submit(
      ['a.jpg', 'unchecked.jpg'],
      { contentType: 'ai' },
      { cleanChecked: new Set(['a.jpg']), onStep },
    );
    expect(result).toMatchObject({ error: 'CONTENT_TYPE_UNVERIFIED', settledNames: ['a.jpg'] });
    expect(failed['a.jpg']).toBe('Content type not verified: AI-generated checkbox is NOT checked');
    expect([adobe.names('deleted'), adobe.names('pending')]).toEqual([['a.jpg'], ['unchecked.jpg']]);
    expect(lines[0]).toMatch(/^Left on Adobe .*unchecked\.jpg$/);
  });

  test('a namesake that stays on the page is not sent in the retry', async () => {
    const namesake = adobe.add('a.jpg');
    const id = add('a.jpg');
    adobe.state.plays.reviewUnreadable = true;
    const { submitted } = await submit(['a.jpg'], {}, { cleanChecked: new Set() });
    expect([submitted, namesake.place]).toEqual([{ 'a.jpg': id }, 'pending']);
  });

  test('an error after the send does not remove the tile that an accepted file still has', async () => {
    add('a.jpg');
    adobe.state.plays.reviewUnreadable = true;
    adobe.state.delays.copy = 9;
    const steps: string[] = [];
    const onStep = (key: string, message: string) => {
      steps.push(key);
      if (message.startsWith('Post-verify')) throw new Error('net::ERR_NETWORK_CHANGED');
    };
    const { result } = await submit(['a.jpg'], {}, { onStep });
    expect([result.error, result.settledNames]).toEqual(['net::ERR_NETWORK_CHANGED', undefined]);
    expect(steps).not.toContain('cleanup');
  });

  test('a stop after the review page keeps what that page confirmed', async () => {
    const id = add('a.jpg');
    add('b.jpg');
    adobe.state.plays.declined = ['b.jpg'];
    const stop = new AbortController();
    const onStep = (_: string, message: string) => message.startsWith('Post-verify') && stop.abort();
    const { result, submitted, failed } = await submit(
      ['a.jpg', 'b.jpg'],
      {},
      { onStep, signal: stop.signal },
    );
    expect([result.error, submitted, failed]).toEqual(['Aborted', { 'a.jpg': id }, {}]);
    expect(adobe.names('pending')).toEqual(['b.jpg']);
  });
});

describe('the human check', () => {
  async function submitWith(user: (challenge: CaptchaChallenge) => unknown, signal?: AbortSignal) {
    add('a.jpg');
    const shown: CaptchaChallenge[] = [];
    const emit: PageSubmitOptions['emit'] = (event) => {
      if (event.type !== 'captcha:show') return;
      shown.push(event);
      user(event);
    };
    return { ...(await submit(['a.jpg'], {}, { emit, signal })), shown };
  }

  test('is shown again after a wrong answer, and a caption may follow', async () => {
    adobe.state.challenges = ['image-select', 'caption'];
    const { shown, result } = await submitWith(({ captchaType: type }) => {
      const indices = adobe.state.answersGiven === 0 ? [1] : adobe.rightPictures();
      answerCaptcha({ type, indices, text: 'A circle' });
    });
    expect(shown).toMatchObject([
      { prompt: 'Select all images containing a circle', objectName: 'circle', images: { length: 6 } },
      { images: expect.arrayContaining([expect.stringContaining('#question-1-0')]) },
      { captchaType: 'caption', thumbnailUrl: expect.stringContaining('#question-2-0') },
    ]);
    expect([result.imagesSubmitted, adobe.names('review')]).toEqual([1, ['a.jpg']]);
  });

  test("may be answered in Chrome's own window", async () => {
    adobe.state.challenges = ['caption'];
    const { result } = await submitWith(async () => {
      await page.type('textarea', 'A circle');
      await page.click('[data-t="captcha-caption-continue"]');
    });
    expect(result.imagesSubmitted).toBe(1);
    expect(answerCaptcha({ type: 'caption' })).toBe(false);
  });

  test('ends at a stop, which fails and deletes nothing', async () => {
    adobe.state.challenges = ['image-select'];
    const stop = new AbortController();
    const { result, failed } = await submitWith(() => stop.abort(), stop.signal);
    expect([result.error, failed, adobe.names('pending')]).toEqual(['Aborted', {}, ['a.jpg']]);
    expect(answerCaptcha({ type: 'image-select' })).toBe(false);
  });
});

describe('the delivery through the file chooser', () => {
  async function deliver(names: string[], more: object = {}, content = 'picture') {
    const paths = names.map((name) => join(folder, name));
    for (const path of paths) writeFileSync(path, content);
    await hurriedNavigation.safeGoto(page, PORTAL_URLS.uploads);
    return uploadViaBrowser({ page, paths, chunkSize: 2, ...more });
  }

  test('goes by the reloaded grid and the upload issues, and ends on the grid', async () => {
    adobe.state.plays.banner = true;
    adobe.add('b.jpg', { place: 'issues' });
    expect(await deliver(['a.jpg', 'b.jpg', CAFE])).toEqual({ uploaded: ['a.jpg', CAFE], failed: ['b.jpg'] });
    expect(adobe.requests('POST /en/upload').map(({ files }) => files.length)).toEqual([2, 1]);
    expect(page.url()).toBe(PORTAL_URLS.uploads);
  });

  test.each(['no tile', 'a late tile of an earlier file'])(
    'waits for a clip that uploads for longer than tiles are waited for, not for a tracker, while there is %s',
    async (tile) => {
      forTiles.ms = 200;
      // At 100 kB/s.
      await page.emulateNetworkConditions({ upload: 100_000, download: 1e9, latency: 0 });
      onTestFinished(async () => {
        forTiles.ms = undefined;
        await page.emulateNetworkConditions(null);
      });
      adobe.faults['POST /en/content/submit'] = { reply: 'hang' };
      const onLeaving = vi.fn(() => {
        if (onLeaving.mock.calls.length > 1) return;
        // As of a slow page, which has loaded to its end only now.
        setTimeout(() => page.emit('domcontentloaded', undefined), 500);
        void page.evaluate(
          'document.body.appendChild(document.createElement("iframe")).contentWindow.fetch("/en/content/submit", { method: "POST" }); 0',
        );
        if (tile === 'no tile') return;
        void page.evaluate(
          'document.querySelector(\'#grid\').innerHTML += \'<div class="upload-tile"><i role="option"></i></div>\'',
        );
      });
      const delivery = await deliver(['clip.mp4'], { onLeaving }, 'x'.repeat(200_000));
      expect(delivery).toEqual({ uploaded: ['clip.mp4'], failed: [] });
      expect(onLeaving).toHaveBeenCalledTimes(2);
    },
  );

  test('ends with the session, once it has noted the photos whose upload that broke off', async () => {
    adobe.faults['POST /en/upload'] = { reply: 'hang' };
    const onLeaving = vi.fn();
    const delivery = deliver(['a.jpg', 'b.jpg', 'c.jpg'], { onLeaving });
    const ended = expect(delivery).rejects.toThrow('Adobe Stock needs you to sign in.');
    await expect.poll(() => adobe.requests('POST /en/upload').length).toBe(1);
    adobe.endSession();
    await page.evaluate('void location.reload()');
    await ended;
    const left = ['a.jpg', 'b.jpg'].map((name) => join(folder, name));
    expect(onLeaving.mock.calls).toEqual([[left], [left]]);
  });

  test.each(['opening upload panel', 'selecting files'])(
    'opens the panel anew when the portal goes on to another page: %s',
    async (moment) => {
      const left = vi.fn(() => void page.evaluate('void location.reload()'));
      const onStep = (_: string, line: string) =>
        line.includes(moment) && left.mock.calls.length === 0 && left();
      expect(await deliver(['a.jpg'], { onStep })).toEqual({ uploaded: ['a.jpg'], failed: [] });
      expect(adobe.entries()).toHaveLength(1);
    },
  );

  test('goes on with a session that Adobe renews by itself', async () => {
    await browser.deleteCookie(...(await browser.cookies()));
    adobe.state.plays.renewsSilently = true;
    await page.goto(PORTAL_URLS.uploads);
    await page.waitForFunction('location.hash && document.querySelector("#grid")');
    const path = join(folder, 'a.jpg');
    writeFileSync(path, 'picture');
    expect(await uploadViaBrowser({ page, paths: [path] })).toEqual({ uploaded: ['a.jpg'], failed: [] });
  });

  test('does not take the grid for the issues when their tab leads nowhere', async () => {
    adobe.state.plays.issuesTab = 'without-link';
    // The reload comes; the navigation to the issues does not.
    vi.spyOn(page, 'waitForNavigation')
      .mockImplementationOnce(Page.prototype.waitForNavigation)
      .mockRejectedValueOnce(new Error('Timeout'));
    expect(await deliver(['a.jpg'])).toEqual({ uploaded: ['a.jpg'], failed: [] });
  });

  test('without a Browse button says that uploading is suspended, and that no file has left', async () => {
    adobe.state.plays.noBrowse = true;
    const onLeaving = vi.fn();
    await expect(deliver(['a.jpg'], { onLeaving })).rejects.toThrow('submission.adobe.uploadSuspended');
    expect(onLeaving).not.toHaveBeenCalled();
  });

  test('after a stop chooses no more, and confirms nothing', async () => {
    const stop = new AbortController();
    const onStep = (_: string, message: string) => message.includes('3-3/3') && stop.abort();
    const names = ['a.jpg', 'b.jpg', 'c.jpg'];
    expect(await deliver(names, { onStep, signal: stop.signal })).toEqual({ uploaded: [], failed: names });
    expect(adobe.names('pending')).toEqual(['a.jpg', 'b.jpg']);
  });
});
