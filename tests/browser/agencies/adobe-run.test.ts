import { mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { ADOBE_PAYMENT_MESSAGE } from '../../../common/agencies/adobe';
import type { PipelineEvent, PipelineRequest } from '../../../common/jobs/pipeline';
import type { ImageMetadata } from '../../../common/library/records';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { reportPortalRefusal } from '../../../server/services/job-coordinator/refusals/portal-refusal-latch';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { readMetadata } from '../../../server/services/metadata/embedded/embedded-import';
import { saveMetadataCache } from '../../../server/services/metadata/metadata-index';
import {
  clearHistoryByAgency,
  getHistoryByAgency,
} from '../../../server/services/schedule/submission-history';
import { commitBatch } from '../../../server/services/status-controller';
import { getDb } from '../../../server/services/storage/database';
import { setSetting } from '../../../server/services/storage/settings';
import { type SavedCookie, writeSavedCookies } from '../../../server/submission/browser/cookies';
import { PROFILE_DIRS, resolveProfileDir } from '../../../server/submission/browser/profiles';
import { FILE_GONE_TEXT } from '../../../server/submission/core/files/gone-files';
import { followEvents } from '../../event-frames';
import {
  at,
  call,
  JSON_HEADERS,
  library,
  makeFolder,
  post,
  runLibraryServer,
  write,
} from '../../server/running-library';
import type { AdobeStandIn } from '../../stand-ins/adobe';
import { json, page } from '../../stand-ins/portal-replies';
import { type Beside, startStandIns } from '../../stand-ins/starter';
import { lastOpenedPage } from '../helpers/hurried-page';
import { idleChromes, keepOneChrome } from '../helpers/kept-chrome';

/** A pause moves the clock, and lasts only while the page has something to do. */
vi.mock('../../../server/lib/waits', async (original) => {
  const { hurriedSleep, hurriedWaits } = await import('../helpers/hurried-page');
  return hurriedWaits(await original(), (ms, signal) => {
    vi.setSystemTime(Date.now() + ms);
    return hurriedSleep(ms, signal);
  });
});
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/services/job-coordinator/refusals/portal-refusal-latch', { spy: true });
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runLibraryServer();

const SAVE = 'POST /en/indexation/save';
const SUBMIT = 'POST /en/content/submit';
const HISTORY = 'GET /en/content/*/history';
const PATIENT = { timeout: 60_000 };
const HOUR_MS = 3_600_000;

let beside: Beside<'adobe'>;
let adobe: AdobeStandIn;

beforeAll(async () => {
  beside = await startStandIns(['adobe']);
  adobe = beside.standIns.adobe;
  mkdirSync(resolveProfileDir(PROFILE_DIRS.adobe), { recursive: true });
  vi.useFakeTimers({ toFake: ['Date'] });
});
afterAll(async () => {
  vi.useRealTimers();
  await beside.close();
});
beforeEach(async () => {
  // The program remembers names for a while and ids for good.
  vi.setSystemTime(Date.now() + HOUR_MS);
  const { nextId } = adobe.state;
  adobe.reset();
  adobe.state.nextId = nextId;
  await writeSavedCookies(PROFILE_DIRS.adobe, [adobe.sessionCookie() as SavedCookie]);
  clearHistoryByAgency('adobe');
  getDb().exec("DELETE FROM adobe_submissions; DELETE FROM settings WHERE key LIKE 'unfinished.%'");
});
afterEach(async () => {
  await stopAllRuns();
  vi.mocked(reportPortalRefusal).mockClear();
  await expect.poll(() => beside.chrome?.running().length, PATIENT).toBe(idleChromes());
});

async function described(name: string, fields: Partial<ImageMetadata> = {}): Promise<string> {
  const path = write(at(name));
  const texts = { title: `Title of ${name}`, description: 'Waves at dusk', keywords: ['sea', 'sky'] };
  saveMetadataCache(path, statSync(path).mtimeMs, { ...(await readMetadata(path)), ...texts, ...fields });
  return path;
}

async function photos(...names: string[]): Promise<void> {
  for (const name of names) await described(name);
}

async function run(request: Partial<PipelineRequest> = {}, react: (line: string) => unknown = () => {}) {
  const body = JSON.stringify({ folder: library, dryRun: false, headless: true, ...request });
  const answer = await call('/api/microstock/adobe/pipeline/start', {
    method: 'POST',
    headers: JSON_HEADERS,
    body,
  });
  const events: PipelineEvent[] = [];
  for await (const event of followEvents<PipelineEvent>(answer)) {
    events.push(event);
    if ('message' in event) await react(event.message);
  }
  const lines = events.flatMap((event) =>
    'message' in event ? event.message : 'error' in event ? event.error : [],
  );
  return {
    summary: events.find((event) => event.type === 'pipeline:completed')?.summary,
    errors: events.flatMap((event) => (event.type === 'pipeline:error' ? event.error : [])),
    said: lines.join('\n'),
  };
}

const stop = () => post('/api/microstock/adobe/pipeline/stop', {});
const history = () => getHistoryByAgency('adobe').sort((one, other) => one.id - other.id);
const sorted = (place: Parameters<AdobeStandIn['names']>[0]) => adobe.names(place).sort();
const storedIds = () =>
  getDb()
    .prepare("SELECT file_id FROM adobe_submissions WHERE status = 'submitted' ORDER BY file_id")
    .pluck()
    .all();

/** Exactly what the portal has in review is stored as submitted, under the portal's id. */
function expectAgreement(): void {
  expect(storedIds()).toEqual(adobe.entries('review').map(({ id }) => String(id)));
}

test('takes photos and a clip to review with their metadata, flags and releases, and never again', async () => {
  const cafe = 'Café.jpg'.normalize('NFD');
  await described(cafe, { title: '', category: 'Business/Finance' });
  await described('portrait.jpg', {
    modelRelease: true,
    adobeReleaseTitles: ['Ann Sample', 'Sample, Ben', 'Gone'],
  });
  await described('news.jpg', { editorial: true });
  await described('drawn.jpg', { illustration: true });
  await described('dream.jpg', { aiGenerated: true });
  await described('drawn-dream.jpg', { aiGenerated: true, illustration: true });
  await described('clip.mp4', { editorial: true });
  await described('bare.jpg', { keywords: [] });
  adobe.state.delays.listing = Infinity;
  adobe.state.delays.flags = 2;

  const { summary, said } = await run();
  expect(summary).toEqual({ totalFiles: 8, uploaded: 7, submitted: 7, limited: 0, failed: 0, skipped: 1 });
  expect(said).toContain('Grouped into 5 batch(es): none(3), editorial(1), illustration(1), ai(1), ai(1)');
  expect(said).toContain('Applying CSV to 3 file(s) (3 not listed yet) (attempt 1/12)…');
  expect(said).toContain('Adobe has no release titled "Gone" — going without it: portrait.jpg');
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

test('a file that is gone when its turn comes fails by itself, and is not waited for', async ({
  onTestFinished,
}) => {
  setSetting('adobeBrowserUpload', 'true');
  onTestFinished(() => void setSetting('adobeBrowserUpload', 'false'));
  await photos('a.jpg', 'b.jpg');
  await described('news.jpg', { editorial: true });
  const body = JSON.stringify({ folder: library, dryRun: false, headless: true });
  const start = { method: 'POST', headers: JSON_HEADERS, body };
  const events: PipelineEvent[] = [];
  for await (const event of followEvents<PipelineEvent>(
    await call('/api/microstock/adobe/pipeline/start', start),
  )) {
    events.push(event);
    if (!('message' in event && event.message.includes('1-2/2: opening upload panel'))) continue;
    renameSync(at('b.jpg'), at('c.jpg'));
    rmSync(at('news.jpg'));
  }

  expect(events.at(-1)).toMatchObject({ summary: { uploaded: 1, submitted: 1, failed: 2 } });
  const errors = events.flatMap((event) => ('error' in event && event.error) || []);
  expect(errors).toEqual([FILE_GONE_TEXT, FILE_GONE_TEXT]);
  expect(history().map((row) => `${row.submitted}/${row.file_count}`)).toEqual(['1/2', '0/1']);
  await described('c.jpg');
  await described('news.jpg');
  await run();
  expect(sorted('review')).toEqual(['a.jpg', 'c.jpg', 'news.jpg']);
  expectAgreement();
});

test.each([
  ['before the submit', 'Submitting via portal', {}],
  ['on the page before the submit', 'Reading page', { denied: true }],
  ['on the page after the submit', 'Handling T&C', { denied: true }],
  ['after the submit by request', 'GET /en/uploads/review', {}],
])('a window closed %s is named as the reason, and nothing goes twice', async (_, moment, play) => {
  await photos('a.jpg');
  Object.assign(adobe.state.plays, play);
  const close = () => lastOpenedPage()?.close();
  const isRequest = moment.startsWith('GET');
  if (isRequest) {
    adobe.faults[moment] = { reply: 'hang', times: 1 };
    void vi.waitFor(() => expect(adobe.requests(moment)).toHaveLength(1), PATIENT).then(close);
  }
  const { said } = await run({}, (line) => !isRequest && line.includes(moment) && close());
  const closed = 'The Adobe Stock window was closed before the work was done.';
  expect(said).toContain(`Error — ${closed}`);
  expect(history()).toMatchObject([{ submitted: 0, error: closed }]);
  adobe.state.plays.denied = false;
  await run();
  expect(adobe.entries().length).toBe(1);
  expect(storedIds()).toEqual(isRequest ? [String(adobe.entries()[0]?.id)] : []);
});

test.each([
  ['while the run waits for another', 'Applying CSV to 1 file(s) (attempt 2', { neverComplete: ['b.jpg'] }],
  ['on the page that the run fills in', 'Saving…', { denied: true }],
])('a file that the user submits by hand %s does not go again', async (_, moment, play) => {
  await photos('a.jpg', 'b.jpg');
  Object.assign(adobe.state.plays, play);
  await run({ headless: false }, (line) => {
    if (!line.includes(moment)) return;
    for (const entry of adobe.entries()) if (entry.originalName === 'a.jpg') entry.place = 'review';
    return lastOpenedPage()?.close();
  });
  expect([storedIds(), sorted('review'), sorted('pending')]).toEqual([[], ['a.jpg'], ['b.jpg']]);

  vi.setSystemTime(Date.now() + HOUR_MS);
  Object.assign(adobe.state.plays, { denied: false, neverComplete: [] });
  const { summary, said } = await run();
  expect(summary).toMatchObject({ uploaded: 0, skipped: 1, failed: 1 });
  expect(said).toContain('already has an unsubmitted file with this name');
  expect(adobe.entries().length).toBe(2);
  expectAgreement();
});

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
  const next = await run();
  expect(next.said).toContain('Adobe took 1 file in an earlier run: a.jpg');
  expect(next.summary).toMatchObject({ uploaded: 1, submitted: 1, skipped: 1 });
  expect(sorted('review')).toEqual(['a.jpg', 'b.jpg']);
  expectAgreement();
  expect(history().map((row) => `${row.submitted}/${row.file_count}`)).toEqual(['0/2', '1/1', '1/1']);
});

test.each([
  ['the next run', 1, {}, {}, 'If it is there, use Mark as Submitted'],
  ['one of the next days', 72, {}, {}, 'If it is there, use Mark as Submitted'],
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

test('a file that is renamed after a Stop waits while its copy may still arrive', async () => {
  await photos('a.jpg');
  adobe.state.delays.listing = 100;
  await run({}, (line) => line.includes('Applying CSV') && stop());
  renameSync(at('a.jpg'), at('b.jpg'));
  updateFilePathInDb(at('a.jpg'), at('b.jpg'));
  expect((await run()).said).toContain('may still be arriving');
  expect(sorted('pending')).toEqual(['a.jpg']);
});

test('what is found of a file stays with it when names shift as the run begins', async () => {
  await photos('a.jpg', 'b.jpg');
  adobe.state.delays.listing = 100;
  await run({ files: [at('a.jpg')] }, (line) => line.includes('Applying CSV') && stop());
  Object.assign(adobe.entries()[0]!, { place: 'review' });
  vi.setSystemTime(Date.now() + HOUR_MS);
  await run({}, (line) => {
    if (!line.startsWith('Opening portal')) return;
    for (const [from, to] of ['bc', 'ab'].map((names) => [...names].map((name) => at(`${name}.jpg`)))) {
      renameSync(from!, to!);
      updateFilePathInDb(from!, to!);
    }
  });
  expect(getDb().prepare('SELECT file_path, status FROM adobe_submissions').all()).toEqual([
    { file_path: at('b.jpg'), status: 'uploaded' },
  ]);
});

test('a copy that Adobe lists only after the Stop is asked about by its id as soon as a run has seen it', async () => {
  await photos('a.jpg');
  adobe.state.delays.listing = 100;
  await run({}, (line) => line.includes('Applying CSV') && stop());
  const [copy] = adobe.entries();
  copy!.waits.listing = 0;
  expect((await run()).said).toContain('already has an unsubmitted file with this name');

  copy!.place = 'review';
  vi.setSystemTime(Date.now() + HOUR_MS);
  expect((await run()).said).toContain('Adobe took 1 file in an earlier run: a.jpg');
  expect(adobe.entries().length).toBe(1);
  expectAgreement();
});

/** However long the closing takes, the run sees nothing to go on with. */
async function closeBeforeFilesAreListed(): Promise<void> {
  const { waits } = adobe.entries()[0]!;
  waits.listing = Infinity;
  await lastOpenedPage()?.close();
  waits.listing = 0;
}

test.each([
  ['a Stop', 'Applying CSV', {}, () => stop()],
  ['a Stop on the page', 'Saving…', { denied: true }, () => stop()],
  ['a lost sign-in', 'Applying CSV', {}, () => adobe.endSession()],
  [
    'a maintenance page',
    'Applying CSV',
    {},
    () => strikes('GET /en/uploads', { reply: page('Back soon') })(),
  ],
  ['a window closed during the upload', 'confirming uploaded', {}, closeBeforeFilesAreListed],
])(
  'what %s leaves is refused until the user deletes it, then goes with its AI mark',
  async (_, moment, play, end) => {
    setSetting('adobeBrowserUpload', String(moment.includes('confirming')));
    await described('a.jpg', { aiGenerated: true });
    Object.assign(adobe.state.plays, play);
    adobe.state.delays.completion = 4;
    await run({}, (line) => line.includes(moment) && end());
    setSetting('adobeBrowserUpload', 'false');
    expect(history()).toMatchObject([{ submitted: 0, failed_files: JSON.stringify([at('a.jpg')]) }]);
    expect(history()[0]?.error).not.toContain('No images found');

    delete adobe.faults['GET /en/uploads'];
    await writeSavedCookies(PROFILE_DIRS.adobe, [adobe.sessionCookie() as SavedCookie]);
    const { said, summary } = await run();
    expect(said).toContain('If a stopped run left it, delete it there, then send again.');
    expect([summary?.uploaded, adobe.entries().length]).toEqual([0, 1]);

    Object.assign(adobe.entries()[0]!, { place: 'deleted' });
    expect((await run()).summary).toMatchObject({ submitted: 1, failed: 0 });
    expect(adobe.entries('review')).toMatchObject([{ originalName: 'a.jpg', isGenTech: true }]);
    expectAgreement();
  },
);

test.each([
  ['when the window closes', false],
  ['on the page that the run fills in', true],
])('a file that is not listed yet does not pass for its namesake in review %s', async (_, denied) => {
  makeFolder('more');
  const files = [await described('a.jpg'), await described('more/a.jpg')];
  adobe.state.plays.denied = denied;
  adobe.state.delays.copy = Infinity;
  await run({ files, headless: false }, (line) => {
    if (line.includes('Done (1 submitted)')) adobe.state.delays.listing = 5;
    if (line.includes('2/2 [none](1): Applying')) return lastOpenedPage()?.close();
  });
  vi.setSystemTime(Date.now() + HOUR_MS);
  adobe.state.plays.denied = false;
  await run({ files });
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
  'a second entry under one name': {
    play: plays({ twice: ['b.jpg'] }),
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
    deleted: BOTH,
    failed: BOTH,
    says: 'Tiles still on portal after retry (Adobe submit returned HTTP 200 with a body carrying no id lists: a web page)',
  },
  'a CSV job that never ends': {
    play: () => [plays({ csvNeverDone: true })(), Object.assign(adobe.state.delays, { completion: 6 })],
    review: BOTH,
    says: 'Applying CSV to 2 file(s)',
  },
  'a denied clearance': { play: plays({ denied: true }), review: BOTH, says: 'Waiting 30s for Adobe' },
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
  keepOneChrome();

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
      expect((await run()).summary).toMatchObject({ submitted: 1, limited: 1, failed: 0 });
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
      expect((await run()).summary).toMatchObject({ submitted: 1, limited: 2, failed: 0 });
      const held = (name: string) => ({
        error: ADOBE_PAYMENT_MESSAGE,
        limit_hit: null,
        deferred_files: JSON.stringify([at(name)]),
        failure_reasons: JSON.stringify({ [at(name)]: { kind: 'payment-not-set-up' } }),
      });
      expect(history()).toMatchObject([{ error: null }, held('b.jpg'), held('c.jpg')]);
      expect(reportPortalRefusal).toHaveBeenCalledWith('adobe', expect.objectContaining({ kind: 'refusal' }));
    });

    test('a content type that does not take', async () => {
      adobe.state.plays.flagsDoNotStick = 'all';
      expect((await run()).summary).toMatchObject({ submitted: 1, failed: 1 });
      expect(history()).toMatchObject([{ error: null }, { error: 'CONTENT_TYPE_UNVERIFIED' }]);
      expect(reportPortalRefusal).not.toHaveBeenCalled();
    });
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

  test('delivers no further chunk once the session has ended', async () => {
    await described('a.jpg');
    await described('b.jpg', { editorial: true });
    adobe.sftp.faults.store['a.jpg'] = ['hold'];
    const running = run();
    await expect.poll(() => adobe.sftp.seen('held').length, PATIENT).toBe(1);
    adobe.endSession();
    adobe.sftp.release();
    expect((await running).errors).toEqual([expect.stringContaining('needs you to sign in')]);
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
    expect(history().at(-1)).toMatchObject({ failed: 3, error: expect.stringContaining('not sent again') });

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

describe('Stop', () => {
  async function stoppedWhen(isThere: () => number) {
    await photos('a.jpg');
    const running = run();
    await expect.poll(isThere, PATIENT).toBeGreaterThan(0);
    await stop();
    const ended = await running;
    expect([ended.errors, storedIds(), sorted('deleted')]).toEqual([[], [], []]);
    return ended;
  }

  test('is no failure while the portal opens', async () => {
    adobe.faults['GET /en/uploads'] = { reply: 'hang' };
    expect((await stoppedWhen(() => adobe.requests('GET /en/uploads').length)).summary).toBeUndefined();
  });

  test('cuts the file in flight and removes its part', async () => {
    adobe.sftp.faults.store['a.jpg'] = ['hold'];
    const { said } = await stoppedWhen(() => adobe.sftp.seen('held').length);
    expect(said).toContain("a.jpg was cut off — its partial copy was deleted from Adobe's SFTP");
    expect(readdirSync(adobe.sftp.root)).toEqual([]);
    const failed_files = JSON.stringify([at('a.jpg')]);
    expect(history()).toMatchObject([{ error: 'Aborted', failed_files, failure_reasons: null }]);
  });

  test.each([
    ['by request', false],
    ['on the page', true],
  ])('records a submit %s that Adobe has carried out', async (_, denied) => {
    await photos('a.jpg');
    Object.assign(adobe.state.plays, { denied, submitAnswer: 'never' });
    const running = run();
    await expect.poll(() => adobe.names('review'), PATIENT).toEqual(['a.jpg']);
    // All that a kill at this moment would leave.
    expect(getDb().prepare('SELECT status, file_id FROM adobe_submissions').all()).toEqual([
      { status: 'uploaded', file_id: String(adobe.entries()[0]?.id) },
    ]);
    await stop();
    await running;
    expectAgreement();
    expect(history()).toMatchObject([{ submitted: 1, failed: 0 }]);
  });

  test('gives up on a submit that is under way, and the next run does not send the file again', async () => {
    adobe.faults[SUBMIT] = { reply: 'hang' };
    await stoppedWhen(() => adobe.requests(SUBMIT).length);
    const failed_files = JSON.stringify([at('a.jpg')]);
    expect(history()).toMatchObject([{ error: 'Aborted', submitted: 0, failed_files }]);
    expect((await run()).summary).toMatchObject({ uploaded: 0, failed: 1 });
    expect(sorted('pending')).toEqual(['a.jpg']);
  });
});
