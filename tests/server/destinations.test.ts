/*
 * Uploads clips and photos over the API to local FTP, FTPS and SFTP servers, then compares what
 * arrived with the library, the records and the run's result. The helper destination starts a
 * server, makes a host name lead to it and saves a destination; what it returns starts runs and
 * waits for them. A run goes on after its start was answered, so a test has to await ended before
 * it looks at the outcome. Faults set on a server refuse, hold or change what it does, which lets
 * a test act in the middle of a transfer.
 */
import {
  appendFileSync,
  copyFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { DestinationView, FtpProtocol, RunState } from '../../common/agencies/deliveries/destinations';
import { readDebugLog } from '../../server/lib/logger/debug-log';
import { stopAllRuns } from '../../server/lib/turns/run-slot';
import {
  holdFolderIndexing,
  releaseFolderIndexing,
} from '../../server/services/library/watch/folder-watcher';
import { withoutFilesAtWork } from '../../server/services/status-controller/replaced-files';
import {
  batchGetUploadRecords,
  deleteUntrackedUploads,
  destinationRecordKey,
} from '../../server/services/status-controller/upload-records';
import { getDb } from '../../server/services/storage/database';
import { deleteSetting, setSetting } from '../../server/services/storage/settings';
import { testSftpConnection } from '../../server/submission/transfer/sftp/sftp-session';
import { ADOBE_SFTP_CONFIG } from '../../server/submission/transfer/sftp/sftp-uploader';
import { standInEnvironment } from '../stand-ins/resolver';
import { LOGIN } from '../stand-ins/transfer/file-server';
import { startFtpStandIn } from '../stand-ins/transfer/ftp';
import { type SftpStandIn, startSftpStandIn } from '../stand-ins/transfer/sftp';
import {
  at,
  call,
  get,
  JSON_HEADERS,
  library,
  makeFolder,
  post,
  read,
  refused,
  rememberTitle,
  runLibraryServer,
  write,
} from './running-library';

runLibraryServer();

/**
 * Vitest waits one second by default, too short for a run with real connections.
 */
const PATIENT = { timeout: 40_000 };
/**
 * Goes up with each saved destination and gives it its own name and host. Two calls of destination
 * at once could read the same number, so they are made one after another.
 */
let made = 0;

const send = (method: string, path: string, body = {}) =>
  read(call(path, { method, headers: JSON_HEADERS, body: JSON.stringify(body) }));

/** A stand-in, and a destination that leads to it. So does each that `another` gives. */
async function destination(protocol: FtpProtocol, port = 21) {
  // Port 990 means TLS from the first byte; on other ports FTPS begins in plain text and then
  // switches.
  const tls = port === 990 ? 'implicit' : 'explicit';
  const server = await (protocol === 'sftp'
    ? startSftpStandIn()
    : startFtpStandIn(protocol === 'ftp' ? 'plain' : tls));
  onTestFinished(server.close);
  const host = `nas${made}.stand-in.test`;
  // Both names lead to the same server, so a test can reach it by an address that looks unrelated.
  const addresses = { [host]: server.port, [`from-afar.${host}`]: server.port };
  // Has to be set before the destination is used, or its host name would lead nowhere.
  Object.assign(process.env, await standInEnvironment(addresses));
  // The capitals give the same host in another spelling, which must not pass for another server.
  const another = (from = '') => leadTo(server, { protocol, host: from + host.toUpperCase(), port });
  return { server, another, ...(await leadTo(server, { protocol, host, port })) };
}

async function leadTo(
  server: Pick<SftpStandIn, 'seen'>,
  address: { protocol: FtpProtocol; host: string; port: number },
) {
  // With one upload at a time the order of files is predictable; a test that needs more workers
  // edits the destination.
  const form = { name: `NAS ${++made}`, ...address, ...LOGIN, parallelUploads: 1 };
  const [, created] = await post('/api/ftp-destinations', form);
  const { id } = (created as { destination: DestinationView }).destination;
  const url = `/api/ftp-destinations/${id}`;
  // Undefined as long as the destination has had no run, and again once it is deleted.
  const state = async () =>
    ((await read(call('/api/ftp-destination-runs')))[1] as { runs: Record<string, RunState> }).runs[id];
  return {
    form,
    id,
    url,
    state,
    test: async () => (await post(`${url}/test`, {}))[1],
    browse: (path = '') => read(get(`${url}/folders`, { path })),
    // Extra fields come last in the body, so they can replace the defaults, even the list of
    // files.
    start: (files: unknown[], more = {}) =>
      post(`${url}/upload`, { folder: library, files, remoteDir: '/', ...more }),
    // Counts over the whole life of the server, so it suits only the first held upload. A test
    // with several holds compares with the count before.
    untilHeld: () => vi.waitFor(() => expect(server.seen('held')).toHaveLength(1), PATIENT),
    async ended() {
      // Waits for a plain false. A destination that never had a run has no state, so waiting for
      // its end would time out.
      await vi.waitFor(async () => expect((await state())?.running).toBe(false), PATIENT);
      return state();
    },
  };
}

function clips(...names: string[]): string[] {
  for (const name of names) write(at(name));
  return names;
}

describe.each([
  ['ftp', 21],
  ['ftps', 21],
  ['ftps', 990],
  ['sftp', 22],
] as const)('%s on port %i', (protocol, port) => {
  it('is tested and browsed', async () => {
    const { server, form, test, browse } = await destination(protocol, port);
    for (const folder of ['in/day 10', 'in/Day 2', 'in/.hidden', 'locked']) {
      mkdirSync(join(server.root, folder), { recursive: true });
    }
    write(join(server.root, 'in/a.jpg'));
    server.faults.unreadable = ['/locked'];
    // Ordered without regard to case and with numbers by value; compared letter by letter, day 10
    // would come before Day 2. The hidden folder and the file a.jpg are left out.
    const folders = ['Day 2', 'day 10'];

    expect(await test()).toEqual({ ok: true });
    expect(await browse()).toEqual([200, { path: '/', folders: ['in', 'locked'] }]);
    expect(await browse('in/')).toEqual([200, { path: '/in', folders }]);
    // A path that is gone leads to its nearest parent that exists, and the answer names the path
    // that was asked for.
    expect(await browse('/in/gone/too')).toEqual([200, { path: '/in', folders, missing: '/in/gone/too' }]);
    expect(await browse('/locked')).toEqual(
      refused(502, 'list-failed', expect.stringMatching(/^Could not open \/locked — .*denied/)),
    );
    // Control characters in a path are refused before the server is asked.
    expect((await browse('/a\tb'))[0]).toBe(400);

    // From here on each login fails. The test answers with ok false, while browsing gives a 502
    // and adds where to correct the login.
    server.faults.refuseLogin = true;
    const refusal = `${form.name} refused the ${protocol.toUpperCase()} login — check the username and password`;
    expect(await test()).toEqual({ ok: false, code: 'login-refused', message: refusal });
    expect(await browse()).toEqual(refused(502, 'login-refused', `${refusal} in Settings → FTP.`));
    // Failed listings and logins must close their connections as well, which takes a moment after
    // the answer.
    await vi.waitFor(() => expect(server.openConnections()).toBe(0), PATIENT);
  });

  it('gets the photos with their metadata, and a CSV of those that arrived', async () => {
    const { server, url, start, ended } = await destination(protocol, port);
    const remote = join(server.root, 'in');
    mkdirSync(remote);
    // A real picture is needed, since the title is written into the file itself. broken.jpg holds
    // only text, so writing its metadata fails.
    await sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } })
      .withExif({ IFD2: { DateTimeOriginal: '2026:07:08 10:00:00' } })
      .toFile(at('good.jpg'));
    rememberTitle(at('good.jpg'), 'Red square');
    rememberTitle(write(at('broken.jpg')), 'No picture');

    await start(['good.jpg', 'broken.jpg'], { remoteDir: '/in', csv: { format: 'dreamstime' } });

    const { result } = (await ended()) as RunState;
    // broken.jpg was given second but comes first, as it failed over its metadata and was never
    // transferred. One failed file does not stop the run.
    expect(result).toMatchObject({
      total: 2,
      stopped: null,
      files: [
        { name: 'broken.jpg', reasonCode: 'metadata' },
        { name: 'good.jpg', ok: true },
      ],
      csv: { state: 'sent' },
    });
    // The library's own file has received the title too, so both copies are equal. Latin-1 turns
    // each byte into one character, which makes the picture searchable as text.
    expect(readFileSync(join(remote, 'good.jpg'))).toEqual(readFileSync(at('good.jpg')));
    expect(readFileSync(join(remote, 'good.jpg'), 'latin1')).toContain('Red square');
    const csv = readFileSync(join(remote, result?.csv.names[0] ?? ''), 'utf8');
    // The CSV lists only what arrived, or the agency would get a row without a file.
    expect([csv.includes('good.jpg'), csv.includes('broken.jpg')]).toEqual([true, false]);
    const answer = await read(call(url));
    expect(answer[1]).toMatchObject({
      uploadedCount: 1,
      destination: { lastFolder: '/in', hasPassword: true },
    });
    expect(readDebugLog()).toContain('run end: 1 of 2 sent to /in · 1 failed · CSV sent');
    // The password may show neither in the destination, nor in the settings, nor in the log.
    expect(JSON.stringify([answer, await read(call('/api/settings')), readDebugLog()])).not.toContain(
      LOGIN.password,
    );
  });

  it('is stopped, keeps what had arrived, and can be sent to again', async () => {
    const { server, url, start, state, untilHeld, ended } = await destination(protocol, port);
    const files = clips('a.mov', 'b.mov', 'c.mov');
    // Stops the run in a known place: a.mov has arrived, b.mov is on its way and c.mov has not
    // begun.
    server.faults.store['b.mov'] = ['hold'];
    await start(files, { csv: { format: 'dreamstime' } });
    await untilHeld();
    // The position counts from 1, so the second of three files is 2.
    expect((await state())?.progress).toEqual({ step: 'transfer', i: 2, n: 3, file: 'b.mov' });
    expect((await read(call(url)))[1]).toMatchObject({ uploadedCount: 1, destination: { running: true } });

    expect(await post(`${url}/stop`, {})).toEqual([200, { stopped: true }]);
    // The cut file is listed apart with the news that its remains were deleted; c.mov, never
    // begun, is in neither list. No CSV is sent after a stop.
    expect((await ended())?.result).toMatchObject({
      stopped: 'transfer',
      files: [{ name: 'a.mov', ok: true }],
      cut: [{ name: 'b.mov', deleted: true }],
      csv: { state: 'failed', reason: expect.stringMatching(/^Export CSV makes one/) },
    });
    expect(readdirSync(server.root)).toEqual(['a.mov']);
    // Stopping when nothing runs is no error.
    expect(await post(`${url}/stop`, {})).toEqual([200, { stopped: false }]);

    // The hold was used up by the first run, so the same three files go through now, with a.mov
    // sent over its own earlier copy.
    await start(files);
    await ended();
    expect(readdirSync(server.root)).toEqual(files);
  });
});

