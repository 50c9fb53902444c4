import { readdirSync, renameSync } from 'node:fs';
import { describe, expect, test, vi } from 'vitest';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { getDb } from '../../../server/services/storage/database';
import { setSetting } from '../../../server/services/storage/settings';
import { at } from '../../server/running-library';
import {
  adobe,
  expectAgreement,
  HOUR_MS,
  history,
  PATIENT,
  photos,
  run,
  runAgainstAdobe,
  SUBMIT,
  sorted,
  stop,
  storedIds,
} from '../helpers/adobe-runs';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/hurried-page')).clockedWaits(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runAgainstAdobe();

test('what the user submits by hand after a Stop of an upload through the website is known for days', async ({
  onTestFinished,
}) => {
  setSetting('adobeBrowserUpload', 'true');
  onTestFinished(() => void setSetting('adobeBrowserUpload', 'false'));
  await photos('a.jpg');
  await run({}, (line) => line.includes('confirming uploaded') && stop());
  Object.assign(adobe.entries()[0]!, { place: 'review' });
  vi.setSystemTime(Date.now() + 72 * HOUR_MS);
  expect((await run()).said).toContain('It was not sent again');
  expect(adobe.entries().length).toBe(1);
});

test('a file that is renamed after a Stop waits while its copy may still arrive', async () => {
  await photos('a.jpg');
  adobe.state.delays.listing = 100;
  await run({}, (line) => line.includes('Applying CSV') && stop());
  renameSync(at('a.jpg'), at('b.jpg'));
  updateFilePathInDb(at('a.jpg'), at('b.jpg'));
  expect((await run()).said).toContain('may still be arriving');
  expect(sorted('pending')).toEqual(['a.jpg']);
});

test('a photo that was renamed since is told by the name under which it waits at Adobe', async () => {
  await photos('a.jpg');
  await run({ dryRun: true });
  renameSync(at('a.jpg'), at('b.jpg'));
  updateFilePathInDb(at('a.jpg'), at('b.jpg'));
  expect((await run()).said).toContain('It waits unsubmitted on Adobe Stock as a.jpg');
  expect(adobe.entries().length).toBe(1);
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

test.each([
  ['', false],
  [', also while a human check is due', true],
])(
  'a copy that Adobe lists only after the Stop is asked about by its id as soon as a run has seen it%s',
  async (_, denied) => {
    await photos('a.jpg');
    adobe.state.delays.listing = 100;
    await run({}, (line) => line.includes('Applying CSV') && stop());
    const [copy] = adobe.entries();
    copy!.waits.listing = 0;
    adobe.state.plays.denied = denied;
    expect((await run()).said).toContain('already has an unsubmitted file with this name');

    copy!.place = 'review';
    adobe.state.plays.denied = false;
    vi.setSystemTime(Date.now() + HOUR_MS);
    expect((await run()).said).toContain('Adobe took 1 file in an earlier run: a.jpg');
    expect(adobe.entries().length).toBe(1);
    expectAgreement();
  },
);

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

  test.each([
    ['while the list is checked', 'false', "Checked Adobe's upload list"],
    ['before the website is given the files', 'true', 'opening upload panel'],
  ])('leaves no name behind for which the next run would wait: %s', async (_, byBrowser, moment) => {
    setSetting('adobeBrowserUpload', byBrowser);
    await photos('a.jpg');
    await run({}, (line) => line.includes(moment) && stop());
    setSetting('adobeBrowserUpload', 'false');
    expect(adobe.entries()).toEqual([]);
    expect((await run()).summary).toMatchObject({ submitted: 1, failed: 0 });
  });

  test('cuts the file in flight and removes its part', async () => {
    adobe.sftp.faults.store['a.jpg'] = ['hold'];
    const { said } = await stoppedWhen(() => adobe.sftp.seen('held').length);
    expect(said).toContain("a.jpg was cut off — its partial copy was deleted from Adobe's SFTP");
    expect(said).toMatch(/What was cut off can be sent again from \d\d:\d\d on$/m);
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
