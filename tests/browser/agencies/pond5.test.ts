import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { PipelineEvent } from '../../../common/jobs/pipeline';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import {
  batchGetUploadRecords,
  recordProvenUploads,
} from '../../../server/services/status-controller/upload-records';
import { getDb } from '../../../server/services/storage/database';
import { closeAllBrowsers } from '../../../server/submission/browser/chrome/process';
import { leavingNotes } from '../../../server/submission/pond5/run/in-transit';
import { eventsIn } from '../../event-frames';
import { at, call, library, makeFolder, post, runLibraryServer, write } from '../../server/running-library';
import type { Pond5StandIn } from '../../stand-ins/pond5';
import { page, redirect } from '../../stand-ins/portal-replies';
import { type Beside, startStandIns } from '../../stand-ins/starter';
import { lastOpenedPage } from '../helpers/hurried-page';
import { idleChromes, keepOneChrome } from '../helpers/kept-chrome';

/** A pause takes no time, and lets the test act between two steps of the run. */
const hooks = vi.hoisted(() => ({
  inPause: (_ms: number): unknown => undefined,
  user: 'idle' as 'idle' | 'away' | 'acts',
}));
vi.mock('../../../server/lib/waits', async (original) => {
  const { hurriedSleep, hurriedWaits, lastOpenedPage } = await import('../helpers/hurried-page');
  const waits = hurriedWaits(await original(), async (ms, signal) => {
    await hooks.inPause(ms);
    if (ms === INGEST_PAUSE_MS) passMinutes(3);
    return hurriedSleep(ms, signal);
  });
  const pollUntil: typeof waits.pollUntil = async (look, options) => {
    // The stand-in's pages are whole once they have loaded: a marker that is not there never comes.
    const isMarker = options.everyMs === 300;
    const user = options.timeoutMs === 300_000 ? hooks.user : 'idle';
    const isInVain = isMarker ? !(await look()) : user === 'away';
    if (isInVain) return { outcome: 'timeout' };
    return waits.pollUntil(async () => {
      vi.setSystemTime(Date.now() + options.everyMs);
      // Only while the run waits for them: a check that is passed before anybody saw it would not count.
      if (user === 'acts') {
        await lastOpenedPage()
          ?.evaluate(
            `{ const button = document.querySelector('#login, #solve'); button?.click(); button?.remove(); }`,
          )
          .catch(() => {});
        await hurriedSleep(0);
      }
      return look();
    }, options);
  };
  return { ...waits, pollUntil };
});
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runLibraryServer();

const PATIENT = { timeout: 60_000 };
const INGEST_PAUSE_MS = 15_000;
const PAGES = 'GET /index.php';
const ERROR_PAGE = page('<h1>Something went wrong</h1>', 500);
let beside: Beside<'pond5'>;
let pond5: Pond5StandIn;

beforeAll(async () => {
  beside = await startStandIns(['pond5']);
  pond5 = beside.standIns.pond5;
  vi.useFakeTimers({ toFake: ['Date'] });
});
afterAll(async () => {
  vi.useRealTimers();
  await beside.close();
});
beforeEach(async () => {
  getDb().exec("DELETE FROM settings WHERE key LIKE 'unfinished.in-transit:%'");
  pond5.reset();
  await beside.signIn();
  getDb().exec('DELETE FROM untracked_uploads');
  Object.assign(hooks, { inPause: () => {}, user: 'idle' });
});
afterEach(async () => {
  await stopAllRuns();
  await expect.poll(() => beside.chrome?.running().length, PATIENT).toBe(idleChromes());
  expect(readdirSync(tmpdir()).filter((name) => name.startsWith(`pond5-apply-${process.pid}-`))).toEqual([]);
});

const passMinutes = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000);
/** The uploader sends one file after the other, so all before that one are through. */
const hasStalled = () =>
  lastOpenedPage()?.evaluate(
    `window.uppyInstance?.getFiles().some((file) => file.name.startsWith('stall-') && file.progress.percentage === 50)`,
  );
const onceInIngest = (act: () => unknown) => {
  hooks.inPause = (ms) => {
    if (ms !== INGEST_PAUSE_MS) return;
    hooks.inPause = () => {};
    return act();
  };
};
const ask = (route: string, body = {}) => post(`/api/pond5/${route}`, body);
const start = (files: string[], more = {}) => ask('upload-apply', { folder: library, files, ...more });
const mark = (action: string, names: string[]) =>
  post('/api/untracked-uploads/files', { agency: 'pond5', action, files: names.map((name) => at(name)) });
const recorded = (names: string[]) =>
  names.filter((name) => batchGetUploadRecords(getDb(), [at(name)]).untracked.has(at(name)));

