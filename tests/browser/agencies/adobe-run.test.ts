import { appendFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { Page } from 'puppeteer-core';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  ADOBE_CONTENT_TYPE_MESSAGE,
  ADOBE_LIMIT_MESSAGE,
  ADOBE_PAYMENT_MESSAGE,
} from '../../../common/agencies/adobe';
import type { PipelineEvent } from '../../../common/jobs/pipeline';
import { reportPortalRefusal } from '../../../server/services/job-coordinator/refusals/portal-refusal-latch';
import { commitBatch } from '../../../server/services/status-controller';
import { getDb } from '../../../server/services/storage/database';
import { FILE_LEFT_TEXT } from '../../../server/services/storage/moved-files';
import { setSetting } from '../../../server/services/storage/settings';
import { UNFINISHED_TEXT } from '../../../server/submission/transfer/unfinished-files';
import { followEvents } from '../../event-frames';
import { at, call, JSON_HEADERS, library, makeFolder, post } from '../../server/running-library';
import type { AdobeStandIn } from '../../stand-ins/adobe';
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
  SUBMIT,
  sorted,
  storedIds,
} from '../helpers/adobe-runs';
import { lastOpenedPage } from '../helpers/hurried-page';
import { keepOneChrome } from '../helpers/kept-chrome';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/hurried-page')).clockedWaits(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/services/job-coordinator/refusals/portal-refusal-latch', { spy: true });
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runAgainstAdobe();
keepOneChrome();
afterEach(() => void vi.mocked(reportPortalRefusal).mockClear());

const SAVE = 'POST /en/indexation/save';
const HISTORY = 'GET /en/content/*/history';
const PROBE = 'GET /en/portfolio';
const CLEARANCE = 'GET /en/captcha/objectIdentification';
const ERROR_PAGE = { reply: { status: 503, body: '<h1>We will be back soon</h1>' } };
const AWAY = { [PROBE]: ERROR_PAGE, 'GET /en/uploads': ERROR_PAGE };

/** However busy the machine is: the first thing that a run asks for after a batch is the portfolio. */
function endSessionBetweenBatches(): void {
  let submits = 0;
  Object.defineProperty(adobe.faults, PROBE, {
    get() {
      if (adobe.requests(SUBMIT).length > submits) adobe.endSession();
      submits = adobe.requests(SUBMIT).length;
    },
  });
}

test('takes photos and a clip to review with their metadata, flags and releases, and never again', async () => {
  const cafe = 'Café.jpg'.normalize('NFD');
  await described(cafe, { title: '', category: 'Business/Finance' });
  await described('portrait.jpg', {
    modelRelease: true,
    adobeReleaseTitles: ['Ann Sample', 'Sample, Ben'],
  });
  await described('news.jpg', { editorial: true });
  await described('drawn.jpg', { illustration: true });
  await described('dream.jpg', { aiGenerated: true });
  await described('drawn-dream.jpg', { aiGenerated: true, illustration: true });
  await described('clip.mp4', { editorial: true });
  await described('bare.jpg', { keywords: [] });
  adobe.state.delays.listing = Infinity;
  adobe.state.delays.flags = 2;
  adobe.state.plays.renewsSilently = true;
  endSessionBetweenBatches();

  const { summary, said } = await run();
  expect(adobe.requests('GET /renew')).toHaveLength(4);
  const counts = { totalFiles: 8, uploaded: 7, submitted: 7, limited: 0, failed: 0 };
  expect(summary).toEqual({ ...counts, skipped: 1, incomplete: 1 });
  expect(said).toContain('Grouped into 5 batch(es): none(3), editorial(1), illustration(1), ai(1), ai(1)');
  expect(said).toContain('Applying CSV to 3 file(s) (3 not listed yet) (attempt 1/12)…');
  expect(
    Object.fromEntries(adobe.entries('review').map((entry) => [entry.originalName, entry])),
  ).toMatchObject({
    [cafe.normalize()]: { title: 'Waves at dusk', category: 10162, keywords: ['sea', 'sky'], contentType: 1 },
    'portrait.jpg': { releases: [501, 502], category: 10432 },
    'news.jpg': { isIllustrative: true, isGenTech: false },
    'drawn.jpg': { contentType: 2 },
    'dream.jpg': { isGenTech: true, isGenTechPropertyRelease: true, contentType: 1 },
    'drawn-dream.jpg': { isGenTech: true, contentType: 2 },
    'clip.mp4': { contentType: 4, isIllustrative: false },
  });
  expectAgreement();
  expect(history().map((row) => `${row.batch_type} ${row.submitted}/${row.file_count}`)).toEqual([
    'none 3/3',
    'editorial 1/1',
    'illustration 1/1',
    'ai 1/1',
    'ai 1/1',
  ]);
  expect(adobe.journal.filter(({ kind }) => kind === 'click')).toEqual([]);

  expect((await run()).summary).toMatchObject({ totalFiles: 1, uploaded: 0, skipped: 8 });
});