it.each(['ftp', 'sftp'] as const)(
  'does not call a file sent whose copy was lost to a new one that was stopped, over %s',
  async (protocol) => {
    const { server, url, start, ended } = await destination(protocol);
    const files = clips('a.mov');
    const count = async () => ((await read(call(url)))[1] as { uploadedCount: number }).uploadedCount;
    async function sendAndStop(): Promise<number[]> {
      // Held uploads add up on one server, so the new one is recognised by one more than before.
      const before = server.seen('held').length;
      server.faults.store['a.mov'] = ['hold'];
      await start(files);
      await vi.waitFor(() => expect(server.seen('held')).toHaveLength(before + 1), PATIENT);
      // Read while the new copy is on its way, to see whether the record is withdrawn at once or
      // only after the stop.
      const meanwhile = await count();
      await post(`${url}/stop`, {});
      await ended();
      return [meanwhile, await count()];
    }
    await start(files);
    await ended();
    // The items are evaluated from left to right: 1 file counted before, then 0 during the new
    // upload and 0 after the stop. The upload overwrites the old copy and its remains are deleted,
    // so the server ends up empty.
    expect([await count(), await sendAndStop(), readdirSync(server.root)]).toEqual([1, [0, 0], []]);

    await start(files);
    await ended();
    // An agency collects what has arrived, and would get a second one if the file were offered again.
    rmSync(join(server.root, 'a.mov'));
    // There was no copy on the server to lose this time, so the record stands during the upload
    // and after the stop.
    expect([await count(), await sendAndStop()]).toEqual([1, [1, 1]]);

    if (protocol === 'sftp') return;
    // A server that keeps the older copy until the new one is complete: the count falls to 0
    // during the upload and returns to 1 after the stop, because the old file is still there.
    Object.assign(server.faults, { keepsOlderCopy: true });
    await start(files);
    await ended();
    expect(await sendAndStop()).toEqual([0, 1]);
  },
);

