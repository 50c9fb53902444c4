import { renameSync } from 'node:fs';
import type { Page } from 'puppeteer-core';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { pollUntil } from '../../../server/lib/waits';
import { reportPortalRefusal } from '../../../server/services/job-coordinator/refusals/portal-refusal-latch';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { getDb } from '../../../server/services/storage/database';
import { deleteSetting, setSetting } from '../../../server/services/storage/settings';
import { closeAllBrowsers } from '../../../server/submission/browser/chrome/process';
import { stopPipelineDirect } from '../../../server/submission/core/pipeline-runs';
import { listSent } from '../../../server/submission/shutterstock/sent-notes';
import { check } from '../../server/approval-client';
import { at } from '../../server/running-library';
import { json } from '../../stand-ins/portal-replies';
import { atSubmits } from '../helpers/at-submits';
import {
  cardOf,
  chrome,
  described,
  history,
  idsAtPortal,
  KEYWORDS,
  portal,
  run,
  runAgainstShutterstock,
  stored,
} from '../helpers/shutterstock-runs';

/** A pause moves the clock, and lasts only until the page has its answers. The test may act in it. */
const pauses = vi.hoisted(() => ({
  page: undefined as Page | undefined,
  answered: async () => {},
  during: (): unknown => undefined,
}));
vi.mock('../../../server/lib/waits', async (original) => ({
  ...(await original<typeof import('../../../server/lib/waits')>()),
  pollUntil: vi.fn((await original<typeof import('../../../server/lib/waits')>()).pollUntil),
  async sleep(ms: number, signal?: AbortSignal) {
    await pauses.answered();
    pauses.during();
    vi.setSystemTime(Date.now() + ms);
    return signal?.aborted ? 'stopped' : 'done';
  },
}));
vi.mock('../../../server/submission/browser/chrome/launcher', async (original) => {
  const real = await original<typeof import('../../../server/submission/browser/chrome/launcher')>();
  const launchBrowser: typeof real.launchBrowser = async (options) => {
    const launched = await real.launchBrowser(options);
    const { hasten, watchRequests } = await import('../helpers/shutterstock-haste');
    hasten(launched.page, (ms) => vi.setSystemTime(Date.now() + ms));
    pauses.page = launched.page;
    pauses.answered = watchRequests(launched.page);
    return launched;
  };
  return { ...real, launchBrowser };
});
vi.mock('../../../server/services/job-coordinator/refusals/portal-refusal-latch', { spy: true });

runAgainstShutterstock();
beforeEach(() => {
  vi.clearAllMocks();
  pauses.during = () => {};
});

const LIST = 'GET /api/next/media/list';
const BAD_GATEWAY = { status: 502, body: '<h1>Bad Gateway</h1>' };

const photos = (count: number) => described(Array.from({ length: count }, (_, index) => `p${index + 1}.jpg`));
const submissions = () => portal.state.submissions.map(({ names, outcome }) => `${names.length} ${outcome}`);
const wasAccepted = () => portal.state.submissions.some(({ outcome }) => outcome === 'accepted');

/** Acts in the first pause in which the condition holds. */
function once(condition: () => boolean, act: () => unknown): void {
  pauses.during = () => {
    if (!condition()) return;
    pauses.during = () => {};
    act();
  };
}

