import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WatchEvent } from '../../../common/ai/watch';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { LEFT_IN_CLOUD_TEXT } from '../../lib/entries';
import { sleep } from '../../lib/waits';
import { copyFiles, copyMarksAndTexts } from '../../services/library/files/file-copies';
import { moveFiles, renameFiles } from '../../services/library/files/file-operations';
import { moveFolder, renameFolder } from '../../services/library/folders/folder-transfer';
import {
  dropPendingFileChanges,
  forgetVanished,
  queueFileAdd,
  queueFileDelete,
} from '../../services/library/watch/file-changes';
import { interruptWatches } from '../../services/library/watch/tree-watcher';
import { noteFileState } from '../../services/metadata/dates/stored-date-tags';
import { emptyMetadata, readMetadata } from '../../services/metadata/embedded/embedded-import';
import { saveMetadataCache } from '../../services/metadata/metadata-index';
import { addWorkspace, invalidateSourceRoots } from '../../services/sources/workspaces';
import { closeDatabase } from '../../services/storage/database';
import { trackArrivals } from './arrivals';
import { isWatching, STABILITY_DELAY_MS, startWatching, stopAllWatchers } from './watch';

const jobs = vi.hoisted((): { folder: string; files: string[] }[] => []);
const stopAutoJobs = vi.hoisted(() => vi.fn());
const listeners = vi.hoisted(() => new Set<(event: object) => void>());
/** When set, no job can be stored. */
const storage = vi.hoisted((): { fault?: Error } => ({}));
vi.mock('../../services/job-coordinator', () => ({
  createJobs(added: typeof jobs) {
    if (storage.fault) throw storage.fault;
    return added.map((job) => ({ job: { id: String(jobs.push(job)) } }));
  },
  stopAutoJobs,
  getStep: (id: string) => jobs[Number(id) - 1],
  subscribeToStepEvents(listener: (event: object) => void) {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
}));

/** Every look at a file so far, for a test that must act after one. */
const looks = vi.hoisted((): Promise<Stats>[] => []);
/** The paths of files that nobody may read. */
const locked = vi.hoisted(() => new Set<unknown>());
/** What files have for their creation time, where that is not the real one. */
const drive = vi.hoisted((): { birthtimeMs?: number } => ({}));
vi.mock('node:fs/promises', async (original) => {
  const files = await original<typeof import('node:fs/promises')>();
  const stat = async (path: string) => Object.assign(await files.stat(path), drive);
  const open: typeof files.open = async (path, ...more) => {
    if (locked.has(path)) throw Object.assign(new Error('in use'), { code: 'EBUSY' });
    return files.open(path, ...more);
  };
  return { ...files, open, stat: (path: string) => looks[looks.push(stat(path)) - 1] };
});

const eventually = <T>(look: () => T) => expect.poll(look);
/** One of the test before may still come. */
const taken = () =>
  jobs
    .map(({ files }) => relative(root, files[0]!).replaceAll(sep, '/'))
    .filter((path) => !path.startsWith('../'));
let root: string;

beforeEach(() => {
  openMemoryDatabase();
  root = join(mkdtempSync(join(process.env.HOME!, 'watch-')), 'Photos');
  mkdirSync(root);
  jobs.length = 0;
});

afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  delete drive.birthtimeMs;
  delete storage.fault;
  await stopAllWatchers();
  closeDatabase();
});

function write(name: string): string {
  const path = join(root, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, name);
  return path;
}

async function writeDescribed(name: string): Promise<string> {
  const path = write(name);
  const text = '<rdf:Alt><rdf:li xml:lang="x-default">By hand</rdf:li></rdf:Alt>';
  const xmp = `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#">
    <rdf:Description rdf:about="" xmlns:dc="http://purl.org/dc/elements/1.1/"><dc:title>${text}</dc:title>
    <dc:description>${text}</dc:description><dc:subject><rdf:Bag><rdf:li>hand</rdf:li></rdf:Bag></dc:subject>
    </rdf:Description></rdf:RDF></x:xmpmeta>`;
  await sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } })
    .withXmp(xmp)
    .toFile(path);
  return path;
}

