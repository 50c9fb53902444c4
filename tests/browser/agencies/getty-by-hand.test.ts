import { renameSync } from 'node:fs';
import { describe, expect, it, vi } from 'vitest';
import { takeForNew } from '../../../server/services/library/files/new-shots';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { getHistoryByAgency } from '../../../server/services/schedule/submission-history';
import { getDb } from '../../../server/services/storage/database';
import { setSetting } from '../../../server/services/storage/settings';
import { listUnfinished } from '../../../server/services/storage/unfinished-work';
import { batchUrl } from '../../../server/submission/getty/portal/urls';
import { check, verdicts } from '../../server/approval-client';
import { at } from '../../server/running-library';
import type { Contribution } from '../../stand-ins/getty/state';
import { redirect } from '../../stand-ins/portal-replies';
import { pauses } from '../helpers/getty-pauses';
import { described, history, portal, run, runAgainstGetty, stop, stored } from '../helpers/getty-runs';
import { lastOpenedPage } from '../helpers/hurried-page';
import { keepOneChrome } from '../helpers/kept-chrome';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/getty-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runAgainstGetty();

describe('what a run with Auto Submit off has left at the portal', () => {
  keepOneChrome();
  const SIX_WEEKS_MS = 42 * 86_400_000;
  const files = ['decided.jpg', 'deleted.jpg', 'left.jpg', 'old.jpg', 'submitted.jpg'];

  it.each([
    ['which has it on', false, () => {}],
    ['which has it off too', true, () => {}],
    ['after a stop of the first', false, stop],
  ])('is the user’s, also for the next run, %s', async (_, dryRun, end) => {
    await described(files);
    getDb().exec('UPDATE image_metadata SET may_be_new = 1');
    await run(files, { dryRun: true }, (line) => line.includes('Upload processing complete') && end());
    // As new ones they would lose what is noted of their copies.
    await takeForNew(files.map((name) => at(name)));
    const copies = portal.contributions().sort((one, other) => one.name.localeCompare(other.name));
    expect([copies.map(({ name }) => name), history(), portal.state.submissions]).toEqual([files, [], []]);
    for (const [at, place] of (['review', 'deleted', 'pending', 'pending', 'review'] as const).entries())
      copies[at]!.place = place;
    portal.approve('decided.jpg');
    vi.setSystemTime(Date.now() + SIX_WEEKS_MS);
    renameSync(at('old.jpg'), at('new.jpg'));
    updateFilePathInDb(at('old.jpg'), at('new.jpg'));
    const again = files.map((name) => name.replace('old', 'new'));

    const { summary } = await run(again, { dryRun });
    expect(summary).toMatchObject({ uploaded: 1, submitted: dryRun ? 0 : 1, skipped: 2, failed: 2 });
    const [decided, , , , submitted] = copies.map(({ masterId }) => `${masterId}`);
    const names = ['decided.jpg', 'left.jpg', 'new.jpg', 'submitted.jpg'];
    expect(stored(names)).toEqual([decided, undefined, undefined, submitted]);
    expect(history()).toEqual([
      ['none', 2, null],
      ['none', 0, ['left.jpg', 'new.jpg']],
      ...(dryRun ? [] : [['none', 1, null]]),
    ]);
    const reasons = getHistoryByAgency('getty').map(({ failure_reasons }) => failure_reasons);
    expect(reasons).toContainEqual(
      expect.stringMatching(/same-name-on-portal.*lies unsubmitted on Getty as old.jpg/),
    );

    for (const copy of portal.contributions('pending')) copy.place = 'review';
    await check('getty');
    expect(await verdicts('getty')).toMatchObject({ 'decided.jpg': 'approved' });
    expect((await run(again)).lines).toContain('All 5 files already submitted.');
    const there = portal.contributions().filter(({ place }) => place !== 'deleted');
    expect(there.map(({ name }) => name).sort()).toEqual(files);
    expect(listUnfinished('getty-submit')).toEqual([]);
  });

  it.each([
    ['while its own are processed', (file: Contribution) => file.loadsInFlight > 0, ['slow-a.jpg']],
    [
      'once, right before the submit',
      (_: Contribution, said: string, turns: number) => said.startsWith('Refreshing') && turns === 0,
      ['slow-a.jpg'],
    ],
    ['in every pause', () => true, []],
  ])('stays as it is when the user turns the window of the next run to it %s', async (_, isTime, sent) => {
    setSetting('gettyMaxWaitMin', '5');
    const theirs = await described(['left.jpg']);
    await run(theirs, { dryRun: true });
    const address = batchUrl(`${portal.state.batches[0]?.id}`);
    let said = '';
    let turns = 0;
    pauses.during = async () => {
      const own = portal.contributions().find(({ name, fields }) => name === 'slow-a.jpg' && fields.headline);
      if (!own || !isTime(own, said, turns)) return;
      turns++;
      await lastOpenedPage()?.goto(address);
    };
    await run(await described(['slow-a.jpg', 'refuse-b.jpg']), {}, (line) => {
      said = line;
    });
    expect([portal.names('pending'), portal.names('review')]).toEqual([theirs, sent]);
  });

  it('is never taken for what another batch holds, to which the user turns the window during a load', async () => {
    const other = portal.addBatch(['draft.jpg', 'left.jpg']);
    other.files[0]!.place = 'pending';
    const copies = await described(['left.jpg', 'submitted.jpg']);
    await run(copies, { dryRun: true });
    const submitted = portal.contributions().at(-1)!;
    submitted.place = 'review';
    const turn = { reply: redirect(`/contribute/batches/${other.id}`), times: 1 };
    portal.faults = { 'GET /contribute/batches/*': { ...turn, after: 1 }, 'POST /contribute/batches': turn };

    const { errors } = await run([...copies, ...(await described(['new.jpg']))]);
    expect(errors).toEqual([expect.stringMatching(/^The window was turned to batch/)]);
    expect(stored(copies)).toEqual([undefined, `${submitted.masterId}`]);
    expect(portal.names('pending')).toEqual(['draft.jpg', 'left.jpg']);
  });
});
