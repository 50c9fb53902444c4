/*
 * Exercises the approval routes with a browser launcher that always rejects, so a check gets as
 * far as opening Chrome and no further. Several tests take an agency's profile lock first, which
 * keeps runs waiting while they are started, joined, stopped or left by their client; releasing
 * the lock lets them go on, and the event streams are then read to their end. The other tests
 * store submissions and verdicts directly or by import and read them back through the routes.
 * Verdict tables and the launcher's recorded calls are cleared before each test, and a setting
 * that a test changes is deleted when it finishes.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { TrackedAgency } from '../../common/agencies/agencies';
import type { MicrostockReport } from '../../common/reports/report';
import { setupSse } from '../../server/lib/http/sse-channel';
import { gettyStoreRead, upsertDataCatalog } from '../../server/services/status-controller';
import { getDb } from '../../server/services/storage/database';
import { deleteSetting, setSetting } from '../../server/services/storage/settings';
import { launchBrowser } from '../../server/submission/browser/chrome/launcher';
import { withProfileLock } from '../../server/submission/browser/profile-lock';
import { PROFILE_DIRS } from '../../server/submission/browser/profiles';
import { begin, eventsOf, forgetVerdicts, reported, submitted, verdicts } from './approval-client';
import { at, call, get, library, post, read, refused, runLibraryServer } from './running-library';

// Vitest lifts this above the imports, so the server code gets the rejecting launcher too. The
// tests recognise a run that reached the browser by this message.
vi.mock('../../server/submission/browser/chrome/launcher', () => ({
  launchBrowser: vi.fn(() => Promise.reject(new Error('No Chrome here'))),
}));
// Keeps the real channel and only records its calls, so that a test can look at the channel each
// request was given.
vi.mock('../../server/lib/http/sse-channel', { spy: true });

runLibraryServer();
beforeEach(() => {
  forgetVerdicts();
  // Forgets the recorded calls but keeps the rejection, so launches can be counted per test.
  vi.mocked(launchBrowser).mockClear();
});

const api = (path: string) => `/api/microstock/${path}`;

/** As a submission would. Gives the way to let go. */
function holdProfile(agency: TrackedAgency): () => void {
  let release = () => {};
  // The executor runs at once, so release is already the real resolve function when it is handed
  // out below.
  const held = new Promise<void>((resolve) => {
    release = resolve;
  });
  // Not awaited, because it settles only after the release.
  void withProfileLock(PROFILE_DIRS[agency], () => held, { agency, flow: 'submit' });
  // Lets go even if the test fails half way, or the lock would stay taken for the tests after it.
  // A second release does nothing.
  onTestFinished(release);
  return release;
}

test.each(['adobe', 'shutterstock'] as const)(
  '%s: what is stopped while it waits opens no browser',
  async (agency) => {
    // The lock has to be taken before the runs begin, or they would go straight to the browser.
    const release = holdProfile(agency);
    const full = await begin(agency, 'check-approval');
    const range = await begin(agency, 'fetch-approval', { status: 'approved' });

    // A range run goes by agency and verdict, so for adobe the stopped runs are adobe and
    // adobe-approved.
    expect(await post(api(`${agency}/check-approval/stop`), {})).toEqual([
      200,
      { success: true, aborted: [agency, `${agency}-approved`] },
    ]);
    // Only now could the two runs get the profile, so a launch after this would mean that the stop
    // had not reached them.
    release();

    for (const stream of [full, range]) expect((await eventsOf(stream)).at(-1)?.type).toBe('check:done');
    expect(launchBrowser).not.toHaveBeenCalled();
    // Nothing is left to stop, and the route says so with 404 instead of an empty list.
    expect((await post(api(`${agency}/check-approval/stop`), {}))[0]).toBe(404);
  },
);

test.each(['check-approval', 'fetch-approval'])(
  '%s right after a stop is a run of its own',
  async (route) => {
    const release = holdProfile('adobe');
    await begin('adobe', route, { status: 'approved' });
    await post(api('adobe/check-approval/stop'), {});
    // The stopped run is still waiting for the lock here. Had this request joined it, the stream
    // would end in check:done as in the test above; the launcher's error proves a fresh run.
    const next = await begin('adobe', route, { status: 'approved' });
    release();
    expect((await eventsOf(next)).at(-1)).toMatchObject({ error: 'No Chrome here' });
  },
);