/** As metadata is saved: a new file takes the place of the old one. */
const saveAgain = (name: string) => renameSync(write('.draft'), join(root, name));

async function watch(folder = root) {
  const client = new AbortController();
  const events: WatchEvent['type'][] = [];
  startWatching(folder, client.signal, ({ type }) => events.push(type), 50);
  await eventually(() => events).toEqual(['watch:started']);
  return { events, leave: () => client.abort() };
}

/** Of the files that lie there now. Each new folder has its own watch, so a later file's arrival proves nothing. */
async function lookedAt(...names: string[]): Promise<void> {
  const identity = ({ ino, birthtimeMs }: Stats) => `${ino}:${birthtimeMs}`;
  const seen = () => Promise.all(looks.map((look) => look.then(identity, () => 'gone')));
  for (const name of names) await eventually(seen).toContain(identity(statSync(join(root, name))));
}

async function arrives(name: string): Promise<void> {
  write(name);
  await eventually(taken).toContain(name);
}

test('only new media are taken, and each once, however often they are saved or renamed', async () => {
  write('old.jpg');
  const outside = await writeDescribed('../outside.jpg');
  await sleep(100);
  await watch();
  saveAgain('old.jpg');
  renameSync(outside, join(root, 'moved.jpg'));
  for (const name of ['.hidden/a.jpg', '._b.jpg', 'notes.txt']) write(name);
  await arrives('a/b/New.JPG');
  expect(jobs[0]).toMatchObject({ intent: 'auto-watch', folder: join(root, 'a/b') });

  await lookedAt('old.jpg', 'moved.jpg');
  saveAgain('moved.jpg');
  renameSync(await writeDescribed('.draft.jpg'), join(root, 'a/b/New.JPG'));
  await lookedAt('moved.jpg', 'a/b/New.JPG');
  await arrives('second.mp4');
  renameSync(join(root, 'old.jpg'), join(root, 'renamed.jpg'));
  renameSync(join(root, 'a'), join(root, 'c'));
  await arrives('d/last.jpg');
  expect(taken()).toEqual(['a/b/New.JPG', 'second.mp4', 'd/last.jpg']);
});

test('what the user moves or copies here in this program keeps its texts, however new it looks', async () => {
  const described = ['../single.jpg', '../Shoot/one.jpg'].map(write);
  const bare = ['../bare.jpg', '../drawn.jpg', '../generated.jpg'].map(write);
  await watch();
  for (const path of [...described, ...bare]) saveAgain(relative(root, path));
  const texts = [{ title: 'By hand' }, { description: 'Fishing boats on the beach of Hastings at dawn' }];
  for (const [at, path] of described.entries())
    saveMetadataCache(path, 1, { ...emptyMetadata(), ...texts[at] });
  // Cameras and programs write such ones into each picture.
  const written = [
    { description: 'DCIM/100MEDIA/DJI_0001.JPG' },
    { title: 'Untitled-1' },
    { description: 'a boat with a red sail on the calm sea at dusk --ar 16:9 --v 6.1' },
  ];
  for (const [at, path] of bare.entries()) saveMetadataCache(path, 1, { ...emptyMetadata(), ...written[at] });
  addWorkspace(dirname(root));
  const { copied } = await copyFiles([await writeDescribed('../copy.jpg')], root);
  expect(copied).toHaveLength(1);
  saveMetadataCache(join(root, 'muted.mp4'), 1, { ...emptyMetadata(), ...texts[0] });
  await copyMarksAndTexts(described[0]!, write('muted.mp4'));
  const { errors } = await moveFiles([described[0]!, ...bare], root);
  expect([errors, await moveFolder(dirname(described[1]!), root)]).toEqual([
    [],
    { path: join(root, 'Shoot') },
  ]);
  await lookedAt('single.jpg', 'Shoot/one.jpg', 'copy.jpg', 'muted.mp4');
  await arrives('Shoot/new.jpg');
  const expected = ['Shoot/new.jpg', 'bare.jpg', 'drawn.jpg', 'generated.jpg'];
  await eventually(() => taken().toSorted()).toEqual(expected);
});

