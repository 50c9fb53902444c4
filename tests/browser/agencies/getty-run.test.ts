import { createHash } from 'node:crypto';
import { readFileSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { getReleasesRoot } from '../../../server/services/releases/model-release-paths';
import { getHistoryByAgency } from '../../../server/services/schedule/submission-history';
import { getDb } from '../../../server/services/storage/database';
import { setSetting } from '../../../server/services/storage/settings';
import { BATCHES_API, NO_UPLOAD_HOST_ERROR } from '../../../server/submission/getty/portal/urls';
import { UNFINISHED_TEXT } from '../../../server/submission/transfer/unfinished-files';
import { at } from '../../server/running-library';
import { addContribution } from '../../stand-ins/getty/contributions';
import { json, page } from '../../stand-ins/portal-replies';
import { once, pauses } from '../helpers/getty-pauses';
import {
  described,
  expectLanguageGivenBack,
  history,
  idsAtPortal,
  inReview,
  portal,
  releaseOf,
  run,
  runAgainstGetty,
  stop,
  stored,
  wasSubmitted,
} from '../helpers/getty-runs';
import { lastOpenedPage } from '../helpers/hurried-page';
import { keepOneChrome } from '../helpers/kept-chrome';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/getty-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runAgainstGetty();

const FILES_OF_BATCH = `GET ${BATCHES_API}/*/contributions`;

describe('a run', () => {
  keepOneChrome();

  it('signs in, submits through the page what is ready and released, and clears the rest away', async () => {
    portal.endSession();
    Object.assign(portal.state.plays, { agreement: true, leavesBlank: { 'a.png': ['caption'] } });
    const release = await releaseOf('Ann Sample');
    const good = [
      ...(await described(['a.jpg', 'noname-b.jpg'], release)),
      ...(await described(['a.png', 'slow-c.jpg'])),
    ];
    const bad = await described(['norelease-d.jpg', 'refuse-norelease-e.jpg', 'refuse-f.jpg'], release);
    const news = await described(['news.jpg'], { editorial: true });
    once(
      () => portal.contributions().some(({ fields }) => fields.headline),
      () => Object.assign(portal.state.preferences, { page_size: 25 }),
    );
    portal.faults[FILES_OF_BATCH] = { reply: json([]), after: 1, times: 1 };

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
    const pages = new Set(portal.requests('GET /contribute/batches/*').map(({ path }) => path));
    expect([...pages]).toEqual(portal.state.batches.map(({ id }) => `/contribute/batches/${id}/files`));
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
    const files = [
      ...(await described(['a.jpg', 'b.jpg'])),
      ...(await described(['untitled.jpg'], { title: '' })),
    ];
    const news = await described(['news.jpg'], { editorial: true });
    const takeAway = (line: string) => {
      if (!line.startsWith('Creating batch: creative')) return;
      renameSync(at('b.jpg'), at('c.jpg'));
      rmSync(at('news.jpg'));
    };

    const { errors, summary, lines } = await run([...files, ...news], {}, takeAway);

    expect(errors).toEqual([]);
    expect(summary).toMatchObject({ uploaded: 2, submitted: 1, failed: 3 });
    expect(lines).toContainEqual(expect.stringMatching(/^Deleted the abandoned batch/));
    expect(getHistoryByAgency('getty').map(({ failure_reasons }) => failure_reasons)).toContainEqual(
      expect.stringContaining("Not submitted — headline can't be blank"),
    );
    expect(history()).toEqual([
      ['none', 1, ['untitled.jpg', 'b.jpg']],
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
    const copying = await described(['copying.mp4']);
    const { errors, summary } = await run([...files, ...copying, ...drawn], {}, (line) => {
      if (line.startsWith('Creating batch: video')) writeFileSync(at('copying.mp4'), '');
    });

    expect([errors, summary]).toMatchObject([[], { submitted: 3, failed: 1 }]);
    expect(stored(files)).toEqual(idsAtPortal(files));
    expect(getHistoryByAgency('getty')[0]?.failure_reasons).toContain(UNFINISHED_TEXT);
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
    setSetting('defaultCountry', '');
    portal.state.delays.slowLoads = 1000;
    const { summary } = await run(await described(['slow-a.jpg', 'refuse-b.jpg']));

    expect(summary).toMatchObject({ submitted: 0, failed: 2 });
    expect(summary?.advice).toMatch(/^Getty lacks the country of some files: enter a Default Country/);
    expect(history()).toEqual([['none', 0, ['refuse-b.jpg', 'slow-a.jpg']]]);
    expect(portal.state.batches).toMatchObject([{ isDeleted: true }]);
  });

  it.each([
    [
      'whose cards are missing in one look',
      'finish processing',
      () => Object.assign(portal.state.plays, { otherCards: true }),
    ],
    [
      'while Getty is away',
      'Fetching contributions',
      () => Object.assign(portal.faults, { 'GET /contribute/batches/*': { reply: page('Sorry') } }),
    ],
    [
      'whose cards say late what they are',
      'Fetching contributions',
      () => Object.assign(portal.state.delays, { markMs: 500 }),
    ],
  ])('keeps a batch %s', async (_, since, hideCards) => {
    portal.state.delays.slowLoads = 6;
    let looks = 0;
    const { summary } = await run(await described(['slow-a.jpg']), {}, (line) => {
      if (looks === 0 && line.includes(since)) hideCards();
      if (!line.includes('finish processing')) return;
      if (++looks === 1) vi.setSystemTime(Date.now() + 600_000);
      else Object.assign(portal, { faults: {} }).state.plays.otherCards = false;
    });
    expect(summary).toMatchObject({ submitted: 1 });
  });

  it.each([
    ['the filter takes the selection away', { filterMs: 1600 }],
    ['the filter comes after Submit', { filterMs: 6000 }],
    ['the cards say one after the other what they are', { markMs: 700 }],
  ])('submits what is ready where %s', async (_, delays) => {
    Object.assign(portal.state.delays, delays);
    const files = await described(['a.jpg', 'b.jpg']);
    const { summary } = await run([...files, ...(await described(['refuse-c.jpg']))]);
    expect([portal.state.submissions, summary]).toMatchObject([[files], { submitted: 2, failed: 1 }]);
  });

  it.each([
    ['answers the question after its Submit under another address', 'sent', [['a.jpg']]],
    ['leaves the question of another batch to the user', 'batches/1', []],
  ])('%s', async (_, path, submissions) => {
    const turn = `addEventListener('click', ({ target }) => {
      if (target.dataset.cy === 'submit-button') history.pushState(null, '', '/contribute/${path}');
    }, true)`;
    let said = '';
    once(
      () => said.startsWith('Refreshing'),
      () => lastOpenedPage()?.evaluate(turn),
    );
    await run(await described(['a.jpg']), {}, (line) => {
      said = line;
    });
    expect(portal.state.submissions).toEqual(submissions);
  });

  it('submits in a German portal whose ready cards look busy right after each load', async () => {
    portal.state.plays.keepsLanguage = true;
    const lookBusy = `new MutationObserver(() => {
      for (const icon of document.querySelectorAll('[data-cy="pending-icon"]:not([title])'))
        Object.assign(icon, { title: 'ready' }).dataset.cy = 'ghost-loader';
    }).observe(document, { childList: true, subtree: true })`;
    const settle = `for (const icon of document.querySelectorAll('[title="ready"]')) icon.dataset.cy = 'pending-icon'`;
    once(
      () => lastOpenedPage() !== undefined,
      async () => {
        await lastOpenedPage()?.evaluateOnNewDocument(lookBusy);
        pauses.during = () => lastOpenedPage()?.evaluate(settle);
      },
    );
    const { summary } = await run(await described(['a.jpg']));
    expect(summary).toMatchObject({ submitted: 1 });
  });

  it('records which files a portal without its Create Batch button has not got, and why', async () => {
    portal.state.plays.createButton = 'missing';
    const { errors } = await run(await described(['a.jpg']));
    expect(errors).toEqual([expect.stringMatching(/Create Batch button/)]);
    expect(history()).toEqual([['none', 0, ['a.jpg']]]);
    expect(getHistoryByAgency('getty')[0]?.error).toMatch(/Create Batch button/);
  });

  it('fills in the dialog once more when its page is replaced', async () => {
    const hasChosenType = () =>
      portal.journal.some((entry) => entry.kind === 'click' && entry.target === 'istock_creative_still');
    once(hasChosenType, () => lastOpenedPage()?.reload());
    const files = await described(['a.jpg']);
    expect((await run(files)).errors).toEqual([]);
    expect([portal.state.batches.length, portal.state.submissions]).toEqual([1, [files]]);
  });

  it('outlasts one strange answer', async () => {
    portal.faults[FILES_OF_BATCH] = { reply: { status: 502 }, after: 1, times: 1 };
    const files = await described(['a.jpg']);
    expect((await run(files)).errors).toEqual([]);
    expect(portal.state.submissions).toEqual([files]);
  });

  it('holds back a file that the user has given another type during the upload', async () => {
    const files = await described(['a.jpg', 'news.jpg', 'dream.mp4']);
    const mark = (column: string, name: string) =>
      getDb().prepare(`UPDATE image_metadata SET ${column} = 1 WHERE file_path = ?`).run(at(name));
    const { lines } = await run(files, {}, (line) => {
      if (!line.startsWith('Applying metadata')) return;
      mark('editorial', 'news.jpg');
      if (portal.names('pending').includes('dream.mp4')) mark('ai_generated', 'dream.mp4');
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

  it('leaves out what was marked as AI-generated while its submission waited', async () => {
    const marked = await described(['dream.jpg', 'dream.mp4'], { aiGenerated: true });
    const { summary } = await run([...marked, ...(await described(['a.jpg']))]);

    expect(summary).toMatchObject({ uploaded: 1, submitted: 1, skipped: 2, failed: 0 });
    expect(portal.contributions().map(({ name }) => name)).toEqual(['a.jpg']);
    expect(history()).toEqual([
      ['none', 1, null],
      ['ai', 0, ['dream.jpg']],
      ['video', 0, ['dream.mp4']],
    ]);
    expect(getHistoryByAgency('getty')[0]?.failure_reasons).toContain('does not accept AI-generated work');
  });

  // All of them are gone where their folder lies on a drive that is away.
  it.each([
    ['is not even uploaded', ['kept.jpg']],
    ['is held back at Getty when the library shows no document at all', ['gone.jpg', 'kept.jpg']],
  ])('a photo whose release document is gone %s', async (_, uploaded) => {
    const release = await releaseOf(`Dee ${uploaded.length}`);
    await releaseOf(`Eve ${uploaded.length}`);
    const [gone, kept] = [await described(['gone.jpg'], release), await described(['kept.jpg'])];
    const root = getReleasesRoot();
    const isAway = uploaded.length > 1;
    if (isAway) renameSync(root, `${root}.away`);
    else rmSync(join(root, release.gettyReleaseDocs![0]!));

    const { summary } = await run([...gone, ...kept]);
    if (isAway) renameSync(`${root}.away`, root);
    expect(summary).toMatchObject({ uploaded: uploaded.length, submitted: 1, failed: 1 });
    expect(
      portal
        .contributions()
        .map(({ name }) => name)
        .sort(),
    ).toEqual(uploaded);
    expect(history().map(([, , failed]) => failed)).toContainEqual(gone);
    const reasons = getHistoryByAgency('getty').map(({ failure_reasons }) => failure_reasons);
    expect(reasons).toContainEqual(
      expect.stringContaining('Release document is no longer in the library: Dee'),
    );
    // Who submits at Getty himself can add it there.
    if (!isAway) expect((await run(gone, { dryRun: true })).summary).toMatchObject({ uploaded: 1 });
  });

  it('does not upload a photo whose release cannot follow while the bucket is unknown', async () => {
    vi.stubEnv('CVO_GETTY_UPLOAD_HOST', '');
    const person = await described(['person.jpg'], await releaseOf('Fay'));
    const { summary } = await run([...person, ...(await described(['a.jpg']))]);

    expect(summary).toMatchObject({ uploaded: 1, submitted: 1, failed: 1 });
    expect(portal.contributions().map(({ name }) => name)).toEqual(['a.jpg']);
    const reasons = getHistoryByAgency('getty').map(({ failure_reasons }) => failure_reasons);
    expect(reasons).toContainEqual(expect.stringContaining(NO_UPLOAD_HOST_ERROR));
  });

  it.each([
    ['beside one that goes', 'png', ['IMG_1.jpg', 'refuse-b.jpg'], ['IMG_1.jpg']],
    ['where none goes', 'png', ['refuse-IMG_1.jpg'], []],
    ['as a clip', 'mov', ['IMG_1.mp4'], ['IMG_1.mp4']],
  ])('leaves alone what the user uploads into its batch by hand, %s', async (_, type, own, sent) => {
    setSetting('gettyKeywordSuggestions', 'true');
    const texts = { headline: 'Mine', caption: 'Mine', country_of_shoot: 'Chile', shot_speed: 'Slow Motion' };
    const dates = { camera_shot_date: '03/14/2026', recorded_date: '2026-03-14' };
    const theirs = [
      { name: own[0]!.replace(/\w+$/, type), fields: {}, keywords: [] },
      { name: `ready.${type}`, fields: { ...texts, ...dates }, keywords: [{ term: 'mine' }] },
    ];
    const uploadByHand = () => {
      for (const { name, fields, keywords } of structuredClone(theirs)) {
        const given = { fields, keywords, file: { size: 1, via: 'page' } } as const;
        addContribution(portal.state, portal.state.batches[0]!, name, given);
      }
    };
    once(() => portal.names('pending').length === own.length, uploadByHand);

    const { errors, summary } = await run(await described(own));
    const failed = own.filter((name) => !sent.includes(name));
    expect([errors, summary]).toMatchObject([[], { submitted: sent.length, failed: failed.length }]);
    expect([portal.names('review'), portal.names('deleted')]).toEqual([sent, failed]);
    const left = portal.contributions('pending');
    expect(left.map(({ name, fields, keywords }) => ({ name, fields, keywords }))).toEqual(theirs);
  });

  it('waits for its own files though the user has submitted others in its batch', async () => {
    portal.state.plays.marksOneByOne = true;
    const own = ['a.jpg', 'b.jpg'];
    const submitByHand = () =>
      addContribution(portal.state, portal.state.batches[0]!, 'theirs.jpg', { place: 'review' });
    once(() => portal.names('pending').length === own.length, submitByHand);
    expect((await run(await described(own))).summary).toMatchObject({ submitted: 2, failed: 0 });
    expect(portal.names('deleted')).toEqual([]);
  });

  it('leaves a banner over the page to the user, and presses its buttons all the same', async () => {
    portal.state.plays.banner = true;
    const { summary } = await run(await described(['a.jpg', 'refuse-b.jpg']));
    expect(summary).toMatchObject({ submitted: 1, failed: 1 });
    expect([portal.names('review'), portal.names('deleted')]).toEqual([['a.jpg'], ['refuse-b.jpg']]);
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
