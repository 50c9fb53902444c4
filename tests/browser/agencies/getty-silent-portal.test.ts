import { describe, expect, it, vi } from 'vitest';
import { once } from '../helpers/getty-pauses';
import {
  described,
  history,
  idsAtPortal,
  portal,
  run,
  runAgainstGetty,
  stop,
  stored,
  wasSubmitted,
} from '../helpers/getty-runs';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/getty-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runAgainstGetty();

describe('a portal that takes requests and never answers', () => {
  const page = 'GET /contribute/batches/*';
  const hang = () => {
    portal.faults[page] = { reply: 'hang' };
  };

  it('ends the run before Submit, and names the files and the reason', async () => {
    const files = await described(['a.jpg']);
    const { errors } = await run(files, {}, (line) => line.startsWith('Refreshing page') && hang());
    expect(errors).toEqual([expect.stringMatching(/ took the request and did not answer$/)]);
    expect([portal.state.submissions, history()]).toEqual([[], [['none', 0, files]]]);
  });

  it('does not hold up a stop after Submit, and the next run sees what went', async () => {
    let before = Infinity;
    once(wasSubmitted, () => {
      hang();
      before = portal.requests(page).length;
    });
    const files = await described(['a.jpg', 'b.jpg']);
    const running = run(files);
    await expect.poll(() => portal.requests(page).length > before, { timeout: 120_000 }).toBe(true);
    const start = performance.now();
    stop();
    expect((await running).errors).toEqual([]);
    expect(performance.now() - start).toBeLessThan(60_000);

    delete portal.faults[page];
    expect((await run(files)).summary).toMatchObject({ uploaded: 0, failed: 0, skipped: 2 });
    expect([stored(files), portal.state.submissions.length]).toEqual([idsAtPortal(files), 1]);
  });
});
