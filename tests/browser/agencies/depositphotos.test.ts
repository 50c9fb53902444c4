import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, truncateSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { AGENCIES } from '../../../common/agencies/agencies';
import type { DepositphotosCompletedEvent } from '../../../common/agencies/deliveries/depositphotos';
import type { PipelineEvent } from '../../../common/jobs/pipeline';
import { readDebugLog } from '../../../server/lib/logger/debug-log';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { batchGetUploadRecords } from '../../../server/services/status-controller/upload-records';
import { getDb } from '../../../server/services/storage/database';
import { setSetting } from '../../../server/services/storage/settings';
import { isProfileLockHeld } from '../../../server/submission/browser/profile-lock';
import { PROFILE_DIRS } from '../../../server/submission/browser/profiles';
import { noteLeaving } from '../../../server/submission/depositphotos/in-transit';
import { eventsIn } from '../../event-frames';
import { at, call, library, makeFolder, post, runLibraryServer, write } from '../../server/running-library';
import type { DepositphotosStandIn } from '../../stand-ins/depositphotos';
import { page } from '../../stand-ins/portal-replies';
import { withStandIns } from '../../with-stand-ins';

/** A pause takes no time: it moves the clock, and lets the test act between two steps of the run. */
const pauses = vi.hoisted(() => ({ during: (_ms: number): unknown => undefined, isUserAway: false }));
vi.mock('../../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../../server/lib/waits')>();
  const pollUntil: typeof waits.pollUntil = async (look, options) =>
    pauses.isUserAway && options.timeoutMs === 5 * 60_000
      ? { outcome: 'timeout' }
      : waits.pollUntil(look, { ...options, everyMs: Math.min(options.everyMs, 200) });
  async function sleep(ms: number) {
    await pauses.during(ms);
    vi.setSystemTime(Date.now() + ms);
  }
  return { ...waits, pollUntil, sleep };
});

/** Only the upload of a single byte runs out of time while a test waits. */
vi.mock('../../../server/submission/depositphotos/portal/upload/rules', async (original) => ({
  ...(await original<object>()),
  portalUploadTimeoutMs: (size: number) => (size === 1 ? 200 : 120_000),
}));

vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);

runLibraryServer();

const PATIENT = { timeout: 90_000 };
const PROFILE = PROFILE_DIRS.depositphotos;
let agency: DepositphotosStandIn;
let chrome: Awaited<ReturnType<typeof withStandIns>>['chrome'];

beforeEach(async () => {
  getDb().exec("DELETE FROM settings WHERE key LIKE 'unfinished.in-transit:%'");
  const standIns = await withStandIns('depositphotos');
  ({ depositphotos: agency, chrome } = standIns);
  await standIns.signIn();
  pauses.during = () => {};
  pauses.isUserAway = false;
  setSetting('depositphotosPortalUpload', 'false');
  setSetting('depositphotosMaxFtpUpload', '20');
  vi.useFakeTimers({ toFake: ['Date'] });
});

afterEach(async () => {
  agency.ftp.release();
  await stopAllRuns();
  vi.useRealTimers();
  await expect.poll(() => isProfileLockHeld(PROFILE), PATIENT).toBe(false);
  await expect.poll(() => chrome?.running(), PATIENT).toEqual([]);
});

const ask = (route: string, body = {}) => post(`/api/depositphotos/${route}`, body);
const start = (files: string[], more = {}) =>
  ask('upload-apply', { folder: library, files, mode: 'upload-apply', ...more });
const APPLY = { mode: 'apply-only' };
const useWebsite = () => setSetting('depositphotosPortalUpload', 'true');
const recorded = (names: string[]) =>
  names.filter((name) => batchGetUploadRecords(getDb(), [at(name)]).untracked.has(at(name)));
const routeOf = (name: string) =>
  agency.state.items.filter((item) => item.name === name).map(({ via }) => via);
const textOf = (name: string) => ({ description: `Cafe of ${name}`, keywords: ['alps', 'snow'] });

function described(...names: string[]): string[] {
  const insert = getDb().prepare(
    'INSERT INTO image_metadata (file_path, file_mtime, description, keywords) VALUES (?, 1, ?, ?)',
  );
  for (const name of names) insert.run(write(at(name)), `Café of ${name}`, '["alps","snow"]');
  return names;
}

