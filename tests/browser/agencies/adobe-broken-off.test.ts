import { expect, test, vi } from 'vitest';
import { setSetting } from '../../../server/services/storage/settings';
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
  signIn,
  sorted,
  stop,
  storedIds,
} from '../helpers/adobe-runs';
import { lastOpenedPage } from '../helpers/hurried-page';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/hurried-page')).clockedWaits(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runAgainstAdobe();

/** Chrome sometimes forgets the order while the page reloads, so it is repeated. */
async function closeWindow(): Promise<void> {
  const window = lastOpenedPage();
  while (window && !window.isClosed())
    await Promise.race([window.close(), new Promise((resolve) => setTimeout(resolve, 300))]);
}

test.each([
  ['before the submit', 'Submitting via portal', {}],
  ['on the page before the submit', 'Reading page', { denied: true }],
  ['on the page after the submit', 'Handling T&C', { denied: true }],
  ['after the submit by request', 'GET /en/uploads/review', {}],
])('a window closed %s is named as the reason, and nothing goes twice', async (_, moment, play) => {
  await photos('a.jpg');
  Object.assign(adobe.state.plays, play);
  const isRequest = moment.startsWith('GET');
  if (isRequest) {
    adobe.faults[moment] = { reply: 'hang', times: 1 };
    void vi.waitFor(() => expect(adobe.requests(moment)).toHaveLength(1), PATIENT).then(closeWindow);
  }
  const { said } = await run({}, (line) => !isRequest && line.includes(moment) && closeWindow());
  const closed = 'The Adobe Stock window was closed before the work was done.';
  expect(said).toContain(`Error — ${closed}`);
  expect(history()).toMatchObject([{ submitted: 0, error: closed }]);
  adobe.state.plays.denied = false;
  await run();
  expect(adobe.entries().length).toBe(1);
  expect(storedIds()).toEqual(isRequest ? [String(adobe.entries()[0]?.id)] : []);
});

test.each([
  ['by request', false],
  ['on the page', true],
])(
  'a line that breaks after a submit %s leaves photos that are said to be in review maybe',
  async (_, denied) => {
    await photos('a.jpg', 'b.jpg');
    adobe.state.plays.denied = denied;
    const cut = () => {
      if (sorted('review').length > 0) adobe.faults = new Proxy({}, { get: () => ({ reply: 'drop' }) });
    };
    const watch = setInterval(cut, 1);
    const { summary } = await run().finally(() => clearInterval(watch));
    const advice = expect.stringContaining('They may be in review: do not upload them there yourself');
    expect(summary).toMatchObject({ submitted: 0, failed: 0, advice });
    expect(history()).toMatchObject([
      { submitted: 0, error: denied ? expect.stringMatching(/^net::/) : advice },
    ]);

    adobe.faults = {};
    adobe.state.plays.denied = false;
    expect((await run()).summary).toMatchObject({ uploaded: 0, failed: 0, skipped: 2 });
    expectAgreement();
  },
);

test.each([
  [
    'answered 502 is not deleted through the page',
    { submitAnswer: 502, submitDisabled: true },
    'a required field is missing. (Adobe submit failed with HTTP 502',
  ],
  ['then shown by nothing is not deleted', {}, '0 declined and still pending, 1 unknown'],
])('a photo whose submit was carried out and %s', async (_, plays, says) => {
  await photos('a.jpg');
  Object.assign(adobe.state.plays, plays);
  Object.assign(adobe.state.delays, { copy: Infinity, review: Infinity });
  adobe.faults['GET /en/content/*/history'] = { reply: json({}, 503) };
  const { said } = await run();
  expect(said).toContain(says);
  expect([adobe.requests('DELETE /en/content/'), storedIds()]).toEqual([[], []]);

  adobe.faults = {};
  expect((await run()).summary).toMatchObject({ uploaded: 0, skipped: 1 });
  expectAgreement();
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
    return closeWindow();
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

const beginMaintenance = () =>
  Object.assign(adobe.faults, { 'GET /en/uploads': { reply: page('Back soon') } });

/** However long the closing takes, the run sees nothing to go on with. */
async function closeBeforeFilesAreListed(): Promise<void> {
  const { waits } = adobe.entries()[0]!;
  waits.listing = Infinity;
  await closeWindow();
  waits.listing = 0;
}

test.each([
  ['a Stop', 'Applying CSV', {}, () => stop()],
  ['a Stop on the page', 'Saving…', { denied: true }, () => stop()],
  ['a Stop during the upload', 'confirming uploaded', {}, () => stop()],
  ['a lost sign-in', 'Applying CSV', {}, () => adobe.endSession()],
  ['a maintenance page', 'Applying CSV', {}, () => beginMaintenance()],
  ['a window closed during the upload', 'confirming uploaded', {}, closeBeforeFilesAreListed],
])(
  'what %s leaves is refused until the user deletes it, then goes with its AI mark',
  async (event, moment, play, end) => {
    setSetting('adobeBrowserUpload', String(moment.includes('confirming')));
    await described('a.jpg', { aiGenerated: true });
    Object.assign(adobe.state.plays, play);
    adobe.state.delays.completion = 4;
    const ended = await run({}, (line) => line.includes(moment) && end());
    const isStopped = event.startsWith('a Stop');
    expect(ended.summary?.advice?.includes('wait there. Delete them there') ?? false).toBe(isStopped);
    if (isStopped) expect(ended.said).not.toContain('Pipeline finished.');
    setSetting('adobeBrowserUpload', 'false');
    expect(history()).toMatchObject([{ submitted: 0, failed_files: JSON.stringify([at('a.jpg')]) }]);
    expect(history()[0]?.error).not.toContain('No images found');

    delete adobe.faults['GET /en/uploads'];
    await signIn();
    const { said, summary } = await run();
    expect(said).toContain('If a stopped or failed run left it, delete it there, then send again.');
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
    if (line.includes('2/2 [none](1): Applying')) return closeWindow();
  });
  vi.setSystemTime(Date.now() + HOUR_MS);
  adobe.state.plays.denied = false;
  await run({ files });
  expectAgreement();
});