test('a verdict without a time of review stays on its day when it is read again', async () => {
  submitted('shutterstock', 'data.jpg', 1);
  submitted('getty', 'redo.jpg', 2);
  // Stores an approval and a rejection that both come without a review date, which leaves the time
  // of the check to give them their day.
  const readBoth = () => {
    upsertDataCatalog([{ fileId: '1', mediaType: 'photo' }]);
    gettyStoreRead.batchUpsertRejectedWithDetails([{ fileId: '2', reason: null, date: null }]);
  };
  readBoth();
  // Moves the first reading into the past. If the second reading set the time anew, the verdicts
  // would land on today.
  for (const key of ['shutter', 'getty'])
    getDb().exec(`UPDATE ${key}_approval SET checked_at = '2024-03-05 12:00:00'`);
  readBoth();
  const { daily } = (await (await get(api('report'), { rebuild: 'true' })).json()) as MicrostockReport;
  // One row for each agency is expected. Days are cut to the month, 2024-03-05 to 2024-03, so a
  // shift by time zone does not matter.
  expect(daily.filter((row) => row.approved + row.rejected > 0).map(({ day }) => day.slice(0, 7))).toEqual([
    '2024-03',
    '2024-03',
  ]);
});

test('a full check outlives its client, is joined by the next, and tells its failure once', async () => {
  const release = holdProfile('adobe');
  // Taken before the run begins, as the lower bound for lastFetchTime at the end.
  const since = Date.now();
  const leaving = new AbortController();
  await begin('adobe', 'check-approval', {}, leaving.signal);
  leaving.abort();
  // Comes after the first client has left. The run is still there to be joined because a full
  // check does not depend on its listeners.
  const joined = await begin('adobe', 'check-approval');
  expect((await read(call(api('adobe/check-approval/status'))))[1]).toMatchObject({ running: true });
  release();

  const events = [
    { type: 'check:start', agency: 'AS' },
    { type: 'check:error', agency: 'AS', error: 'No Chrome here' },
  ];
  // The exact list matters: the late client also gets the start event, and the error comes once.
  expect(await eventsOf(joined)).toEqual(events);
  // Asked after the run has ended, and still answered with the same events.
  expect(await eventsOf(call(api('adobe/check-approval/events')))).toEqual(events);
  expect(launchBrowser).toHaveBeenCalledTimes(1);
  // A failed check sets the time as well, so this is no proof of a successful one.
  expect((await read(call(api('adobe/check-approval/status'))))[1]).toEqual({
    running: false,
    lastFetchTime: expect.toSatisfy((time: number) => time >= since),
  });
});

test('a range fetch ends with its last listener, and the other verdict gets a run of its own', async () => {
  const release = holdProfile('adobe');
  const leaving = new AbortController();
  await begin('adobe', 'fetch-approval', { status: 'approved' }, leaving.signal);
  // Shares its signal with the request before. One abort therefore takes the only listener from
  // the approved run, but just one of two from the rejected run.
  await begin('adobe', 'fetch-approval', { status: 'rejected' }, leaving.signal);
  const staying = await begin('adobe', 'fetch-approval', { status: 'rejected' });
  leaving.abort();
  // Earlier tests may have left their calls recorded, so only the last three count. Each begin was
  // awaited, which puts them in the order approved, rejected, staying.
  const streams = vi.mocked(setupSse).mock.results.slice(-3);
  // The server notices a closed connection a little later. Releasing the lock before that could
  // let the abandoned run reach the browser and spoil the count of launches.
  await expect.poll(() => streams.map(({ value }) => value.closed)).toEqual([true, true, false]);
  release();

  expect((await eventsOf(staying)).at(-1)).toMatchObject({ error: 'No Chrome here' });
  expect(launchBrowser).toHaveBeenCalledTimes(1);
});

// The range route is refused with 400 before any stream opens, while a full check does open one
// and reports the missing login as its last event.
test('Getty has no range fetch, and without a login says what is missing', async () => {
  const error = 'No Getty credentials configured — set them in Settings';
  expect((await post(api('getty/fetch-approval'), { status: 'approved' }))[0]).toBe(400);
  expect(await read(call(api('getty/batch-page-count')))).toEqual([401, { error }]);
  expect((await eventsOf(begin('getty', 'check-approval'))).at(-1)).toMatchObject({ error });
});

test('an agency that is switched off is counted, but not asked', async () => {
  setSetting('shutter_enabled', 'false');
  onTestFinished(() => void deleteSetting('shutter_enabled'));
  const body = { folder: library, status: 'approved' };
  for (const route of ['check-approval', 'fetch-approval', 'folder-status-refresh']) {
    expect(await post(api(`shutterstock/${route}`), body)).toEqual(
      refused(409, 'AGENCY_DISABLED', 'shutterstock is disabled in Settings'),
    );
  }
  // Counting still works for a disabled agency. It is 0 because this test has submitted no files.
  expect(await post(api('shutterstock/folder-status-refresh/count'), body)).toEqual([200, { count: 0 }]);
});