/** Reads the stream to its end, which is the run's. */
async function ended() {
  const text = await (await call('/api/depositphotos/events')).text();
  const events = eventsIn<PipelineEvent & { code?: string }>(text);
  const last = events.at(-1) as DepositphotosCompletedEvent;
  return { text, events, codes: events.flatMap(({ code }) => code ?? []), last, summary: last.depositphotos };
}

async function run(files: string[], more = {}) {
  expect(await start(files, more)).toEqual([202, { started: true }]);
  return ended();
}

describe('by FTP', () => {
  it('sends, applies and reads back, and sends nothing a second time', async () => {
    const files = described('a.jpg', 'b, c.JPEG', 'clip..final.mp4');
    agency.addMany(161);
    agency.state.delays.listings = 2;
    const { last, summary, events, codes } = await run(files, { contentTypeOverride: 'editorial' });
    expect(last).toMatchObject({
      outcome: 'ok',
      message: expect.stringMatching(/^3 files sent · metadata applied/),
    });
    expect(events[0]).toMatchObject({ code: 'checkingLogin', params: {} });
    expect([...new Set(codes)].join(' ')).toBe(
      'checkingLogin checkingPortal preparing uploading waiting building applying verifying',
    );
    for (const name of files) expect(agency.item(name)).toMatchObject({ ...textOf(name), editorial: true });
    expect(recorded(files)).toEqual(files);
    expect(agency.state.imports).toMatchObject([
      { text: readFileSync(summary.csv?.localPath ?? '', 'utf8') },
    ]);
    expect(agency.state.wizard.step).toBe(1);

    expect((await run(files)).summary).toMatchObject({ alreadyOnDepositphotos: files, sent: [] });
    await post('/api/files/rename', { filePath: at('a.jpg'), newName: 'pier.jpg' });
    expect((await run(['pier.jpg'])).summary).toMatchObject({ notSent: ['pier.jpg'], sent: [] });
    expect(agency.ftp.seen('STOR')).toHaveLength(3);
  });

  it('applies the texts that the files have after their upload, and the first where there are none', async () => {
    const files = described('a.jpg', 'b.jpg');
    agency.state.delays.listings = 2;
    pauses.during = () => {
      if (agency.ftp.seen('STOR').length < 2) return;
      getDb().exec(
        `UPDATE image_metadata SET description = CASE WHEN file_path LIKE '%a.jpg' THEN 'Corrected' ELSE '' END`,
      );
    };
    await run(files);
    expect(files.map((name) => agency.item(name)?.description)).toEqual(['Corrected', 'Cafe of b.jpg']);
  });

  it('sets Editorial on what it has sent, though the text that came inside the file differs', async () => {
    const files = described('a.jpg', 'stuck.jpg');
    agency.state.delays.hiddenReads = 2;
    agency.state.plays.keepsEditorial = ['stuck.jpg'];
    pauses.during = () => {
      for (const item of agency.state.items) item.description = `Café of ${item.name}`;
    };
    const { last, summary } = await run(files, { contentTypeOverride: 'editorial' });
    expect(summary).toMatchObject({
      alreadyDifferent: files,
      alreadyMatching: [],
      flagsNotSet: ['stuck.jpg'],
    });
    expect(agency.item('a.jpg')).toMatchObject({ description: 'Café of a.jpg', editorial: true });
    expect(last.message).not.toContain('If it is the same photo');
  });

  it('sends a submitted file again only when its mark was cleared', async () => {
    const files = described('a.jpg', 'new.jpg');
    await run(['a.jpg']);
    agency.state.items = [];
    expect((await run(files)).summary).toMatchObject({ sent: ['new.jpg'], markedUploaded: ['a.jpg'] });
    const mark = { agency: 'depositphotos', action: 'clear', files: [at('a.jpg')] };
    await post('/api/untracked-uploads/files', mark);
    expect((await run(['a.jpg'])).summary).toMatchObject({ sent: ['a.jpg'], applied: ['a.jpg'] });
  });

  it('tells the fate of each file, and sends a dropped one again through the website', async () => {
    const files = described(
      'drop-1.jpg',
      'cut-2.jpg',
      'held.jpg',
      'waiting.jpg',
      'half.jpg',
      'namesake.jpg',
      'gone.jpg',
      'x.png',
    );
    agency.add('held.jpg');
    noteLeaving(at('Earlier'), 'namesake.jpg');
    agency.leaveInFtp('waiting.jpg', readFileSync(at('waiting.jpg')));
    write(join(agency.ftp.root, 'half.jpg'), 'h');
    rmSync(at('gone.jpg'));
    write(at('bare.jpg'));
    const { last, summary, text } = await run([...files, 'bare.jpg']);
    expect(last.outcome).toBe('warning');
    expect(summary).toMatchObject({
      ...{ dropped: [], droppedResent: ['drop-1.jpg'], interrupted: ['cut-2.jpg'], notSent: ['gone.jpg'] },
      alreadyOnDepositphotos: ['held.jpg', 'namesake.jpg'],
      ...{ alreadyInFtp: ['waiting.jpg'], partialInFtp: ['half.jpg'] },
      ...{ unsupported: ['x.png'], noDescription: ['bare.jpg'], applied: ['drop-1.jpg', 'waiting.jpg'] },
    });
    expect(routeOf('drop-1.jpg')).toEqual(['website']);
    expect(recorded([...files, 'bare.jpg'])).toEqual(['drop-1.jpg', 'waiting.jpg', 'bare.jpg']);
    expect(agency.item('held.jpg')?.description).toBe('');
    expect(existsSync(join(agency.ftp.root, 'half.jpg'))).toBe(true);
    expect(text + JSON.stringify(await readDebugLog())).not.toContain(agency.state.token);
  });

  it('sends by FTP again a dropped file that the website has refused too', async () => {
    const files = described('drop-1.jpg');
    agency.faults['POST /mod_upload_item.php'] = { reply: page('') };
    expect((await run(files)).summary).toMatchObject({ dropped: files });
    expect((await run(files)).summary).toMatchObject({ sent: files, alreadyInFtp: [] });
  });

  it('works without the upload host, which only the website method misses', async () => {
    delete process.env.CVO_DEPOSITPHOTOS_UPLOAD_HOST;
    const files = described('a.jpg', 'drop-1.jpg');
    expect((await run(files)).summary).toMatchObject({ applied: ['a.jpg'], dropped: ['drop-1.jpg'] });
    useWebsite();
    expect(await start(files)).toMatchObject([400, { error: expect.stringContaining('UPLOAD_HOST') }]);
  });

  it('lets the file in flight finish on Stop, and the next run takes it up', async () => {
    setSetting('depositphotosMaxFtpUpload', '1');
    const files = described('a.jpg', 'b.jpg');
    agency.ftp.faults.store['a.jpg'] = ['hold'];
    await start(files);
    await expect.poll(() => agency.ftp.seen('held'), PATIENT).toHaveLength(1);
    expect(await ask('login')).toMatchObject([409, { code: 'busy' }]);
    await ask('stop');
    agency.ftp.release();
    const { summary, events } = await ended();
    expect(summary).toMatchObject({ stopped: true, sent: ['a.jpg'], notSent: ['b.jpg'], applied: [] });
    expect(events).toContainEqual(expect.objectContaining({ code: 'stopping', params: { count: 1 } }));
    expect(recorded(files)).toEqual([]);

    // It has left the FTP root, and Unfinished does not show it yet.
    agency.state.delays = { ...agency.state.delays, listings: 0, hiddenReads: 2 };
    expect((await run(files)).summary).toMatchObject({
      alreadyInFtp: ['a.jpg'],
      sent: ['b.jpg'],
      applied: files,
    });
  });

  it.each([
    [10, 'pending'],
    [30 * 60, 'markedUploaded'],
  ])(
    'does not send again what the user has submitted there %i minutes after a stop',
    async (minutes, list) => {
      const files = described('a.jpg', 'b.jpg');
      agency.state.delays = { ...agency.state.delays, listings: 0, hiddenReads: 3 };
      pauses.during = (ms) => ms === 15_000 && ask('stop');
      expect((await run(files)).summary.sent.sort()).toEqual(files);
      pauses.during = () => {};
      agency.state.items = [];
      vi.setSystemTime(Date.now() + minutes * 60_000);
      expect((await run(files)).summary).toMatchObject({ [list]: files, sent: [], droppedResent: [] });
      expect(agency.names()).toEqual([]);
    },
  );

  it('waits for a file that still lies in the FTP folder hours after a run has sent it', async () => {
    const files = described('a.jpg');
    noteLeaving(library, 'a.jpg', true);
    agency.leaveInFtp('a.jpg', readFileSync(at('a.jpg')));
    vi.setSystemTime(Date.now() + 3 * 3_600_000);
    expect((await run(files)).summary).toMatchObject({ alreadyInFtp: files, applied: files });
  });

  it('does not send again what has left, after another file of its name has gone', async () => {
    makeFolder('Card 2');
    const files = described('a.jpg', 'Card 2/a.jpg').slice(0, 1);
    noteLeaving(library, 'a.jpg', true);
    vi.setSystemTime(Date.now() + 24 * 3_600_000);
    expect((await run(files, { folder: at('Card 2') })).summary).toMatchObject({ sent: files });
    agency.state.items = [];
    expect((await run(files)).summary).toMatchObject({ markedUploaded: files, sent: [] });
  });

  it('sends everything over the connections that are accepted', async () => {
    const files = described('a.jpg', 'b.jpg', 'c.jpg', 'd.jpg');
    // The first login is that of the listing.
    const isRefused = () => [2, 3].includes(agency.ftp.seen('USER').length);
    agency.ftp.faults.reply = (verb) => (verb === 'USER' && isRefused() ? '421 Too many' : undefined);
    const { last, summary } = await run(files);
    expect(summary).toMatchObject({ applied: files, connectionsRefused: { requested: 4, accepted: 2 } });
    expect(last.outcome).toBe('ok');
    expect(agency.ftp.seen('STOR')).toHaveLength(4);
  });

  it.each([
    ['an upload', {}, ['a.jpg']],
    ['Apply CSV', APPLY, []],
  ])('stops %s while the FTP server is silent', async (_, more, notSent) => {
    const silent = createServer();
    await once(silent.listen(0, '127.0.0.1'), 'listening');
    const { port } = silent.address() as AddressInfo;
    const rules = process.env.CVO_SMOKE_HOST_RESOLVER_RULES;
    process.env.CVO_SMOKE_HOST_RESOLVER_RULES = `MAP ${AGENCIES.depositphotos.transferHost} 127.0.0.1:${port}, ${rules}`;
    const connected = once(silent, 'connection');
    await start(described('a.jpg'), more);
    const [socket] = await connected;
    await ask('stop');
    const { summary } = await ended();
    socket.destroy();
    silent.close();
    expect(summary).toMatchObject({ stopped: true, sent: [], notSent });
  });

  it.each([
    ['ftpLoginRefused', 'uploading', {}, () => Object.assign(agency.ftp.faults, { refuseLogin: true })],
    ['ftpTooManyConnections', 'error', APPLY, () => Object.assign(agency.ftp.faults, { maxSessions: 0 })],
    ['portalChanging', 'error', {}, () => Object.assign(agency.state.plays, { changingTotals: 9 })],
  ])('ends with %s before anything is sent', async (code, stage, more, play) => {
    play();
    expect((await run(described('a.jpg'), more)).last).toMatchObject({ type: 'pipeline:error', code, stage });
    expect(agency.ftp.seen('STOR')).toEqual([]);
  });
});

