/* Checks and status refreshes at the three stand-ins, through the running server and the real Chrome. */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ApprovalCheckEvent, GettyBatchPageCount } from '../../../common/agencies/approvals';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { setStatus } from '../../../server/services/status-controller';
import { getDb } from '../../../server/services/storage/database';
import { isProfileLockHeld } from '../../../server/submission/browser/profile-lock';
import { PROFILE_DIRS } from '../../../server/submission/browser/profiles';
import {
  pathsOfTarget,
  selectItemsToRefresh,
} from '../../../server/submission/checks/verdicts/refresh-selection';
import { refreshStatus } from '../../../server/submission/checks/verdicts/status-refresh';
import { verdicts as shutterstockVerdicts } from '../../../server/submission/shutterstock/readers/verdicts';
import {
  begin,
  check,
  eventsOf,
  fetchList,
  forgetVerdicts,
  refresh,
  reported,
  submitted,
  verdicts,
} from '../../server/approval-client';
import { at, call, library, post, runLibraryServer } from '../../server/running-library';
import type { AdobeStandIn } from '../../stand-ins/adobe';
import type { GettyStandIn } from '../../stand-ins/getty';
import { json } from '../../stand-ins/portal-replies';
import type { ShutterstockStandIn } from '../../stand-ins/shutterstock';
import { type Beside, startStandIns } from '../../stand-ins/starter';
import { idleChromes, keepOneChrome } from '../helpers/kept-chrome';

// These pauses only spare the portals: nothing that a check needs happens during them.
vi.mock('../../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../../server/lib/waits')>();
  return {
    ...waits,
    sleep: (ms: number, signal?: AbortSignal) => waits.sleep(ms / 20, signal),
    createPacer: () => waits.createPacer({ minMs: 0 }),
  };
});

vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runLibraryServer();

let beside: Beside<'adobe' | 'shutterstock' | 'getty'>;
let adobe: AdobeStandIn;
let shutterstock: ShutterstockStandIn;
let getty: GettyStandIn;

beforeAll(async () => {
  beside = await startStandIns(['adobe', 'shutterstock', 'getty']);
  ({ adobe, shutterstock, getty } = beside.standIns);
});
afterAll(() => beside.close());
beforeEach(async () => {
  for (const portal of [adobe, shutterstock, getty]) portal.reset();
  forgetVerdicts();
  await beside.signIn();
});
afterEach(async () => {
  vi.useRealTimers();
  await stopAllRuns();
  await expect.poll(() => beside.chrome?.running().length).toBe(idleChromes());
});

const done = (totalApproved: number, totalRejected: number) => ({
  type: 'check:done',
  totalApproved,
  totalRejected,
});
const failed = (text: string) => ({ type: 'check:error', error: expect.stringContaining(text) });
const ending = async (events: Promise<ApprovalCheckEvent[]>) => (await events).at(-1);

