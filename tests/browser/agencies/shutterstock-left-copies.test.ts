/* What a run has left at the portal or unanswered, and what the next one makes of it. */
import { renameSync } from 'node:fs';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { deleteSetting, setSetting } from '../../../server/services/storage/settings';
import {
  forgetUnfinished,
  listUnfinished,
  noteUnfinished,
} from '../../../server/services/storage/unfinished-work';
import { stopPipelineDirect } from '../../../server/submission/core/pipeline-runs';
import { check } from '../../server/approval-client';
import { at } from '../../server/running-library';
import { keepOneChrome } from '../helpers/kept-chrome';
import {
  cardOf,
  described,
  history,
  idsAtPortal,
  later,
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

runAgainstShutterstock();
keepOneChrome();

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

describe('an editorial clip that the portal did not mark as such', () => {
  const TASK = 'Shutterstock did not mark it as Editorial. Set that there and submit it.';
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
    for (const days of [1 / 1440, 1 / 24, 40]) {
      await later(days);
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

it('finishes the file in hand at a stop in the upload, and lets all go again at once', async () => {
  setSetting('shutterstockMaxFtpUpload', '1');
  onTestFinished(() => void deleteSetting('shutterstockMaxFtpUpload'));
  portal.ftp.faults.reply = (verb) => void (verb === 'STOR' && stopPipelineDirect('shutterstock'));
  const files = await photos(2);
  // Called completed, it would look failed on other pages.
  expect(await run(files)).toMatchObject({ errors: ['browser-submit: Aborted'], summary: undefined });
  expect([portal.ftp.seen('stored'), submissions()]).toEqual([['/p1.jpg'], []]);

  portal.ftp.faults.reply = undefined;
  await run(files);
  expect(history()).toMatchObject([
    { counts: [0, 2, 0], error: 'Aborted', reasons: ['not-submitted', 'upload-failed'] },
    { counts: [2, 0, 0] },
  ]);
  expect(portal.names('deleted')).toEqual(['p1.jpg']);
});

it.each([
  ['p1.jpg', []],
  // By then the upload has lost its last answer.
  ['shutterstock.csv', ['drop-at-end', 'refuse', 'refuse'] as const],
])(
  'does not send again what was leaving when the program ended (at %s), neither before nor after its user submits it',
  async (last, faults) => {
    const listNotes = () => listUnfinished('shutterstock-submit');
    const files = await photos(1);
    let left: ReturnType<typeof listNotes> = [];
    portal.ftp.faults.store = { 'p1.jpg': [...faults] };
    portal.ftp.faults.reply = (verb, arg) => {
      if (verb !== 'STOR' || !arg.endsWith(last)) return;
      left = listNotes();
      stopPipelineDirect('shutterstock');
    };
    await run(files);
    portal.ftp.faults.reply = undefined;
    // A program that ends notes nothing more.
    for (const { id } of listNotes()) forgetUnfinished('shutterstock-submit', id);
    for (const { id, value } of left) noteUnfinished('shutterstock-submit', id, value);

    vi.setSystemTime(Date.now() + 3_600_000);
    await run(files);
    expect(history().at(-1)).toMatchObject({ failed_files: files, reasons: ['same-name-on-portal'] });

    portal.submit('p1.jpg');
    await run(files);
    expect([portal.names('pending'), stored(files)]).toEqual([files, idsAtPortal(files)]);
  },
);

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
