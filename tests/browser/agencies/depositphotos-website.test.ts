import { readFileSync, truncateSync } from 'node:fs';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { setSetting } from '../../../server/services/storage/settings';
import { at, makeFolder } from '../../server/running-library';
import { pauses } from '../helpers/depositphotos-pauses';
import {
  agency,
  ask,
  chrome,
  described,
  recorded,
  routeOf,
  run,
  runAgainstDepositphotos,
  useWebsite,
} from '../helpers/depositphotos-runs';
import { keepOneChrome } from '../helpers/kept-chrome';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/depositphotos-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
/** Only the upload of a single byte runs out of time while a test waits. */
vi.mock('../../../server/submission/depositphotos/portal/upload/rules', async (original) => ({
  ...(await original<object>()),
  portalUploadTimeoutMs: (size: number) => (size === 1 ? 200 : 120_000),
}));
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runAgainstDepositphotos();
beforeEach(useWebsite);

describe('in one hidden Chrome', () => {
  keepOneChrome();

  it('sends by FTP only what is not there after three minutes', async () => {
    agency.state.plays.uploadStatus = 500;
    const files = described('Zürich 1.jpg', 'mute-1.jpg', 'empty-2.jpg', 'clip.mkv');
    const begun = Date.now();
    const { last, summary, codes } = await run(files);
    expect(Date.now() - begun).toBeGreaterThanOrEqual(180_000);
    expect(codes).toContain('settling');
    expect(last.outcome).toBe('ok');
    expect(summary.ftpFallback.sort()).toEqual(['clip.mkv', 'empty-2.jpg']);
    expect(files.map(routeOf)).toEqual([['website'], ['website'], ['ftp'], ['ftp']]);
    expect(agency.item('Zürich 1.jpg')?.size).toBe(readFileSync(at('Zürich 1.jpg')).length);
    expect(recorded(files)).toEqual(files);
  });

  it('needs no FTP login, and says what one would be good for', async () => {
    setSetting('depositphotos_ftp_pass', ' ');
    const files = described('a.jpg', 'cut-1.jpg', 'hang-2.jpg');
    truncateSync(at('hang-2.jpg'), 1);
    const { summary, text } = await run(files);
    expect(summary).toMatchObject({ applied: ['a.jpg'], notSent: files.slice(1), ftpLoginNeeded: true });
    expect(text).toContain('did not answer) — run Upload and apply CSV again with fewer files');
    expect(text).toContain('could not be reached — no FTP login is saved');
    expect(recorded(files)).toEqual(['a.jpg']);
    expect(agency.ftp.journal).toEqual([]);

    // A post that failed may have made an item, which takes its time to show.
    const posts = () => agency.requests('POST /mod_upload*').length;
    const before = posts();
    expect((await run(['cut-1.jpg'])).text).toContain('failed a moment ago may still show in Unfinished');
    expect(posts()).toBe(before);
    vi.setSystemTime(Date.now() + 180_000);
    await run(['cut-1.jpg']);
    expect(posts()).toBe(before + 1);
  });

  it('sends nothing by FTP after a Stop in those three minutes', async () => {
    const files = described('a.jpg', 'mute-1.jpg', 'empty-2.jpg');
    pauses.during = (ms) => ms === 15_000 && ask('stop');
    const { summary, codes } = await run(files);
    expect(codes.at(-1)).toBe('settling');
    expect(summary).toMatchObject({
      stopped: true,
      gate: 'aborted',
      sent: ['a.jpg'],
      notSent: files.slice(1),
    });
    expect(recorded(files)).toEqual(['a.jpg']);
    expect([agency.ftp.seen('STOR'), agency.state.imports]).toEqual([[], []]);

    pauses.during = () => {};
    vi.setSystemTime(Date.now() + 180_000);
    expect((await run(['empty-2.jpg'])).summary).toMatchObject({
      alreadyInFtp: [],
      applied: ['empty-2.jpg'],
    });
  });

  it('fills what a run has sent that was stopped before it showed', async () => {
    makeFolder('Card 2');
    const files = described('a.jpg', 'b.jpg', 'Card 2/a.jpg').slice(0, 2);
    agency.state.delays.hiddenReads = 9;
    pauses.during = (ms) => ms === 15_000 && ask('stop');
    expect((await run(files)).summary).toMatchObject({ sent: files, gate: 'aborted' });
    pauses.during = () => {};
    for (const item of agency.state.items) item.hiddenReads = 0;

    const namesake = await run(['a.jpg'], { folder: at('Card 2') });
    expect(namesake.summary).toMatchObject({ alreadyOnDepositphotos: ['a.jpg'], applied: [] });
    expect((await run(files)).summary).toMatchObject({ alreadyInFtp: files, applied: files });
    expect([files.map(routeOf), recorded(files)]).toEqual([[['website'], ['website']], files]);
  });

  it('neither fills nor marks a namesake that came while its own file waited', async () => {
    const files = described('clip.mkv');
    agency.ftp.faults.reply = () => {
      if (!agency.item('clip.mkv')) agency.add('clip.mkv', { description: 'Another' });
      return undefined;
    };
    const { summary } = await run(files, { contentTypeOverride: 'editorial' });
    expect(summary).toMatchObject({ sent: [], alreadyOnDepositphotos: files });
    expect(agency.item('clip.mkv')?.editorial).toBe(false);
    expect([routeOf('clip.mkv'), recorded(files)]).toEqual([['elsewhere'], []]);
  });
});

it('goes by FTP when a repeated login is let pass, and opens no second window', async () => {
  const files = described('a.jpg');
  pauses.isUserAway = true;
  // The listing lies between the first read of Unfinished and that of the token.
  agency.ftp.faults.reply = () => void agency.endSession();
  const { last, summary } = await run(files);
  expect(summary).toMatchObject({ sent: files, gate: 'error', applied: [] });
  expect(last.outcome).toBe('failed');
  expect([routeOf('a.jpg'), recorded(files)]).toEqual([['ftp'], []]);
  expect(chrome?.modes()).toEqual(['headless', 'headless', 'visible']);
});