describe('Adobe Stock', () => {
  keepOneChrome();

  const sent = (name: string, fields: Parameters<AdobeStandIn['add']>[1]) =>
    submitted('adobe', name, adobe.add(name, fields).id);

  test('a check finds what lies behind known pages, and a second adds nothing', async () => {
    sent('good.jpg', { place: 'approved' });
    adobe.addMany(220, { place: 'approved' });
    sent('blurred.jpg', { place: 'rejected', cause: 16 });
    sent('waiting.jpg', { place: 'review' });
    adobe.add('no-id.jpg', { place: 'rejected', cause: 9 });
    submitted('adobe', 'no-id.jpg');

    expect(await ending(fetchList('adobe', { status: 'approved', endPage: 1 }))).toMatchObject(done(100, 0));
    expect(await check('adobe', { maxPages: 30 })).toEqual([
      { type: 'check:start', agency: 'AS' },
      ...[0, 100, 21].map((newCount, index) => ({
        type: 'check:page',
        agency: 'AS',
        page: index + 1,
        newCount,
      })),
      { type: 'check:page', agency: 'AS', page: 1, totalPages: 1, newCount: 2 },
      { ...done(121, 2), agency: 'AS' },
    ]);
    expect(await verdicts('adobe')).toEqual({
      'good.jpg': 'approved',
      'blurred.jpg': 'rejected: Image Out of Focus',
      'no-id.jpg': 'rejected: Quality Issues',
      'waiting.jpg': 'pending',
    });
    const counted = reported();
    expect(await ending(check('adobe'))).toMatchObject(done(0, 0));
    expect(reported()).toEqual(counted);
  });

  test('a photo that was accepted at the second try is not shown as rejected', async () => {
    for (const place of ['rejected', 'approved'] as const) adobe.add('on-sale.jpg', { place });
    // By hand, so that only its name is known.
    submitted('adobe', 'on-sale.jpg');
    // As the button of the page does.
    const read = (status: string) => ending(fetchList('adobe', { status, endPage: 1 }));
    expect([await read('approved'), await read('rejected')]).toMatchObject([done(1, 0), done(0, 1)]);
    expect(await verdicts('adobe')).toEqual({});
  });

  test('many known rejections hide no new one', async () => {
    const content = Array.from({ length: 300 }, (_, index) => `${index + 1},old.jpg`).join('\n');
    await post('/api/microstock/adobe/import-approval', { status: 'rejected', filename: 'a.csv', content });
    sent('blurred.jpg', { place: 'rejected', cause: 16 });
    expect(await ending(check('adobe', { maxPages: 3 }))).toMatchObject(done(0, 1));
  });

  test('a refused page fails the read, keeps the pages before it, and is "throttled" when it is an old one', async () => {
    adobe.addMany(150, { place: 'approved' });
    adobe.state.plays.throttledAfterPage = 1;
    expect((await check('adobe')).slice(1)).toEqual([
      { type: 'check:page', agency: 'AS', page: 1, newCount: 100 },
      { type: 'check:error', agency: 'AS', error: 'Adobe page 2 could not be read (HTTP 429)' },
    ]);
    expect(
      await ending(fetchList('adobe', { status: 'rejected', startPage: 201, endPage: 210 })),
    ).toMatchObject({
      code: 'throttled',
      page: 201,
    });
  });

  test('Update status stores what is decided, and stops when every answer is a lost session', async () => {
    sent('good.jpg', { place: 'approved' });
    sent('bad.jpg', { place: 'rejected', cause: 36 });
    sent('gone.jpg', { place: 'deleted' });
    sent('waiting.jpg', { place: 'review' });
    sent('unsent.jpg', { place: 'pending' });
    submitted('adobe', 'unknown.jpg', 1);
    // By the user, after a run that was stopped.
    sent('left.jpg', { place: 'deleted' });
    setStatus('adobe', [at('left.jpg')], 'uploaded');

    const each = { approved: 1, rejected: 1, deleted: 2, inReview: 1, notSubmitted: 1, couldNotCheck: 1 };
    expect(await refresh('adobe')).toEqual({ total: 7, checked: 7, ...each, loginRequired: false });
    expect(await verdicts('adobe')).toMatchObject({
      'good.jpg': 'approved',
      'bad.jpg': 'rejected: Metadata Issues',
      'gone.jpg': 'rejected: Asset Deleted',
    });
    expect(reported()).toEqual({ approved: 1, rejected: 2 });

    adobe.faults['GET /en/content/*/history'] = { reply: json({}, 401) };
    expect(await refresh('adobe')).toMatchObject({ total: 4, checked: 0, loginRequired: true });
  });
});