test('a photo is not even uploaded while Adobe lacks one of its releases', async () => {
  const askFor = (name: string, ...titles: string[]) =>
    getDb()
      .prepare('UPDATE image_metadata SET model_release = 1, adobe_release_titles = ? WHERE file_path = ?')
      .run(JSON.stringify(titles), at(name));
  await photos('one.jpg', 'two.jpg', 'mended.jpg');
  askFor('one.jpg', 'Ann Sample');
  askFor('mended.jpg', 'Gone');
  const first = await run({}, (line) => {
    if (!line.startsWith('Opening portal')) return;
    askFor('two.jpg', 'Ann Sample', 'Gone', 'Zoé');
    askFor('mended.jpg', 'Ann Sample');
  });
  expect(first.summary).toMatchObject({ uploaded: 2, submitted: 2, failed: 1 });
  const detail =
    'Adobe has no release titled "Gone", "Zoé" — upload it there or change the releases of this file, then send again';
  expect(first.said).toContain(detail);
  expect(history()[0]).toMatchObject({
    failed_files: JSON.stringify([at('two.jpg')]),
    failure_reasons: JSON.stringify({ [at('two.jpg')]: { kind: 'metadata-excluded', detail } }),
  });
  expect(adobe.entries()).toHaveLength(2);

  askFor('two.jpg', 'Ann Sample', 'Sample, Ben');
  await run();
  expect(adobe.entries('review').at(-1)).toMatchObject({ originalName: 'two.jpg', releases: [501, 502] });

  // A list without any release tells nothing before the upload.
  await photos('late.jpg', 'sea.jpg');
  askFor('late.jpg', 'Ann Sample');
  adobe.state.releases = [];
  // As all that was sent is in review, nothing is left for the page, which would take the photo without its release.
  adobe.state.plays.submitAnswer = 502;
  const { said, summary } = await run();
  expect(said).toContain(
    'Adobe lists no release titled "Ann Sample" — the file waits there: add its release and submit it there',
  );
  expect(summary).toMatchObject({ uploaded: 2, submitted: 1, failed: 1 });
  expect((await run()).summary).toMatchObject({ uploaded: 0, failed: 1 });
  expect(adobe.entries('pending')).toMatchObject([{ originalName: 'late.jpg', title: 'Title of late.jpg' }]);
  expect(adobe.names('deleted')).toEqual([]);
  expectAgreement();
});

test('sends the texts that the files have after their upload, and the first where there are none any more', async () => {
  await photos('a.jpg', 'b.jpg');
  await run({}, (line) => {
    if (!line.includes('Waiting for Adobe to list')) return;
    getDb().prepare("UPDATE image_metadata SET title = 'Corrected' WHERE file_path = ?").run(at('a.jpg'));
    getDb()
      .prepare("UPDATE image_metadata SET title = '', description = '', keywords = '' WHERE file_path = ?")
      .run(at('b.jpg'));
  });
  const texts = adobe.entries('review').map(({ originalName, title }) => `${originalName}: ${title}`);
  expect(texts.sort()).toEqual(['a.jpg: Corrected', 'b.jpg: Title of b.jpg']);
});

test.each([
  ['by request', false],
  ['on the page', true],
])('submits a file %s as what the user has made it during the upload', async (_, denied) => {
  await photos('a.jpg', 'news.jpg', 'dream.jpg');
  adobe.state.plays.denied = denied;
  const mark = (column: string, name: string) =>
    getDb().prepare(`UPDATE image_metadata SET ${column} = 1 WHERE file_path = ?`).run(at(name));
  const { summary } = await run({}, (line) => {
    if (!/Waiting .*for Adobe to/.test(line)) return;
    mark('editorial', 'news.jpg');
    mark('ai_generated', 'dream.jpg');
  });
  expect(summary).toMatchObject({ uploaded: 3, submitted: 3, failed: 0 });
  const flags = adobe.entries('review').map((entry) => [entry.originalName, entry]);
  expect(Object.fromEntries(flags)).toMatchObject({
    'a.jpg': { isIllustrative: false, isGenTech: false },
    'news.jpg': { isIllustrative: true, isGenTech: false },
    'dream.jpg': { isIllustrative: false, isGenTech: true },
  });
  expectAgreement();
});

