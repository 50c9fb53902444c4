/* With Auto Submit off the copies are the user's. What he does with them on the portal decides the next run. */
import { appendFileSync } from 'node:fs';
import { expect, it, onTestFinished, vi } from 'vitest';
import { localDay } from '../../../common/local-time';
import type { MicrostockReport } from '../../../common/reports/report';
import { takeForNew } from '../../../server/services/library/files/new-shots';
import { setStatus } from '../../../server/services/status-controller';
import { getDb } from '../../../server/services/storage/database';
import { stopPipelineDirect } from '../../../server/submission/core/pipeline-runs';
import { check } from '../../server/approval-client';
import { at, call } from '../../server/running-library';
import { keepOneChrome } from '../helpers/kept-chrome';
import {
  BAD_GATEWAY,
  cardOf,
  described,
  history,
  idsAtPortal,
  LIST,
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

/** A test may make them small, so that a few photos fill several. */
const batches = vi.hoisted(() => ({ size: 100 }));
vi.mock('../../../server/submission/core/files/collision-guard', async (original) => {
  const guard = await original<typeof import('../../../server/submission/core/files/collision-guard')>();
  const cutIntoChunks: typeof guard.cutIntoChunks = (items, keyOf) =>
    guard.cutIntoChunks(items, keyOf, batches.size);
  return { ...guard, cutIntoChunks };
});

runAgainstShutterstock();
keepOneChrome();

const uploads = () => portal.ftp.seen('stored').filter((path) => path !== '/shutterstock.csv');
const deleteThere = (name: string) => Object.assign(cardOf(name) ?? {}, { place: 'deleted' });
const verdicts = (names: string[]) =>
  idsAtPortal(names).map((id) =>
    getDb().prepare('SELECT status FROM shutter_approval WHERE file_id = ?').pluck().get(id),
  );

async function approvedToday(): Promise<number> {
  const { daily } = (await (await call('/api/microstock/report')).json()) as MicrostockReport;
  const today = daily.filter(({ day }) => day === localDay(new Date()));
  return today.reduce((sum, { approved }) => sum + approved, 0);
}

it.each([
  ['a day', 1, false],
  ['a day', 1, true],
  ['six weeks', 42, false],
])(
  '%s later the next run follows what its user did there (%i, Auto Submit off: %s)',
  async (_, days, dryRun) => {
    const taken = await described(['waits.jpg', 'sold.jpg', 'licensed.jpg', 'rejected.jpg']);
    const files = [...taken, ...(await described(['left.jpg', 'deleted.jpg']))];
    portal.addMany(100, { place: 'catalog', reviewedAt: Date.now() - 3_600_000 });
    await run(files, { dryRun: true });
    for (const name of taken) portal.submit(name);
    portal.approve('sold.jpg');
    portal.approve('licensed.jpg', 'catalog');
    deleteThere('deleted.jpg');
    const left = { ...cardOf('left.jpg') };
    await later(days);
    portal.reject('rejected.jpg');
    expect(await approvedToday()).toBe(0);
    await run(files, { dryRun });
    expect(await approvedToday()).toBe(0);

    // The catalog may be long, and is read only as far back as needed.
    expect(portal.requests('GET /api/next/data-catalog')).toHaveLength(1);
    expect(uploads().sort()).toEqual([...files, 'deleted.jpg'].map((name) => `/${name}`).sort());
    expect(stored(files)).toEqual([...idsAtPortal(taken), undefined, cardOf('deleted.jpg')?.mediaId]);
    expect(verdicts(taken)).toEqual([undefined, 'approved', 'approved', 'rejected']);
    expect(cardOf('left.jpg')).toEqual(left);
    expect(portal.names('deleted')).toEqual(['deleted.jpg']);
    expect(
      history().flatMap(({ failed_files, reasons }) => (failed_files ? [failed_files, reasons] : [])),
    ).toEqual([['left.jpg'], ['same-name-on-portal']]);

    portal.submit('left.jpg');
    await run(files, { dryRun });
    expect(stored(['left.jpg'])).toEqual(idsAtPortal(['left.jpg']));
    expect(uploads()).toHaveLength(files.length + 1);
  },
);

it('what its user does there during a run of three batches stays as he left it, and each photo goes once', async () => {
  Object.assign(batches, { size: 2 });
  onTestFinished(() => void Object.assign(batches, { size: 100 }));
  const files = await photos(6);
  const texts = { description: 'His own', keywords: ['his'] };
  for (const name of ['edited.jpg', 'done.jpg', 'p5.jpg']) portal.add(name);
  const deeds = [
    () => {
      Object.assign(cardOf('edited.jpg') ?? {}, texts);
      portal.add('p3.jpg', texts);
    },
    () => {
      portal.submit('done.jpg');
      deleteThere('p5.jpg');
      portal.add('p6.jpg', texts);
    },
  ];
  const { summary } = await run(files, {}, (line) => {
    const [, batch] = /batch (\d).*: Uploading/.exec(line) ?? [];
    if (batch) deeds[Number(batch) - 1]?.();
  });
  expect(summary).toMatchObject({ submitted: 4, failed: 2 });
  expect(portal.names('pending').sort()).toEqual(['done.jpg', 'p1.jpg', 'p2.jpg', 'p4.jpg', 'p5.jpg']);
  const his = portal.assets('not-submitted').filter(({ description }) => description === 'His own');
  expect(his.map(({ originalFilename }) => originalFilename)).toEqual(['edited.jpg', 'p3.jpg', 'p6.jpg']);
  expect(portal.names('deleted')).toEqual(['p5.jpg']);
});

it.each([false, true])(
  'a card that its user makes for a photo that is just being sent stays his, as does ours (Auto Submit off: %s)',
  async (dryRun) => {
    const files = await photos(2);
    const texts = { description: 'His own', keywords: ['his'] };
    const { summary } = await run(files, { dryRun }, async (line) => {
      if (!line.includes('Uploading')) return;
      // Later than our first byte, so that its time does not tell it from ours.
      vi.setSystemTime(Date.now() + 10_000);
      portal.add('p1.jpg', texts);
    });
    const cards = () => portal.assets().filter(({ originalFilename }) => originalFilename === 'p1.jpg');
    const [his, ours] = cards().sort((one) => (one.description === 'His own' ? -1 : 1));
    expect([his, ours]).toMatchObject([
      { ...texts, place: 'not-submitted' },
      { description: '', keywords: [], place: 'not-submitted' },
    ]);
    expect([summary?.failed, cardOf('p2.jpg')?.place]).toEqual([1, dryRun ? 'not-submitted' : 'pending']);
    expect(history().flatMap(({ reasons }) => reasons)).toEqual(['same-name-on-portal']);

    await later(1);
    Object.assign(ours ?? {}, { place: 'deleted' });
    await run(['p1.jpg']);
    expect(cards()).toContainEqual(his);
    expect(his).toMatchObject({ ...texts, place: 'not-submitted' });
    expect(history().at(-1)).toMatchObject({ reasons: ['same-name-on-portal'] });
  },
);

it('a card that its user makes for a photo that is just being submitted stays his', async () => {
  const description = 'His own view of the quiet sea';
  once(wasAccepted, () => {
    const { keywords, categories } = cardOf('p1.jpg') ?? {};
    portal.add('p1.jpg', { description, keywords, categories });
  });
  const files = await photos(2);
  const { summary } = await run(files);
  expect(cardOf('p1.jpg')).toMatchObject({ description, place: 'not-submitted' });
  const accepted = portal
    .assets('pending')
    .map(({ originalFilename, mediaId }) => [originalFilename, mediaId]);
  expect(accepted.sort()).toEqual(files.map((name) => [name, ...stored([name])]));
  expect(summary).toMatchObject({ submitted: 2, failed: 0 });
});

it('a photo whose upload fails is left to its user, who has uploaded it by hand meanwhile', async () => {
  const files = await photos(4);
  appendFileSync(at('p2.jpg'), Buffer.alloc(20_000_000));
  portal.ftp.faults.store = {
    'p2.jpg': ['drop', 'drop', 'drop'],
    'p3.jpg': ['refuse', 'refuse', 'refuse'],
    // All of it leaves, so that it may have arrived.
    'p4.jpg': ['drop', 'drop', 'drop'],
  };
  const texts = { description: 'His own', keywords: ['his'] };
  const { summary, lines } = await run(files, {}, (line) => {
    if (line.includes('Uploading')) for (const name of ['p2.jpg', 'p3.jpg']) portal.add(name, texts);
    if (line.includes('Selecting')) portal.add('p4.jpg', texts);
  });
  expect(portal.names('pending')).toEqual(['p1.jpg']);
  for (const name of ['p2.jpg', 'p3.jpg', 'p4.jpg'])
    expect(cardOf(name)).toMatchObject({ ...texts, place: 'not-submitted' });
  expect(summary).toMatchObject({ submitted: 1, failed: 3 });
  expect(lines).toContain(
    "1 submitted, 1 not submitted (not found on Shutterstock's Not submitted page), 2 not uploaded.",
  );
  const reasons = Array(3).fill('upload-failed');
  expect(history()).toMatchObject([
    { counts: [1, 3, 0], failed_files: ['p2.jpg', 'p3.jpg', 'p4.jpg'], reasons },
  ]);
});

it.each([
  ['a run with Auto Submit off', true],
  ['a stopped run', false],
])('after %s a check finds the verdict on what its user submits there and marks here', async (_, dryRun) => {
  const files = await photos(1);
  const hasCard = () => cardOf('p1.jpg') !== undefined;
  if (!dryRun) once(hasCard, () => stopPipelineDirect('shutterstock'));
  await run(files, { dryRun });
  portal.submit('p1.jpg');
  portal.approve('p1.jpg');
  setStatus('shutterstock', [at('p1.jpg')], 'submitted');
  await check('shutterstock');
  expect([stored(files), verdicts(files)]).toEqual([idsAtPortal(files), ['approved']]);
});

it("a photo that a run could neither submit nor remove is its user's, too", async () => {
  portal.faults[LIST] = { reply: BAD_GATEWAY, times: 2 };
  portal.state.plays.blocked = ['p1.jpg'];
  const files = await photos(1);
  const { lines } = await run(files);
  expect(lines).toContainEqual(expect.stringMatching(/Submit or delete them on Shutterstock\.$/));

  await later(1);
  await run(files);
  portal.submit('p1.jpg');
  await run(files);
  expect([stored(files), uploads()]).toEqual([idsAtPortal(files), ['/p1.jpg']]);
});

it.each(['GET /api/next/data-catalog', 'GET /api/next/media/*/*'])(
  'a photo that was accepted for data licensing alone is sent once, also when %s fails',
  async (route) => {
    const files = await photos(1);
    await run(files, { dryRun: true });
    portal.submit('p1.jpg');
    portal.approve('p1.jpg', 'catalog');
    await later(1);
    portal.faults[route] = { reply: BAD_GATEWAY };
    await run(files);
    portal.faults = {};
    await run(files);
    expect([stored(files), uploads()]).toEqual([idsAtPortal(files), ['/p1.jpg']]);
  },
);

it('a photo whose upload lost its last answer is sent once', async () => {
  portal.ftp.faults.store = { 'p1.jpg': ['drop-at-end', 'refuse', 'refuse'] };
  const files = await photos(1);
  await run(files, { dryRun: true });
  portal.submit('p1.jpg');
  await later(1);
  await run(files);
  expect([stored(files), uploads()]).toEqual([idsAtPortal(files), ['/p1.jpg']]);
});

it('a photo that is marked as AI-generated while its submission waits does not go', async () => {
  const files = [...(await photos(1)), ...(await described(['made.jpg'], { aiGenerated: true }))];
  const { summary } = await run(files);
  expect([portal.names('pending'), uploads(), summary?.skipped]).toEqual([['p1.jpg'], ['/p1.jpg'], 1]);
  const detail = 'AI-generated — Shutterstock does not accept AI-generated work';
  const reasons = { [at('made.jpg')]: { kind: 'metadata-excluded', detail } };
  expect(JSON.parse(history()[0]?.failure_reasons ?? '')).toEqual(reasons);
});

it('with Auto Submit off only readies the files, and does not send them a second time', async () => {
  portal.state.plays.lost = ['p2.jpg'];
  const files = await photos(2);
  getDb().exec('UPDATE image_metadata SET may_be_new = 1');
  const { lines } = await run(files, { dryRun: true });
  // As new ones they would lose what is noted of their copies.
  await takeForNew(files.map((name) => at(name)));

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
