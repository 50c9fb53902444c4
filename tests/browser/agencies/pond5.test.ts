import { existsSync, readdirSync, rmSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { recordProvenUploads } from '../../../server/services/status-controller/upload-records';
import { getDb } from '../../../server/services/storage/database';
import { at, library, makeFolder, post, write } from '../../server/running-library';
import { applyPage } from '../../stand-ins/pond5/apply-csv';
import type { PortalVisit } from '../../stand-ins/portal';
import { page } from '../../stand-ins/portal-replies';
import { lastOpenedPage } from '../helpers/hurried-page';
import { keepOneChrome } from '../helpers/kept-chrome';
import { hooks, onceInIngest, passMinutes } from '../helpers/pond5-pauses';
import { ask, described, hasStalled, pond5, recorded, run, runAgainstPond5 } from '../helpers/pond5-runs';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/pond5-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runAgainstPond5();
keepOneChrome();

const PAGES = 'GET /index.php';
const ERROR_PAGE = page('<h1>Something went wrong</h1>', 500);

it('uploads and applies whatever the files are called, and sends nothing a second time', async () => {
  const files = described(['a.jpg', "Ann's  pier 1.mp4"]);
  Object.assign(pond5.state.plays, { prefersGerman: true, lightbox: true });
  pond5.state.delays.hiddenReads = 2;
  write(at('bare.jpg'));
  expect(await run([...files, 'bare.jpg'], { contentTypeOverride: 'editorial' })).toMatchObject({
    text: expect.stringContaining('Uploaded 2 of 2 file(s) to Pond5…'),
    said: expect.stringMatching(/^1 skipped: no metadata\. .* applied metadata to 2 clip.*: bare\.jpg\.$/),
    outcome: 'warning',
    summary: { totalFiles: 3, uploaded: 2, skipped: 1 },
  });
  expect(pond5.clip('a.jpg')?.row).toMatchObject({ title: 'Title of a.jpg', editorial: '1' });
  expect(recorded([...files, 'bare.jpg'])).toEqual(files);
  expect(readdirSync(library).join()).toMatch(/_pond5_\d{8}_\d{6}\.csv/);

  const { summary, text } = await run(files);
  expect(summary).toMatchObject({ uploaded: 0, skipped: 2 });
  expect(text).toContain('To send a new version');
  expect(pond5.names()).toEqual(files);
});

it('applies the texts that the files have after their upload, wherever they lie by then', async () => {
  const folder = makeFolder('Shoot');
  const files = ['a.jpg', 'b.jpg'];
  described(files.map((name) => `Shoot/${name}`));
  pond5.state.delays.hiddenReads = 2;
  onceInIngest(async () => {
    expect((await post('/api/folders/rename', { source: folder, name: 'Alps' }))[0]).toBe(200);
    await post('/api/files/rename', { filePath: at('Alps/a.jpg'), newName: 'pier.jpg' });
    getDb()
      .prepare("UPDATE image_metadata SET title = 'Corrected' WHERE file_path = ?")
      .run(at('Alps/pier.jpg'));
    getDb().prepare('DELETE FROM image_metadata WHERE file_path = ?').run(at('Alps/b.jpg'));
  });
  expect((await run(files, { folder })).said).toContain('applied metadata to 2 clip');
  expect(files.map((name) => pond5.clip(name)?.row?.title)).toEqual(['Corrected', 'Title of Shoot/b.jpg']);
  expect(readdirSync(at('Alps')).join()).toMatch(/Alps_pond5_\d{8}_\d{6}\.csv/);
  expect(existsSync(folder)).toBe(false);
});

it('tells of files that are refused, stall, are never listed, or whose name is taken', async () => {
  const files = described(['a.jpg', 'refuse-1.jpg', 'lost-1.jpg', 'stall-1.jpg', 'C0001.MP4']);
  pond5.state.plays.uploadButton = 'class-only';
  hooks.inPause = async () => (await hasStalled()) && passMinutes(15);
  const namesake = pond5.add('c0001.mp4', { title: 'Another shoot' });
  recordProvenUploads('pond5', at('Earlier'), ['C0001.MP4']);
  const { said, outcome } = await run(files);
  expect(said).toMatch(
    /^1 skipped: name in use .* Applied metadata to 1 clip.*5-minute.*re-upload: lost-1.jpg. 2 upload\(s\) failed: refuse-1.jpg, stall-1.jpg\. .*: C0001.MP4\. If it is the same file, mark/,
  );
  expect([outcome, recorded(files), namesake.title]).toEqual(['warning', ['a.jpg'], 'Another shoot']);
});

it('ends with the session when the page moves on during the upload', async () => {
  const files = described(['a.jpg', 'stall-1.jpg']);
  hooks.inPause = async () => {
    if (!(await hasStalled())) return;
    pond5.endSession();
    await lastOpenedPage()?.reload();
  };
  expect((await run(files)).said).toContain('session is no longer valid');
  expect(pond5.names()).toEqual(['a.jpg']);
});

it('goes on with an upload when a look at it fails', async () => {
  const FAIL_ONCE = `{
    const { uppyInstance: uppy } = window;
    const { getFiles } = uppy ?? {};
    if (getFiles?.().length) {
      uppy.getFiles = () => {
        uppy.getFiles = getFiles;
        throw new Error('Busy');
      };
    }
    Boolean(getFiles?.().length);
  }`;
  let hasFailed = false;
  hooks.inPause = async () => {
    hasFailed ||= (await lastOpenedPage()?.evaluate(FAIL_ONCE)) === true;
  };
  const { summary } = await run(described(['a.jpg', 'b.jpg']));
  expect([hasFailed, summary]).toMatchObject([true, { uploaded: 2, failed: 0 }]);
});

it('leaves raw files out, and names them', async () => {
  const files = described(['a.jpg', 'b.NEF', 'c.dng']);
  const { said, outcome, summary } = await run(files);
  expect(said).toMatch(/applied metadata to 1 clip.* 2 raw file\(s\) skipped, .*: b.NEF, c.dng\.$/);
  expect([outcome, summary]).toEqual(['warning', expect.objectContaining({ uploaded: 1, skipped: 2 })]);
  expect((await run(['b.NEF'], { mode: 'upload-only' })).said).toMatch(/^Nothing was sent .*: b.NEF\.$/);
  expect([pond5.names(), recorded(files)]).toEqual([['a.jpg'], ['a.jpg']]);
});

it.each([
  ['has no metadata', () => write(at('a.jpg')), '1 skipped: no metadata to apply'],
  ['is gone', () => rmSync(at(described(['a.jpg']).join())), '1 upload(s) failed: a.jpg'],
])('warns when its only file %s', async (_, prepare, text) => {
  prepare();
  const { said, outcome, text: all } = await run(['a.jpg']);
  expect([said, outcome, pond5.names()]).toEqual([expect.stringContaining(text), 'warning', []]);
  expect(all).not.toContain('"stage":"uploading"');
});

it('applies only to what is listed, and says when that had no effect', async () => {
  pond5.add('A.JPG');
  pond5.state.plays.applyWithoutEffect = true;
  expect((await run(described(['a.jpg', 'b.jpg']), { mode: 'apply-only' })).said).toBe(
    '1 not applied: try Apply CSV later. Pond5 updated 0 of 1 clip(s). 1 file(s) not found on Pond5 (upload them first): b.jpg.',
  );
  expect(pond5.names()).toEqual(['A.JPG']);
});

it('submits its own complete clips, and counts only those whose tick has lasted', async () => {
  pond5.addDescribed('old.jpg');
  pond5.addMany(800);
  pond5.addDescribed('stranger.jpg');
  const files = [...described(['a.jpg', 'locked-1.jpg']), ...described(['few.jpg'], 20)];
  expect((await run(files, { mode: 'submit' })).said).toBe(
    'Pond5 submit complete: selected 1, skipped 2 incomplete. Submitted 1 clip(s) to the Pond5 curator.',
  );
  const spanning = await run(described(['b.jpg', 'old.jpg']), { mode: 'submit' });
  expect(spanning.text).toContain('span 2 listing pages');
  expect(spanning.said).toMatch(/selected 2, .* Submitted 1 clip/);
  expect(pond5.state.submissions).toEqual([['a.jpg'], ['old.jpg']]);
});

it('waits for its line while Pond5 processes', async () => {
  onceInIngest(async () => {
    const page = lastOpenedPage();
    page?.once('requestfailed', () => page.setOfflineMode(false));
    await page?.setOfflineMode(true);
  });
  pond5.state.delays.hiddenReads = 2;
  const { text, said } = await run(described(['a.jpg']));
  expect(text).toContain('There is no internet connection');
  expect(said).toContain('applied metadata to 1 clip');
});

it.each([
  ['a lost session', { sessionEndsAfter: 2 }, 'Pond5 session is no longer valid'],
  ['a bounce to the home page', { sessionEndsAfter: 2, bouncesHome: true }, 'session is no longer valid'],
  ['no upload button', { uploadButton: 'missing' }, '"Upload New File" button not found'],
])('ends with an error, and nothing sent, on %s', async (_, plays, text) => {
  Object.assign(pond5.state.plays, plays);
  expect((await run(described(['a.jpg']))).said).toContain(text);
  expect([pond5.names(), recorded(['a.jpg'])]).toEqual([[], []]);
});

it.each([
  ['the first listing', 1, 'Pond5 did not show My Uploads', []],
  ['the wait for the clip', 3, 'applied metadata to 1 clip', ['a.jpg']],
  ['the Apply CSV form', 4, 'Pond5 did not show its Apply CSV form', ['a.jpg']],
])('meets an error page at %s', async (_, after, text, arrived) => {
  pond5.faults[PAGES] = { reply: ERROR_PAGE, after, times: 1 };
  expect((await run(described(['a.jpg']))).said).toContain(text);
  expect([pond5.names(), recorded(['a.jpg'])]).toEqual([arrived, arrived]);
});

it('sends no texts by a form that would fill clips on sale', async () => {
  const form = applyPage({ query: {} } as PortalVisit, pond5.state);
  const reply = { ...form, body: String(form.body).replace('value="21"', 'value="22"') };
  pond5.faults[PAGES] = { reply, after: 4, times: 1 };
  expect((await run(described(['a.jpg']))).said).toContain('want "21: ');
  expect([pond5.names(), pond5.state.applies]).toEqual([['a.jpg'], []]);
});

it.each([
  ['an error page', ERROR_PAGE],
  ['a sign-in', page('<input type="password">')],
])('does not call it submitted when Execute leads to %s', async (_, reply) => {
  pond5.add('a.jpg');
  pond5.faults['POST /actions'] = { reply };
  expect((await run(described(['a.jpg']), { mode: 'submit' })).said).toContain('submit did not complete');
});

it('gives up on a sign-in that the user never makes', async () => {
  pond5.endSession();
  hooks.user = 'away';
  expect(await ask('login')).toEqual([502, { error: 'Pond5 manual login was not completed.' }]);
});