test('a file that is gone or unfinished when its turn comes fails by itself, and is not waited for', async ({
  onTestFinished,
}) => {
  setSetting('adobeBrowserUpload', 'true');
  onTestFinished(() => void setSetting('adobeBrowserUpload', 'false'));
  await photos('a.jpg', 'b.jpg', 'clip.mp4');
  await described('news.jpg', { editorial: true });
  const body = JSON.stringify({ folder: library, dryRun: false, headless: true });
  const start = { method: 'POST', headers: JSON_HEADERS, body };
  const events: PipelineEvent[] = [];
  for await (const event of followEvents<PipelineEvent>(
    await call('/api/microstock/adobe/pipeline/start', start),
  )) {
    events.push(event);
    if (!('message' in event && event.message.includes('1-3/3: opening upload panel'))) continue;
    renameSync(at('b.jpg'), at('c.jpg'));
    rmSync(at('news.jpg'));
    writeFileSync(at('clip.mp4'), '');
  }

  expect(events.at(-1)).toMatchObject({ summary: { uploaded: 1, submitted: 1, failed: 3 } });
  const errors = events.flatMap((event) => ('error' in event && event.error) || []);
  expect(errors).toEqual(
    [FILE_LEFT_TEXT, UNFINISHED_TEXT, FILE_LEFT_TEXT].map((reason) => expect.stringContaining(reason)),
  );
  expect(history().map((row) => `${row.submitted}/${row.file_count}`)).toEqual(['1/3', '0/1']);
  await photos('c.jpg', 'clip.mp4');
  await described('news.jpg');
  await run();
  expect(sorted('review')).toEqual(['a.jpg', 'c.jpg', 'clip.mp4', 'news.jpg']);
  expectAgreement();
});

interface Fault {
  play(): unknown;
  /** Where a.jpg and b.jpg end. */
  review: string[];
  deleted?: string[];
  failed?: string[];
  limited?: number;
  says: string;
}

const BOTH = ['a.jpg', 'b.jpg'];
const plays = (more: Partial<AdobeStandIn['state']['plays']>) => () => Object.assign(adobe.state.plays, more);
const fails = (station: 'save' | 'submit', times: number) => () => {
  adobe.state.plays.failing[station]['b.jpg'] = times;
};
const strikes = (route: string, fault: AdobeStandIn['faults'][string]) => () => {
  adobe.faults[route] = fault;
};
const onlyA = { review: ['a.jpg'], deleted: ['b.jpg'], failed: ['b.jpg'] };