function described(names: string[], keywordCount = 21): string[] {
  const keywords = JSON.stringify(Array.from({ length: keywordCount }, (_, place) => `word${place}`));
  const insert = getDb().prepare(
    'INSERT INTO image_metadata (file_path, file_mtime, title, description, keywords) VALUES (?, 1, ?, ?, ?)',
  );
  for (const name of names) insert.run(write(at(name)), `Title of ${name}`, 'A pier', keywords);
  return names;
}

/** Reads the stream to its end, which is the run's. */
async function ended() {
  const text = await (await call('/api/pond5/events')).text();
  const events = eventsIn<PipelineEvent & Record<string, unknown>>(text);
  const last = events.find(({ stage }) => stage === 'completed' || stage === 'error');
  return {
    text,
    said: last?.message ?? last?.error,
    outcome: last?.outcome,
    summary: events.at(-1)?.summary,
  };
}

async function run(files: string[], more = {}) {
  expect(await start(files, more)).toEqual([202, { started: true }]);
  return ended();
}

describe('in one hidden Chrome', () => {
  keepOneChrome();

  it('uploads and applies whatever the files are called, and sends nothing a second time', async () => {
    const files = described(['a.jpg', "Ann's  pier 1.mp4"]);
    Object.assign(pond5.state.plays, { prefersGerman: true, lightbox: true });
    pond5.state.delays.hiddenReads = 2;
    write(at('bare.jpg'));
    expect(await run([...files, 'bare.jpg'], { contentTypeOverride: 'editorial' })).toMatchObject({
      said: 'Pond5 upload and apply complete: applied metadata to 2 clip(s).',
      outcome: undefined,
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

  it('leaves raw files out, and names them', async () => {
    const files = described(['a.jpg', 'b.NEF', 'c.dng']);
    const { said, outcome, summary } = await run(files);
    expect(said).toMatch(/applied metadata to 1 clip.* 2 raw file\(s\) skipped, .*: b.NEF, c.dng\.$/);
    expect([outcome, summary]).toEqual(['warning', expect.objectContaining({ uploaded: 1, skipped: 2 })]);
    expect((await run(['b.NEF'], { mode: 'upload-only' })).said).toMatch(/^Nothing was sent .*: b.NEF\.$/);
    expect([pond5.names(), recorded(files)]).toEqual([['a.jpg'], ['a.jpg']]);
  });

  it("does not put an earlier shoot's text on the clip of a later one", async () => {
    const files = described(['C0001.MP4', 'C0002.MP4']);
    recordProvenUploads('pond5', at('Earlier'), ['C0002.MP4']);
    passMinutes(1);
    recordProvenUploads('pond5', library, files);
    passMinutes(1);
    recordProvenUploads('pond5', at('Later'), ['C0001.MP4']);
    const clips = files.map((name) => pond5.add(name, { title: 'As it was' }));
    expect((await run(files, { mode: 'apply-only' })).said).toContain('1 skipped: name in use');
    expect(clips.map(({ title }) => title)).toEqual(['As it was', 'Title of C0002.MP4']);
  });

  it('knows the clips of renamed files from those of the files that have their names now', async () => {
    const files = described(['1.jpg', '2.jpg']);
    await run(files);
    await post('/api/files/rename', { filePath: at('1.jpg'), newName: 'pier.jpg' });
    await post('/api/files/rename', { filePath: at('2.jpg'), newName: '1.jpg' });
    described(['2.jpg']);
    expect((await run(files)).said).toContain('2 skipped: name in use');
    expect(files.map((name) => pond5.clip(name)?.title)).toEqual(['Title of 1.jpg', 'Title of 2.jpg']);
    expect(recorded(['pier.jpg', ...files])).toEqual(['pier.jpg', '1.jpg']);
  });

  it('fills the clip of a file whose folder was renamed outside, once it is marked, and sends it no more', async () => {
    const folder = makeFolder('Shoot');
    const files = ['a.jpg', 'b.jpg'];
    described(files.map((name) => `Shoot/${name}`));
    await run(files, { folder });
    renameSync(folder, at('Alps'));
    described(files.map((name) => `Alps/${name}`));
    const moved = { folder: at('Alps') };
    const { said, text } = await run(files, moved);
    expect(said).toContain('mark it as uploaded to Pond5, then use Apply CSV');
    expect(text).toContain('a.jpg: Pond5 lists a clip of this name. If it is the same file, mark it');
    passMinutes(1);
    await mark('mark', ['Alps/a.jpg']);
    expect((await run(files, { ...moved, mode: 'apply-only' })).said).toContain('applied metadata to 1 clip');
    expect(files.map((name) => pond5.clip(name)?.title)).toEqual([
      'Title of Alps/a.jpg',
      'Title of Shoot/b.jpg',
    ]);
    expect(pond5.names()).toEqual(files);
  });

  it('sends no second copy of a file whose folder was renamed outside after a stopped run', async () => {
    const folder = makeFolder('Stopped');
    described(['Stopped/a.jpg']);
    pond5.state.delays.hiddenReads = 3;
    onceInIngest(() => ask('stop'));
    await run(['a.jpg'], { folder });
    renameSync(folder, at('Moved'));
    described(['Moved/a.jpg']);
    const moved = { folder: at('Moved') };
    expect((await run(['a.jpg'], moved)).text).toContain('a.jpg: may have reached Pond5');
    pond5.state.delays.hiddenReads = 0;
    expect((await run(['a.jpg'], moved)).said).toContain('If it is the same file, mark it');
    passMinutes(1);
    await mark('mark', ['Moved/a.jpg']);
    expect((await run(['a.jpg'], { ...moved, mode: 'apply-only' })).said).toContain('metadata to 1 clip');
    expect(pond5.names()).toEqual(['a.jpg']);
  });

  it('sends what is marked as uploaded only once the mark is cleared, and still fills and submits its clip', async () => {
    const files = described(['gone.jpg', 'listed.jpg', 'new.jpg']);
    await mark('mark', ['gone.jpg', 'listed.jpg']);
    pond5.add('listed.jpg');
    const { said, summary } = await run(files, { mode: 'submit' });
    expect(said).toMatch(/selected 2, .* 1 file\(s\) marked as uploaded, .*: gone.jpg\. Submitted 2 clip/);
    expect([summary, pond5.state.submissions]).toMatchObject([
      { uploaded: 1, skipped: 2 },
      [['new.jpg', 'listed.jpg']],
    ]);
    expect(await run(['gone.jpg'])).toMatchObject({ outcome: 'warning', summary: { uploaded: 0 } });
    await mark('clear', ['gone.jpg']);
    expect((await run(['gone.jpg'])).summary).toMatchObject({ uploaded: 1 });
  });

  it('sends a renamed file again only when its clip is listed no more, and then knows the new one', async () => {
    await run(described(['My pier.jpg']));
    await post('/api/files/rename', { filePath: at('My pier.jpg'), newName: 'pier.jpg' });
    expect((await run(['pier.jpg'])).text).toContain('pier.jpg: an earlier upload began as My pier.jpg');
    expect(pond5.names()).toEqual(['My pier.jpg']);
    pond5.reset();
    await beside.signIn();
    await mark('clear', ['pier.jpg']);
    await run(['pier.jpg']);
    expect((await run(['pier.jpg'], { mode: 'apply-only' })).said).toContain('applied metadata to 1 clip');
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

  it.each([
    ['an error page', ERROR_PAGE],
    ['the home page', redirect('/')],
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

  it('does not send again what a stopped run has sent, though an earlier shoot had that name', async () => {
    const files = described(['C0001.MP4']);
    recordProvenUploads('pond5', at('Earlier'), files);
    pond5.state.delays.hiddenReads = 2;
    onceInIngest(() => ask('stop'));
    expect([(await run(files)).said, recorded(files)]).toEqual(['Pond5 run stopped.', []]);
    expect(await run(files)).toMatchObject({
      said: expect.stringContaining('applied metadata to 1 clip'),
      summary: { uploaded: 0, skipped: 1 },
    });
    expect([pond5.names(), recorded(files)]).toEqual([files, files]);
  });

  it('does not send again what the user has submitted there after a stop, until its mark is cleared', async () => {
    const files = described(['a.jpg', 'b.jpg']);
    pond5.state.delays.hiddenReads = 2;
    onceInIngest(() => ask('stop'));
    await run(files);
    for (const clip of pond5.state.clips) clip.place = 'review';
    await post('/api/files/rename', { filePath: at('b.jpg'), newName: 'c.jpg' });
    passMinutes(30 * 60);
    const again = async () => (await run(['a.jpg', 'c.jpg'])).summary;
    expect(await again()).toMatchObject({ uploaded: 0, skipped: 2 });
    await mark('clear', ['a.jpg']);
    expect(await again()).toMatchObject({ uploaded: 1, skipped: 1 });
  });

  it('does not send again what has left, after another file of its name has gone', async () => {
    const folder = makeFolder('Card 2');
    const [name = ''] = described(['a.jpg', 'Card 2/a.jpg']);
    leavingNotes(library)({ complete: [name], doubtful: [] });
    passMinutes(24 * 60);
    expect((await run([name], { folder })).said).toContain('applied metadata to 1 clip');
    for (const clip of pond5.state.clips) clip.place = 'review';
    expect((await run([name])).summary).toMatchObject({ uploaded: 0, skipped: 1 });
  });

  it('does not send again a file that may be on its way, nor one that was renamed there', async () => {
    const files = described(['a.jpg', 'b.jpg']);
    leavingNotes(library)({ complete: ['b.jpg'], doubtful: ['a.jpg'] });
    pond5.add('b.jpg');
    await post('/api/files/rename', { filePath: at('b.jpg'), newName: 'c.jpg' });
    const { text } = await run(['a.jpg', 'c.jpg'], { mode: 'upload-only' });
    expect(text).toMatch(/a.jpg: may have reached Pond5.*c.jpg: an earlier upload began as b.jpg/s);
    expect([pond5.names(), recorded([...files, 'c.jpg'])]).toEqual([['b.jpg'], ['c.jpg']]);
  });

  it('repeats an upload that broke off at its end only after the user was told to look', async () => {
    const files = described(['a.jpg']);
    leavingNotes(library)({ complete: [], doubtful: files });
    passMinutes(30 * 60);
    expect(await run(files)).toMatchObject({
      text: expect.stringContaining('a.jpg: may have reached Pond5'),
      summary: { uploaded: 0, failed: 1 },
    });
    expect((await run(files)).summary).toMatchObject({ uploaded: 1 });
  });

  it('applies later to a clip that came late, and sends a lost one again when its mark is cleared', async () => {
    const files = described(['late.jpg', 'lost-1.jpg']);
    recordProvenUploads('pond5', at('Earlier'), ['late.jpg']);
    pond5.state.delays.hiddenReads = 3;
    expect((await run(files)).said).toContain('2 still processing: Apply CSV later.');
    expect((await run(['late.jpg'], { mode: 'apply-only' })).said).toContain('applied metadata to 1 clip');
    const upload = async () => (await run(files, { mode: 'upload-only' })).summary;
    expect(await upload()).toMatchObject({ uploaded: 0, skipped: 2 });
    await mark('clear', ['lost-1.jpg']);
    expect(await upload()).toMatchObject({ uploaded: 1, skipped: 1 });
  });
});

it('lets the user sign in and pass two security checks in a step, but gives up at the third', async () => {
  pond5.endSession();
  hooks.user = 'acts';
  pond5.state.plays.bouncesHome = true;
  expect(await ask('login')).toEqual([200, { ok: true, via: 'manual' }]);
  pond5.state.plays.challenge = { at: 'apply-result', times: 3 };
  const { said } = await run(described(['a.jpg']));
  expect(said).toBe('Pond5 security check kept re-appearing — complete it on Pond5 and run again.');
  expect([pond5.requests('POST /challenge').length, pond5.names()]).toEqual([2, ['a.jpg']]);
});

it('says so when the user closes the window in the middle', async () => {
  pond5.state.delays.hiddenReads = 2;
  onceInIngest(() => lastOpenedPage()?.close());
  expect((await run(described(['a.jpg']), { headless: false })).said).toBe(
    'The Pond5 window was closed before the work was done.',
  );
});

it('stops in the middle of an upload, and of a page step, with true records', async () => {
  const files = described(['a.jpg', 'stall-1.jpg']);
  let looks = 0;
  hooks.inPause = async () => {
    if (!(await hasStalled()) || ++looks !== 2) return;
    expect(await start(files)).toEqual([409, { error: 'Pond5 run already active' }]);
    expect((await ask('login'))[0]).toBe(409);
    await ask('stop');
  };
  expect(await run(files, { mode: 'upload-only' })).toMatchObject({
    said: 'Pond5 run stopped.',
    summary: { uploaded: 1, failed: 0 },
  });
  expect(recorded(files)).toEqual(['a.jpg']);

  hooks.inPause = async (ms) => {
    if (ms !== 1000) return;
    await ask('stop');
    await expect.poll(() => beside.chrome?.running(), PATIENT).toEqual([]);
  };
  const { said, text } = await run(files);
  expect([said, text.includes('pipeline:error')]).toEqual(['Pond5 run stopped.', false]);
});

it('leaves the window open on its ticks, and refuses all else until it has gone', async () => {
  pond5.addMany(800);
  const { id } = pond5.addDescribed('ready.mp4');
  pond5.addDescribed('few.mp4', 20);
  await ask('select-ready');
  expect((await ended()).said).toMatch(
    /^Selected 1 ready clip\(s\), skipped 799 incomplete\. More pages follow/,
  );
  expect(await lastOpenedPage()?.$$eval('input:checked', (boxes) => boxes.map(({ value }) => value))).toEqual(
    [`${id}`],
  );
  for (const route of ['upload-apply', 'select-ready', 'login']) {
    expect(await ask(route)).toMatchObject([409, { code: 'reviewWindowOpen' }]);
  }
  await closeAllBrowsers();
  await expect.poll(async () => (await ask('upload-apply'))[0]).toBe(400);
});
