import { appendFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DreamstimeCompletedEvent } from '../../common/agencies/deliveries/dreamstime';
import type { PipelineEvent } from '../../common/jobs/pipeline';
import { readDebugLog } from '../../server/lib/logger/debug-log';
import { stopAllRuns } from '../../server/lib/turns/run-slot';
import { batchGetUploadRecords } from '../../server/services/status-controller/upload-records';
import { getDb } from '../../server/services/storage/database';
import { setSetting } from '../../server/services/storage/settings';
import { safeCsvBase, timestampedCsvName } from '../../server/submission/csv/csv-file-names';
import { openTransfersFrom } from '../../server/submission/dreamstime/in-transit';
import { eventsIn } from '../event-frames';
import type { DreamstimeStandIn } from '../stand-ins/dreamstime';
import { withStandIns } from '../with-stand-ins';
import {
  at,
  call,
  library,
  makeFolder,
  post,
  read,
  rememberTitle,
  runLibraryServer,
  write,
} from './running-library';

/** A pause takes no time: it moves the clock, and lets the test act between two steps of the run. */
const pauses = vi.hoisted(() => ({ taken: [] as number[], during: (_count: number): unknown => undefined }));
vi.mock('../../server/lib/waits', async (original) => ({
  ...(await original<typeof import('../../server/lib/waits')>()),
  async sleep(ms: number) {
    await pauses.during(pauses.taken.push(ms));
    vi.setSystemTime(Date.now() + ms);
  },
}));

runLibraryServer();

let agency: DreamstimeStandIn;

beforeEach(async () => {
  agency = (await withStandIns('dreamstime')).dreamstime;
  Object.assign(pauses, { taken: [], during: () => {} });
  vi.useFakeTimers({ toFake: ['Date'] });
  getDb().exec('DELETE FROM untracked_uploads');
  getDb().exec("DELETE FROM settings WHERE key LIKE 'unfinished.in-transit:%'");
});

afterEach(async () => {
  agency.release();
  await stopAllRuns();
  vi.useRealTimers();
  expect(agency.complaints).toEqual([]);
  await expect.poll(agency.openConnections).toBe(0);
});

const LOGIN_REFUSED = 'Dreamstime refused the login — check the account number and password';

const start = (files: unknown, more = {}) =>
  post('/api/dreamstime/upload-apply', { folder: library, files, mode: 'upload-apply', ...more });
const stop = () => post('/api/dreamstime/stop', {});
const status = async () => (await read(call('/api/dreamstime/status')))[1];
const recorded = (names: string[]) =>
  names.filter((name) => batchGetUploadRecords(getDb(), [at(name)]).untracked.has(at(name)));
const titleAtAgency = (name: string) => {
  const row = agency.uploads.get(name)?.row;
  return row?.['Image Name'] ?? row?.['Video Name'];
};

function titled(...names: string[]): string[] {
  for (const name of names) rememberTitle(write(at(name)), `Title of ${name}`);
  return names;
}

/** Reads the stream to its end, which is the run's. */
async function ended() {
  const text = await (await call('/api/dreamstime/events')).text();
  const events = eventsIn<PipelineEvent>(text);
  const last = events.at(-1) as DreamstimeCompletedEvent;
  return { events, last, summary: last.dreamstime };
}

async function run(files: string[], more = {}) {
  expect(await start(files, more)).toEqual([202, { started: true }]);
  return ended();
}