test('a copy keeps its texts on a drive whose clock is ahead', async () => {
  addWorkspace(dirname(root));
  const photo = await writeDescribed('../photo.jpg');
  await watch();
  drive.birthtimeMs = Date.now() + 2000;
  await copyFiles([photo], root);
  await arrives('new.jpg');
  expect(taken()).toEqual(['new.jpg']);
});

test('a photo that another program renames before its texts have come is taken once more', async () => {
  await watch();
  for (const name of ['a.jpg', 'b/c.jpg', 'own.jpg']) await arrives(name);
  renameSync(join(root, 'a.jpg'), join(root, 'A 1.jpg'));
  renameSync(join(root, 'b'), join(root, 'd'));
  // The job goes along.
  await renameFiles([{ oldPath: join(root, 'own.jpg'), newName: 'renamed.jpg' }]);
  await lookedAt('renamed.jpg');
  await eventually(() => taken().slice(3).toSorted()).toEqual(['A 1.jpg', 'd/c.jpg']);
  await arrives('last.jpg');
  expect(taken()).toHaveLength(6);
});

test('a photo that another program rates and then renames is taken once more, unless it has all its texts', async () => {
  write('old.jpg');
  await sleep(100);
  await watch();
  const names = ['described.jpg', 'foreign.jpg', 'rated.jpg', 'titled.jpg'];
  for (const name of names) await arrives(name);
  // Its description comes from the camera.
  const texts = { title: 'By hand', description: 'OLYMPUS DIGITAL CAMERA', keywords: ['sea'] };
  saveMetadataCache(join(root, 'new titled.jpg'), 1, { ...emptyMetadata(), ...texts });
  saveMetadataCache(join(root, 'new foreign.jpg'), 1, { ...emptyMetadata(), title: '黃昏的港口' });
  renameSync(await writeDescribed('.draft.jpg'), join(root, 'described.jpg'));
  for (const name of ['old.jpg', 'foreign.jpg', 'rated.jpg', 'titled.jpg']) saveAgain(name);
  await lookedAt('old.jpg', ...names);
  for (const name of ['old.jpg', ...names]) renameSync(join(root, name), join(root, `new ${name}`));
  await lookedAt('new old.jpg', ...names.map((name) => `new ${name}`));
  await arrives('last.jpg');
  const expected = ['last.jpg', 'new rated.jpg', 'new titled.jpg'];
  await eventually(() => taken().slice(4).toSorted()).toEqual(expected);
});

test.each([
  ['knows no creation time', process.platform, 0],
  ['gives copies that of their originals', 'darwin', 1e12],
] as const)('new photos are taken, and no old ones, from a drive that %s', async (_, system, birthtimeMs) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(system);
  drive.birthtimeMs = birthtimeMs;
  for (const name of ['renamed.jpg', 'edited.jpg']) write(name);
  const arrived: string[] = [];
  const arrivals = trackArrivals(20, (path) => arrived.push(relative(root, path)));
  await arrivals.noteContents(root);
  const come = (...names: string[]) => {
    for (const name of names) arrivals.noteChange(join(root, name));
  };

  renameSync(join(root, 'renamed.jpg'), join(root, 'old.jpg'));
  saveAgain('edited.jpg');
  await writeDescribed('described.jpg');
  write('new.jpg');
  come('old.jpg', 'edited.jpg', 'described.jpg', 'new.jpg');
  await eventually(() => arrived).toContain('new.jpg');

  await writeDescribed('new.jpg');
  come('new.jpg');
  await Promise.all(looks);
  renameSync(join(root, 'new.jpg'), join(root, 'known.jpg'));
  write('last.jpg');
  come('known.jpg', 'last.jpg');
  await eventually(() => arrived).toContain('last.jpg');
  expect(arrived).toEqual(['new.jpg', 'last.jpg']);
});

test.runIf(process.platform === 'linux')('the creation time tells old photos that are moved in', async () => {
  const path = write('photo.jpg');
  await sleep(100);
  const arrived = vi.fn();
  const arrivals = trackArrivals(20, arrived);
  arrivals.noteChange(path);
  await eventually(() => looks.length).toBeGreaterThan(1);
  await sleep(50);
  expect(arrived).not.toHaveBeenCalled();
});

