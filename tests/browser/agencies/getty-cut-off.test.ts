import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { GETTY_LANGUAGE_RESTORE_KEY } from '../../../common/settings-defaults';
import { getHistoryByAgency } from '../../../server/services/schedule/submission-history';
import { setSetting } from '../../../server/services/storage/settings';
import { withPortal } from '../../../server/submission/browser/session';
import { createRunLog } from '../../../server/submission/core/run-log';
import { runSubmitFlow } from '../../../server/submission/core/submit-flow';
import { account } from '../../../server/submission/getty/account';
import { runGettyPipeline } from '../../../server/submission/getty/run/pipeline';
import { loginToGettyEsp } from '../../../server/submission/getty/sign-in';
import { call, library } from '../../server/running-library';
import { page } from '../../stand-ins/portal-replies';
import { once, pauses } from '../helpers/getty-pauses';
import {
  chrome,
  described,
  expectLanguageGivenBack,
  history,
  idsAtPortal,
  portal,
  run,
  runAgainstGetty,
  stop,
  stored,
  wasSubmitted,
} from '../helpers/getty-runs';
import { lastOpenedPage } from '../helpers/hurried-page';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/getty-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runAgainstGetty();

describe('a lost session', () => {
  it('ends the wait at once, and the next run gives the language back', async () => {
    const files = await described(['slow-a.jpg']);
    portal.state.delays.slowLoads = 1000;
    const { errors } = await run(
      files,
      {},
      (line) => line.includes('finish processing') && portal.endSession(),
    );

    expect(errors).toEqual([expect.stringMatching(/^Getty signed us out — /)]);
    expect(getHistoryByAgency('getty')[0]?.error).toContain(errors[0]);
    expect(portal.state.preferences.locale).toBe('en');
    expect(await (await call('/api/settings')).text()).not.toContain(GETTY_LANGUAGE_RESTORE_KEY);

    await run(files, {}, (line) => line === 'Opening Create Batch dialog' && stop());
    expectLanguageGivenBack();
  });

  it('is named when it is a request that meets it', async () => {
    const { errors } = await run(
      await described(['a.jpg']),
      {},
      (line) => line.startsWith('Fetching contributions') && portal.endSession(),
    );
    expect(errors).toEqual([expect.stringMatching(/^Getty signed us out — the portal answered 401/)]);
  });

  it('is renewed right before Submit, so that the upload is not lost', async () => {
    const files = await described(['a.jpg', 'b.jpg']);
    let said = '';
    pauses.during = async () => {
      if (!said.startsWith('Refreshing')) return;
      pauses.during = () => {};
      portal.endSession();
      await lastOpenedPage()?.reload();
    };
    const { errors } = await run(files, {}, (line) => {
      said = line;
    });
    expect([errors, stored(files)]).toEqual([[], idsAtPortal(files)]);
  });

  it('is renewed after Submit, so that what went is stored', async () => {
    once(wasSubmitted, portal.endSession);
    const files = await described(['a.jpg']);
    expect((await run(files)).errors).toEqual([]);
    expect(stored(files)).toEqual(idsAtPortal(files));
  });

  it('calls the user to a window for a human check', async () => {
    portal.endSession();
    portal.state.plays.humanCheck = true;
    once(() => chrome.modes().includes('visible'), portal.signInByHand);
    const result = await withPortal({ agency: 'getty', flow: 'test-connection' }, (session) =>
      loginToGettyEsp(session, { ...portal.state.account, autoLoginTimeoutMs: 500 }),
    );

    expect(result.ok).toBe(true);
    expect(chrome.modes().slice(0, 2)).toEqual(['headless', 'visible']);
  });
});

const signInLoads = () => portal.requests('GET /sign-in').length;

/** Minutes fly by, and the outage ends when its third page has come: in the hidden browser, and twice in the window. */
async function signInDuringOutage() {
  const minutes = setInterval(() => vi.setSystemTime(Date.now() + 60_000), 300);
  onTestFinished(() => clearInterval(minutes));
  portal.faults['GET /sign-in'] = { reply: page('Back soon', 503) };
  const signingIn = withPortal({ agency: 'getty', flow: 'test-connection' }, (session) =>
    loginToGettyEsp(session, portal.state.account),
  );
  await expect.poll(signInLoads, { timeout: 60_000 }).toBe(3);
  portal.faults = {};
  return { signingIn };
}