describe('a run', () => {
  it('keeps bytes, title and record with their file when names shift meanwhile', async () => {
    const files = titled('sent.mp4', 'waiting.jpg');
    titled('other.mp4', 'other.jpg');
    agency.faults.store['sent.mp4'] = ['hold'];
    await start(files);
    await expect.poll(() => agency.seen('held')).toHaveLength(1);
    const renames = files.flatMap((name) => [
      { oldPath: at(name), newName: `was-${name}` },
      { oldPath: at(name.replace(/^\w+/, 'other')), newName: name },
    ]);
    expect(await post('/api/files/rename', { renames })).toMatchObject([200, { errors: [] }]);
    agency.release();
    const { summary } = await ended();

    expect([summary.sent, summary.failed]).toEqual([['sent.mp4'], ['waiting.jpg']]);
    expect([...agency.uploads.keys()].map(titleAtAgency)).toEqual(['Title of sent.mp4']);
    expect(recorded([...files, 'was-sent.mp4', 'was-waiting.jpg'])).toEqual(['was-sent.mp4']);
  });

  it('sends a clip and photos, and their titles only when they were taken in', async () => {
    const files = titled('a.jpg', 'Zürich 1.JPEG', 'clip..final.mp4');
    agency.state.listingsToIngest = 3;
    const { events, last, summary } = await run(files, { contentTypeOverride: 'editorial' });

    expect(last).toMatchObject({ stage: 'completed', outcome: 'ok' });
    expect(last).not.toHaveProperty('code');
    expect(summary.sent).toEqual(['clip..final.mp4', 'a.jpg', 'Zürich 1.JPEG']);
    for (const name of files) {
      expect(agency.uploads.get(name)).toMatchObject({
        bytes: readFileSync(at(name)),
        row: { Editorial: '1' },
      });
      expect(titleAtAgency(name)).toBe(`Title of ${name}`);
    }
    expect(recorded(files)).toEqual(files);
    expect(summary.csvs).toMatchObject([
      { kind: 'video', rows: 1, status: 'delivered', attempts: 1 },
      { kind: 'image', rows: 2, status: 'delivered', attempts: 1 },
    ]);
    const kept = readdirSync(library).filter((name) => /_dreamstime_\w+_\d{8}_\d{6}\.csv$/.test(name));
    expect(kept.map((name) => at(name)).reverse()).toEqual(summary.csvs.map(({ localPath }) => localPath));
    expect(events.flatMap((event) => ('code' in event && 'message' in event ? [event.message] : []))).toEqual(
      [
        'Uploading 3 files to Dreamstime…',
        ...[1, 2, 3].map((current) => `Uploading ${current} of 3`),
        ...['00', '10', '20', '30'].map(
          (seconds) =>
            `Waiting for Dreamstime to process 3 files — usually about 2–3 minutes (0:${seconds} elapsed)`,
        ),
        'Building the Dreamstime CSV for 3 files…',
        ...Array(2).fill('Applying CSV (attempt 1 of 3)'),
      ],
    );
    expect((await ended()).events).toEqual(events);
    expect(await status()).toEqual({ running: false });
    expect(JSON.stringify([events, await readDebugLog(5000)])).not.toContain(agency.login.password);
  });

  it('goes on past files that cannot be sent or have no title', async () => {
    titled('good.jpg', 'refused.jpg', 'dropped.jpg', 'art.png', 'empty.jpg');
    writeFileSync(at('empty.jpg'), '');
    rememberTitle(write(at('blank.jpg')), '  ');
    write(at('case.jpg'));
    rememberTitle(at('case.jpg').toUpperCase(), 'Stored in capitals');
    agency.faults.store = { 'refused.jpg': ['refuse', 'refuse', 'refuse'], 'dropped.jpg': ['drop'] };
    const taken = ['good.jpg', 'dropped.jpg', 'blank.jpg', 'case.jpg'];
    const files = [...taken, 'refused.jpg', 'art.png', 'gone.jpg', 'empty.jpg'];
    const { last, summary } = await run(files);

    expect(last.outcome).toBe('warning');
    expect(summary).toMatchObject({
      failed: ['gone.jpg', 'empty.jpg', 'refused.jpg'],
      unsupported: ['art.png'],
      untitled: ['blank.jpg'],
      csvs: [{ rows: 3, status: 'delivered' }],
    });
    expect(agency.uploads.get('dropped.jpg')?.bytes).toEqual(readFileSync(at('dropped.jpg')));
    expect(titleAtAgency('case.jpg')).toBe('Stored in capitals');
    expect(recorded(files)).toEqual(taken);
    const logged = JSON.stringify(await readDebugLog(5000));
    for (const reason of [/gone\.jpg was not sent: [^}]*ENOENT/, /refused\.jpg failed after 3 [^}]*: 550 /])
      expect(logged).toMatch(reason);
  });

  it('sends what is marked as uploaded only once the mark is cleared, and its title all the same', async () => {
    const files = titled('marked.jpg', 'new.jpg');
    const mark = (action: string) =>
      post('/api/untracked-uploads/files', { agency: 'dreamstime', action, files: [at('marked.jpg')] });
    await run(['marked.jpg']);
    const { last, summary } = await run(files);
    expect(summary).toMatchObject({ sent: ['new.jpg'], markedUploaded: ['marked.jpg'], csvs: [{ rows: 2 }] });
    expect(last.outcome).toBe('warning');
    const stored = () => agency.seen('STOR').filter((name) => name === 'marked.jpg').length;
    expect([stored(), (await mark('clear'))[0]]).toEqual([1, 200]);
    expect((await run(['marked.jpg'])).summary).toMatchObject({ sent: ['marked.jpg'], markedUploaded: [] });
    expect(stored()).toBe(2);
  });

  it("puts no marked file's title on the photo that another folder has sent under its name", async () => {
    const files = titled('marked.jpg');
    const folder = makeFolder('Later');
    rememberTitle(write(at('Later/marked.jpg')), 'Another photo');
    const mark = { agency: 'dreamstime', action: 'mark', files: [at('marked.jpg')] };
    await post('/api/untracked-uploads/files', mark);
    await run(files, { folder });
    expect((await run(files)).summary).toMatchObject({ sent: [], markedUploaded: files, csvs: [] });
    expect(titleAtAgency('marked.jpg')).toBe('Another photo');
  });

  it("keeps a new clip's title from one of its name that may wait there, until Apply CSV or the next day", async () => {
    const card = ['C0001.MP4'];
    for (const name of ['Old', 'First', 'Second', 'Later'])
      rememberTitle(write(join(makeFolder(name), 'C0001.MP4')), name);
    const send = async (name: string, more = {}) => (await run(card, { folder: at(name), ...more })).last;
    const message = expect.stringContaining('another file of this name may wait on Dreamstime: submit or');

    const mark = { agency: 'dreamstime', action: 'mark', files: [at('Old', 'C0001.MP4')] };
    await post('/api/untracked-uploads/files', mark);
    expect((await send('First')).outcome).toBe('ok');
    const renames = [{ oldPath: at('First', 'C0001.MP4'), newName: 'harbour.mp4' }];
    expect(await post('/api/files/rename', { renames })).toMatchObject([200, { errors: [] }]);
    for (const sent of [card, []])
      expect(await send('Second')).toMatchObject({
        outcome: 'warning',
        message,
        dreamstime: { sent, csvs: [] },
      });
    expect(titleAtAgency('C0001.MP4')).toBe('First');
    await send('Second', { mode: 'apply-only' });
    expect(titleAtAgency('C0001.MP4')).toBe('Second');

    vi.setSystemTime(Date.now() + 13 * 3_600_000);
    expect((await send('Later')).outcome).toBe('ok');
    expect(await send('Second')).toMatchObject({ message, dreamstime: { csvs: [] } });
  });

  it('leaves out a clip that is still being copied in', async () => {
    pauses.during = (count) => count === 1 && appendFileSync(at('coming.mp4'), 'more');
    const { events, summary } = await run(titled('coming.mp4', 'whole.mp4'));
    expect(summary).toMatchObject({ sent: ['whole.mp4'], failed: ['coming.mp4'] });
    expect(JSON.stringify(events)).toContain('still being copied');
  });

  it('opens no connection when nothing can be sent', async () => {
    const { last } = await run(['a.png', 'b.png']);
    expect(last).toMatchObject({
      outcome: 'failed',
      message:
        'No file was sent to Dreamstime. Skipped 2 files Dreamstime does not accept here: a.png, b.png.',
    });
    expect(agency.journal).toEqual([]);
  });

  it('keeps a whole copy, replaces a truncated one, and never deletes another photo of the name', async () => {
    const files = titled('whole.jpg', 'cut.jpg', 'larger.jpg', 'IMG_1.jpg');
    const other = join(makeFolder('yesterday'), 'IMG_1.jpg');
    await post('/api/untracked-uploads/files', { agency: 'dreamstime', action: 'mark', files: [other] });
    Object.assign(agency.state, { listingsToIngest: 2, slow: ['larger.jpg', 'IMG_1.jpg'] });
    agency.place('/whole.jpg', readFileSync(at('whole.jpg')));
    agency.place('/cut.jpg', 'x');
    agency.place('/larger.jpg', 'x'.repeat(999));
    agency.place('/IMG_1.jpg', 'the other');
    const { events, summary } = await run(files);

    expect(summary).toMatchObject({ sent: ['cut.jpg'], alreadyInFtp: ['whole.jpg'], failed: files.slice(2) });
    const error = 'another file of this name is still being processed by Dreamstime';
    expect(events).toContainEqual(expect.objectContaining({ fileName: 'IMG_1.jpg', status: 'error', error }));
    expect(agency.seen('DELE')).toEqual(['/cut.jpg']);
    expect(titleAtAgency('whole.jpg')).toBe('Title of whole.jpg');
    expect(recorded(files)).toEqual(['whole.jpg', 'cut.jpg']);

    vi.setSystemTime(Date.now() + 61 * 60_000);
    agency.state.slow = [];
    expect((await run(['IMG_1.jpg'])).summary.sent).toEqual(['IMG_1.jpg']);
  });

  it.each(['stays', 'is deleted'])('never deletes what it has of a renamed photo that %s', async (fate) => {
    const [first, next] = titled('IMG_1.jpg', 'IMG_2.jpg') as [string, string];
    appendFileSync(at(next), 'the larger one');
    agency.state.slow = [first];
    expect((await run([first])).summary.sent).toEqual([first]);
    const renames = [
      { oldPath: at(first), newName: 'IMG_0.jpg' },
      { oldPath: at(next), newName: first },
    ];
    expect(await post('/api/files/rename', { renames })).toMatchObject([200, { errors: [] }]);
    if (fate === 'is deleted') await post('/api/files/delete', { files: [at('IMG_0.jpg')] });
    expect((await run([first])).summary.failed).toEqual([first]);
    expect(agency.seen('DELE')).toEqual([]);
  });

  it("never deletes another folder's photo that was renamed after it was sent", async () => {
    const other = join(makeFolder('yesterday'), 'IMG_1.jpg');
    rememberTitle(write(other), 'Yesterday');
    await post('/api/untracked-uploads/files', { agency: 'dreamstime', action: 'mark', files: [other] });
    const renames = [{ oldPath: other, newName: 'beach.jpg' }];
    expect(await post('/api/files/rename', { renames })).toMatchObject([200, { errors: [] }]);
    agency.state.slow = ['IMG_1.jpg'];
    agency.place('/IMG_1.jpg', 'the other');
    expect((await run(titled('IMG_1.jpg'))).summary.failed).toEqual(['IMG_1.jpg']);
    expect(agency.seen('DELE')).toEqual([]);
  });

  it('replaces what a broken transfer left though names had shifted before it', async () => {
    const [first, next] = titled('IMG_1.jpg', 'IMG_2.jpg') as [string, string];
    const renames = [
      { oldPath: at(first), newName: 'IMG_0.jpg' },
      { oldPath: at(next), newName: first },
    ];
    expect(await post('/api/files/rename', { renames })).toMatchObject([200, { errors: [] }]);
    expect((await run(['IMG_0.jpg'])).summary.sent).toEqual(['IMG_0.jpg']);
    openTransfersFrom(library, [first]).begin(first, readFileSync(at(first)).length);
    agency.place(`/${first}`, 'x');
    expect((await run([first])).summary.sent).toEqual([first]);
  });

  it("does not delete another folder's photo that one listing leaves out", async () => {
    const other = join(makeFolder('yesterday'), 'IMG_1.jpg');
    await post('/api/untracked-uploads/files', { agency: 'dreamstime', action: 'mark', files: [other] });
    Object.assign(agency.state, { listings: ['cut-short'], slow: ['IMG_1.jpg'] });
    agency.place('/IMG_1.jpg', 'the other');
    expect((await run(titled('IMG_1.jpg'))).summary.failed).toEqual(['IMG_1.jpg']);
    expect(agency.seen('DELE')).toEqual([]);
  });

  it.each([
    ['upload-apply', 'uploading'],
    ['apply-only', 'error'],
  ])('%s ends with one error when the login is refused', async (mode, stage) => {
    agency.faults.refuseLogin = true;
    const error = `${LOGIN_REFUSED} in Settings → Credentials, then use Test connection. Nothing was sent.`;
    expect((await run(titled('a.jpg'), { mode })).events).toMatchObject([
      { type: 'pipeline:error', stage, error },
    ]);
  });

  it('sends nothing after a listing without markers, whatever its own files are called', async () => {
    agency.place('/!sale.jpg', 'x');
    agency.state.listings = ['no-markers'];
    const error =
      "Could not read Dreamstime's / folder (no marker entries in the / listing). Nothing was sent.";
    expect((await run(titled('!sale.jpg'))).events).toMatchObject([{ error }]);
  });
});