test('an imported list is stored once, and ties its ids only to files that have none', async () => {
  submitted('adobe', 'lost.jpg');
  // Already has an id, and not the one that the list below gives for its name.
  submitted('adobe', 'again.jpg', 333);
  const list = { status: 'rejected', filename: 'list.csv', content: '111,lost.jpg\n222,again.jpg' };

  expect(await post(api('adobe/import-approval'), list)).toEqual([200, { imported: 2, total: 2 }]);
  const counted = reported();
  // The same list again stores nothing new, and the daily report must not grow by it.
  expect(await post(api('adobe/import-approval'), list)).toEqual([200, { imported: 0, total: 2 }]);
  expect(reported()).toEqual(counted);

  // lost.jpg had no id and takes 111 from the list. again.jpg keeps 333, so the verdict on 222
  // does not reach it and it stays pending.
  expect(await verdicts('adobe')).toEqual({ 'lost.jpg': 'rejected', 'again.jpg': 'pending' });
  // Two rejections are stored, but only 111 belongs to a submitted file, so one is counted. The
  // two file ids are 111 and 333.
  expect((await read(call(api('adobe/approval-count'))))[1]).toEqual({
    approved: 0,
    rejected: 1,
    fileIdCount: 2,
  });
  // A limit that is no number does not fail the request; it gives the same list here as 5.
  for (const limit of ['5', 'x']) {
    expect((await read(get(api('adobe/approval-list'), { status: 'rejected', limit })))[1]).toMatchObject({
      items: [{ fileId: '111', fileName: 'lost.jpg' }],
    });
  }
  // Deletes by the ids in the list, so 222 goes too although no file has it.
  expect(await post(api('adobe/delete-approval'), list)).toEqual([200, { deleted: 2 }]);
});

// One relative path is enough to refuse a whole list of files, and 50,001 entries are one more
// than the limit. Broken JSON and JSON without ids get different messages.
test.each([
  ['import-approval', { status: 'maybe' }, 'Body must include status'],
  ['import-approval', { status: 'rejected', filename: 'a.csv', content: '1' }, 'No valid ID,name mappings'],
  ['import-approval', { status: 'approved', filename: 'a.json', content: '{}' }, 'No valid IDs'],
  ['import-approval', { status: 'approved', filename: 'a.json', content: '[' }, 'Failed to parse file: '],
  ['folder-status-refresh', { folder: null }, 'send exactly one'],
  ['folder-status-refresh', { folder: '/', files: ['/a.jpg'] }, 'send exactly one'],
  ['folder-status-refresh', { folder: '.' }, 'folder must be the absolute path'],
  ['folder-status-refresh', { files: ['/a.jpg', 'b.jpg'] }, 'files must be a non-empty array'],
  ['folder-status-refresh', { files: Array(50_001).fill('/a.jpg') }, 'at most 50000'],
])('%s refuses bad request %#', async (route, body, text) => {
  expect(await post(api(`adobe/${route}`), body)).toEqual([400, { error: expect.stringContaining(text) }]);
});

test('Update status counts each undecided id once, and never queues behind another job', async () => {
  submitted('getty', 'a.jpg', 1, 7);
  submitted('getty', 'copy-of-a.jpg', 1);
  submitted('getty', 'raw.dng', 2, 7);
  submitted('getty', 'no-batch.jpg', 3);
  submitted('getty', 'no-id.jpg', undefined, 7);
  submitted('getty', 'decided.jpg', 4, 7);
  await post(api('getty/import-approval'), { status: 'approved', filename: 'a.txt', content: '4' });
  const count = api('getty/folder-status-refresh/count');

  // Only id 1 counts, once for a.jpg and its copy. raw.dng counts only when it is named,
  // no-batch.jpg has no batch, no-id.jpg no id, and 4 was approved by the import.
  expect(await read(get(count, { folder: library }))).toEqual([200, { count: 1 }]);
  // Named files give ids 2 and 1; naming a.jpg twice adds nothing.
  expect(await post(count, { files: [at('raw.dng'), at('a.jpg'), at('a.jpg')] })).toEqual([
    200,
    { count: 2 },
  ]);

  // Held until the test finishes, so a refresh that queued would never answer. The refusal has to
  // come at once.
  holdProfile('getty');
  expect(await post(api('getty/folder-status-refresh'), { folder: library })).toEqual(
    refused(409, 'GETTY_PROFILE_BUSY', 'Getty is busy with another job. Try again when it finishes.'),
  );
  // The lock belongs to Getty's profile alone, so Adobe answers as usual, with nothing to look up.
  expect((await post(api('adobe/folder-status-refresh'), { folder: library }))[1]).toMatchObject({
    total: 0,
  });
  expect(launchBrowser).not.toHaveBeenCalled();
});