const FAULTS: Record<string, Fault> = {
  'an id that fails once': { play: fails('submit', 1), review: BOTH, says: 'Done (2 submitted).' },
  'an id whose save always fails': { play: fails('save', 9), ...onlyA, says: 'in its own error list' },
  'flags that do not stick on one file': {
    play: async () => {
      for (const name of BOTH) await described(name, { aiGenerated: true });
      plays({ flagsDoNotStick: ['b.jpg'] })();
    },
    ...onlyA,
    says: 'b.jpg isGenTech: sent true, Adobe reports false',
  },
  'lists that lag behind the submit': {
    play: () => Object.assign(adobe.state.delays, { copy: 5, review: 4 }),
    review: BOTH,
    says: '2 in review, 0 declined',
  },
  'lists that never catch up': {
    play: () => Object.assign(adobe.state.delays, { copy: Infinity, review: Infinity }),
    review: BOTH,
    says: '2 in review, 0 declined',
  },
  'a file left pending': { play: plays({ declined: ['b.jpg'] }), ...onlyA, says: 'without saying why' },
  'files still pending while the review list cannot be read': {
    play: () => [plays({ declined: 'all' })(), strikes('GET /en/uploads/review', { reply: json({}, 500) })()],
    review: [],
    says: '0 in review, 0 declined, 2 unknown',
  },
  'a file in neither list': {
    play: plays({ lost: ['b.jpg'] }),
    review: ['a.jpg'],
    deleted: ['b.jpg'],
    says: '1 file(s) were sent but are in neither list',
  },
  'a second entry of a file that had to be sent twice': {
    play: () => [
      plays({ twice: ['b.jpg'] })(),
      Object.assign(adobe.sftp.faults.store, { 'b.jpg': ['drop'] }),
    ],
    review: BOTH,
    deleted: ['b.jpg'],
    says: 'Removing 1 extra same-name copy(ies)',
  },
  "a stranger's file of the same name": {
    play: () => adobe.add('B.JPG'),
    review: ['a.jpg'],
    failed: ['b.jpg'],
    says: 'already has an unsubmitted file with this name',
  },
  'a list too long to check, so that nothing may be deleted': {
    play: () => [adobe.addMany(2001), fails('save', 9)()],
    review: ['a.jpg'],
    failed: ['b.jpg'],
    says: 'Left on Adobe (their same-name check could not be made): b.jpg',
  },
  'a submit that is carried out and answered 502': {
    play: plays({ submitAnswer: 502 }),
    review: BOTH,
    says: 'Done (2 submitted).',
  },
  'the same with one file left for the page': {
    play: () => [plays({ submitAnswer: 502 })(), fails('submit', 1)()],
    review: BOTH,
    says: 'none(1): Uploading CSV',
  },
  'the limit on the repeat only': {
    play: () => [plays({ refusal: { code: 116, after: 1 } })(), fails('submit', 1)()],
    review: ['a.jpg'],
    deleted: ['b.jpg'],
    limited: 1,
    says: '(Adobe code 116)',
  },
  'a refused delete, which the page makes up for': {
    play: () => [strikes('DELETE /en/content/', { reply: json({}, 400), times: 1 })(), fails('submit', 9)()],
    ...onlyA,
    says: 'Removing 1 failed file(s)',
  },
  'a sign-in wall with status 200': {
    play: strikes(SAVE, { reply: page('Sign in'), times: 1 }),
    review: BOTH,
    says: 'page-driven path: Adobe save returned HTTP 200 with a body carrying no id lists',
  },
  'a sign-in wall at every submit': {
    play: strikes(SUBMIT, { reply: page('Sign in') }),
    review: [],
    says: '2 file(s) still on the uploads page after the retry',
  },
  'a CSV job that never ends': {
    play: () => [plays({ csvNeverDone: true })(), Object.assign(adobe.state.delays, { completion: 6 })],
    review: BOTH,
    says: 'Applying CSV to 2 file(s)',
  },
  'a denied clearance': { play: plays({ denied: true }), review: BOTH, says: 'Waiting 30s for Adobe' },
  'a session that is renewed in the middle of a batch': {
    play: plays({ renewsSilently: true, sessionEndsAfter: 3 }),
    review: BOTH,
    says: '(clearance check answered HTTP 401) — uploading anyway',
  },
  'a page that the portal leaves during a request': {
    play: () => {
      strikes(CLEARANCE, { reply: 'hang', times: 1 })();
      void vi
        .waitFor(() => expect(adobe.requests(CLEARANCE)).toHaveLength(1), PATIENT)
        .then(() => lastOpenedPage()?.reload());
    },
    review: BOTH,
    says: 'Sent 2: 2 in review',
  },
  'a page that the portal leaves while it is read': {
    play: () => {
      plays({ denied: true })();
      vi.spyOn(Page.prototype, 'content').mockImplementationOnce(async function (this: Page) {
        await this.reload();
        throw new Error('Execution context was destroyed, most likely because of a navigation.');
      });
    },
    review: BOTH,
    says: 'Done (2 submitted).',
  },
  'a file that SFTP refuses': {
    play: () => Object.assign(adobe.sftp.faults.store, { 'b.jpg': ['refuse', 'refuse', 'refuse'] }),
    review: ['a.jpg'],
    failed: ['b.jpg'],
    says: 'b.jpg: Upload did not reach Adobe Stock: Permission denied',
  },
  'files that never turn up': {
    play: plays({ neverListed: 'all' }),
    review: [],
    failed: BOTH,
    says: 'Error — No images found on portal after retries',
  },
};