describe('a transfer whose last reply nobody saw', () => {
  const errorsOf = (events: PipelineEvent[]) =>
    events.flatMap((event) => ('status' in event && event.status === 'error' ? [event.error] : []));

  it('is noted while it lasts, as a kill would find it', async () => {
    const noted = () => openTransfersFrom(library, ['a.jpg']).of('a.jpg');
    agency.faults.store['a.jpg'] = ['hold'];
    await start(titled('a.jpg'));
    await expect.poll(() => agency.seen('held')).toHaveLength(1);
    expect(noted()).toMatchObject({ name: 'a.jpg', size: readFileSync(at('a.jpg')).length });
    agency.release();
    await ended();
    expect(noted()).toBeUndefined();
  });

  it('is repeated only after the user was told to look, a refused one at once', async () => {
    const files = titled('taken.jpg', 'refused.jpg');
    agency.faults.store = {
      'taken.jpg': ['collect', 'refuse', 'refuse'],
      'refused.jpg': ['refuse', 'refuse', 'refuse'],
    };
    expect((await run(files)).summary.failed).toEqual(files);
    vi.setSystemTime(Date.now() + 7 * 24 * 3_600_000);

    const isOpen: boolean[] = [];
    pauses.during = () => isOpen.push(openTransfersFrom(library, files).of('taken.jpg') !== undefined);
    const { events, summary } = await run(files);
    expect(summary).toMatchObject({ sent: ['refused.jpg'], failed: ['taken.jpg'] });
    // Or a kill in the wait for the other file would let it go again.
    expect(new Set(isOpen)).toEqual(new Set([true]));
    expect(errorsOf(events)).toEqual([expect.stringContaining('may have reached Dreamstime just as')]);
    expect(recorded(files)).toEqual(['refused.jpg']);
    expect((await run(['taken.jpg'])).summary.sent).toEqual(['taken.jpg']);
  });

  it('is told of again after a run that was cut short, as by the end of the program', async () => {
    const files = titled('taken.jpg', 'held.jpg');
    agency.faults.store = { 'taken.jpg': ['collect', 'refuse', 'refuse'], 'held.jpg': ['hold'] };
    await run(['taken.jpg']);
    await start(files);
    await expect.poll(() => agency.seen('held')).toHaveLength(1);
    await stop();
    agency.release();
    await ended();
    expect((await run(['taken.jpg'])).summary).toMatchObject({ sent: [], failed: ['taken.jpg'] });
  });

  it('is found on the server although the file was edited or renamed since', async () => {
    const files = titled('edited.jpg', 'whole.jpg', 'cut.jpg');
    const transfers = openTransfersFrom(library, files);
    for (const name of files) {
      const bytes = readFileSync(at(name));
      transfers.begin(name, bytes.length);
      agency.place(`/${name}`, name === 'cut.jpg' ? bytes.subarray(0, 1) : bytes);
    }
    agency.state.listingsToIngest = 2;
    appendFileSync(at('edited.jpg'), 'a longer title');
    const renames = files.slice(1).map((name) => ({ oldPath: at(name), newName: `new-${name}` }));
    await post('/api/files/rename', { renames });
    const now = ['edited.jpg', 'new-whole.jpg', 'new-cut.jpg'];
    const { events, summary } = await run(now);

    expect(summary).toMatchObject({ alreadyInFtp: ['edited.jpg'], sent: ['new-cut.jpg'] });
    expect(errorsOf(events)).toEqual([expect.stringContaining('already uploaded as whole.jpg')]);
    expect([...agency.uploads.keys()].sort()).toEqual(['edited.jpg', 'new-cut.jpg', 'whole.jpg']);
    expect(recorded(now)).toEqual(now);
  });
});