describe('Shutterstock', () => {
  keepOneChrome();

  function sendAll() {
    for (const name of ['good.jpg', 'clip.mp4', 'data.jpg', 'bad.jpg', 'gone.jpg', 'waiting.jpg']) {
      submitted('shutterstock', name, shutterstock.add(name, { place: 'pending' }).mediaId);
    }
    shutterstock.approve('good.jpg');
    shutterstock.approve('clip.mp4');
    shutterstock.approve('data.jpg', 'catalog');
    shutterstock.reject('bad.jpg', ['focus', 'noise']);
    shutterstock.withdraw('gone.jpg');
  }
  const DECIDED = {
    'good.jpg': 'approved',
    'clip.mp4': 'approved',
    'data.jpg': 'approved',
    'bad.jpg': 'rejected: focus,noise',
  };

  test('a check that loses its session on the way reads again, and counts every verdict once', async () => {
    sendAll();
    shutterstock.addMany(120, { place: 'catalog' });
    shutterstock.faults['GET /api/next/media/review/list'] = { reply: json({}, 401), times: 1 };

    expect(await ending(check('shutterstock'))).toMatchObject(done(123, 1));
    expect(await verdicts('shutterstock')).toEqual({
      ...DECIDED,
      'gone.jpg': 'pending',
      'waiting.jpg': 'pending',
    });
    expect(await ending(fetchList('shutterstock', { status: 'approved' }))).toMatchObject(done(0, 0));
    expect(reported()).toEqual({ approved: 123, rejected: 1 });
  });

  test('no catalog is no failure, but a refused page of the portfolio is', async () => {
    sendAll();
    shutterstock.faults['GET /api/next/data-catalog'] = { reply: json({}, 403) };
    expect(await ending(check('shutterstock'))).toMatchObject(done(2, 1));

    shutterstock.faults['GET /portfolio/published/*'] = { reply: json({}, 429), after: 1 };
    expect(await ending(check('shutterstock'))).toMatchObject(failed('HTTP 429'));
  });

  test('a check also learns what was rejected so long ago that no list tells it', async () => {
    sendAll();
    getDb().exec(`UPDATE shutter_submissions SET submitted_at = datetime('now', '-30 days')
      WHERE file_path NOT LIKE '%gone.jpg'`);
    for (const asset of shutterstock.assets('rejected')) asset.reviewedAt = Date.now() - 29 * 24 * 3_600_000;

    shutterstock.faults['GET /api/next/media/*/*'] = { reply: json({}, 429) };
    expect(await ending(check('shutterstock'))).toMatchObject(done(3, 0));
    shutterstock.faults = {};
    // As the button of the page does.
    expect(await ending(fetchList('shutterstock', { status: 'rejected', endPage: 5 }))).toMatchObject(
      done(0, 1),
    );
    expect(await verdicts('shutterstock')).toEqual({
      ...DECIDED,
      'bad.jpg': 'rejected',
      'gone.jpg': 'pending',
      'waiting.jpg': 'pending',
    });
  });

  test('a check asks no further once the portal knows nothing of old files, and a stop ends the wait for them', async () => {
    const purged = Array.from({ length: 150 }, (_, at) => `purged-${at}.jpg`);
    purged.forEach((name, at) => {
      submitted('shutterstock', name, at + 1);
    });
    getDb().exec("UPDATE shutter_submissions SET submitted_at = datetime('now', '-400 days')");
    submitted('shutterstock', 'zoo.jpg', shutterstock.add('zoo.jpg', { place: 'pending' }).mediaId);
    shutterstock.reject('zoo.jpg', ['focus']);
    getDb().exec(`UPDATE shutter_submissions SET submitted_at = datetime('now', '-30 days')
      WHERE file_path LIKE '%zoo.jpg'`);
    for (const asset of shutterstock.assets('rejected')) asset.reviewedAt = Date.now() - 29 * 24 * 3_600_000;
    const rejected = { status: 'rejected', endPage: 5 };
    const lookups = () => shutterstock.requests('GET /api/next/media/photo/*').length;

    expect(await ending(fetchList('shutterstock', rejected))).toMatchObject(done(0, 1));
    expect(await ending(fetchList('shutterstock', rejected))).toMatchObject(done(0, 0));
    expect(lookups()).toBe(151 + 100);

    shutterstock.faults['GET /api/next/media/*/*'] = { reply: 'hang' };
    const stopped = eventsOf(begin('shutterstock', 'fetch-approval', rejected));
    await expect.poll(lookups).toBeGreaterThan(251);
    await post('/api/microstock/shutterstock/check-approval/stop', {});
    await stopped;
    await expect.poll(() => isProfileLockHeld(PROFILE_DIRS.shutterstock)).toBe(false);
  });

  test('Update status that is left while it reads the reasons stores no rejection without one', async () => {
    sendAll();
    const list = 'GET /api/next/media/review/list';
    const leaving = new AbortController();
    const running = refreshStatus({
      agency: 'shutterstock',
      refresher: shutterstockVerdicts.refresher,
      items: selectItemsToRefresh('shutterstock', {}, await pathsOfTarget({ folder: library })),
      signal: leaving.signal,
    });
    shutterstock.faults[list] = {
      get reply() {
        leaving.abort();
        return json({ data: [] });
      },
    };
    expect(await running).toMatchObject({ approved: 3, deleted: 1, rejected: 0, couldNotCheck: 1 });
    expect((await verdicts('shutterstock'))['bad.jpg']).toBe('pending');
  });

  test('Update status finds the reasons, and stops when it is throttled', async () => {
    sendAll();
    expect(await refresh('shutterstock')).toEqual({
      ...{ total: 6, checked: 6, approved: 3, rejected: 1, deleted: 1, inReview: 1, couldNotCheck: 0 },
      ...{ loginRequired: false, throttled: false },
    });
    expect(await verdicts('shutterstock')).toMatchObject({
      ...DECIDED,
      'gone.jpg': 'rejected: asset_deleted',
    });
    expect(reported()).toEqual({ approved: 3, rejected: 2 });

    shutterstock.faults['GET /api/next/media/*/*'] = { reply: json({}, 403) };
    expect(await refresh('shutterstock')).toMatchObject({ total: 1, couldNotCheck: 1, throttled: true });
  });
});