describe('through the website', () => {
  beforeEach(useWebsite);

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
});

describe('Apply CSV', () => {
  it('sets Editorial only where the text is ours, and overwrites nothing', async () => {
    const files = described('new.jpg', 'ours.jpg', 'stuck.jpg', 'other.jpg', 'twice.jpg', 'absent.jpg');
    agency.add('new.jpg', { keywords: ['own'] });
    for (const name of ['ours.jpg', 'stuck.jpg']) agency.add(name, { ...textOf(name), editorial: true });
    agency.add('other.jpg', { description: 'A rally in Berlin', editorial: true });
    for (const _ of [1, 2]) agency.add('twice.jpg');
    agency.state.plays.keepsEditorial = ['stuck.jpg'];
    agency.state.wizard.step = 7;
    const { last, summary, codes } = await run(files, APPLY);
    expect(last.message).toContain('If it is the same photo, check Editorial there, too.');
    expect(summary).toMatchObject({
      ...{
        applied: ['new.jpg'],
        alreadyMatching: ['ours.jpg'],
        flagsNotSet: ['stuck.jpg'],
        staleBatch: 'closed',
      },
      ...{ alreadyDifferent: ['other.jpg'], sameNameTwice: ['twice.jpg'], notFound: ['absent.jpg'] },
    });
    expect(agency.item('other.jpg')).toMatchObject({ description: 'A rally in Berlin', editorial: true });
    expect(agency.state.imports[1]?.text).toBe('Filename,Editorial\nours.jpg,no\nstuck.jpg,no\n');
    expect(codes).not.toContain('checkingPortal');
  });

  /** At the first pause in which the wizard stands at this step. */
  const atStep = (step: number, act: () => unknown) => () => {
    pauses.during = () => {
      if (agency.state.wizard.step !== step) return;
      pauses.during = () => {};
      return act();
    };
  };
  const logOut = () => {
    agency.state.plays.userLogsIn = true;
    agency.endSession();
  };
  const neverFinish = () => Object.assign(agency.state.plays, { applyNeverFinishes: true });

  it.each([
    ['a busy wizard', 'busy', 2, false, () => Object.assign(agency.state.wizard, { step: 2 })],
    ['a stop before the apply', 'aborted', 1, false, atStep(2, () => ask('stop'))],
    ['a stop after the apply', 'applied', 1, true, atStep(6, () => ask('stop'))],
    ['an apply that never ends', 'unconfirmed', 6, true, neverFinish],
    ['a logout before the apply', 'applied', 1, true, atStep(2, logOut)],
  ])('meets %s', async (_, status, step, isApplied, play) => {
    agency.add('a.jpg');
    play();
    const { summary } = await run(described('a.jpg'), APPLY);
    expect(summary).toMatchObject({ csv: { status }, applied: isApplied ? ['a.jpg'] : [] });
    expect(Boolean(agency.item('a.jpg')?.description)).toBe(isApplied);
    expect(agency.state.wizard.step).toBe(step);
  });
});