describe('the wait for Dreamstime', () => {
  const [good, bad] = [undefined, 'no-markers'] as const;

  // The first listing is the one before the transfer.
  it.each([
    ['a name that begins like a marker', '!sale.jpg', []],
    ['listings that are cut short', 'a.jpg', [good, 'cut-short', good, 'cut-short']],
    ['failed polls with a good one between', 'a.jpg', [good, bad, bad, good, bad, bad]],
  ] as const)('is not misled by %s', async (_, name, listings) => {
    Object.assign(agency.state, { listingsToIngest: 6, listings: [...listings] });
    expect((await run(titled(name))).last.outcome).toBe('ok');
    expect(titleAtAgency(name)).toBe(`Title of ${name}`);
  });

  it('connects again when the line was dropped between two polls', async () => {
    pauses.during = (count) => count === 1 && agency.dropConnections();
    expect((await run(titled('a.jpg'))).last.outcome).toBe('ok');
  });

  it('gives up after three failed polls, sends no CSV and keeps the record', async () => {
    agency.state.listings = [good, bad, bad, bad];
    const { last } = await run(titled('a.jpg'));
    expect(last).toMatchObject({ outcome: 'failed', dreamstime: { gate: 'error', csvs: [] } });
    expect(recorded(['a.jpg'])).toEqual(['a.jpg']);
  });

  it('covers after ten minutes what was taken in, and Apply CSV covers the rest', async () => {
    agency.state.slow = ['slow.jpg'];
    const { last } = await run(titled('a.jpg', 'slow.jpg'));
    expect(last).toMatchObject({
      outcome: 'warning',
      dreamstime: { gate: 'timeout', pending: ['slow.jpg'], csvs: [{ rows: 1 }] },
    });
    expect(pauses.taken).toEqual(Array(60 + 2).fill(10_000));

    agency.state.slow = [];
    expect((await run(['slow.jpg'], { mode: 'apply-only' })).last.outcome).toBe('warning');
    expect(titleAtAgency('slow.jpg')).toBe('Title of slow.jpg');
    expect(agency.seen('STOR').filter((name) => name === 'slow.jpg')).toHaveLength(1);
  });
});