test('a clip that another program moves here with its texts is not taken', async () => {
  drive.birthtimeMs = 0;
  addWorkspace(dirname(root));
  invalidateSourceRoots();
  const [clip, moved] = [write('../clip.mp4'), join(root, 'clip.mp4')];
  saveMetadataCache(clip, 1, { ...emptyMetadata(), title: 'By hand' });
  noteFileState(clip, statSync(clip));
  const arrived = vi.fn();
  const arrivals = trackArrivals(20, arrived);
  renameSync(clip, moved);
  queueFileDelete(clip);
  queueFileAdd(moved);
  const last = write('last.mp4');
  for (const path of [moved, last]) arrivals.noteChange(path);
  await eventually(() => arrived.mock.calls).toContainEqual([last]);
  expect(arrived).toHaveBeenCalledOnce();
  dropPendingFileChanges(() => true);
});

test('a photo with known texts that another program exports anew is not taken', async () => {
  drive.birthtimeMs = 0;
  addWorkspace(root);
  invalidateSourceRoots();
  const path = join(root, 'photo.jpg');
  const exportPhoto = (width: number) =>
    sharp({ create: { width, height: 8, channels: 3, background: '#246' } })
      .withExif({ IFD2: { DateTimeOriginal: '2026:07:01 10:00:01' } })
      .toFile(path);
  await exportPhoto(8);
  saveMetadataCache(path, 1, { ...(await readMetadata(path)), title: 'By hand' });
  rmSync(path);
  queueFileDelete(path);
  await forgetVanished();
  await exportPhoto(800);
  queueFileAdd(path);
  const arrived = vi.fn();
  const arrivals = trackArrivals(20, arrived);
  const last = write('last.jpg');
  for (const photo of [path, last]) arrivals.noteChange(photo);
  await eventually(() => arrived.mock.calls).toContainEqual([last]);
  expect(arrived).toHaveBeenCalledOnce();
  dropPendingFileChanges(() => true);
});

test('a photo that another program renames while those before it are read is taken', async () => {
  drive.birthtimeMs = 0;
  const arrived: string[] = [];
  const come = (name: string) => arrivals.noteChange(join(root, name));
  const arrivals = trackArrivals(20, (path) => {
    if (arrived.push(relative(root, path)) > 1) return;
    renameSync(join(root, 'c.jpg'), join(root, 'd.jpg'));
    come('d.jpg');
  });
  for (const name of ['a.jpg', 'b.jpg', 'c.jpg']) come(relative(root, write(name)));
  await eventually(() => arrived).toContain('d.jpg');
});

test('a copy that stalls is taken only after its end, under the name that was first reported', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const arrived = vi.fn();
  const arrivals = trackArrivals(STABILITY_DELAY_MS, arrived);
  const path = write('Clip.mp4');
  for (const spelling of [path, path, join(root, 'clip.mp4')]) {
    appendFileSync(path, 'more');
    arrivals.noteChange(spelling);
    await vi.advanceTimersByTimeAsync(4000);
  }
  expect([vi.getTimerCount(), arrived.mock.calls]).toEqual([1, []]);
  await vi.advanceTimersByTimeAsync(1000);
  vi.useRealTimers();
  await eventually(() => arrived.mock.calls).toEqual([[path]]);
});

test('a clip that Windows is still copying is taken only after its end', async () => {
  await watch();
  const clip = join(root, 'clip.mp4');
  locked.add(clip);
  write('clip.mp4');
  await arrives('a.jpg');
  await sleep(200);
  expect(taken()).toEqual(['a.jpg']);
  locked.clear();
  await eventually(taken).toEqual(['a.jpg', 'clip.mp4']);
});

test('a photo whose copy pauses is taken only after its end', async () => {
  await watch();
  const photo = await sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } })
    .jpeg()
    .toBuffer();
  const path = join(root, 'half.jpg');
  writeFileSync(path, photo.subarray(0, -20));
  await arrives('a.jpg');
  await sleep(200);
  expect(taken()).toEqual(['a.jpg']);
  appendFileSync(path, photo.subarray(-20));
  await eventually(taken).toEqual(['a.jpg', 'half.jpg']);
});