describe('a run', () => {
  test.each(Object.entries(FAULTS))('keeps true records under %s', async (_, fault) => {
    const { review, deleted = [], failed = [], limited = 0 } = fault;
    await photos(...BOTH);
    await fault.play();
    const { summary, said } = await run();
    expect(said).toContain(fault.says);
    expect(summary).toMatchObject({ submitted: review.length, failed: failed.length, limited });
    expect([sorted('review'), sorted('deleted')]).toEqual([review, deleted]);
    expectAgreement();
    expect(
      history()
        .flatMap((row) => JSON.parse(row.failed_files ?? '[]'))
        .sort(),
    ).toEqual(failed.map((name) => at(name)));
    expect(history().reduce((sum, row) => sum + row.submitted, 0)).toBe(review.length);
    for (const row of history())
      if (row.failed_files) expect(row.error ?? row.failure_reasons).not.toBeNull();
  });

  describe('what ends a run at its second chunk', () => {
    beforeEach(async () => {
      await described('a.jpg');
      await described('b.jpg', { editorial: true });
      await described('c.jpg', { aiGenerated: true });
    });
    afterEach(() => {
      expect([sorted('review'), sorted('deleted'), sorted('pending')]).toEqual([['a.jpg'], ['b.jpg'], []]);
      expectAgreement();
    });

    test('the limit', async () => {
      adobe.state.plays.refusal = { code: 116, after: 1 };
      expect((await run()).summary).toMatchObject({
        submitted: 1,
        limited: 1,
        failed: 0,
        advice: `${ADOBE_LIMIT_MESSAGE} A smaller selection may still go: new accounts may have only some 50 files in review.`,
      });
      expect(history()).toMatchObject([
        { limit_hit: null },
        { limit_hit: 1, error: 'WEEKLY_LIMIT', skipped: 1 },
      ]);
      expect(reportPortalRefusal).toHaveBeenCalledWith('adobe', {
        kind: 'limit',
        message: 'Weekly limit reached',
      });
    });

    test('a missing payment provider', async () => {
      adobe.state.plays.refusal = { code: 115, after: 1 };
      expect((await run()).summary).toMatchObject({
        submitted: 1,
        limited: 2,
        failed: 0,
        advice: ADOBE_PAYMENT_MESSAGE,
      });
      const held = (name: string) => ({
        error: ADOBE_PAYMENT_MESSAGE,
        limit_hit: null,
        deferred_files: JSON.stringify([at(name)]),
        failure_reasons: JSON.stringify({ [at(name)]: { kind: 'payment-not-set-up' } }),
      });
      expect(history()).toMatchObject([{ error: null }, held('b.jpg'), held('c.jpg')]);
      expect(reportPortalRefusal).toHaveBeenCalledWith('adobe', expect.objectContaining({ kind: 'refusal' }));
    });
  });

  test('a content type that does not take ends the batches of that type only', async () => {
    makeFolder('more');
    const files = [
      ...(await Promise.all(['a.jpg', 'b.jpg', 'more/a.jpg'].map((name) => described(name)))),
      await described('news.jpg', { editorial: true }),
      await described('dream.jpg', { aiGenerated: true }),
    ];
    adobe.state.plays.flagsDoNotStick = ['b.jpg', 'news.jpg'];
    // The type that counts is the one that the file has by then, not that of its batch.
    const { summary } = await run({ files }, (line) => {
      if (!line.includes('Waiting for Adobe to list')) return;
      getDb().prepare('UPDATE image_metadata SET editorial = 1 WHERE file_path = ?').run(at('b.jpg'));
    });
    expect(summary).toMatchObject({ submitted: 3, failed: 1, advice: ADOBE_CONTENT_TYPE_MESSAGE });
    expect(sorted('review')).toEqual(['a.jpg', 'a.jpg', 'dream.jpg']);
    expect(sorted('deleted')).toEqual(['b.jpg']);
    expect(history()).toMatchObject([{ error: 'CONTENT_TYPE_UNVERIFIED' }, { error: null }, { error: null }]);
    expect(reportPortalRefusal).not.toHaveBeenCalled();
  });

  test('sends a namesake from another folder once the accepted copy has left the list', async () => {
    makeFolder('more');
    const files = [await described('a.jpg'), await described('more/a.jpg')];
    adobe.state.delays.copy = 3;
    const { summary, said } = await run({ files });
    expect(said).toContain('Waiting for Adobe to take 1 accepted copy off its upload list: a.jpg');
    expect(summary).toMatchObject({ submitted: 2, failed: 0 });
    expect(adobe.entries('review').map(({ title }) => title)).toEqual([
      'Title of a.jpg',
      'Title of more/a.jpg',
    ]);
    expectAgreement();
  });

  test.each([true, false])(
    'keeps an earlier submission whose new copy is lost (dry run: %s)',
    async (dryRun) => {
      await photos(...BOTH);
      const fileIdEntries = [{ filePath: at('b.jpg'), fileId: '77' }];
      commitBatch({ agency: 'adobe', filePaths: [at('b.jpg')], status: 'submitted', fileIdEntries });
      Object.assign(adobe.state.plays, { neverListed: ['b.jpg'], denied: !dryRun });
      const { summary, said } = await run({ dryRun, force: true });
      expect(said).toMatch(/Batch failed \(1 files\): Silently lost/);
      expect(said.includes('Done (1 uploaded, not submitted).')).toBe(dryRun);
      expect(summary).toMatchObject({ submitted: 1, failed: 1 });
      expect(storedIds()).toContain('77');
      expect([storedIds().length, sorted('review')]).toEqual(dryRun ? [1, []] : [2, ['a.jpg']]);
    },
  );

  test('records and deletes nothing when the session ends in the middle of a chunk', async () => {
    await photos(...BOTH);
    adobe.sftp.faults.store['b.jpg'] = ['hold'];
    const running = run();
    await expect.poll(() => adobe.sftp.seen('held').length, PATIENT).toBe(1);
    adobe.endSession();
    adobe.sftp.release();
    expect((await running).summary).toMatchObject({ uploaded: 2, submitted: 0, failed: 2 });
    expect([storedIds(), sorted('pending')]).toEqual([[], BOTH]);
    expect(history()[0]?.error).toMatch(/sign/i);
  });

  test('nothing is uploaded while Adobe itself answers with errors', async () => {
    await photos('a.jpg');
    Object.assign(adobe.faults, AWAY);
    expect((await run()).errors).toEqual([
      'Adobe Stock answers with an error of its own. Nothing was uploaded. Please try again later.',
    ]);
    expect(adobe.entries()).toEqual([]);

    // A list that only cannot be read holds nothing up.
    delete adobe.faults['GET /en/uploads'];
    expect((await run()).summary).toMatchObject({ submitted: 1 });
  });

  test.each<[string, () => unknown, string]>([
    ['the session has ended', () => adobe.endSession(), 'needs you to sign in'],
    [
      'Adobe itself answers with errors',
      () => Object.assign(adobe.faults, AWAY),
      'Nothing more was uploaded.',
    ],
  ])('delivers no further chunk once %s', async (_, end, error) => {
    await described('a.jpg');
    await described('b.jpg', { editorial: true });
    adobe.sftp.faults.store['a.jpg'] = ['hold'];
    const running = run();
    await expect.poll(() => adobe.sftp.seen('held').length, PATIENT).toBe(1);
    end();
    adobe.sftp.release();
    expect((await running).errors).toEqual([expect.stringContaining(error)]);
    expect(sorted('pending')).toEqual(['a.jpg']);
  });

  test('takes the page for the chunk at which a human check comes up, and requests again after it', async () => {
    await described('a.jpg');
    await described('b.jpg', { editorial: true });
    await described('c.jpg', { aiGenerated: true });
    adobe.sftp.faults.store['b.jpg'] = ['hold'];
    const running = run();
    await expect.poll(() => adobe.sftp.seen('held').length, PATIENT).toBe(1);
    // After the chunk's clearance, so that it is the submit that meets the check.
    adobe.state.challenges = ['caption'];
    adobe.sftp.release();
    const answer = () => post('/api/captcha/solve', { type: 'caption', text: 'A circle' });
    await expect.poll(() => answer().then(() => adobe.state.challenges), PATIENT).toEqual([]);
    const { summary, said } = await running;
    expect(said.match(/\w+\(1\): (Uploading CSV|CAPTCHA detected)/g)).toEqual([
      'editorial(1): Uploading CSV',
      'editorial(1): CAPTCHA detected',
    ]);
    expect([summary?.submitted, summary?.failed, sorted('deleted')]).toEqual([3, 0, []]);
    expectAgreement();
  });

  test('sends no file again that Adobe took just before the session ended', async () => {
    const names = ['approved.jpg', 'deleted.jpg', 'waiting.jpg'];
    await photos(...names);
    adobe.faults['GET /en/uploads/review'] = { reply: json({}, 401) };
    expect((await run()).summary).toMatchObject({ uploaded: 3, submitted: 0 });
    expect([storedIds(), sorted('review')]).toEqual([[], names]);

    vi.setSystemTime(Date.now() + HOUR_MS);
    delete adobe.faults['GET /en/uploads/review'];
    adobe.faults[HISTORY] = { reply: json({}, 404), times: 3 };
    expect((await run()).summary).toMatchObject({ uploaded: 0, failed: 3 });
    const reasons: object = JSON.parse(history().at(-1)?.failure_reasons ?? '{}');
    const reason = { kind: 'metadata-excluded', detail: expect.stringContaining('not sent again') };
    expect(reasons).toEqual(Object.fromEntries(names.map((name) => [at(name), reason])));

    const approved = adobe.approve('approved.jpg');
    Object.assign(adobe.approve('deleted.jpg'), { place: 'deleted' });
    const { summary, said } = await run();
    expect(said).toContain('Adobe took 2 files in an earlier run: approved.jpg, waiting.jpg');
    expect(summary).toMatchObject({ uploaded: 1, submitted: 1, skipped: 2, failed: 0 });
    expect(history().at(-2)).toMatchObject({ submitted: 2, failed: 0, error: null });
    expect(sorted('review')).toEqual(['deleted.jpg', 'waiting.jpg']);
    expect(storedIds()).toEqual([approved, ...adobe.entries('review')].map(({ id }) => String(id)).sort());
  });

  test('waits only for what may still arrive, and tells from when that can be sent again', async () => {
    await photos('a.jpg', 'refused.jpg');
    adobe.sftp.faults.store['refused.jpg'] = ['refuse', 'refuse', 'refuse'];
    const reasons = () => JSON.parse(history().at(-1)?.failure_reasons ?? '{}');
    expect((await run()).said).not.toContain('not listed yet');
    expect(reasons()).toEqual({
      [at('refused.jpg')]: { kind: 'upload-failed', detail: 'Permission denied' },
    });

    await photos('cut.jpg');
    adobe.sftp.faults.store['cut.jpg'] = ['drop', 'drop', 'drop'];
    const { said, summary } = await run();
    expect(summary).toMatchObject({ submitted: 1, failed: 1 });
    expect(said).toContain('(1 not listed yet)');
    expect(reasons()).toEqual({ [at('cut.jpg')]: { kind: 'upload-failed', detail: expect.any(String) } });
    expect((await run()).said).toMatch(/may still be arriving .* It can be sent from \d\d:\d\d on\./);
    const { kind, from } = reasons()[at('cut.jpg')];
    expect(kind).toBe('earlier-same-name-may-arrive');
    vi.setSystemTime(Date.parse(from));
    expect((await run()).summary).toMatchObject({ submitted: 1, failed: 0 });
    expect(sorted('review')).toEqual(['a.jpg', 'cut.jpg', 'refused.jpg']);

    // Its user sends it himself meanwhile.
    await photos('b.jpg');
    appendFileSync(await described('part.jpg'), Buffer.alloc(20_000_000));
    adobe.sftp.faults.store['part.jpg'] = ['drop', 'drop', 'drop'];
    const brokenOff = await run({}, (line) => line.includes('Uploading') && adobe.add('part.jpg'));
    expect(brokenOff.said).not.toContain('not listed yet');
    expect(brokenOff.summary).toMatchObject({ submitted: 1, failed: 1 });
    expect(reasons()).toEqual({ [at('part.jpg')]: { kind: 'upload-failed', detail: expect.any(String) } });
    expect(adobe.entries('pending')).toMatchObject([{ originalName: 'part.jpg', title: '' }]);
  });

  test('fails at a refused SFTP login, and sends the same files as soon as it is right', async () => {
    await photos('a.jpg');
    setSetting('adobestock_sftp_pass', '');
    expect((await run()).errors).toEqual(['Missing SFTP credentials. Set in Settings or env vars.']);
    expect(adobe.requests()).toEqual([]);
    setSetting('adobestock_sftp_pass', 'wrong');
    expect((await run()).errors).toEqual(['submission.adobe.sftpLoginRefused']);
    setSetting('adobestock_sftp_pass', adobe.sftp.login.password);
    expect((await run()).summary).toMatchObject({ submitted: 1, failed: 0 });
  });
});