it.each(['ftps', 'sftp'] as const)(
  'replaces no clip of another card that was sent under the same name, over %s',
  async (protocol) => {
    const { server, id, start, ended } = await destination(protocol);
    mkdirSync(join(server.root, 'day 2'));
    const cards = ['Card 1', 'Card number 2', 'Card 3'].map((name) => makeFolder(name));
    // Each file contains its own path. The clips of Card 1 and Card 3 are therefore equally large
    // but different, while that of Card number 2 has another size.
    const [first, second] = cards.map((folder) => write(join(folder, 'DJI_0001.MP4'))) as [string, string];
    const send = async (folder = '', remoteDir = '/') => {
      await start(['DJI_0001.MP4'], { folder, remoteDir });
      return (await ended())?.result?.files[0];
    };
    const remote = (...folder: string[]) =>
      readFileSync(join(server.root, ...folder, 'DJI_0001.MP4'), 'utf8');

    expect((await send(cards[0]))?.ok).toBe(true);
    const refusal = { ok: false, detail: expect.stringContaining('another file of this name') };
    // Refused for this one file, not for the run: start and end go as usual.
    expect(await send(cards[1])).toMatchObject(refusal);
    expect((await send(cards[1], '/day 2'))?.ok).toBe(true);
    expect(remote('day 2')).toBe(second);
    // Having been sent to another folder does not make this clip the owner of the name in the
    // root.
    expect(await send(cards[1])).toMatchObject(refusal);
    // Of the same size.
    expect(await send(cards[2])).toMatchObject(refusal);
    // The record follows the renamed file, so the copy on the server still belongs to the first
    // card even though its clip has a new name.
    await post('/api/files/rename', { filePath: join(cards[0]!, 'DJI_0001.MP4'), newName: 'Pier.MP4' });
    expect(await send(cards[2])).toMatchObject(refusal);
    expect(remote()).toBe(first);

    // With the records of both clips gone, nothing ties the copy on the server to another file,
    // and it may be replaced.
    deleteUntrackedUploads(getDb(), destinationRecordKey(id), [join(cards[0]!, 'Pier.MP4'), second]);
    expect((await send(cards[1]))?.ok).toBe(true);
    expect(remote()).toBe(second);
  },
);