test('a signed-out check of Shutterstock calls the user, and a stop closes that window', async () => {
  shutterstock.endSession();
  const stream = await begin('shutterstock', 'check-approval');
  await expect
    .poll(() => shutterstock.requests('GET /login*').length, { timeout: 150_000 })
    .toBeGreaterThan(1);
  await post('/api/microstock/shutterstock/check-approval/stop', {});
  expect(await ending(eventsOf(stream))).toMatchObject(done(0, 0));
});

describe('Getty', () => {
  const LISTING = 'GET /api/submission/v1/submission_batches';

  function sendBatch(...names: string[]): number {
    const { id, files } = getty.addBatch(names);
    for (const { name, masterId } of files) submitted('getty', name, masterId, id);
    return id;
  }
  /** A batch for each, oldest first. */
  const sendApproved = (count: number) =>
    Array.from({ length: count }, (_, index) => {
      const id = sendBatch(`${index}.jpg`);
      getty.approve(`${index}.jpg`);
      return id;
    });
  const overview = async () =>
    (await (await call('/api/microstock/getty/batch-page-count')).json()) as GettyBatchPageCount;

  test('the overview shows what is new each time, and a check signs in again and stores it', async () => {
    getty.addBatch(['stranger.jpg']);
    sendBatch('good.jpg', 'redo.jpg', 'second-look.jpg', 'waiting.jpg');
    expect((await overview()).pageSummaries).toMatchObject([{ batches: 2, inReview: 5, accepted: 0 }]);

    for (const name of ['stranger.jpg', 'good.jpg', 'second-look.jpg']) getty.approve(name);
    getty.review('good.jpg', 'cleared');
    getty.review('redo.jpg', 'revise', ['Release', 'Logo']);
    getty.reject('second-look.jpg');
    const tracked = { accepted: 2, trackedAccepted: 1, trackedRejected: 2 };
    expect((await overview()).pageSummaries).toMatchObject([{ ...tracked, dbApproved: 0, dbRejected: 0 }]);

    getty.endSession();
    expect(await ending(check('getty', { pages: [1] }))).toMatchObject(done(1, 2));
    expect(await verdicts('getty')).toEqual({
      'good.jpg': 'approved',
      'redo.jpg': 'rejected: Release; Logo',
      'second-look.jpg': 'rejected: Focus',
      'waiting.jpg': 'pending',
    });
    expect((await overview()).pageSummaries).toMatchObject([{ ...tracked, dbApproved: 1, dbRejected: 2 }]);
  });

  test("the overview's listing serves one check, within ten minutes", async () => {
    sendApproved(1);
    const listingsOfCheck = async () => {
      const before = getty.requests(LISTING).length;
      await check('getty', { pages: [1] });
      return getty.requests(LISTING).length - before;
    };
    await overview();
    expect([await listingsOfCheck(), await listingsOfCheck()]).toEqual([0, 1]);
    await overview();
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 });
    expect(await listingsOfCheck()).toBe(1);
  });

  test('the overview asks for ten pages at a time', async () => {
    for (let batch = 0; batch < 250; batch++) getty.addBatch([]);
    expect(await overview()).toMatchObject({ totalItems: 250, totalPages: 25 });

    getty.faults[LISTING] = { reply: json({}, 500), after: 1 };
    const before = getty.requests(LISTING).length;
    expect(await overview()).toEqual({ error: expect.stringContaining('HTTP 500') });
    await expect.poll(() => getty.requests(LISTING).length - before).toBe(11);
  });

  test('a check passes over a batch that is gone, and over one that fails, of which it tells at its end', async () => {
    const ids = sendApproved(12);
    const { batchStatus } = getty.state.plays;
    const approved = async () =>
      Object.values(await verdicts('getty')).filter((verdict) => verdict === 'approved').length;
    // Read from the newest on, five at a time.
    const [gone, failing, second] = [ids[10], ids[9], ids[5]] as number[];
    Object.assign(batchStatus, { [gone!]: 404, [failing!]: 500, [second!]: 502 });
    expect((await check('getty')).slice(1)).toMatchObject([{ page: 5, totalPages: 12 }, failed('HTTP 500')]);
    expect(await approved()).toBe(7);

    delete batchStatus[second!];
    // Two pages of the list, and two requests for each batch of the first group.
    getty.state.plays.sessionEndsAfter = 12;
    const pages = (await check('getty')).slice(1);
    expect(pages).toMatchObject([...[5, 5, 10, 12].map((page) => ({ page })), failed('HTTP 500')]);
    expect(await approved()).toBe(10);
  });

  test('a client that leaves ends Update status, and what was read stays', async () => {
    const [, slow] = sendApproved(3);
    getty.state.plays.batchDelayMs[slow as number] = 600_000;
    const leaving = new AbortController();
    begin('getty', 'folder-status-refresh', { folder: library }, leaving.signal).catch(() => {});
    await expect.poll(() => getty.requests(`${LISTING}/${slow}/contributions`)).toHaveLength(1);
    leaving.abort();

    await expect.poll(() => isProfileLockHeld(PROFILE_DIRS.getty)).toBe(false);
    expect(await verdicts('getty')).toEqual({ '0.jpg': 'approved', '1.jpg': 'pending', '2.jpg': 'pending' });
  });

  test('Update status reads each batch once, renews its session, and stops at a 429', async () => {
    const large = sendBatch(...Array.from({ length: 120 }, (_, index) => `large-${index}.jpg`));
    getty.approve('large-0.jpg');
    getty.reject('large-119.jpg');
    const [gone, , refusing] = sendApproved(4);
    Object.assign(getty.state.plays.batchStatus, { [gone as number]: 410, [refusing as number]: 429 });
    getty.endSession();

    expect(await refresh('getty')).toEqual({
      ...{ total: 124, checked: 123, approved: 2, rejected: 1, deleted: 0, inReview: 118, couldNotCheck: 2 },
      ...{ loginRequired: false, throttled: true },
    });
    // Once on the old session, and once on the new.
    expect(getty.requests(`${LISTING}/${large}/contributions`)).toHaveLength(2);
    expect(reported()).toEqual({ approved: 2, rejected: 1 });
  });
});
