import { createHash } from 'node:crypto';
import { readFileSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { GETTY_LANGUAGE_RESTORE_KEY } from '../../../common/settings-defaults';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { getHistoryByAgency } from '../../../server/services/schedule/submission-history';
import { getDb } from '../../../server/services/storage/database';
import { getSetting, setSetting } from '../../../server/services/storage/settings';
import { listUnfinished } from '../../../server/services/storage/unfinished-work';
import { closeAllBrowsers } from '../../../server/submission/browser/chrome/process';
import { withPortal } from '../../../server/submission/browser/session';
import { stopPipelineDirect } from '../../../server/submission/core/pipeline-runs';
import { createRunLog } from '../../../server/submission/core/run-log';
import { BATCHES_API, NO_UPLOAD_HOST_ERROR } from '../../../server/submission/getty/portal/urls';
import { runGettyPipeline } from '../../../server/submission/getty/run/pipeline';
import { loginToGettyEsp } from '../../../server/submission/getty/sign-in';
import { check } from '../../server/approval-client';
import { at, call, library } from '../../server/running-library';
import { atSubmits } from '../helpers/at-submits';
import {
  chrome,
  described,
  history,
  idsAtPortal,
  inReview,
  portal,
  releaseOf,
  run,
  runAgainstGetty,
  stored,
} from '../helpers/getty-runs';
import { lastOpenedPage } from '../helpers/hurried-page';

/** A pause moves the clock, and lasts only until the page has its answers. The test may act in it. */
const pauses = vi.hoisted(() => ({ during: (): unknown => undefined }));
// Polls keep their pace: the grid settles by a timer of the page.
vi.mock('../../../server/lib/waits', async (original) => ({
  ...(await original<typeof import('../../../server/lib/waits')>()),
  async sleep(ms: number, signal?: AbortSignal) {
    await (await import('../helpers/hurried-page')).hurriedSleep(ms, signal);
    pauses.during();
    vi.setSystemTime(Date.now() + ms);
    return signal?.aborted ? 'stopped' : 'done';
  },
}));
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runAgainstGetty();
beforeEach(() => {
  pauses.during = () => {};
});

const stop = () => stopPipelineDirect('getty');
const wasSubmitted = () => portal.state.submissions.length > 0;
const hasMetadata = () => portal.contributions().some(({ fields }) => fields.headline);

/** Acts in the first pause in which the condition holds. */
function once(condition: () => boolean, act: () => unknown): void {
  pauses.during = () => {
    if (!condition()) return;
    pauses.during = () => {};
    act();
  };
}

function expectLanguageGivenBack(): void {
  expect([portal.state.preferences.locale, getSetting(GETTY_LANGUAGE_RESTORE_KEY)]).toEqual(['de-DE', null]);
}

describe('a run', () => {
  it('signs in, submits through the page what is ready and released, and clears the rest away', async () => {
    portal.endSession();
    Object.assign(portal.state.plays, { agreement: true, leavesBlank: { 'a.png': ['caption'] } });
    const release = await releaseOf('Ann Sample');
    const good = [
      ...(await described(['a.jpg'], release)),
      ...(await described(['a.png', 'noname-b.jpg', 'slow-c.jpg'])),
    ];
    const bad = await described(['norelease-d.jpg', 'refuse-norelease-e.jpg', 'refuse-f.jpg'], release);
    const news = await described(['news.jpg'], { editorial: true });
    once(hasMetadata, () => Object.assign(portal.state.preferences, { page_size: 25 }));

    const { errors, summary, lines, uploads } = await run([...good, ...bad, ...news]);

    expect([errors, uploads]).toEqual([[], [7, 1]]);
    expect(summary).toEqual({ totalFiles: 8, uploaded: 6, submitted: 5, limited: 0, failed: 3, skipped: 0 });
    expect(portal.state.batches.map(({ type }) => type)).toEqual([
      'istock_creative_still',
      'istock_editorial_still',
    ]);
    expect(stored([...good, ...news])).toEqual(idsAtPortal([...good, ...news]));
    expect(stored(bad)).toEqual([undefined, undefined, undefined]);
    expect([portal.names('deleted').sort(), portal.names('pending')]).toEqual([[...bad].sort(), []]);
    expect(inReview('a.jpg')?.keywords.map(({ term }) => term)).toEqual(['sea', 'a.jpg']);
    expect(portal.state.releases[0]?.contributionIds).toContain(inReview('a.jpg')?.id);
    expect(lines).toContainEqual(expect.stringMatching(/^Held back norelease-d.jpg — Getty did not confirm/));
    expect(history()).toEqual([
      ['none', 4, [...bad].sort()],
      ['editorial', 1, null],
    ]);
    expectLanguageGivenBack();
    expect(portal.state.preferences.page_size).toBe(25);
    expect((await run(good)).lines).toContain('All 4 files already submitted.');
  });

  it('fails by itself a file that is gone when its turn comes, and waits for none of them', async () => {
    const files = await described(['a.jpg', 'b.jpg']);
    const news = await described(['news.jpg'], { editorial: true });
    const takeAway = (line: string) => {
      if (!line.startsWith('Creating batch: creative')) return;
      renameSync(at('b.jpg'), at('c.jpg'));
      rmSync(at('news.jpg'));
    };

    const { errors, summary, lines } = await run([...files, ...news], {}, takeAway);

    expect(errors).toEqual([]);
    expect(summary).toMatchObject({ uploaded: 1, submitted: 1, failed: 2 });
    expect(lines).toContainEqual(expect.stringMatching(/^Deleted the abandoned batch/));
    expect(history()).toEqual([
      ['none', 1, ['b.jpg']],
      ['editorial', 0, ['news.jpg']],
    ]);
    await run(await described(['c.jpg']));
    expect(portal.names('review').sort()).toEqual(['a.jpg', 'c.jpg']);
  });

  it.each(['jpg', 'mp4'])('keeps all with a %s that swaps its name after the upload', async (type) => {
    const [own, other] = [`a.${type}`, `b.${type}`];
    await described([own], await releaseOf(`Cy ${type}`));
    await described([other], { description: 'Never meant for Getty', country: 'Chile' });
    const swap = () => {
      for (const [from, to] of [
        ['a', 'c'],
        ['b', 'a'],
        ['c', 'b'],
      ] as const) {
        renameSync(at(`${from}.${type}`), at(`${to}.${type}`));
        updateFilePathInDb(at(`${from}.${type}`), at(`${to}.${type}`));
      }
      getDb()
        .prepare(`UPDATE image_metadata SET keywords = '["corrected"]' WHERE file_path = ?`)
        .run(at(other));
    };
    once(() => portal.names('pending').length > 0, swap);

    expect((await run([own])).errors).toEqual([]);
    expect(inReview(own)?.fields).toMatchObject({
      headline: `Title of ${own}`,
      caption: 'A quiet morning at the sea',
      country_of_shoot: 'Norway',
    });
    expect(inReview(own)?.keywords.map(({ term }) => term)).toEqual(['corrected']);
    expect(portal.state.releases[0]?.contributionIds).toEqual([inReview(own)?.id]);
    expect(stored([own, other])).toEqual([undefined, ...idsAtPortal([own])]);
  });

  it('uploads in parts through the API, and selects in a portal that stays German', async () => {
    setSetting('gettyApiUpload', 'true');
    setSetting('gettyKeywordSuggestions', 'true');
    portal.state.plays.keepsLanguage = true;
    const files = await described(['big.mp4', 'small clip.mp4']);
    const { atimeMs, mtimeMs } = statSync(at('big.mp4'));
    writeFileSync(at('big.mp4'), Buffer.alloc(10_485_761, 'corvalo'));
    utimesSync(at('big.mp4'), atimeMs / 1000, mtimeMs / 1000);

    const drawn = await described(['drawn.jpg'], { illustration: true });
    const { errors, summary } = await run([...files, ...drawn]);

    expect([errors, summary?.submitted]).toEqual([[], 3]);
    expect(stored(files)).toEqual(idsAtPortal(files));
    expect(portal.contributions().map(({ file }) => file?.via)).toEqual(['bucket', 'bucket', 'bucket']);
    expect(Object.entries(portal.state.objects).find(([key]) => key.endsWith('_big.mp4'))?.[1]).toMatchObject(
      {
        parts: [10_485_760, 1],
        sha256: createHash('sha256')
          .update(readFileSync(at('big.mp4')))
          .digest('hex'),
      },
    );
    expect(inReview('small clip.mp4')?.keywords.map(({ term }) => term)).toContain('No People');
    expect(portal.state.batches[1]?.name).toMatch(/^Video_\d{12}$/);
  });

  it('takes the page for a file whose part got no ETag, and keeps a batch whose counts it cannot read', async () => {
    setSetting('gettyApiUpload', 'true');
    portal.state.plays.partsWithoutEtag = 1;
    portal.faults[`GET ${BATCHES_API}`] = { reply: { status: 500 } };
    const files = await described(['a.jpg'], await releaseOf('Cy'));
    const { errors, summary, lines } = await run(files);

    expect([errors, summary]).toMatchObject([[], { uploaded: 1, submitted: 1, failed: 0 }]);
    expect([stored(files), portal.names('review'), portal.names('pending')]).toEqual([
      idsAtPortal(files),
      files,
      [],
    ]);
    expect(portal.state.releases[0]?.contributionIds).toContain(inReview('a.jpg')?.id);
    expect(lines).toContainEqual(expect.stringMatching(/^Could not verify batch \d+ is empty/));
  });

  it('sends no second copy through the page when the API did not answer to the last step', async () => {
    setSetting('gettyApiUpload', 'true');
    portal.faults[`PUT ${BATCHES_API}/*/contributions/*`] = { reply: 'drop', times: 2 };
    const files = await described(['a.jpg']);
    await run(files, {}, (line) => {
      if (!line.startsWith('Fetching contributions')) return;
      for (const one of portal.contributions()) one.file = { size: 1, via: 'bucket' };
    });
    expect(portal.state.submissions).toEqual([files]);
  });

  it('submits nothing in a dry run, and takes the page while the bucket is unknown', async () => {
    setSetting('gettyApiUpload', 'true');
    vi.stubEnv('CVO_GETTY_UPLOAD_HOST', '');
    const { lines } = await run(await described(['a.jpg']), { dryRun: true });

    expect(lines).toContainEqual(expect.stringContaining(NO_UPLOAD_HOST_ERROR));
    expect(lines).toContain('DRY RUN: 1 file(s) ready. Submit found but not clicked.');
    expect([portal.names('pending'), stored(['a.jpg']), history()]).toEqual([['a.jpg'], [undefined], []]);
  });

  it('counts and records files that never get ready, and deletes their batch', async () => {
    setSetting('gettyMaxWaitMin', '1');
    portal.state.delays.slowLoads = 1000;
    const { summary } = await run(await described(['slow-a.jpg', 'refuse-b.jpg']));

    expect(summary).toMatchObject({ submitted: 0, failed: 2 });
    expect(history()).toEqual([['none', 0, ['refuse-b.jpg', 'slow-a.jpg']]]);
    expect(portal.state.batches).toMatchObject([{ isDeleted: true }]);
  });

  it('holds back a file that the user has given another type during the upload', async () => {
    const files = await described(['a.jpg', 'news.jpg', 'dream.mp4']);
    const mark = (column: string, name: string) =>
      getDb().prepare(`UPDATE image_metadata SET ${column} = 1 WHERE file_path = ?`).run(at(name));
    const { lines } = await run(files, {}, (line) => {
      if (!line.startsWith('Applying metadata')) return;
      mark('editorial', 'news.jpg');
      mark('ai_generated', 'dream.mp4');
    });

    expect(lines).toContainEqual(expect.stringMatching(/^Held back news.jpg — its content type was changed/));
    expect(portal.names('review')).toEqual(['a.jpg']);
    expect(history()).toEqual([
      ['none', 1, ['news.jpg']],
      ['video', 0, ['dream.mp4']],
    ]);
    for (const { error, failure_reasons } of getHistoryByAgency('getty')) {
      expect(error).toMatch(/^1 file\(s\) held back — its content type was changed/);
      expect(failure_reasons).toContain('its content type was changed');
    }
    expect((await run(['news.jpg'])).summary).toMatchObject({ submitted: 1 });
    expect(portal.state.batches.at(-1)?.type).toBe('istock_editorial_still');
  });

  it('submits nothing while a file without its release stays selected', async () => {
    portal.state.plays.stuckTiles = ['norelease-a.jpg'];
    const files = [
      ...(await described(['norelease-a.jpg'], await releaseOf('Bo'))),
      ...(await described(['b.jpg'])),
    ];
    const { lines } = await run(files);

    expect(lines).toContain('Could not hold back 1 file(s) without a confirmed release — skipping submit');
    expect([portal.state.submissions, stored(files)]).toEqual([[], [undefined, undefined]]);
  });
});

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

describe('a submit that was not seen to its end', () => {
  const quit = () => void Promise.all([stopAllRuns(), closeAllBrowsers()]);

  it('by a quit is stored by the next run that can read its batch, and never sent again', async () => {
    once(wasSubmitted, quit);
    const notes = atSubmits(portal.state, () => listUnfinished('getty-submit').length);
    const files = await described(['a.jpg', 'b.jpg']);
    await run(files);
    expect([notes, stored(files)]).toEqual([[1], [undefined, undefined]]);

    const batchId = portal.state.batches[0]!.id;
    const page = 'GET /contribute/batches/*';
    portal.state.plays.batchStatus[batchId] = 500;
    portal.faults[page] = { reply: 'drop' };
    expect((await run(files)).summary).toMatchObject({ uploaded: 0, failed: 2 });

    portal.state.plays.batchStatus = {};
    delete portal.faults[page];
    const ids = idsAtPortal(files);
    portal.approve('a.jpg');
    expect((await run(files)).summary).toMatchObject({ uploaded: 0, failed: 0, skipped: 2 });
    expect([stored(files), portal.state.submissions.length]).toEqual([ids, 1]);
    expect(history()).toEqual([
      ['none', 0, files],
      ['none', 2, null],
    ]);
    expectLanguageGivenBack();
  });

  it('by a quit is stored by an approval check too, which gives the language back', async () => {
    once(wasSubmitted, quit);
    const files = await described(['a.jpg', 'b.jpg']);
    await run(files);
    // As a killed program leaves it.
    portal.state.preferences.locale = 'en';
    setSetting(GETTY_LANGUAGE_RESTORE_KEY, JSON.stringify({ locale: 'de-DE' }));
    chrome.reset();

    expect((await check('getty')).at(-1)?.type).toBe('check:done');
    expect([stored(files), history().at(-1), chrome.modes()]).toEqual([
      idsAtPortal(files),
      ['none', 2, null],
      [],
    ]);
    expectLanguageGivenBack();
  });

  it('by a broken line says so, and the next run sends only what did not go', async () => {
    const page = 'GET /contribute/batches/*';
    once(wasSubmitted, () => Object.assign(portal.faults, { [page]: { reply: 'drop' } }));
    const files = await described(['a.jpg', 'b.jpg']);
    expect((await run(files)).errors).toEqual([expect.stringMatching(/^The connection to Getty was lost/)]);

    delete portal.faults[page];
    inReview('b.jpg')!.place = 'pending';
    expect((await run(files)).summary).toMatchObject({ submitted: 1, failed: 0, skipped: 1 });
    expect([stored(files), portal.names('review')]).toEqual([idsAtPortal(files), files]);
  });

  const [both, wait, fetching] = [['a.jpg', 'b.jpg'], 'finish processing', 'Fetching contributions'];
  const closeWindow = () => lastOpenedPage()?.close();
  const cutLine = () => Object.assign(portal.faults, { 'GET /contribute/batches/*': { reply: 'drop' } });
  const quitAfterSubmit = () => once(wasSubmitted, quit);
  it.each([
    ['closes the window', false, both, wait, wait, closeWindow],
    ['closes it before the metadata is there', false, both, fetching, fetching, closeWindow],
    ['loses the line', true, both, wait, 'Verifying', cutLine],
    ['stops the hidden run after the upload', true, both, wait, wait, stop],
    ['quits when the rest has gone', false, ['a.jpg'], wait, wait, quitAfterSubmit],
    ['stops the run as it does so too', false, both, 'Clicking', 'Clicking', stop],
  ])(
    'by a user who submits by hand and %s is no reason to send again',
    async (_, headless, byHand, submitsAt, endsAt, end) => {
      const files = await described(both);
      await run(files, { headless }, (told) => {
        if (told.includes(submitsAt))
          for (const file of portal.contributions()) if (byHand.includes(file.name)) file.place = 'review';
        if (told.includes(endsAt)) return end();
      });
      expect(stored(files)).toEqual([undefined, undefined]);
      portal.faults = {};
      expect((await run(files)).summary).toMatchObject({ uploaded: 0, failed: 0, skipped: 2 });
      expect([stored(files), portal.names('review')]).toEqual([idsAtPortal(files), files]);
    },
  );
});

describe('what a stopped run has left at the portal', () => {
  const files = ['a.jpg', 'slow-b.jpg'];
  const submitByHand = (...names: string[]) => {
    for (const file of portal.contributions('pending'))
      if (names.includes(file.name)) Object.assign(file, { place: 'review', loadsInFlight: 0 });
  };
  const renameToC = () => {
    submitByHand('a.jpg');
    renameSync(at('a.jpg'), at('c.jpg'));
    updateFilePathInDb(at('a.jpg'), at('c.jpg'));
  };
  /** The next run is stopped as well, and leaves copies of its own. */
  const stopAgain = async () => {
    const first = portal.contributions();
    await run(files, {}, (line) => line.includes('finish processing') && stop());
    for (const file of first) Object.assign(file, { place: 'review', loadsInFlight: 0 });
  };

  it.each([
    ['lies there', () => {}, files, 0, files],
    ['is submitted in part', () => submitByHand('a.jpg'), files, 1, ['slow-b.jpg']],
    ['is submitted in part, and renamed here', renameToC, ['c.jpg', 'slow-b.jpg'], 1, ['slow-b.jpg']],
    ['is submitted after a second stop', stopAgain, files, 2, files],
    ['is deleted', () => portal.withdraw(portal.state.batches[0]!.id), files, 0, []],
  ])('%s: the next run sends only what did not go', async (_, act, again, skipped, left) => {
    await described(files);
    portal.state.delays.slowLoads = 1000;
    await run(files, {}, (line) => line.includes('finish processing') && stop());
    expect([history(), getHistoryByAgency('getty')[0]?.error]).toEqual([[['none', 0, files]], 'Aborted']);
    const [{ id: batchId } = { id: 0 }] = portal.state.batches;
    await act();
    portal.state.delays.slowLoads = 1;

    const { summary, lines } = await run(again);
    expect(summary).toMatchObject({ submitted: 2 - skipped, skipped, failed: 0 });
    expect(portal.names('review').sort()).toEqual(files);
    expect(portal.names('pending')).toEqual(left);
    const advice = `Batch ${batchId} on Getty still holds copies from a run that was stopped. This run sends these files again: delete the copies there, do not submit them.`;
    expect(lines.filter((line) => line === advice)).toHaveLength(left.length > 0 && skipped < 2 ? 1 : 0);
    expect(listUnfinished('getty-submit')).toEqual([]);
  });

  it('in the middle of its uploads does not go again either', async () => {
    const many = await described(['a.jpg', 'b.jpg', 'c.jpg']);
    portal.faults['POST /ui/v2/batches/*/upload'] = { reply: 'hang', after: 2 };
    const running = run(many);
    await expect.poll(() => portal.names('pending'), { timeout: 60_000 }).toEqual(['a.jpg', 'b.jpg']);
    // All that outlives a kill right now.
    expect(listUnfinished('getty-submit')).toHaveLength(1);
    stop();
    await running;
    submitByHand('a.jpg', 'b.jpg');
    portal.faults = {};
    expect((await run(many)).summary).toMatchObject({ submitted: 1, skipped: 2, failed: 0 });
    expect(portal.names('review').sort()).toEqual(many);
  });

  it('is submitted a moment ago, beside files of his own: the next run waits for the marks', async () => {
    const many = await described(['a.jpg', 'b.jpg', 'c.jpg']);
    await run(many, {}, (line) => line.includes('finish processing') && stop());
    const ours = portal.contributions();
    for (const file of ours) Object.assign(file, { place: 'review', isUnmarked: true });
    for (const [at, place] of (['review', 'review', 'pending'] as const).entries())
      portal.state.contributions.push({
        ...ours[0]!,
        id: at,
        name: `own${at}.jpg`,
        place,
        isUnmarked: false,
      });
    expect((await run(many)).summary).toMatchObject({ uploaded: 0, skipped: 3, failed: 0 });
  });

  it('is read no more often than the marks need where each load takes half a minute', async () => {
    const [name = ''] = await described(['a.jpg']);
    await run([name], {}, (line) => line.includes('finish processing') && stop());
    const page = `/contribute/batches/${portal.state.batches[0]?.id}`;
    const loads = () =>
      portal.requests('GET /contribute/batches/*').filter(({ path }) => path === page).length;
    const before = loads();
    pauses.during = () => loads() > before + 1 && vi.setSystemTime(Date.now() + 30_000);
    expect((await run([name])).summary).toMatchObject({ submitted: 1 });
    expect(loads() - before).toBe(3);
  });
});

describe('a portal that takes requests and never answers', () => {
  const page = 'GET /contribute/batches/*';
  const hang = () => {
    portal.faults[page] = { reply: 'hang' };
  };

  it('ends the run before Submit, and names the files and the reason', async () => {
    const files = await described(['a.jpg']);
    const { errors } = await run(files, {}, (line) => line.startsWith('Refreshing page') && hang());
    expect(errors).toEqual([expect.stringMatching(/ took the request and did not answer$/)]);
    expect([portal.state.submissions, history()]).toEqual([[], [['none', 0, files]]]);
  });

  it('does not hold up a stop after Submit, and the next run sees what went', async () => {
    let before = Infinity;
    once(wasSubmitted, () => {
      hang();
      before = portal.requests(page).length;
    });
    const files = await described(['a.jpg', 'b.jpg']);
    const running = run(files);
    await expect.poll(() => portal.requests(page).length > before, { timeout: 120_000 }).toBe(true);
    const start = performance.now();
    stop();
    expect((await running).errors).toEqual([]);
    expect(performance.now() - start).toBeLessThan(60_000);

    delete portal.faults[page];
    expect((await run(files)).summary).toMatchObject({ uploaded: 0, failed: 0, skipped: 2 });
    expect([stored(files), portal.state.submissions.length]).toEqual([idsAtPortal(files), 1]);
  });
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