it('replaces no clip that was sent to the same server by way of another destination, or is on its way there', async () => {
  const one = await destination('ftp');
  // One has the same host in capitals, the other a different host name; both reach the same
  // server.
  const [two, afar] = [await one.another(), await one.another('from-afar.')];
  const cards = ['Day A', 'Day B'].map((name) => makeFolder(name)) as [string, string];
  const names = ['DJI_0001.MP4', 'DJI_0002.MP4', 'DJI_0003.MP4'];
  const [first, second] = cards.map((folder) => names.map((name) => write(join(folder, name))));
  // Gives the digit before the extension, 1 for DJI_0001.MP4, with true for a sent file or else
  // the reason.
  const sent = async ({ ended }: typeof two) =>
    (await ended())?.result?.files.map(({ name, ok, detail }) => [name.at(-5), ok || detail]);
  const remote = () => names.map((name) => readFileSync(join(one.server.root, name), 'utf8'));

  await one.start(names.slice(0, 1), { folder: cards[0] });
  expect(await sent(one)).toEqual([['1', true]]);
  // Keeps the second clip of Day A on its way while the other destination starts.
  one.server.faults.store['DJI_0002.MP4'] = ['hold'];
  await one.start(names.slice(1, 2), { folder: cards[0] });
  await one.untilHeld();
  await two.start(names, { folder: cards[1] });
  const wasSentBefore = expect.stringContaining('another file of this name was sent there before');
  const isOnItsWay = expect.stringContaining('a file of this name is on its way there');
  // Three cases in one run: 2 is being sent by the other destination, 1 was sent by it before, and
  // 3 is free. The list is in the order of settling, so 2 comes ahead of 1.
  expect(await sent(two)).toEqual([
    ['2', isOnItsWay],
    ['1', wasSentBefore],
    ['3', true],
  ]);
  // Even the very same clip has to wait while its first upload is on its way.
  await two.start(names.slice(1, 2), { folder: cards[0] });
  expect(await sent(two)).toEqual([['2', isOnItsWay]]);
  one.server.release();
  expect(await sent(one)).toEqual([['2', true]]);
  expect(remote()).toEqual([first?.[0], first?.[1], second?.[2]]);

  // Once the upload has finished the reason changes, and it holds for the unrelated host name too.
  // Comparing host names alone would miss that one.
  for (const destination of [two, afar]) {
    await destination.start(names.slice(1, 2), { folder: cards[1] });
    expect(await sent(destination)).toEqual([['2', wasSentBefore]]);
  }
  // The clip that was sent may replace its own copy, through whichever destination.
  await two.start(names.slice(1, 2), { folder: cards[0] });
  expect(await sent(two)).toEqual([['2', true]]);
});

