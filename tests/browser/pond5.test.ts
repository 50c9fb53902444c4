import { readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import type { Browser } from 'puppeteer-core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PipelineEvent } from '../../common/jobs/pipeline';
import { stopAllRuns } from '../../server/lib/run-slot';
import {
  batchGetUploadRecords,
  recordProvenUploads,
} from '../../server/services/status-controller/upload-records';
import { getDb } from '../../server/services/storage/database';
import { closeAllBrowsers } from '../../server/submission/browser/chrome/process';
import { at, call, library, post, runLibraryServer, write } from '../server/running-library';
import type { Pond5StandIn } from '../stand-ins/pond5';
import { withStandIns } from '../with-stand-ins';

/** Pauses are short, and the clock runs fast: that of the ingest wait is worth minutes. */
const hooks = vi.hoisted(() => ({ inPause: (_ms: number): unknown => undefined, browsers: [] as Browser[] }));
vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  const pollUntil: typeof waits.pollUntil = (look, options) =>
    waits.pollUntil(
      () => {
        vi.setSystemTime(Date.now() + options.everyMs);
        return look();
      },
      { ...options, everyMs: options.everyMs / 10 },
    );
  const sleep = async (ms: number, signal?: AbortSignal) => {
    await hooks.inPause(ms);
    vi.setSystemTime(Date.now() + ms * 12);
    return waits.sleep(Math.min(ms / 20, 100), signal);
  };
  return { ...waits, pollUntil, sleep };
});
vi.mock('../../server/lib/chrome', async (original) => {
  const chrome = await original<typeof import('../../server/lib/chrome')>();
  const launchChrome: typeof chrome.launchChrome = async (options) => {
    const browser = await chrome.launchChrome(options);
    hooks.browsers.push(browser);
    return browser;
  };
  return { ...chrome, launchChrome };
});

runLibraryServer();

const PATIENT = { timeout: 60_000 };
let pond5: Pond5StandIn;

beforeEach(async () => {
  const started = await withStandIns('pond5');
  pond5 = started.pond5;
  await started.signIn();
  getDb().exec('DELETE FROM untracked_uploads');
  hooks.inPause = () => {};
  vi.useFakeTimers({ toFake: ['Date'] });
});

afterEach(async () => {
  await stopAllRuns();
  vi.useRealTimers();
  await expect.poll(openBrowsers, PATIENT).toEqual([]);
  expect(readdirSync(tmpdir()).filter((name) => name.startsWith(`pond5-apply-${process.pid}-`))).toEqual([]);
});

const openBrowsers = () => hooks.browsers.filter(({ connected }) => connected);
const ask = (route: string, body = {}) => post(`/api/pond5/${route}`, body);
const start = (files: string[], more = {}) => ask('upload-apply', { folder: library, files, ...more });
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
  const events: (PipelineEvent & Record<string, unknown>)[] = [...text.matchAll(/^data: (.*)$/gm)].map(
    ([, json = '']) => JSON.parse(json),
  );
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

  expect((await run(files)).summary).toMatchObject({ uploaded: 0, skipped: 2 });
  expect(pond5.names()).toEqual(files);
});

it('tells of files that are refused, stall, are never listed, or whose name is taken', async () => {
  const files = described(['a.jpg', 'refuse-1.jpg', 'stall-1.jpg', 'lost-1.jpg', 'C0001.MP4']);
  const namesake = pond5.add('c0001.mp4', { title: 'Another shoot' });
  recordProvenUploads('pond5', at('Earlier'), ['C0001.MP4']);
  const { said, outcome } = await run(files);
  expect(said).toMatch(
    /^1 skipped: name in use .* Applied metadata to 1 clip.*5-minute.*re-upload: lost-1.jpg. 2 upload\(s\) failed: refuse-1.jpg, stall-1.jpg\. .*: C0001.MP4\.$/,
  );
  expect([outcome, recorded(files), namesake.title]).toEqual(['warning', ['a.jpg'], 'Another shoot']);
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

it('lets the user sign in, and pass a security check in the middle of a run', async () => {
  pond5.endSession();
  Object.assign(pond5.state.plays, { userActsAfterMs: 500, challenge: { at: 'apply-result' } });
  expect(await ask('login')).toEqual([200, { ok: true, via: 'manual' }]);
  const { said, text } = await run(described(['a.jpg']));
  expect(text).toContain('please complete it in the window');
  expect([said, pond5.names()]).toEqual([expect.stringContaining('applied metadata to 1 clip'), ['a.jpg']]);
});

it('ends with an error when the session is lost midway', async () => {
  pond5.state.plays.sessionEndsAfter = 2;
  expect((await run(described(['a.jpg']))).said).toContain('Pond5 session is no longer valid');
  expect([pond5.names(), recorded(['a.jpg'])]).toEqual([[], []]);
});

it('stops in the middle of an upload, and of a page step, with true records', async () => {
  const files = described(['a.jpg', 'stall-1.jpg']);
  let looks = 0;
  hooks.inPause = async () => {
    if (pond5.names().length === 0 || ++looks !== 4) return;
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
    await expect.poll(openBrowsers, PATIENT).toEqual([]);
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
  const [page] = (await openBrowsers()[0]?.pages()) ?? [];
  expect(await page?.$$eval('input:checked', (boxes) => boxes.map(({ value }) => value))).toEqual([`${id}`]);
  for (const route of ['upload-apply', 'select-ready', 'login']) {
    expect(await ask(route)).toMatchObject([409, { code: 'reviewWindowOpen' }]);
  }
  await closeAllBrowsers();
  await expect.poll(async () => (await ask('upload-apply'))[0]).toBe(400);
});