describe('the login', () => {
  it('is asked for in a window once, and holds runs off meanwhile', async () => {
    agency.endSession();
    const login = ask('login');
    const seenLogins = () => agency.requests().filter(({ path }) => path === '/login.html').length;
    await expect.poll(seenLogins, PATIENT).toBeGreaterThan(0);
    expect(await start(['a.jpg'])).toMatchObject([409, { code: 'loginInProgress' }]);
    agency.state.plays.userLogsIn = true;
    expect(await login).toEqual([200, { ok: true, via: 'manual' }]);
    await expect.poll(() => ask('login'), PATIENT).toEqual([200, { ok: true, via: 'saved-session' }]);
    expect(chrome?.modes()).toEqual(['headless', 'visible', 'headless', 'headless']);
  });

  it.each([
    ['Stop', () => ask('stop'), { message: expect.stringContaining('Stopped before any file was sent.') }],
    ['the closed window', () => chrome?.closeWindow(), { code: 'loginWindowClosed', params: {} }],
  ])('is given up at %s', async (_, act, ending) => {
    agency.endSession();
    await start(described('a.jpg'));
    const inWindow = () =>
      agency
        .requests()
        .some(({ path, headers }) => path.includes('page1') && !headers['user-agent']?.includes('Headless'));
    await expect.poll(inWindow, PATIENT).toBe(true);
    await act();
    expect((await ended()).last).toMatchObject(ending);
  });

  it('is given up after five minutes', async () => {
    agency.endSession();
    pauses.isUserAway = true;
    expect((await run(described('a.jpg'))).last).toMatchObject({ code: 'loginNotCompleted', stage: 'error' });
    expect(agency.ftp.journal).toEqual([]);
  });
});

it('tests the FTP login, and refuses what it cannot run', async () => {
  expect(await ask('test-connection')).toEqual([200, { success: true }]);
  agency.ftp.faults.maxSessions = 0;
  expect(await ask('test-connection')).toMatchObject([
    200,
    { success: false, code: 'ftpTooManyConnections' },
  ]);
  expect(await ask('stop')).toMatchObject([404, { code: 'other' }]);
  expect(await start(['../a.jpg'])).toMatchObject([
    400,
    { code: 'other', params: { detail: expect.any(String) } },
  ]);
  expect((await run(['a.png'])).last.message).toMatch(/^Nothing to send · 1 not video or JPEG/);
  expect(agency.requests()).toEqual([]);
  setSetting('depositphotos_ftp_user', '');
  expect(await start(['a.jpg'])).toEqual([400, { code: 'missingCredentials', error: expect.any(String) }]);
});