it('replaces no copy of a clip that was changed or deleted since, or whose name another of its size has now', async () => {
  const { server, start, ended } = await destination('ftp');
  const [folder, next] = [makeFolder('Day 1'), makeFolder('Next day')];
  const files = ['a.mp4', 'b.mp4', 'c.mp4', 'd.mp4', 'e.mp4'];
  // Each file contains just its name, so all five have the same size and size alone cannot tell
  // them apart.
  for (const name of files) writeFileSync(join(folder, name), name);
  for (const name of files.slice(2)) write(join(next, name));
  const send = async (names: string[], from = folder) => {
    await start(names, { folder: from });
    return (await ended())?.result?.files.map(({ ok }) => ok);
  };
  expect(await send(files)).toEqual(files.map(() => true));

  await post('/api/files/rename', { filePath: join(folder, 'a.mp4'), newName: 'old.mp4' });
  // The clip now called a.mp4 is the former b.mp4, equal in size to the copy that the first a.mp4
  // left on the server.
  await post('/api/files/rename', { filePath: join(folder, 'b.mp4'), newName: 'a.mp4' });
  await post('/api/files/delete', { files: [join(folder, 'c.mp4')] });
  // The local clips grow, so their size no longer matches what was sent.
  for (const name of ['d.mp4', 'e.mp4']) appendFileSync(join(folder, name), ' its title');
  // By another program, which leaves no record.
  copyFileSync(join(folder, 'e.mp4'), join(server.root, 'e.mp4'));
  // The first list is the renamed clip, the second the clips c, d and e from another folder. None
  // of them is the file that was sent under its name.
  expect([await send(['a.mp4']), await send(files.slice(2), next)]).toEqual([[false], [false, false, false]]);
  const remote = files.map((name) => readFileSync(join(server.root, name), 'utf8'));
  // a to d still hold their first content, and e what the other program put there.
  expect(remote).toEqual([...files.slice(0, 4), 'e.mp4 its title']);
});

it('replaces what a broken upload has left under the name of a deleted clip', async () => {
  const { server, start, ended } = await destination('ftp');
  const [clip, copy] = [at('clip.mp4'), join(server.root, 'clip.mp4')];
  const send = async (content: string) => {
    writeFileSync(clip, content);
    await start(['clip.mp4']);
    await ended();
  };
  await send('first');
  await post('/api/files/delete', { files: [clip] });
  // The record says five bytes, for "first", but four lie there, as if an upload of "next clip"
  // had broken off. What remains is no whole copy of the deleted clip, so it may be replaced.
  writeFileSync(copy, 'next');
  await send('next clip');
  expect(readFileSync(copy, 'utf8')).toBe('next clip');
});

