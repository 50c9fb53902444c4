import { describe, expect, it, vi } from 'vitest';
import { reportPortalRefusal } from '../../../server/services/job-coordinator/refusals/portal-refusal-latch';
import { getDb } from '../../../server/services/storage/database';
import { json } from '../../stand-ins/portal-replies';
import { keepOneChrome } from '../helpers/kept-chrome';
import { pauses } from '../helpers/shutterstock-haste';
import {
  BAD_GATEWAY,
  cardOf,
  chrome,
  described,
  history,
  idsAtPortal,
  KEYWORDS,
  LIST,
  once,
  photos,
  portal,
  run,
  runAgainstShutterstock,
  stored,
  submissions,
  wasAccepted,
} from '../helpers/shutterstock-runs';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/shutterstock-haste')).hastenedWaits(await original()),
);
vi.mock('../../../server/submission/browser/chrome/launcher', async (original) =>
  (await import('../helpers/shutterstock-haste')).hastenedLauncher(await original()),
);
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });
vi.mock('../../../server/services/job-coordinator/refusals/portal-refusal-latch', { spy: true });

runAgainstShutterstock();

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
    // Only what was sent a second time can have landed twice.
    portal.ftp.faults.store = { 'a.b.jpg': ['drop'] };
    const many = Array.from({ length: 60 }, (_, index) => `word${index}`);
    const files = [
      ...(await described(['a.b.jpg'], { modelRelease: true, shutterReleases: [{ id: '7', name: 'Ann' }] })),
      ...(await described(['many.jpg'], { keywords: many, mature: true })),
      ...(await described(['clip.mp4'], { category: 'Vintage', illustration: true })),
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

    const again = await run(files);
    expect(again.lines).toContain('No new or pending images to process.');
    expect(again.summary?.advice).toMatch(/^The last run sent nothing: .* clear its mark first/);
  });

  describe('while a sign-in lasts', () => {
    keepOneChrome();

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
      Object.assign(portal.state.plays, { drawsWhatFits: true, noToasts: true });
      // Meanwhile the user clicks on his own draft, again and again, unless a question lies over it.
      const isOpen = "!document.querySelector('dialog')";
      const click = `document.querySelector('[aria-label="select asset draft.jpg"]')?.click()`;
      pauses.during = () => pauses.page?.evaluate(`${isOpen} && ${click}`).catch(() => {});
      const files = [...(await photos(6)), ...(await described(['other/p1.jpg']))];
      portal.ftp.faults.maxSessions = 2;
      const { lines, summary } = await run(files);

      expect(lines).toContainEqual(
        expect.stringMatching(/FTPS: \d\/8 connections accepted \(\d rejected by/),
      );
      expect(submissions()).toEqual(['6 limit', '3 accepted', '2 limit', '1 accepted']);
      expect(stored(files)).toEqual([...idsAtPortal(files.slice(0, 4)), undefined, undefined, undefined]);
      expect(portal.names('deleted').sort()).toEqual(['p5.jpg', 'p6.jpg']);
      const advice = expect.stringMatching(/limit is reached, so some files were not submitted/);
      expect(summary).toMatchObject({ uploaded: 6, submitted: 4, failed: 0, skipped: 3, advice });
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
      const { errors, uploads, summary } = await run(files);

      expect(errors).toEqual([]);
      expect(uploads.map(({ completed }) => completed)).toEqual([0, 1, 2, 3, 4]);
      expect(uploads.at(-1)).toMatchObject({ total: 4, succeeded: 3, failed: 1 });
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
      expect(history()).toMatchObject([{ error: null }]);
    });

    it.each([
      [
        'waits until Submit can be pressed',
        `document.querySelector('#toolbar .MuiButton-contained').toggleAttribute('disabled')`,
      ],
      [
        'answers its question although that comes late',
        // Until then its user can tick his draft.
        `document.querySelector('dialog').toggleAttribute('open') ||
          document.querySelector('[aria-label="select asset draft.jpg"]').click()`,
      ],
    ])('%s', async (_, changeInEachPause) => {
      pauses.during = () => pauses.page?.evaluate(changeInEachPause).catch(() => {});
      // Only a notice tells in time that the photo was taken.
      Object.assign(portal.state.delays, { leaving: 9, reviewList: 2 });
      const files = await photos(1);
      await run(files);
      expect(stored(files)).toEqual([expect.stringMatching(/^\d+$/)]);
    });

    it('waits for a clip that comes minutes after another', async () => {
      portal.state.plays.late = { 'second.mp4': 12, 'third.mp4': 24 };
      const files = await described(['first.mp4', 'second.mp4', 'third.mp4']);
      await run(files);
      expect(portal.names('pending').sort()).toEqual(files);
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
      ['goes', () => {}, { description: 'Corrected and sent', keywords: [...KEYWORDS, 'mine'] }],
      [
        'yields to what its user has written there',
        () => Object.assign(cardOf('p1.jpg') ?? {}, { description: 'By hand' }),
        { description: 'By hand', keywords: [...KEYWORDS, 'mine'] },
      ],
    ])('a text that is corrected after the CSV has left %s', async (_, change, expected) => {
      const files = await described(['p1.jpg'], { description: 'Fish & chips at the quiet sea' });
      once(
        () => cardOf('p1.jpg')?.description !== undefined && portal.ftp.seen('stored').length === 2,
        () => {
          correct('description', 'Corrected & sent');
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

    it('gives the others their lost texts when the portal refuses those of one photo', async () => {
      const files = [
        ...(await photos(3)),
        ...(await described(['odd.jpg'], { description: 'A boat of < 9 metres at the pier' })),
      ];
      portal.state.plays.csvLoses = Object.fromEntries(files.map((name) => [name, ['description']]));
      // One has the text of its file, and too many keywords.
      portal.state.plays.extraKeywords = { 'p1.jpg': 50 };
      once(
        () => (cardOf('p1.jpg')?.keywords.length ?? 0) > 50,
        () => Object.assign(cardOf('p1.jpg') ?? {}, { description: 'Fish & chips at the quiet sea' }),
      );
      await run(files);
      expect(portal.names('pending').sort()).toEqual(['p1.jpg', 'p2.jpg', 'p3.jpg']);
      expect(history()).toMatchObject([{ failed_files: ['odd.jpg'], reasons: ['metadata-excluded'] }]);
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
});

describe('when the portal does not answer after a click', () => {
  keepOneChrome();

  it('waits for the id of a file whose read-back failed', async () => {
    portal.state.delays.reviewList = 2;
    once(wasAccepted, () => Object.assign(portal.faults, { [LIST]: { reply: BAD_GATEWAY, times: 4 } }));
    const files = await photos(1);
    await run(files);

    expect(stored(files)).toEqual([expect.stringMatching(/^\d+$/)]);
    expect(history()).toMatchObject([{ counts: [1, 0, 0], error: null }]);
  });

  it('calls a file neither submitted nor failed that no list tells of', async () => {
    portal.state.plays.blocked = ['p1.jpg'];
    once(
      () => submissions().length > 0,
      () => Object.assign(portal.faults, { [LIST]: { reply: json({ message: 'busy' }), times: 4 } }),
    );
    const files = [...(await photos(1)), ...(await described(['clip.mp4']))];
    const { summary } = await run(files);

    expect(stored(files)).toEqual([undefined, expect.stringMatching(/^\d+$/)]);
    expect(cardOf('p1.jpg')?.place).toBe('not-submitted');
    expect(history()).toMatchObject([{ submitted: 0, failed_files: null }, { submitted: 1 }]);
    expect(summary?.advice).toMatch(/^Shutterstock has not confirmed the submit \(no answer for 1 file/);
  });

  it('goes on with the rest when a later read shows that the files have left', async () => {
    portal.state.freeSlots.photo = 3;
    once(wasAccepted, () => Object.assign(portal.faults, { [LIST]: { reply: BAD_GATEWAY, times: 4 } }));
    const { lines } = await run(await photos(4));

    expect(history()).toMatchObject([{ counts: [3, 0, 1], error: null }]);
    expect(lines.filter((line) => line.startsWith('Selecting'))).toHaveLength(submissions().length);
  });

  it.each([
    ['a notice of success', false, 9],
    ['a later look', true, 3],
  ])('learns from %s that a lagging list was no refusal', async (_, noToasts, leaving) => {
    portal.state.plays = { noToasts };
    // Enough for this file, but not for all that the page asks about beforehand.
    portal.state.freeSlots.photo = 1;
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
      'error: Shutterstock has not confirmed the submit (Shutterstock session lost (login required)). Files may be in review: do not upload them there yourself, the next run asks Shutterstock first.',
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
