import { renameSync } from 'node:fs';
import { describe, expect, it, vi } from 'vitest';
import { updateFilePathInDb } from '../../../server/services/library/records/rekey-file';
import { getHistoryByAgency } from '../../../server/services/schedule/submission-history';
import { listUnfinished } from '../../../server/services/storage/unfinished-work';
import { at } from '../../server/running-library';
import { pauses } from '../helpers/getty-pauses';
import { described, history, portal, run, runAgainstGetty, stop } from '../helpers/getty-runs';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/getty-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runAgainstGetty();

describe('what a stopped run has left at the portal', () => {
  const files = ['a.jpg', 'slow-b.jpg'];
  const submitByHand = (...names: string[]) => {
    for (const file of portal.contributions('pending'))
      if (names.includes(file.name)) Object.assign(file, { place: 'review', loadsInFlight: 0 });
  };
  const renameToC = () => {
    submitByHand('a.jpg');
    renameSync(at('a.jpg'), at('c.jpg'));
    updateFilePathInDb(at('a.jpg'), at('c.jpg'));
  };
  /** The next run is stopped as well, and leaves copies of its own. */
  const stopAgain = async () => {
    const first = portal.contributions();
    await run(files, {}, (line) => line.includes('finish processing') && stop());
    for (const file of first) Object.assign(file, { place: 'review', loadsInFlight: 0 });
  };

  it.each([
    ['lies there', () => {}, files, 0, files],
    ['is submitted in part', () => submitByHand('a.jpg'), files, 1, ['slow-b.jpg']],
    ['is submitted in part, and renamed here', renameToC, ['c.jpg', 'slow-b.jpg'], 1, ['slow-b.jpg']],
    ['is submitted after a second stop', stopAgain, files, 2, files],
    ['is deleted', () => portal.withdraw(portal.state.batches[0]!.id), files, 0, []],
  ])('%s: the next run sends only what did not go', async (_, act, again, skipped, left) => {
    await described(files);
    portal.state.delays.slowLoads = 1000;
    await run(files, {}, (line) => line.includes('finish processing') && stop());
    expect([history(), getHistoryByAgency('getty')[0]?.error]).toEqual([[['none', 0, files]], 'Aborted']);
    const [{ id: batchId } = { id: 0 }] = portal.state.batches;
    await act();
    portal.state.delays.slowLoads = 1;

    const { summary, lines } = await run(again);
    expect(summary).toMatchObject({ submitted: 2 - skipped, skipped, failed: 0 });
    expect(portal.names('review').sort()).toEqual(files);
    expect(portal.names('pending')).toEqual(left);
    const advice = `Batch ${batchId} on Getty still holds copies from a run that was stopped. This run sends these files again: delete the copies there, do not submit them.`;
    const isAdvised = left.length > 0 && skipped < 2;
    expect(lines.filter((line) => line === advice)).toHaveLength(isAdvised ? 1 : 0);
    expect(summary?.advice).toBe(isAdvised ? advice : undefined);
    // After the second stop it is that run's batch.
    const holder = portal.state.batches[skipped === 2 ? 1 : 0]?.id;
    const entries = getHistoryByAgency('getty').filter(({ error }) => error?.includes('still holds'));
    expect(entries.map(({ error, run_id }) => [error, run_id])).toEqual(
      left.length > 0
        ? [
            [
              `Batch ${holder} on Getty still holds copies of files that have gone with another batch: delete them there, do not submit them (${left.join(', ')}).`,
              null,
            ],
          ]
        : [],
    );
    expect(listUnfinished('getty-submit')).toEqual([]);
  });

  it('in the middle of its uploads does not go again either', async () => {
    const many = await described(['a.jpg', 'b.jpg', 'c.jpg']);
    portal.faults['POST /ui/v2/batches/*/upload'] = { reply: 'hang', after: 2 };
    const running = run(many);
    await expect.poll(() => portal.names('pending'), { timeout: 60_000 }).toEqual(['a.jpg', 'b.jpg']);
    // All that outlives a kill right now.
    expect(listUnfinished('getty-submit')).toHaveLength(1);
    stop();
    await running;
    submitByHand('a.jpg', 'b.jpg');
    portal.faults = {};
    expect((await run(many)).summary).toMatchObject({ submitted: 1, skipped: 2, failed: 0 });
    expect(portal.names('review').sort()).toEqual(many);
  });

  it('is submitted a moment ago, beside files of his own: the next run waits for the marks', async () => {
    const many = await described(['a.jpg', 'b.jpg', 'c.jpg']);
    await run(many, {}, (line) => line.includes('finish processing') && stop());
    const ours = portal.contributions();
    for (const file of ours) Object.assign(file, { place: 'review', isUnmarked: true });
    for (const [at, place] of (['review', 'review', 'pending'] as const).entries())
      portal.state.contributions.push({
        ...ours[0]!,
        id: at,
        name: `own${at}.jpg`,
        place,
        isUnmarked: false,
      });
    expect((await run(many)).summary).toMatchObject({ uploaded: 0, skipped: 3, failed: 0 });
  });

  it('is read no more often than the marks need where each load takes half a minute', async () => {
    const [name = ''] = await described(['a.jpg']);
    await run([name], {}, (line) => line.includes('finish processing') && stop());
    const page = `/contribute/batches/${portal.state.batches[0]?.id}`;
    const loads = () =>
      portal.requests('GET /contribute/batches/*').filter(({ path }) => path === page).length;
    const before = loads();
    pauses.during = () => loads() > before + 1 && vi.setSystemTime(Date.now() + 30_000);
    expect((await run([name])).summary).toMatchObject({ submitted: 1 });
    expect(loads() - before).toBe(3);
  });
});