describe('with Auto Submit on', () => {
  it('signs in, waits for a late clip, repairs what was lost, and finds its ids on a slow clock', async () => {
    portal.endSession();
    portal.state.clockOffsetMs = -180_000;
    portal.state.plays = {
      userSendsSignIn: true,
      late: { 'clip.mp4': 7 },
      twice: ['a.b.jpg'],
      extraKeywords: { 'a.b.jpg': 50 },
      csvLoses: { 'many.jpg': ['keywords', 'marks'], 'clip.mp4': ['categories'] },
      rejectedAtOnce: ['many.jpg'],
    };
    const many = Array.from({ length: 60 }, (_, index) => `word${index}`);
    const files = [
      ...(await described(['a.b.jpg'], { modelRelease: true, shutterReleases: [{ id: '7', name: 'Ann' }] })),
      ...(await described(['many.jpg'], { keywords: many, mature: true })),
      ...(await described(['clip.mp4'], { category: 'Vintage' })),
    ];
    const { lines, errors, summary } = await run([
      ...files,
      ...(await described(['bare.jpg'], { keywords: [] })),
    ]);

    expect(errors).toEqual([]);
    expect(summary).toEqual({ totalFiles: 3, uploaded: 3, submitted: 3, limited: 0, failed: 0, skipped: 1 });
    expect(lines).toContainEqual(expect.stringContaining('A login window is open'));
    expect(chrome.modes()).toEqual(['headless', 'visible']);
    const taken = portal.assets().filter(({ mediaId }) => mediaId);
    expect(stored(files).sort()).toEqual(taken.map(({ mediaId }) => mediaId).sort());
    const first = taken.find(({ originalFilename }) => originalFilename === 'a.b.jpg');
    expect([first?.releases, first?.keywords.length]).toEqual([[7], 50]);
    expect(cardOf('many.jpg')).toMatchObject({ keywords: many.slice(0, 50), isAdult: true });
    expect(history()).toMatchObject([
      { counts: [0, 1, 0], reasons: ['no-keywords'], error: null },
      {
        counts: [2, 0, 0],
        failed_files: null,
        deferred_files: [],
        error: '1 asset(s) rejected on submit: focus',
      },
      { counts: [1, 0, 0], batch_type: 'video' },
    ]);
    expect(new Set(history().map((row) => row.run_id)).size).toBe(1);
    const verdict = getDb().prepare('SELECT status FROM shutter_approval WHERE file_id = ?').pluck();
    expect(verdict.get(cardOf('many.jpg')?.mediaId)).toBe('rejected');

    expect((await run(files)).lines).toContain('No new or pending images to process.');
  });

  it('sends the texts that a photo has after its upload', async () => {
    const files = await photos(1);
    once(
      () => portal.assets().length > 0,
      () => getDb().exec("UPDATE image_metadata SET description = 'Corrected meanwhile'"),
    );
    await run(files);
    expect(cardOf('p1.jpg')?.description).toBe('Corrected meanwhile');
  });

  it('fills the four places that are left, clears the rest away, and uploads no later chunk', async () => {
    portal.state.freeSlots.photo = 4;
    const files = [...(await photos(6)), ...(await described(['other/p1.jpg']))];
    portal.ftp.faults.maxSessions = 2;
    const { lines, summary } = await run(files);

    expect(lines).toContainEqual(expect.stringMatching(/FTPS: \d\/8 connections accepted \(\d rejected by/));
    expect(submissions()).toEqual(['6 limit', '3 accepted', '2 limit', '1 accepted']);
    expect(stored(files)).toEqual([...idsAtPortal(files.slice(0, 4)), undefined, undefined, undefined]);
    expect(portal.names('deleted').sort()).toEqual(['p5.jpg', 'p6.jpg']);
    expect(summary).toMatchObject({ uploaded: 6, submitted: 4, failed: 0, skipped: 3 });
    expect(lines).toContain(
      'Photos batch 1/2: 4 submitted, 2 deferred to the next quota window (removed from the portal, will upload again).',
    );
    expect(history()).toMatchObject([
      { counts: [4, 0, 2], limit_hit: 1, failed_files: null, deferred_files: ['p5.jpg', 'p6.jpg'] },
      { counts: [0, 0, 1], limit_hit: 1, error: null, deferred_files: ['p1.jpg'] },
    ]);
    expect(vi.mocked(reportPortalRefusal).mock.calls).toMatchObject([
      ['shutterstock', { kind: 'limit', mediaType: 'photo' }],
    ]);
  });

  it('gives every file that did not go its own reason', async () => {
    portal.add('old.jpg', { place: 'returned' });
    portal.state.plays = { blocked: ['p2.jpg'], lost: ['p3.jpg'] };
    portal.ftp.faults.store = { 'p4.jpg': ['refuse', 'refuse', 'refuse'], 'p1.jpg': ['drop'] };
    const files = [...(await photos(4)), ...(await described(['Draft.png']))];
    const { errors, summary } = await run(files);

    expect(errors).toEqual([]);
    expect(stored(files)).toEqual([cardOf('p1.jpg')?.mediaId, undefined, undefined, undefined, undefined]);
    expect(summary).toMatchObject({ submitted: 1, failed: 4 });
    expect(history()).toMatchObject([
      { failed_files: ['Draft.png'], reasons: ['same-name-on-portal'] },
      {
        counts: [1, 3, 0],
        failed_files: ['p2.jpg', 'p3.jpg', 'p4.jpg'],
        reasons: ['blocked', 'never-rendered', 'upload-failed'],
        error: 'the portal gave no reason',
      },
    ]);
  });

  it('submits the files that it counts when the Submit button was missing at first', async () => {
    portal.state.plays.noSubmitButton = 1;
    portal.state.freeSlots.photo = 1;
    const files = await photos(2);
    await run(files);

    expect(portal.state.submissions[0]).toEqual({ names: ['p1.jpg'], outcome: 'accepted' });
    expect(stored(files)).toEqual([cardOf('p1.jpg')?.mediaId, undefined]);
  });

  it("does not take the verdict on an earlier namesake for this file's", async () => {
    portal.state.freeSlots.photo = 1;
    once(
      () => submissions().length === 2,
      () => portal.approve('p1.jpg'),
    );
    const files = [...(await photos(1)), ...(await described(['other/p1.jpg']))];
    await run(files);

    expect(stored(files)).toEqual([portal.assets('approved')[0]?.mediaId, undefined]);
    expect(history()).toMatchObject([{ counts: [1, 0, 0] }, { counts: [0, 0, 1] }]);
  });

  const correct = (column: string, value: unknown) =>
    getDb().prepare(`UPDATE image_metadata SET ${column} = ?`).run(value);

  it.each([
    ['goes', () => {}, { description: 'Corrected meanwhile', keywords: [...KEYWORDS, 'mine'] }],
    [
      'yields to what its user has written there',
      () => Object.assign(cardOf('p1.jpg') ?? {}, { description: 'By hand' }),
      { description: 'By hand', keywords: [...KEYWORDS, 'mine'] },
    ],
  ])('a text that is corrected after the CSV has left %s', async (_, change, expected) => {
    const files = await photos(1);
    once(
      () => cardOf('p1.jpg')?.description !== undefined && portal.ftp.seen('stored').length === 2,
      () => {
        correct('description', 'Corrected meanwhile');
        cardOf('p1.jpg')?.keywords.push('mine');
        change();
      },
    );
    await run(files);
    expect(portal.assets('pending')).toMatchObject([expected]);
  });

  it.each([
    ['whose correction the portal does not keep', 'description', 'Corrected meanwhile', 'did not stick'],
    [
      'that has become editorial since the CSV left',
      'editorial',
      1,
      'Editorial was changed after the upload',
    ],
  ])('a photo %s waits, and goes right the next time', async (_, column, value, reason) => {
    portal.state.plays.writesDoNotStick = ['p1.jpg'];
    const files = await photos(1);
    once(
      () => portal.ftp.seen('stored').length === 2,
      () => correct(column, value),
    );
    await run(files);
    expect([portal.names('pending'), history()[0]?.error]).toEqual([[], expect.stringContaining(reason)]);

    await run(files);
    const field = column === 'editorial' ? { isEditorial: true } : { description: value };
    expect(portal.assets('pending')).toMatchObject([field]);
    expect(portal.names('deleted')).toEqual(files);
  });

  it('does not send a photo again that its user submits by hand while it is held back', async () => {
    const files = await photos(1);
    once(
      () => portal.ftp.seen('stored').length === 2,
      () => correct('editorial', 1),
    );
    await run(files, {}, (line) => {
      const card = cardOf('p1.jpg');
      if (line.endsWith('Editorial was changed after the upload') && card?.place === 'not-submitted')
        Object.assign(card, { place: 'pending', mediaId: '41', lingers: 3, reviewListedAfter: 6 });
    });
    await run(files);
    expect([portal.names('pending'), stored(files)]).toEqual([files, ['41']]);
  });

  it('holds an editorial photo back whose CSV did not arrive', async () => {
    portal.ftp.faults.store = { 'shutterstock.csv': ['refuse', 'refuse', 'refuse'] };
    const files = [...(await photos(1)), ...(await described(['news.jpg'], { editorial: true }))];
    await run(files);

    expect(portal.assets('pending')).toMatchObject([{ originalFilename: 'p1.jpg', keywords: KEYWORDS }]);
    expect(history()).toMatchObject([{ failed_files: ['news.jpg'], reasons: ['metadata-excluded'] }]);
  });
});

describe('when the portal does not answer after a click', () => {
  it('waits for the id of a file whose read-back failed', async () => {
    portal.state.delays.reviewList = 2;
    once(wasAccepted, () => Object.assign(portal.faults, { [LIST]: { reply: BAD_GATEWAY, times: 2 } }));
    const files = await photos(1);
    await run(files);

    expect(stored(files)).toEqual([expect.stringMatching(/^\d+$/)]);
    expect(history()).toMatchObject([{ counts: [1, 0, 0], error: null }]);
  });

  it('calls a file neither submitted nor failed that no list tells of', async () => {
    portal.state.plays.blocked = ['p1.jpg'];
    once(
      () => submissions().length > 0,
      () => Object.assign(portal.faults, { [LIST]: { reply: json({ message: 'busy' }), times: 2 } }),
    );
    const files = await photos(1);
    const { errors } = await run(files);

    expect(stored(files)).toEqual([undefined]);
    expect(cardOf('p1.jpg')?.place).toBe('not-submitted');
    expect(history()).toMatchObject([{ submitted: 0, failed_files: null }]);
    expect(errors).toEqual([expect.stringMatching(/^error: Could not confirm what the portal accepted/)]);
  });

  it('goes on with the rest when a later read shows that the files have left', async () => {
    portal.state.freeSlots.photo = 3;
    once(wasAccepted, () => Object.assign(portal.faults, { [LIST]: { reply: BAD_GATEWAY, times: 2 } }));
    const { lines } = await run(await photos(4));

    expect(history()).toMatchObject([{ counts: [3, 0, 1], error: null }]);
    expect(lines.filter((line) => line.startsWith('Selecting'))).toHaveLength(submissions().length);
  });

  it.each([
    ['a notice of success', false, 9],
    ['a later look', true, 3],
  ])('learns from %s that a lagging list was no refusal', async (_, noSuccessToast, leaving) => {
    portal.state.plays = { noSuccessToast };
    Object.assign(portal.state.delays, { leaving, reviewList: 2 });
    const files = await photos(1);
    await run(files);

    expect(stored(files)).toEqual([expect.stringMatching(/^\d+$/)]);
    expect(history()).toMatchObject([{ counts: [1, 0, 0], failed_files: null }]);
  });

  it('says that the sign-in was lost', async () => {
    portal.state.freeSlots.photo = 2;
    const files = await photos(3);
    once(wasAccepted, portal.endSession);
    const { errors } = await run(files);

    expect(errors).toEqual([
      'error: Could not confirm what the portal accepted: Shutterstock session lost (login required)',
    ]);
    expect(history()).toMatchObject([{ failed_files: null }]);
  });

  it('keeps what was taken when the portal goes down in the middle of the search', async () => {
    portal.state.freeSlots.photo = 2;
    once(wasAccepted, () => {
      portal.faults['GET /portfolio/not_submitted/*'] = { reply: 'drop' };
    });
    const files = await photos(3);
    const { summary } = await run(files);

    expect(portal.names('pending').sort()).toEqual(['p1.jpg', 'p2.jpg']);
    expect(stored(files)).toEqual(['no id', 'no id', undefined]);
    expect(summary).toMatchObject({ submitted: 2, failed: 1 });
    expect(history()[0]?.failed_files ?? []).not.toContain('p1.jpg');
  });
});

it('stores the files of a click that a stop came right after, and touches nothing else', async () => {
  portal.state.freeSlots.photo = 2;
  once(wasAccepted, () => stopPipelineDirect('shutterstock'));
  const files = [...(await photos(4)), ...(await described(['clip.mp4']))];
  const { errors } = await run(files);

  expect(submissions()).toEqual(['4 limit', '2 accepted']);
  expect(stored(files)).toEqual(['no id', 'no id', undefined, undefined, undefined]);
  expect([portal.names('deleted'), cardOf('clip.mp4')]).toEqual([[], undefined]);
  expect(errors).toEqual(['browser-submit: Photos batch 1/2: Aborted']);
  expect(history()).toMatchObject([
    { counts: [2, 2, 0], error: 'Aborted', failed_files: ['p3.jpg', 'p4.jpg'] },
  ]);
});

describe('the copies that a stopped run left at the portal', () => {
  async function stopped(names: string[]): Promise<string[]> {
    const files = await described(names);
    once(
      () => cardOf(files.at(-1) ?? '') !== undefined,
      () => stopPipelineDirect('shutterstock'),
    );
    await run(files);
    expect(history()).toMatchObject([
      { counts: [0, files.length, 0], error: 'Aborted', failed_files: files },
    ]);
    return files;
  }

  it('are replaced when the files are sent again', async () => {
    portal.state.clockOffsetMs = 3_600_000;
    const files = await stopped(['p1.jpg', 'p2.jpg']);
    await run(files);

    expect([portal.names('deleted').sort(), portal.names('pending').sort()]).toEqual([files, files]);
    expect(stored(files)).toEqual(idsAtPortal(files));
  });

  it('do not send the user to the portal when they arrive only now', async () => {
    const files = await stopped(['p1.jpg']);
    Object.assign(cardOf('p1.jpg') ?? {}, { arrivesAfter: 1 });
    await run(files);
    expect(history().at(-1)).toMatchObject({ reasons: ['earlier-same-name-may-arrive'] });

    await run(files);
    expect([portal.names('deleted'), portal.names('pending')]).toEqual([files, files]);
  });

  it('are not sent again once the user has submitted them, and not deleted beside another file', async () => {
    const files = await stopped(['p1.jpg', 'p2.jpg', 'p3.jpg']);
    vi.setSystemTime(Date.now() + 3_600_000);
    const [byHand, , late] = files.map(cardOf);
    Object.assign(byHand ?? {}, { place: 'pending', mediaId: '24', updatedAt: Date.now() });
    portal.add('p2.jpg');
    Object.assign(late ?? {}, { uploadedAt: Date.now() });
    await run(files);

    expect([portal.names('deleted'), portal.names('pending')]).toEqual([[], ['p1.jpg']]);
    expect(stored(files)).toEqual(['24', undefined, undefined]);
    expect(history().at(-1)).toMatchObject({
      failed_files: ['p2.jpg', 'p3.jpg'],
      reasons: ['same-name-on-portal', 'same-name-on-portal'],
    });
  });

  it('are not sent again under a new name while another file has the old one', async () => {
    const files = await stopped(['p1.jpg']);
    vi.setSystemTime(Date.now() + 3_600_000);
    Object.assign(cardOf('p1.jpg') ?? {}, { place: 'pending', mediaId: '51', updatedAt: Date.now() });
    renameSync(at('p1.jpg'), at('new.jpg'));
    updateFilePathInDb(at('p1.jpg'), at('new.jpg'));
    await run(await described(files));
    await run(['new.jpg']);

    expect(portal.names('pending')).toEqual(['p1.jpg', 'p1.jpg']);
    expect(stored(['new.jpg'])).toEqual(['51']);
  });

  it('are not sent again when the user has submitted them a moment ago, and no list tells so yet', async () => {
    const files = await stopped(['p1.jpg', 'p2.jpg']);
    vi.setSystemTime(Date.now() + 3_600_000);
    for (const [index, card] of files.map(cardOf).entries())
      Object.assign(card ?? {}, {
        place: 'pending',
        mediaId: `${31 + index}`,
        updatedAt: Date.now(),
        lingers: 4 * index,
        reviewListedAfter: 8,
      });
    await run(files);

    expect(portal.names('pending').sort()).toEqual(files);
    expect(stored(files)).toEqual(['31', '32']);
  });
});

describe('an editorial clip whose texts the portal did not take over', () => {
  const TASK = 'Shutterstock did not take over its texts. Fill them in there, tick Editorial and submit it.';
  const MINUTE = 60_000;
  const later = (minutes: number) => vi.setSystemTime(Date.now() + minutes * MINUTE);
  const reasons = () => Object.values(JSON.parse(history().at(-1)?.failure_reasons ?? '{}'));
  const uploads = () => portal.ftp.seen('stored').filter((path) => path === '/clip.mp4').length;
  let files: string[];

  beforeEach(async () => {
    portal.state.plays.csvLoses = { 'clip.mp4': ['description', 'keywords', 'categories', 'marks'] };
    files = await described(['clip.mp4'], { editorial: true });
    await run(files);
    expect(reasons()).toEqual([{ kind: 'metadata-excluded', detail: TASK }]);
  });

  it('is left to its user for as long as it waits, and stored once he has submitted it', async () => {
    for (const minutes of [1, 60, 40 * 24 * 60]) {
      later(minutes);
      await run(files);
      expect(reasons()).toEqual([{ kind: 'metadata-excluded', detail: TASK }]);
    }
    expect([uploads(), portal.names('deleted')]).toEqual([1, []]);

    Object.assign(cardOf('clip.mp4') ?? {}, { place: 'pending', mediaId: '77', updatedAt: Date.now() });
    await run(await described(['other.mp4']));
    expect([stored(files), uploads(), portal.names('deleted')]).toEqual([['77'], 1, []]);
  });

  it('is not sent again when it has gone and no list tells where to', async () => {
    Object.assign(cardOf('clip.mp4') ?? {}, { place: 'catalog' });
    const { lines } = await run(files);
    expect(lines).toContainEqual(expect.stringContaining('If you deleted one there, clear its status'));
    expect([uploads(), stored(files)]).toEqual([1, ['no id']]);
  });
});

it.each([
  ['the next run', async () => run(await described(['p2.jpg'])), 2],
  ['a check', () => check('shutterstock'), 1],
])('%s gives a file the media id that the portal told late, and counts it once', async (_, ask, rows) => {
  portal.state.delays.reviewList = 9;
  const files = await photos(1);
  await run(files);
  expect(stored(files)).toEqual(['no id']);

  for (const asset of portal.assets()) asset.reviewListedAfter = 0;
  await ask();
  expect(stored(files)).toEqual(idsAtPortal(files));
  expect(history().map(({ counts }) => counts)).toEqual(Array(rows).fill([1, 0, 0]));
});

it('does not submit a file again whose click the end of the program came after', async () => {
  portal.state.freeSlots.photo = 1;
  once(wasAccepted, () => [stopAllRuns(), closeAllBrowsers(), pauses.page?.browser().disconnect()]);
  const clicked = atSubmits(
    portal.state,
    () => listSent('photo').filter(({ clickedAt }) => clickedAt).length,
  );
  const files = await photos(2);
  await run(files);
  expect([clicked, portal.names('pending'), stored(files)]).toEqual([
    [2, 2],
    ['p1.jpg'],
    [undefined, undefined],
  ]);

  // By now the program has forgotten which names it sent, as it does at a restart.
  vi.setSystemTime(Date.now() + 3_600_000);
  portal.state.freeSlots.photo = 10;
  portal.faults['GET /api/next/media/review/list'] = { reply: BAD_GATEWAY, times: 1 };
  await run(files);
  expect(history().at(-1)?.reasons).toEqual(['earlier-same-name-may-arrive', 'same-name-on-portal']);

  await run(files);
  expect([portal.names('pending').sort(), portal.names('deleted')]).toEqual([files, ['p2.jpg']]);
  expect(stored(files)).toEqual(idsAtPortal(files));
  expect(history().slice(-2)).toMatchObject([{ counts: [1, 0, 0], error: null }, { counts: [1, 0, 0] }]);
});

it('finishes the file in hand at a stop in the upload, and lets all go again at once', async () => {
  setSetting('shutterstockMaxFtpUpload', '1');
  onTestFinished(() => void deleteSetting('shutterstockMaxFtpUpload'));
  portal.ftp.faults.reply = (verb) => void (verb === 'STOR' && stopPipelineDirect('shutterstock'));
  const files = await photos(2);
  expect((await run(files)).errors).toEqual(['browser-submit: Aborted']);
  expect([portal.ftp.seen('stored'), submissions()]).toEqual([['/p1.jpg'], []]);

  portal.ftp.faults.reply = undefined;
  await run(files);
  expect(history()).toMatchObject([
    { counts: [0, 2, 0], error: 'Aborted', reasons: ['not-submitted', 'upload-failed'] },
    { counts: [2, 0, 0] },
  ]);
  expect(portal.names('deleted')).toEqual(['p1.jpg']);
});

it('keeps the status with its file when names shift in the upload, and a name that never left is free', async () => {
  setSetting('shutterstockMaxFtpUpload', '1');
  onTestFinished(() => void deleteSetting('shutterstockMaxFtpUpload'));
  const files = await photos(2);
  portal.ftp.faults.reply = (verb) => {
    if (verb !== 'STOR') return;
    portal.ftp.faults.reply = undefined;
    for (const [from, to] of [
      [2, 3],
      [1, 2],
      [3, 1],
    ]) {
      renameSync(at(`p${from}.jpg`), at(`p${to}.jpg`));
      updateFilePathInDb(at(`p${from}.jpg`), at(`p${to}.jpg`));
    }
  };
  await run(files);
  expect([portal.names('pending'), stored(files)]).toEqual([
    ['p1.jpg'],
    [undefined, cardOf('p1.jpg')?.mediaId],
  ]);

  await run(await described(['other/p2.jpg']));
  expect(portal.names('pending').sort()).toEqual(files);
});

it('with Auto Submit off only readies the files, and does not send them a second time', async () => {
  portal.state.plays.lost = ['p2.jpg'];
  const files = await photos(2);
  const { lines } = await run(files, { dryRun: true });

  expect(lines).toContain('Auto Submit off: 1 of 2 ready on the portal — not submitted.');
  expect([submissions(), portal.names('deleted'), stored(files)]).toEqual([[], [], [undefined, undefined]]);
  await run(files);
  expect(history()).toMatchObject([
    { counts: [1, 1, 0], failed_files: ['p2.jpg'] },
    { reasons: ['same-name-on-portal', 'earlier-same-name-may-arrive'] },
  ]);
});

it('with Auto Submit off does not call a parked file failed because the list cannot be read', async () => {
  portal.faults[LIST] = { reply: BAD_GATEWAY };
  const { summary } = await run(await photos(1), { dryRun: true });

  expect(summary?.failed).toBe(0);
  expect(history()).toMatchObject([{ counts: [1, 0, 0], failed_files: null }]);
});

describe('a run that cannot deliver', () => {
  it('fails when its only chunk does', async () => {
    portal.faults['GET /portfolio/not_submitted/*'] = { reply: 'drop' };
    const { errors, summary } = await run(await photos(1));

    expect(errors).toEqual([
      expect.stringMatching(/^browser-submit: net::/),
      expect.stringMatching(/^error: net::/),
    ]);
    expect(summary).toBeUndefined();
  });

  /** Until the test ends, the page has no card of its own. */
  function hideDrafts(): void {
    for (const draft of portal.assets()) draft.arrivesAfter = Infinity;
  }

  it('says so when no card has come in five minutes', async () => {
    hideDrafts();
    portal.state.plays.lost = ['p1.jpg'];
    const { errors } = await run(await photos(1));

    expect(errors.at(-1)).toMatch(/^error: No images appeared on Shutterstock portal after 300s polling/);
    expect(history()).toMatchObject([{ counts: [0, 1, 0], failed_files: null }]);
  });

  it('does not blame the portal when every upload has failed', async () => {
    hideDrafts();
    portal.ftp.faults.store = { 'p1.jpg': ['refuse', 'refuse', 'refuse'] };
    const { errors } = await run(await photos(1));

    expect(errors).toEqual(['error: No file could be uploaded to Shutterstock.']);
    expect(history()).toMatchObject([{ failed_files: ['p1.jpg'], reasons: ['upload-failed'] }]);
  });

  it('clears the cards away when all keep more than 50 keywords', async () => {
    portal.state.plays = { extraKeywords: { 'p1.jpg': 50 }, writesDoNotStick: ['p1.jpg'] };
    const { errors } = await run(await photos(1));

    expect(errors.at(-1)).toBe('error: All files have >50 keywords after trim attempt');
    expect([portal.names('deleted'), submissions()]).toEqual([['p1.jpg'], []]);
  });

  it('uploads nothing when the user lets the sign-in run out', async () => {
    portal.endSession();
    vi.mocked(pollUntil).mockImplementationOnce(async (_, { timeoutMs }) => {
      expect(timeoutMs).toBe(300_000);
      return { outcome: 'timeout' };
    });
    const { errors } = await run(await photos(1));

    expect(errors).toEqual([expect.stringMatching(/^error: Shutterstock login not completed. Nothing was/)]);
    expect(portal.ftp.journal).toEqual([]);
  });

  it('fails at a refused FTPS login, after which the files may be sent again at once', async () => {
    portal.ftp.faults.refuseLogin = true;
    const files = await photos(1);
    expect((await run(files)).errors).toEqual(['error: submission.shutterstock.ftpsLoginRefused']);

    portal.ftp.faults.refuseLogin = false;
    expect((await run(files)).summary?.submitted).toBe(1);
  });

  it('ends quietly at a stop in the wait for the sign-in', async () => {
    portal.endSession();
    const stop = (line: string) => line.includes('login window') && stopPipelineDirect('shutterstock');
    expect(await run(await photos(1), {}, stop)).toMatchObject({ errors: [], summary: undefined });
    expect([portal.ftp.journal, history()]).toEqual([[], []]);
  });
});

it('says that its window was closed after a click on Submit, and does not click again', async () => {
  once(wasAccepted, () => chrome.closeWindow());
  const files = await photos(2);
  const { errors } = await run(files, { headless: false });
  expect(errors).toEqual(['error: The Shutterstock window was closed before the work was done.']);
  expect([submissions(), stored(files)]).toEqual([['2 accepted'], [undefined, undefined]]);

  await run(files);
  expect([submissions(), stored(files)]).toEqual([['2 accepted'], idsAtPortal(files)]);
});

it('submits what it has uploaded when the user closes the window after the sign-in', async () => {
  portal.endSession();
  portal.state.plays.userSendsSignIn = true;
  once(
    () => cardOf('p1.jpg') !== undefined,
    () => chrome.closeWindow(),
  );
  const { errors, summary } = await run(await photos(1));
  expect([errors, summary?.submitted, chrome.modes()]).toEqual([[], 1, ['headless', 'visible', 'headless']]);
});

describe('a sign-in that is lost after the upload', () => {
  beforeEach(() => once(() => cardOf('p1.jpg') !== undefined, portal.endSession));

  it('is asked for once, and the same batch is submitted', async () => {
    portal.state.plays.userSendsSignIn = true;
    expect((await run(await photos(1))).summary).toMatchObject({ uploaded: 1, submitted: 1 });
  });

  it('is not asked for again when the user signs in and closes the window', async () => {
    portal.state.plays.userSendsSignIn = true;
    once(
      () => cardOf('p1.jpg') !== undefined,
      () => {
        portal.endSession();
        once(
          () => portal.requests('GET /welcome').length > 0,
          () => chrome.closeWindow(),
        );
      },
    );
    const { errors, summary } = await run(await photos(1));
    expect(errors).toEqual([]);
    expect(summary).toMatchObject({ uploaded: 1, submitted: 1 });
    expect(chrome.modes()).toEqual(['headless', 'visible', 'headless']);
  });

  it('leaves its files to be sent again after a stop in the wait', async () => {
    const files = await photos(1);
    const stop = (line: string) => line.includes('login window') && stopPipelineDirect('shutterstock');
    expect((await run(files, {}, stop)).errors).toEqual(['browser-submit: Aborted']);
    expect(history()).toMatchObject([{ failed_files: files, reasons: ['not-submitted'], error: 'Aborted' }]);
  });

  it('strands the batch when the user closes the window', async () => {
    const files = [...(await photos(1)), ...(await described(['clip.mp4']))];
    const { errors } = await run(files, {}, (line) => line.includes('login window') && chrome.closeWindow());

    expect(errors).toEqual([
      expect.stringMatching(/1 uploaded file\(s\) are waiting .* 1 more file\(s\) were not/),
    ]);
    expect(history()).toMatchObject([
      { counts: [0, 1, 0], failed_files: ['p1.jpg'], reasons: ['not-submitted'] },
    ]);
  });
});