it.each([
  ['', () => {}],
  [', though the session has ended, too', () => portal.endSession()],
])('an outage of Getty calls nobody any more once it is over%s', async (_, begin) => {
  begin();
  const { signingIn } = await signInDuringOutage();
  expect(await signingIn).toEqual({ ok: true, via: 'manual' });
});

it('the form that follows an outage is never loaded anew while the user fills it in', async () => {
  portal.endSession();
  portal.state.plays.humanCheck = true;
  const { signingIn } = await signInDuringOutage();
  await expect.poll(signInLoads).toBe(4);
  await expect.poll(() => portal.requests('POST /sign-in').length).toBe(1);
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(signInLoads()).toBe(4);
  portal.signInByHand();
  expect(await signingIn).toEqual({ ok: true, via: 'manual' });
});

it('a login test that waited for a run signs in with the login that is stored by then', async () => {
  portal.endSession();
  // It opens only for who did not get in.
  once(() => chrome.modes().includes('visible'), chrome.closeWindow);
  let tested: Promise<unknown> | undefined;
  await runSubmitFlow('getty', async () => {
    tested = account.testConnection();
    portal.state.account.username = 'another';
    setSetting('getty_esp_username', 'another');
  });
  expect(await tested).toEqual({ success: true });
});

describe('a window closed in mid-run', () => {
  const close = () => lastOpenedPage()?.close();

  it('before Submit is named as the reason, in the history too', async () => {
    const files = await described(['a.jpg', 'b.jpg']);
    const { errors } = await run(files, {}, (line) => line.includes('finish processing') && close());
    const closed = 'The Getty / iStock window was closed before the work was done.';
    expect(errors).toEqual([closed]);
    expect(history()).toEqual([['none', 0, files]]);
    expect(getHistoryByAgency('getty')[0]?.error).toBe(
      `2 file(s) not confirmed as "Awaiting review" — ${closed}`,
    );
  });

  it.each([{}, { title: '' }])(
    'with Auto Submit off does not call unsent what waits for its user: %j',
    async (a) => {
      const files = [
        ...(await described(['a.jpg'], a)),
        ...(await described(['news.jpg'], { editorial: true })),
      ];
      await run(files, { dryRun: true }, (line) => line.startsWith('Creating batch: editorial') && close());
      expect([portal.names('pending'), history()]).toEqual([['a.jpg'], [['photo', 0, ['news.jpg']]]]);
    },
  );

  it('after Submit leaves it to the next run to see what went', async () => {
    once(wasSubmitted, close);
    const files = await described(['a.jpg', 'b.jpg']);
    expect((await run(files)).errors).toEqual([expect.stringMatching(/^The connection to Getty was lost/)]);
    expect(history()).toEqual([['none', 0, files]]);
    expect((await run(files)).summary).toMatchObject({ uploaded: 0, failed: 0, skipped: 2 });
    expect([stored(files), portal.state.submissions.length]).toEqual([idsAtPortal(files), 1]);
  });
});

describe('a stop', () => {
  it('before the sign-in starts no browser', async () => {
    const files = await described(['a.jpg']);
    const options = { folder: library, files, dryRun: false, headless: true, force: false };
    await runGettyPipeline({ ...options, runId: 'r', runLog: createRunLog() }, () => {}, AbortSignal.abort());
    expect(chrome.modes()).toEqual([]);
  });

  it('right after Submit still stores what went', async () => {
    portal.state.plays.marksOneByOne = true;
    once(wasSubmitted, stop);
    const files = await described(['a.jpg', 'b.jpg']);
    const { errors } = await run([...files, ...(await described(['later.mp4']))]);

    expect([errors, portal.state.batches.length]).toEqual([[], 1]);
    expect(stored(files)).toEqual(idsAtPortal(files));
    expect(history()).toEqual([['none', 2, null]]);
    expectLanguageGivenBack();
  });

  it('during the uploads through the API takes no further file, and is no error', async () => {
    setSetting('gettyApiUpload', 'true');
    portal.faults['GET /ui/v2/upload_signatures/get_init_headers'] = { reply: 'hang' };
    const files = await described(Array.from({ length: 10 }, (_, place) => `p${place}.jpg`));
    const running = run(files);
    await expect.poll(() => portal.contributions().length, { timeout: 60_000 }).toBe(8);
    stop();

    expect((await running).errors).toEqual([]);
    expect([portal.contributions().length, history()]).toEqual([8, [['none', 0, files]]]);
    expectLanguageGivenBack();
  });
});