test('photos of the next card are taken under the names of the last one, unless they have texts', async () => {
  await watch();
  for (const name of ['a.jpg', 'b.jpg']) await arrives(name);
  for (const name of ['a.jpg', 'b.jpg']) renameSync(join(root, name), join(root, '..', name));
  await arrives('c.jpg');
  write('a.jpg');
  await writeDescribed('b.jpg');
  await eventually(() => taken().length).toBe(4);
  await lookedAt('b.jpg');
  await arrives('last.jpg');
  expect(taken()).toEqual(['a.jpg', 'b.jpg', 'c.jpg', 'a.jpg', 'last.jpg']);
});

test('photos of the next card are taken when the folder of the last one was renamed', async () => {
  addWorkspace(dirname(root));
  await watch();
  for (const name of ['Import/Day 1/a.jpg', 'Import/b.jpg']) await arrives(name);
  await renameFolder(join(root, 'Import'), 'Rome');
  await arrives('c.jpg');
  write('Import/Day 1/a.jpg');
  await writeDescribed('Import/b.jpg');
  await eventually(() => taken().length).toBe(4);
  await lookedAt('Import/b.jpg');
  await arrives('last.jpg');
  expect(taken().slice(2)).toEqual(['c.jpg', 'Import/Day 1/a.jpg', 'last.jpg']);
});

test('a clip is taken once more when it has grown, unless it has texts by then', async () => {
  await watch();
  for (const name of ['a.mp4', 'b.mp4', 'c.mp4']) await arrives(name);
  saveMetadataCache(join(root, 'b.mp4'), 1, { ...emptyMetadata(), title: 'By hand' });
  for (const name of ['a.mp4', 'b.mp4']) for (const _ of 'xy') appendFileSync(join(root, name), 'more');
  // Another file, as after a tool has changed it.
  writeFileSync(join(root, '.c'), 'a longer clip');
  renameSync(join(root, '.c'), join(root, 'c.mp4'));
  await eventually(() => taken().length).toBe(4);
  await arrives('last.jpg');
  expect(taken().slice(3)).toEqual(['a.mp4', 'last.jpg']);
});

test('an old photo that is moved in and saved within the quiet time is not taken', async () => {
  const moved = await writeDescribed('moved.jpg');
  await sleep(100);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const arrived = vi.fn();
  const arrivals = trackArrivals(STABILITY_DELAY_MS, arrived);
  arrivals.noteChange(moved);
  await Promise.allSettled(looks);
  renameSync(await writeDescribed('.draft.jpg'), moved);
  const fresh = write('fresh.jpg');
  for (const path of [moved, fresh]) arrivals.noteChange(path);
  await vi.advanceTimersByTimeAsync(STABILITY_DELAY_MS);
  await Promise.allSettled(looks);
  vi.useRealTimers();
  await eventually(() => arrived.mock.calls).toContainEqual([fresh]);
  expect(arrived).toHaveBeenCalledOnce();
});

test.each(['older', 'newer'] as const)(
  'Auto goes on while one of two pages has it on; the %s leaves',
  async (first) => {
    const pages = { older: await watch(), newer: await watch() };
    const last = pages[first === 'older' ? 'newer' : 'older'];
    pages[first].leave();
    await arrives('a.jpg');
    expect([taken(), last.events]).toEqual([['a.jpg'], ['watch:started', 'watch:file-detected']]);

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    stopAutoJobs.mockClear();
    last.leave();
    // The computer sleeps: whatever the time, the timer that runs is due.
    vi.advanceTimersToNextTimer();
    vi.advanceTimersByTime(3000);
    // As when a folder was renamed.
    const [again, renamed] = [await watch(), await watch(dirname(root))];
    vi.advanceTimersByTime(60_000);
    expect(isWatching(root)).toBe(true);
    again.leave();
    vi.advanceTimersByTime(5000);
    expect([isWatching(root), again.events.at(-1)]).toEqual([false, 'watch:stopped']);
    const isOver = (path: string) => stopAutoJobs.mock.lastCall![0](path);
    // The other watch has it, too.
    expect(isOver(join(root, 'a.jpg'))).toBe(false);
    renamed.leave();
    vi.advanceTimersByTime(5000);
    expect(isOver('/moved.jpg')).toBe(true);
  },
);

