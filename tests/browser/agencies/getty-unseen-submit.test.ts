import { describe, expect, it, vi } from 'vitest';
import { GETTY_LANGUAGE_RESTORE_KEY } from '../../../common/settings-defaults';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { setSetting } from '../../../server/services/storage/settings';
import { listUnfinished } from '../../../server/services/storage/unfinished-work';
import { closeAllBrowsers } from '../../../server/submission/browser/chrome/process';
import { check } from '../../server/approval-client';
import { atSubmits } from '../helpers/at-submits';
import { once } from '../helpers/getty-pauses';
import {
  chrome,
  described,
  expectLanguageGivenBack,
  history,
  idsAtPortal,
  inReview,
  portal,
  run,
  runAgainstGetty,
  stop,
  stored,
  wasSubmitted,
} from '../helpers/getty-runs';
import { lastOpenedPage } from '../helpers/hurried-page';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/getty-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runAgainstGetty();

describe('a submit that was not seen to its end', () => {
  const quit = () => void Promise.all([stopAllRuns(), closeAllBrowsers()]);

  it('by a quit is stored by the next run that can read its batch, and never sent again', async () => {
    once(wasSubmitted, quit);
    const notes = atSubmits(portal.state, () => listUnfinished('getty-submit').length);
    const files = await described(['a.jpg', 'b.jpg']);
    await run(files);
    expect([notes, stored(files)]).toEqual([[1], [undefined, undefined]]);

    const batchId = portal.state.batches[0]!.id;
    const page = 'GET /contribute/batches/*';
    portal.state.plays.batchStatus[batchId] = 500;
    portal.faults[page] = { reply: 'drop' };
    expect((await run(files)).summary).toMatchObject({ uploaded: 0, failed: 2 });

    portal.state.plays.batchStatus = {};
    delete portal.faults[page];
    const ids = idsAtPortal(files);
    portal.approve('a.jpg');
    expect((await run(files)).summary).toMatchObject({ uploaded: 0, failed: 0, skipped: 2 });
    expect([stored(files), portal.state.submissions.length]).toEqual([ids, 1]);
    expect(history()).toEqual([
      ['none', 0, files],
      ['none', 0, files],
      ['none', 2, null],
    ]);
    expectLanguageGivenBack();
  });

  it('by a quit is stored by an approval check too, which gives the language back', async () => {
    once(wasSubmitted, quit);
    const files = await described(['a.jpg', 'b.jpg']);
    await run(files);
    // As a killed program leaves it.
    portal.state.preferences.locale = 'en';
    setSetting(GETTY_LANGUAGE_RESTORE_KEY, JSON.stringify({ locale: 'de-DE' }));
    chrome.reset();

    expect((await check('getty')).at(-1)?.type).toBe('check:done');
    expect([stored(files), history().at(-1), chrome.modes()]).toEqual([
      idsAtPortal(files),
      ['none', 2, null],
      [],
    ]);
    expectLanguageGivenBack();
  });

  it('by a broken line says so, and the next run sends only what did not go', async () => {
    const page = 'GET /contribute/batches/*';
    once(wasSubmitted, () => Object.assign(portal.faults, { [page]: { reply: 'drop' } }));
    const files = await described(['a.jpg', 'b.jpg']);
    expect((await run(files)).errors).toEqual([expect.stringMatching(/^The connection to Getty was lost/)]);

    delete portal.faults[page];
    inReview('b.jpg')!.place = 'pending';
    expect((await run(files)).summary).toMatchObject({ submitted: 1, failed: 0, skipped: 1 });
    expect([stored(files), portal.names('review')]).toEqual([idsAtPortal(files), files]);
  });

  const [both, wait, fetching] = [['a.jpg', 'b.jpg'], 'finish processing', 'Fetching contributions'];
  const closeWindow = () => lastOpenedPage()?.close();
  const cutLine = () => Object.assign(portal.faults, { 'GET /contribute/batches/*': { reply: 'drop' } });
  const quitAfterSubmit = () => once(wasSubmitted, quit);
  it.each([
    ['closes the window', false, both, wait, wait, closeWindow],
    ['closes it before the metadata is there', false, both, fetching, fetching, closeWindow],
    ['loses the line', true, both, wait, 'Verifying', cutLine],
    ['stops the hidden run after the upload', true, both, wait, wait, stop],
    ['quits when the rest has gone', false, ['a.jpg'], wait, wait, quitAfterSubmit],
    ['stops the run as it does so too', false, both, 'Clicking', 'Clicking', stop],
  ])(
    'by a user who submits by hand and %s is no reason to send again',
    async (_, headless, byHand, submitsAt, endsAt, end) => {
      const files = await described(both);
      await run(files, { headless }, (told) => {
        if (told.includes(submitsAt))
          for (const file of portal.contributions()) if (byHand.includes(file.name)) file.place = 'review';
        if (told.includes(endsAt)) return end();
      });
      expect(stored(files)).toEqual([undefined, undefined]);
      portal.faults = {};
      expect((await run(files)).summary).toMatchObject({ uploaded: 0, failed: 0, skipped: 2 });
      expect([stored(files), portal.names('review')]).toEqual([idsAtPortal(files), files]);
    },
  );
});