describe('the CSV', () => {
  it.each([
    [1, 'delivered', 2, 'ok'],
    [3, 'error', 3, 'failed'],
  ])('refused %i times is %s', async (refusals, status, attempts, outcome) => {
    let left = refusals;
    agency.faults.reply = (verb, arg) =>
      verb === 'STOR' && arg.endsWith('.csv') && left-- > 0 ? '451 Try again' : undefined;
    expect((await run(titled('a.jpg'))).last).toMatchObject({
      outcome,
      dreamstime: { csvs: [{ status, attempts }] },
    });
  });

  it('that stays is put three times and then removed', async () => {
    agency.state.csvStays = true;
    const { last } = await run(titled('a.jpg'));
    expect(last).toMatchObject({
      outcome: 'failed',
      dreamstime: { csvs: [{ status: 'stuck', attempts: 3 }] },
    });
    expect(agency.seen('stored').filter((path) => path.endsWith('.csv'))).toHaveLength(3);
    expect(agency.waiting()).toEqual([]);
  });

  it('that cannot be saved still leaves a result', async () => {
    pauses.during = () => {
      const name = timestampedCsvName(
        safeCsvBase(library),
        'dreamstime_image',
        new Date(Date.now() + 10_000),
      );
      mkdirSync(at(name));
    };
    const { last } = await run(titled('a.jpg'));
    expect(last).toMatchObject({ outcome: 'failed', dreamstime: { sent: ['a.jpg'], csvs: [] } });
    expect(last.message).toMatch(
      /The files were sent, but the Dreamstime CSV could not be built or saved \(E/,
    );
  });
});

describe('Stop', () => {
  it('finishes the clips in flight, each recorded as it arrives, and holds the slot until then', async () => {
    const clips = titled(...[1, 2, 3, 4, 5, 6, 7, 8].map((number) => `${number}.mp4`));
    for (const name of clips.slice(1)) agency.faults.store[name] = ['hold'];
    await start([...titled('a.jpg'), ...clips]);
    await expect.poll(() => agency.seen('held')).toHaveLength(6);
    expect(recorded(clips)).toEqual(['1.mp4']);

    expect(await stop()).toEqual([200, { success: true }]);
    expect(await status()).toEqual({ running: true });
    expect(await start('malformed')).toEqual([409, { error: 'A Dreamstime run is already in progress.' }]);
    agency.release();
    const { events, last } = await ended();

    const sent = clips.slice(0, 7);
    expect(last).toMatchObject({
      outcome: 'warning',
      dreamstime: { sent, notSent: ['8.mp4', 'a.jpg'], gate: null },
    });
    expect(events.filter((event) => 'code' in event && event.code?.endsWith('stopping'))).toHaveLength(1);
    expect(events.filter((event) => 'status' in event && event.status === 'skipped')).toHaveLength(2);
    for (const name of sent)
      expect(readFileSync(join(agency.root, 'video', name))).toEqual(readFileSync(at(name)));
    expect(recorded([...clips, 'a.jpg'])).toEqual(sent);
    expect(await stop()).toEqual([404, { error: 'No running Dreamstime run.' }]);
  });

  it('begins no clip that is being looked at', async () => {
    pauses.during = (count) => count === 2 && stop();
    expect((await run(titled('a.mp4'))).last).toMatchObject({ dreamstime: { sent: [], notSent: ['a.mp4'] } });
    expect(agency.seen('STOR')).toEqual([]);
  });

  // The first two pauses are those of the looks whether the clip is whole.
  it.each([
    ['the wait', 3, { gate: 'aborted', csvs: [] }],
    ['the watch of a CSV', 5, { csvs: [{ status: 'sent-unconfirmed' }, { status: 'aborted', attempts: 0 }] }],
  ])('during %s', async (_, pause, dreamstime) => {
    pauses.during = (count) => count === pause && stop();
    const { last } = await run(titled('a.jpg', 'b.mp4'));
    expect(last).toMatchObject({ outcome: 'warning', dreamstime: { ...dreamstime, stopped: true } });
  });
});

describe('the routes', () => {
  it('refuse a bad body before missing credentials', async () => {
    setSetting('dreamstime_ftp_pass', '  ');
    const cases: [object, string][] = [
      [{ folder: ' ' }, "Missing 'folder'"],
      [{ files: [] }, "Missing or empty 'files'"],
      ...['sub/a.jpg', '..\\a.jpg', '.', '', 7].map((name): [object, string] => [
        { files: [name] },
        'plain file name',
      ]),
      [{ files: ['a.jpg', 'a.jpg'] }, 'more than once'],
      [{ mode: undefined }, "'mode' must be"],
      [{ contentTypeOverride: null }, 'Content type null'],
      [{ contentTypeOverride: 'illustration' }, 'Allowed: commercial, editorial, ai.'],
      [{}, 'credentials are missing'],
    ];
    for (const [body, text] of cases) {
      expect(await start(['a.jpg'], body)).toEqual([400, { error: expect.stringContaining(text) }]);
    }
    expect((await post('/api/dreamstime/constructor', {}))[0]).toBe(404);
  });

  it('let one of two starts at the same moment pass', async () => {
    agency.faults.store['a.jpg'] = ['hold'];
    const answers = await Promise.all([start(titled('a.jpg')), start(['a.jpg'])]);
    expect(answers.map(([code]) => code).sort()).toEqual([202, 409]);
    await expect.poll(() => agency.seen('held')).toHaveLength(1);
  });

  it('tell a refused login from a server that is not there', async () => {
    const test = () => post('/api/dreamstime/test-connection', {});
    expect(await test()).toEqual([200, { success: true }]);
    setSetting('dreamstime_ftp_pass', `${agency.login.password} `);
    expect(await test()).toEqual([200, { success: false, error: LOGIN_REFUSED }]);
    agency.close();
    expect(await test()).toEqual([200, { success: false, error: 'Could not reach upload.dreamstime.com' }]);
  });
});