it('sends no clip that is still being copied in', async () => {
  const { server, start, ended } = await destination('ftp');
  const files = clips('whole.mov', 'coming.mov', 'empty.mov', 'empty.png');
  // An empty file counts as one whose copying has only begun, photo or clip.
  for (const name of files.slice(2)) writeFileSync(at(name), '');
  // Grows twenty times a second for as long as the run lasts, so two looks at the file find
  // different sizes.
  const copying = setInterval(() => appendFileSync(at('coming.mov'), 'more'), 50);
  onTestFinished(() => clearInterval(copying));
  await start(files);
  const run = await ended();
  // Before the folder goes.
  clearInterval(copying);
  const detail = expect.stringContaining('still being copied');
  // The complete clip does not suffer from the others: it is sent, and each of the three gets a
  // failure of its own.
  expect(run?.result?.files).toEqual([
    { name: 'whole.mov', ok: true },
    expect.objectContaining({ name: 'coming.mov', detail }),
    expect.objectContaining({ name: 'empty.mov', detail }),
    expect.objectContaining({ name: 'empty.png', detail }),
  ]);
  expect(readdirSync(server.root)).toEqual(['whole.mov']);
});

// On Windows a backslash separates folders, so a file with such a name cannot be made there.
it.skipIf(process.platform === 'win32')('leaves out one file whose name has a backslash', async () => {
  const { server, start, ended } = await destination('ftp');
  const files = clips('1.mov', '2.mov', '..\\a.mov', 'b\\c.jpg', '3.mov');
  // The start is accepted. A bad name fails its own file and not the whole selection, as a path
  // outside the folder would.
  expect((await start(files))[0]).toBe(202);
  const failed = { ok: false, detail: expect.stringContaining('backslash') };
  expect((await ended())?.result?.files).toMatchObject([
    { name: '..\\a.mov', ...failed },
    { name: 'b\\c.jpg', ...failed },
    ...['1.mov', '2.mov', '3.mov'].map((name) => ({ name, ok: true })),
  ]);
  expect(readdirSync(server.root)).toEqual(['1.mov', '2.mov', '3.mov']);
});

it('keeps bytes, CSV row and record with their file when its folder is renamed and made anew', async () => {
  const { server, id, start, untilHeld, ended } = await destination('ftp');
  const folder = makeFolder('Shoot');
  const files = ['sent.mov', 'waiting.mov'];
  for (const name of files) rememberTitle(write(join(folder, name)), `Own ${name}`);
  // Keeps the first clip in the middle of its transfer and the second waiting during the rename.
  server.faults.store['sent.mov'] = ['hold'];
  await start(files, { folder, csv: { format: 'dreamstime' } });
  await untilHeld();
  // Four paths: both files in Shoot, then both in Alps. The first two or the last two are cut from
  // this list below.
  const paths = ['Shoot', 'Alps'].flatMap((place) => files.map((name) => at(place, name)));
  // Else the user could take them for new ones meanwhile, and their records would go.
  expect([...withoutFilesAtWork(paths)]).toEqual(paths.slice(2));
  expect((await post('/api/folders/rename', { source: folder, name: 'Alps' }))[0]).toBe(200);
  // The rename moves the files at work along, so now the paths in Shoot are free and those in Alps
  // are taken.
  expect([...withoutFilesAtWork(paths)]).toEqual(paths.slice(0, 2));
  // New files under the old paths and names. A run that went by path alone would send these or use
  // their titles.
  for (const name of files) rememberTitle(write(join(makeFolder('Shoot'), name)), 'Another');
  server.release();

  const csv = (await ended())?.result?.csv.names[0] ?? '';
  // Only the clip already on its way arrives. waiting.mov is not sent, neither the old one nor its
  // namesake.
  expect(readdirSync(server.root).filter((name) => name !== csv)).toEqual(['sent.mov']);
  expect(readFileSync(join(server.root, csv), 'utf8')).toContain('Own sent.mov');
  // The record is found under the new path and not under the old one, where a different file lies
  // now.
  expect([...batchGetUploadRecords(getDb(), paths).destinations]).toEqual([[at('Alps', 'sent.mov'), [id]]]);
});

