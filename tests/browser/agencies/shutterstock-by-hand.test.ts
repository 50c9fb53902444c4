/* With Auto Submit off the copies are the user's. What he does with them on the portal decides the next run. */
import { expect, it, vi } from 'vitest';
import { setStatus } from '../../../server/services/status-controller';
import { getDb } from '../../../server/services/storage/database';
import { check } from '../../server/approval-client';
import { at } from '../../server/running-library';
import { keepOneChrome } from '../helpers/kept-chrome';
import {
  BAD_GATEWAY,
  cardOf,
  described,
  history,
  idsAtPortal,
  LIST,
  later,
  photos,
  portal,
  run,
  runAgainstShutterstock,
  stored,
  submissions,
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

const uploads = () => portal.ftp.seen('stored').filter((path) => path !== '/shutterstock.csv');
const deleteThere = (name: string) => Object.assign(cardOf(name) ?? {}, { place: 'deleted' });
const verdicts = (names: string[]) =>
  idsAtPortal(names).map((id) =>
    getDb().prepare('SELECT status FROM shutter_approval WHERE file_id = ?').pluck().get(id),
  );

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
    await run(files, { dryRun });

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

it('a check finds the verdict on a photo that its user has submitted there and marked here', async () => {
  const files = await photos(1);
  await run(files, { dryRun: true });
  portal.submit('p1.jpg');
  portal.approve('p1.jpg');
  setStatus('shutterstock', [at('p1.jpg')], 'submitted');
  await check('shutterstock');
  expect([stored(files), verdicts(files)]).toEqual([idsAtPortal(files), ['approved']]);
});

it("a photo that a run could neither submit nor remove is its user's, too", async () => {
  portal.faults[LIST] = { reply: BAD_GATEWAY, times: 1 };
  portal.state.plays.blocked = ['p1.jpg'];
  const files = await photos(1);
  const { lines } = await run(files);
  expect(lines).toContainEqual(expect.stringMatching(/Submit or delete them on Shutterstock\.$/));

  portal.submit('p1.jpg');
  await run(files);
  expect([stored(files), uploads()]).toEqual([idsAtPortal(files), ['/p1.jpg']]);
});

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