test('a folder that was away is watched again', async () => {
  const { events } = await watch();
  rmSync(root, { recursive: true });
  await eventually(() => events).toContain('watch:error');
  mkdirSync(root);
  let count = 0;
  await expect.poll(() => write(`${count++}.jpg`) && taken().length, { interval: 300 }).toBeGreaterThan(0);
});

test('what came while the watch was broken off is taken afterwards, and nothing else', async () => {
  write('old.jpg');
  const outside = await writeDescribed('../outside.jpg');
  await sleep(100);
  const { events } = await watch();
  await arrives('Import/a.jpg');
  await interruptWatches(root);
  expect(events).toContain('watch:error');
  rmSync(join(root, 'Import'), { recursive: true });
  renameSync(outside, join(root, 'moved.jpg'));
  write('missed.jpg');
  await eventually(taken).toContain('missed.jpg');
  // The next card.
  write('Import/a.jpg');
  await eventually(() => taken().length).toBe(3);
  await arrives('last.jpg');
  expect(taken()).toEqual(['Import/a.jpg', 'missed.jpg', 'Import/a.jpg', 'last.jpg']);
});

test('a photo that was not at fault gets further tries, first alone and then with all others', async () => {
  const names = ['a.jpg', 'b.jpg', 'c.jpg', 'd.jpg'];
  const { events } = await watch();
  for (const name of names) await arrives(name);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const tell = (name: string, ...events: object[]) => {
    const id = String(jobs.findLastIndex(({ files }) => files[0] === join(root, name)) + 1);
    const about = { jobId: id, stepId: id, intent: 'auto-watch', file: join(root, name) };
    for (const event of events) for (const listener of listeners) listener({ ...about, ...event });
    return new Promise(setImmediate);
  };
  const fail = (name: string, code?: string, error = 'No') => {
    const said = code ? [{ kind: 'file-error', error, code }] : [];
    return tell(name, ...said, { kind: 'step-terminal', status: 'error', error });
  };
  const succeed = (name: string, result = {}) =>
    tell(name, { kind: 'file-completed', result }, { kind: 'step-terminal', status: 'done' });
  /** What is tried within that time. */
  const triedIn = (minutes: number) => {
    const before = taken().length;
    vi.advanceTimersByTime(minutes * 60_000 + 100);
    return taken().slice(before);
  };

  await fail('d.jpg', 'parse-failure');
  await fail('a.jpg');
  await fail('b.jpg', 'connection');
  await fail('c.jpg', 'unknown', `c.jpg cannot be read: ${LEFT_IN_CLOUD_TEXT}`);
  // For "a.jpg" the AI could not begin. What has failed with a photo is told as it fails.
  expect(events.filter((type) => type === 'watch:error')).toHaveLength(1);
  const turns = [1, 2, 4, 8, 16, 32, 60, 60];
  for (const [at, minutes] of turns.entries()) {
    expect(triedIn(minutes - 0.1)).toEqual([]);
    const name = names[at % 3]!;
    expect(triedIn(0.1)).toEqual([name]);
    await fail(name);
  }
  storage.fault = new Error('database or disk is full');
  expect([triedIn(60), events.at(-1)]).toEqual([[], 'watch:error']);
  delete storage.fault;

  // A photo that brings its texts along says nothing of the model.
  await succeed('d.jpg');
  expect(triedIn(0)).toEqual([]);

  // From now on, "a.jpg" takes its server down.
  for (const due of [['a.jpg', 'b.jpg', 'c.jpg'], ['a.jpg'], ['a.jpg']]) {
    await succeed('d.jpg', { debugLog: {} });
    expect(triedIn(0)).toEqual(due);
    await fail('a.jpg', 'server-5xx');
  }
  expect(triedIn(600)).toEqual([]);
});