it('refuses a start, an edit and a delete while a run is in the way', async () => {
  const other = await destination('ftp');
  const { server, form, url, start, state, untilHeld, ended } = await destination('ftp');
  setSetting('ftpDestMaxRuns', '1');
  onTestFinished(() => void deleteSetting('ftpDestMaxRuns'));
  server.faults.store['a.mov'] = ['hold'];
  // Both starts go out together for one destination, and exactly one may win. Which one is open,
  // hence the sorting.
  const starts = await Promise.all([start(clips('a.mov')), start(['a.mov'])]);
  expect(starts.map(([status]) => status).sort()).toEqual([202, 409]);
  // An empty selection is invalid in itself, so this answer shows that the limit on runs is
  // checked first.
  expect(await other.start([])).toMatchObject([
    409,
    { error: { code: 'too-many-runs', params: { limit: 1 } } },
  ]);
  expect(await send('PUT', url, form)).toEqual(refused(409, 'busy'));
  expect(await send('DELETE', url)).toEqual(refused(409, 'busy'));

  await untilHeld();
  // The run has to end before the limit and the lock on edits are lifted for the steps below.
  server.release();
  await ended();
  deleteSetting(`ftpDestPassword:${other.id}`);
  // The missing password is noticed before the empty selection.
  expect(await other.start([])).toEqual(refused(400, 'no-password'));
  // Deleting a destination takes its upload records along, here the one for a.mov, and its run
  // state.
  expect(await send('DELETE', url)).toEqual([200, { removedRecords: 1 }]);
  expect(await state()).toBeUndefined();
  expect(await start([])).toEqual(refused(404, 'not-found'));
});

it('sends nothing from outside the library, and no line break to the server', async () => {
  const { start, state } = await destination('ftp');
  // Each body replaces one field of an otherwise valid start. The lists cover an empty one, steps
  // out of the folder, a line break, a number and a name given twice.
  const bodies: [field: string, body: object][] = [
    ['folder', { folder: 'shoot' }],
    ['folder', { folder: `${library}/..` }],
    ...[[], ['../a'], ['..'], ['a\nDELE b'], [1], ['a', 'a']].map((files): [string, object] => [
      'files',
      { files },
    ]),
    ['remoteDir', { remoteDir: 'in' }],
    ['remoteDir', { remoteDir: '/in\r\n' }],
    ['csv', { csv: { format: 'adobe' } }],
  ];
  for (const [field, body] of bodies) {
    expect(await start(['a'], body)).toMatchObject([400, { error: { code: 'invalid', field } }]);
  }
  // A refused start leaves no run behind, not even a failed one.
  expect(await state()).toBeUndefined();
});

it('tells why files and CSV failed, without a local path', async () => {
  const { server, url, form, start, ended } = await destination('ftp');
  await send('PUT', url, { ...form, parallelUploads: 3 });
  Object.assign(server.faults, {
    // Refuses every file but a.mov, and so the CSV as well.
    reply: (verb: string, name: string) => (verb === 'STOR' && name !== 'a.mov' ? '553 Not here' : undefined),
  });
  rememberTitle(at('a.mov'), 'A clip');
  const taken = { IFD2: { DateTimeOriginal: '2026:07:08 10:00:00' } };
  // No other test has this picture, or its record would follow.
  await sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } })
    .withExif(taken)
    .toFile(at('new.jpg'));
  const photo = readFileSync(at('new.jpg'));
  rememberTitle(at('new.jpg'), 'Last card');
  // The index says 1 July while the photo itself says 8 July. With two dates that disagree the
  // photo is held back as doubtful.
  getDb().exec(
    "UPDATE image_metadata SET date_created = 'Wed Jul 01 2026 10:00:00 GMT+0000' WHERE title = 'Last card'",
  );
  // Nobody has looked at this one yet. The index knows the size and time of the earlier one, as it does of all it has read.
  copyFileSync(at('new.jpg'), at('untold.jpg'));
  // Keeps the watcher from reading the file, which could replace the outdated row inserted below
  // before the run sees it.
  holdFolderIndexing(at('untold.jpg'));
  onTestFinished(() => releaseFolderIndexing(at('untold.jpg')));
  getDb()
    .prepare(`INSERT INTO image_metadata (file_path, file_mtime, title, date_created, picture, date_tags_of)
      SELECT ?, 1, title, date_created, 'earlier', '1 1' FROM image_metadata WHERE title = 'Last card'`)
    .run(at('untold.jpg'));
  // gone.mov was never written, so opening it fails; its message may name the file but not the
  // folder.
  await start([...clips('a.mov', 'b.mov'), 'gone.mov', 'new.jpg', 'untold.jpg'], {
    csv: { format: 'dreamstime' },
  });
  const result = (await ended())?.result;
  // Three workers end in any order.
  expect(result?.files.toSorted((one, other) => one.name.localeCompare(other.name))).toMatchObject([
    { name: 'a.mov', ok: true },
    { name: 'b.mov', reasonCode: 'refused', reason: 'the server refused the file: 553 Not here' },
    {
      name: 'gone.mov',
      reasonCode: 'failed',
      detail: "ENOENT: no such file or directory, open 'gone.mov'",
    },
    { name: 'new.jpg', reasonCode: 'doubtful' },
    { name: 'untold.jpg', reasonCode: 'doubtful' },
  ]);
  // A doubtful photo is left as it was: no metadata was written into it.
  for (const name of ['new.jpg', 'untold.jpg']) expect(readFileSync(at(name))).toEqual(photo);
  expect(result?.csv).toMatchObject({ state: 'failed', reason: '553 Not here' });
});

