import { renameSync } from 'node:fs';
import { describe, expect, test, vi } from 'vitest';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { at, makeFolder } from '../../server/running-library';
import { json, page } from '../../stand-ins/portal-replies';
import {
  adobe,
  described,
  expectAgreement,
  HOUR_MS,
  history,
  PATIENT,
  photos,
  run,
  runAgainstAdobe,
  sorted,
  storedIds,
} from '../helpers/adobe-runs';
import { keepOneChrome } from '../helpers/kept-chrome';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/hurried-page')).clockedWaits(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runAgainstAdobe();
keepOneChrome();

const SAVE = 'POST /en/indexation/save';

test('a file that the user submits by hand while a hidden run waits is found by the next run', async () => {
  await photos('a.jpg', 'b.jpg');
  adobe.state.plays.neverComplete = ['b.jpg'];
  const { summary } = await run({}, (line) => {
    const sent = adobe.entries().find(({ originalName }) => originalName === 'a.jpg');
    if (line.includes('(attempt 2')) Object.assign(sent!, { place: 'review' });
  });
  const [byHand] = adobe.entries('review');
  expect([summary?.submitted, byHand?.originalName]).toEqual([0, 'a.jpg']);
  expect(JSON.parse(history()[0]?.failure_reasons ?? '')[at('a.jpg')].detail).toMatch(/^It has left Adobe's/);

  vi.setSystemTime(Date.now() + HOUR_MS);
  adobe.state.plays.neverComplete = [];
  // Adobe has left it pending, so its user deletes it.
  for (const entry of adobe.entries('pending')) entry.place = 'deleted';
  const next = await run();
  expect(next.said).toContain('Adobe took 1 file in an earlier run: a.jpg');
  expect(next.summary).toMatchObject({ uploaded: 1, submitted: 1, skipped: 1 });
  expect(sorted('review')).toEqual(['a.jpg', 'b.jpg']);
  expectAgreement();
  expect(history().map((row) => `${row.submitted}/${row.file_count}`)).toEqual(['0/2', '1/1', '1/1']);
});

test.each([
  ['the next run', 1, {}, {}, 'submit it first, then use Mark as Submitted'],
  ['one of the next days', 72, {}, {}, 'submit it first, then use Mark as Submitted'],
  ['a run with Auto Submit off', 1, { dryRun: true }, {}, 'It was not sent again'],
  [
    'a run that cannot see what is in review',
    1,
    {},
    { 'GET /en/uploads/review': { reply: json({}, 500) } },
    'may still be arriving',
  ],
])(
  'a file that the user submits by hand during the uploads is held back by %s',
  async (_, hours, request, faults, reason) => {
    await photos('a.jpg', 'b.jpg');
    adobe.sftp.faults.store['b.jpg'] = ['hold'];
    const running = run();
    await expect
      .poll(() => [adobe.sftp.seen('held').length, sorted('pending')], PATIENT)
      .toEqual([1, ['a.jpg']]);
    Object.assign(adobe.entries()[0]!, { place: 'review' });
    adobe.sftp.release();
    expect((await running).summary).toMatchObject({ submitted: 1, failed: 1 });

    vi.setSystemTime(Date.now() + hours * HOUR_MS);
    Object.assign(adobe.faults, faults);
    expect((await run(request)).said).toContain(reason);
    expect(sorted('review')).toEqual(['a.jpg', 'b.jpg']);
    expect(adobe.entries().length).toBe(2);
  },
);

test('a file that the user submits by hand during the uploads is remembered through the chunks that follow', async () => {
  await photos('a.jpg', 'b.jpg');
  await described('news.jpg', { editorial: true });
  adobe.sftp.faults.store['b.jpg'] = ['hold'];
  const running = run({ dryRun: true });
  await expect
    .poll(() => [adobe.sftp.seen('held').length, sorted('pending')], PATIENT)
    .toEqual([1, ['a.jpg']]);
  Object.assign(adobe.entries()[0]!, { place: 'review' });
  vi.setSystemTime(Date.now() + HOUR_MS);
  adobe.sftp.release();
  expect((await running).summary).toMatchObject({ uploaded: 3, failed: 1 });
  expect((await run({ files: [at('a.jpg')] })).said).toContain('It was not sent again');
  expect([sorted('review'), sorted('pending')]).toEqual([['a.jpg'], ['b.jpg', 'news.jpg']]);
});

test.each([
  ['the next run', 1, false, 0],
  ['a run after six weeks', 42 * 24, false, 0],
  ['a run after Adobe was slow to list it', 42 * 24, false, 9],
  ['the next one of them', 1, true, 0],
])(
  "what a run with Auto Submit off uploads is the user's, and %s knows what he has made of it",
  async (_, hours, dryRun, slowness) => {
    const names = ['approved.jpg', 'deleted.jpg', 'left.jpg', 'submitted.jpg'];
    await photos(...names);
    adobe.state.delays.listing = slowness;
    expect((await run({ dryRun: true })).summary).toMatchObject({ uploaded: 4, failed: 0 });
    const copy = (name: string) => adobe.entries().find(({ originalName }) => originalName === name)!;
    Object.assign(copy('approved.jpg'), { place: 'approved' });
    Object.assign(copy('deleted.jpg'), { place: 'deleted' });
    Object.assign(copy('submitted.jpg'), { place: 'review' });
    const { waits: _waits, ...left } = Object.assign(copy('left.jpg'), { title: 'Being edited' });

    vi.setSystemTime(Date.now() + hours * HOUR_MS);
    const { summary, said } = await run({ dryRun });
    expect(summary).toMatchObject({ uploaded: 1, submitted: 1, skipped: 2, failed: 1 });
    expect(said).toContain('already has an unsubmitted file with this name');
    expect(copy('left.jpg')).toMatchObject(left);

    for (const entry of adobe.entries('pending')) entry.place = 'review';
    expect((await run()).summary).toMatchObject({ uploaded: 0, failed: 0 });
    const kept = adobe.entries().filter(({ place }) => place !== 'deleted');
    expect(kept.map(({ originalName }) => originalName).sort()).toEqual(names);
    expect(storedIds()).toEqual(kept.map(({ id }) => String(id)));
  },
);

test('a copy that Adobe lists only while a later run sends the file anew is no work for the user', async () => {
  await photos('a.jpg');
  adobe.state.plays.neverListed = ['a.jpg'];
  expect((await run()).summary).toMatchObject({ submitted: 0, failed: 1 });
  vi.setSystemTime(Date.now() + HOUR_MS);
  await photos('b.jpg');
  expect((await run({ files: [at('b.jpg')] })).summary).toMatchObject({ submitted: 1 });
  const { summary } = await run({}, (line) => {
    if (line.includes('Uploading')) adobe.state.plays.neverListed = [];
  });
  expect(summary).toMatchObject({ submitted: 1, failed: 0 });
  expect([sorted('review'), sorted('deleted')]).toEqual([['a.jpg', 'b.jpg'], ['a.jpg']]);
  expectAgreement();
});

describe('during a run its user', () => {
  /** Acts once, while that batch uploads. */
  const during =
    (...deeds: (() => unknown)[]) =>
    (line: string) => {
      const [, batch] = /^Batch (\d).*: Uploading/.exec(line) ?? [];
      if (batch) deeds[Number(batch) - 1]?.();
    };

  test('uploads, deletes and submits by hand: all stays as he left it, and each photo goes once', async () => {
    await photos('a.jpg');
    for (const name of ['news.jpg', 'report.jpg']) await described(name, { editorial: true });
    for (const name of ['drawn.jpg', 'sketch.jpg']) await described(name, { illustration: true });
    const [draft, done, old] = ['draft.jpg', 'done.jpg', 'sketch.jpg'].map((name) => adobe.add(name));
    const texts = { title: 'His own', keywords: ['his'] };
    const { summary } = await run(
      {},
      during(
        () => {
          Object.assign(draft!, texts);
          adobe.add('news.jpg', texts);
        },
        () => {
          Object.assign(done!, { place: 'review' });
          Object.assign(old!, { place: 'deleted' });
          adobe.add('drawn.jpg', texts);
        },
      ),
    );
    expect(summary).toMatchObject({ submitted: 3, failed: 2 });
    expect(sorted('review')).toEqual(['a.jpg', 'done.jpg', 'report.jpg', 'sketch.jpg']);
    expect(sorted('pending')).toEqual(['draft.jpg', 'drawn.jpg', 'news.jpg']);
    expect(adobe.entries('pending')).toMatchObject([texts, texts, texts]);
  });

  test.each([
    ['submits a photo that the run has just saved: it is not asked to be deleted', ['b.jpg']],
    ['submits nothing: all goes that Adobe refuses, also when the list cannot be read', ['a.jpg', 'b.jpg']],
  ])('%s', async (_, deleted) => {
    await photos('a.jpg', 'b.jpg');
    const byHand = ['a.jpg', 'b.jpg'].filter((name) => !deleted.includes(name));
    const { submit } = adobe.state.plays.failing;
    submit['b.jpg'] = 2;
    let asked = 0;
    const get = () => {
      for (const entry of adobe.entries()) if (byHand.includes(entry.originalName)) entry.place = 'review';
      // The run submits twice what is refused. The next look at the list is that of the clean-up.
      if (++asked === 2) adobe.faults['GET /en/uploads'] = { reply: json({}, 500), times: 1 };
      return 1;
    };
    Object.defineProperty(submit, 'a.jpg', { get, set() {} });
    expect((await run()).summary).toMatchObject({ submitted: 0, failed: 2 });
    const requests = adobe.requests('DELETE /en/content/').map(({ body }) => JSON.parse(String(body)));
    const idsOf = (entries: { id: number }[]) => entries.map(({ id }) => id).sort();
    expect(requests.map(({ contentIds }) => idsOf(contentIds))).toEqual([idsOf(adobe.entries('deleted'))]);
    expect([sorted('deleted'), sorted('review')]).toEqual([deleted, byHand]);

    adobe.state.plays.failing.submit = {};
    await run();
    expect(sorted('review')).toEqual(['a.jpg', 'b.jpg']);
    expectAgreement();
    // The names are free at once.
    expect((await run({ force: true })).summary).toMatchObject({ submitted: 2 });
  });

  const plays = (more: object) => () => Object.assign(adobe.state.plays, more);
  const lists = (more: object) => () => Object.assign(adobe.state.delays, more);
  test.each<[string, () => unknown, { place?: string; others?: number; dryRun?: boolean }]>([
    ['and submits the other', () => {}, { place: 'review' }],
    ['and has no other', () => {}, {}],
    ['and finds its own copy late', lists({ listing: 2 }), { place: 'review' }],
    ['and finds his far down the list', plays({ refusal: { code: 116 } }), { place: 'deleted', others: 100 }],
    ['with Auto Submit off', lists({ listing: 2 }), { place: 'pending', dryRun: true }],
    ['and clears away what Adobe declines', plays({ declined: 'all' }), { place: 'deleted' }],
    ['on the page', plays({ denied: true }), { place: 'review' }],
    ['on the page, and has no other', plays({ denied: true }), {}],
    [
      'on the page, and clears away what cannot be submitted',
      () => [
        plays({ submitDisabled: true })(),
        Object.assign(adobe.faults, { [SAVE]: { reply: page('Sign in') } }),
      ],
      { place: 'deleted' },
    ],
  ])('uploads a namesake of a photo that the run is sending, which leaves both to him %s', async (...row) => {
    const [, prepare, { place, others = 0, dryRun = false }] = row;
    const names = place ? ['a.jpg', 'b.jpg'] : ['a.jpg'];
    await photos(...names);
    prepare();
    const texts = { title: 'His own', keywords: ['his'] };
    const { summary } = await run(
      { dryRun },
      during(() => [adobe.add('a.jpg', texts), adobe.addMany(others)]),
    );
    const cardsOf = (name: string) => adobe.entries().filter(({ originalName }) => originalName === name);
    const [his, ours] = cardsOf('a.jpg');
    expect([his, ours]).toMatchObject([
      { ...texts, place: 'pending' },
      { title: '', keywords: [], place: 'pending' },
    ]);
    expect(cardsOf('b.jpg').map((card) => card.place)).toEqual(place ? [place] : []);
    const { submitted = 0, limited = 0, failed = 0 } = summary ?? {};
    expect(submitted + limited + failed).toBe(names.length);
    const reasons = JSON.parse(history()[0]?.failure_reasons ?? '{}');
    expect(reasons[at('a.jpg')]).toEqual({ kind: 'same-name-on-portal' });

    adobe.faults = {};
    Object.assign(adobe.state.plays, {
      refusal: undefined,
      declined: undefined,
      denied: false,
      submitDisabled: false,
    });
    vi.setSystemTime(Date.now() + HOUR_MS);
    const files = [at('a.jpg')];
    expect((await run({ files })).said).toContain('already has an unsubmitted file with this name');
    Object.assign(ours!, { place: 'deleted' });
    Object.assign(his!, { place: 'review' });
    expect((await run({ files })).summary).toMatchObject({ uploaded: 1, submitted: 1 });
    expect(cardsOf('a.jpg').map(({ title }) => title)).toEqual(['His own', '', 'Title of a.jpg']);
  });

  test.each([
    ['cannot be read any more', 100, () => Object.assign(adobe.state.plays, { denied: true })],
    ['loses accepted copies between two pages', 98, () => Object.assign(adobe.state.delays, { copy: 1 })],
  ])('keeps what waited there from the start, also when the list %s', async (_, others, fault) => {
    await photos('a.jpg', 'b.jpg');
    await described('news.jpg', { editorial: true });
    const his = { ...adobe.add('news.jpg', { title: 'His own' }) };
    adobe.addMany(others);
    await run({}, during(fault));
    expect(adobe.entries().filter(({ originalName }) => originalName === 'news.jpg')).toEqual([his]);
    expect(sorted('review')).toEqual(['a.jpg', 'b.jpg']);
  });
});

test.each([
  ['', 'a.jpg'],
  [' and has another name by now', 'b.jpg'],
])(
  "a photo never passes for its namesake that is the user's%s, also when no list can be read",
  async (_, name) => {
    makeFolder('more');
    const files = [await described('a.jpg'), await described('more/a.jpg')];
    await run({ dryRun: true, files: files.slice(0, 1) });
    const [copy] = adobe.entries();
    copy!.title = 'Being edited';
    renameSync(at('a.jpg'), at(name));
    updateFilePathInDb(at('a.jpg'), at(name));
    adobe.state.delays.listing = 6;
    adobe.state.plays.denied = true;
    const { said } = await run({ files: files.slice(1) });
    expect(said).toContain('already has an unsubmitted file with this name');
    expect(adobe.entries()).toMatchObject([{ title: 'Being edited', place: 'pending' }]);
  },
);