it('sends photos that the index cannot take in, as on a full disk', async () => {
  const { start, ended } = await destination('ftp');
  // Makes each new row in the index fail as a full disk would, while reading and updating still
  // work.
  getDb().exec(`CREATE TRIGGER full BEFORE INSERT ON image_metadata
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  // The trigger would break the tests after this one if it stayed.
  onTestFinished(() => void getDb().exec('DROP TRIGGER full'));
  await sharp({ create: { width: 8, height: 8, channels: 3, background: 'navy' } }).toFile(at('a.jpg'));
  await start(['a.jpg', ...clips('b.mov')]);
  expect((await ended())?.result?.files).toMatchObject([
    { name: 'a.jpg', ok: true },
    { name: 'b.mov', ok: true },
  ]);
});

it('ends a run without a connection in an error, and accepts a new host key once it is saved again', async () => {
  const { server, url, form, test, start, ended } = await destination('sftp');
  // The first connection makes the host key known, so that a different one can be noticed
  // afterwards.
  expect(await test()).toEqual({ ok: true });
  (server as SftpStandIn).faults.otherHostKey = true;
  await start(clips('a.mov'));
  // The run fails as a whole, with an error in place of a result, since no file had its turn.
  expect(await ended()).toMatchObject({
    result: null,
    error: { code: 'other', message: expect.stringContaining('save this destination again') },
  });
  // An undefined field disappears from the JSON, so the saved password is kept: testing again
  // still logs in. Saving is what lets the new key be accepted.
  await send('PUT', url, { ...form, password: undefined });
  expect(await test()).toEqual({ ok: true });
});

it("accepts a new host key of Adobe's server once its login is saved again, and does not say the password back", async () => {
  const server = await startSftpStandIn();
  onTestFinished(server.close);
  // Adobe's real host name leads to the local server for this process.
  Object.assign(process.env, await standInEnvironment({ [ADOBE_SFTP_CONFIG.host]: server.port }));
  const test = () => testSftpConnection({ ...ADOBE_SFTP_CONFIG, ...LOGIN });
  expect(await test()).toBe(true);
  server.faults.otherHostKey = true;
  // The login is unchanged, so it is the new host key that makes this fail.
  expect(await test()).toBe(false);
  // Saves the same password again; the act of saving counts, not a new value.
  const answer = await send('PUT', '/api/settings/adobestock_sftp_pass', { value: LOGIN.password });
  expect(JSON.stringify(answer)).not.toContain(LOGIN.password);
  expect(await test()).toBe(true);
});

it('recognises a server of the other protocol, and one that is not there', async () => {
  const { url, form, test } = await destination('ftp');
  // The server still speaks FTP, so a connection by SFTP reaches it but gets the wrong kind of
  // answer.
  await send('PUT', url, { ...form, protocol: 'sftp' });
  expect(await test()).toMatchObject({ code: 'wrong-protocol' });
  // No local server was given this name, so there is nothing to connect to.
  await send('PUT', url, { ...form, host: 'nowhere.example' });
  expect(await test()).toMatchObject({ code: 'unreachable' });
});

it('leaves no half file behind when the program ends', async () => {
  const { server, start, untilHeld } = await destination('sftp');
  server.faults.store['a.mov'] = ['hold'];
  await start(clips('a.mov'));
  await untilHeld();
  // Must settle only after the half file is deleted, because the folder is read right after it
  // without waiting.
  await stopAllRuns();
  expect(readdirSync(server.root)).toEqual([]);
});
