import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join, sep } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { noteFileState } from '../../metadata/dates/stored-date-tags';
import { emptyMetadata, readMetadata, readMetadataGroup } from '../../metadata/embedded/embedded-import';
import { getEditableMetadata, saveMetadataCache } from '../../metadata/metadata-index';
import { addWorkspace, invalidateSourceRoots } from '../../sources/workspaces';
import { commitBatch } from '../../status-controller';
import { findCopies } from '../../status-controller/copies';
import { addTask, getTask } from '../../status-controller/queue/processing-queue';
import { recordDestinationUploads, sentUnderName } from '../../status-controller/upload-records';
import { closeDatabase, getDb } from '../../storage/database';
import { listFileNotes, noteOfFiles } from '../../storage/file-notes';
import { followingMoves } from '../../storage/moved-files';
import {
  drainFileChanges,
  dropPendingFileChanges,
  followAtOnce,
  forgetVanished,
  queueFileAdd,
  queueFileDelete,
} from '../watch/file-changes';
import { updateFolderPathInDb } from './rekey-folder';

const drive = vi.hoisted(() => ({ hangs: false, reads: 0 }));
vi.mock('../../metadata/embedded/embedded-tags', async (importActual) => {
  const actual = await importActual<typeof import('../../metadata/embedded/embedded-tags')>();
  const readEmbeddedTags: typeof actual.readEmbeddedTags = (path) => {
    drive.reads++;
    return drive.hangs ? new Promise(() => {}) : actual.readEmbeddedTags(path);
  };
  return { ...actual, readEmbeddedTags };
});

/* What other programs do to real files, and what the watcher tells of it. */

let root: string;
const at = (path: string) => join(root, path);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'corvalo-moved-'));
  openMemoryDatabase();
  addWorkspace(root);
  invalidateSourceRoots();
});
afterEach(() => {
  vi.useRealTimers();
  drive.hangs = false;
  dropPendingFileChanges(() => true);
  closeDatabase();
  rmSync(root, { recursive: true, force: true });
});

const filesIn = (path: string): string[] =>
  statSync(path).isFile() ? [path] : readdirSync(path).flatMap((name) => filesIn(join(path, name)));

/** Nothing but their places tells these clips from each other. */
function addClip(path: string): void {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), 'a clip');
  index(at(path), path);
  getDb().prepare("INSERT INTO adobe_submissions (file_path, status) VALUES (?, 'submitted')").run(at(path));
}

/** With a time that its copies can keep. */
function addSubmitted(name: string, seconds = 1_700_000_000.123): void {
  addClip(name);
  utimesSync(at(name), seconds, seconds);
  index(at(name), name);
}

/** All that the index knows, it has known for that long. */
const waitMinutes = (minutes: number) =>
  getDb().exec(`UPDATE image_metadata SET cached_at = datetime('now', '-${minutes} minutes')`);

function index(path: string, title = ''): void {
  saveMetadataCache(path, 1, { ...emptyMetadata(), title });
  noteFileState(path, statSync(path));
}

/** "a>b" moves, "a+b" copies, "-a" deletes. "|" stands for a pause, in which what has vanished is looked for. */
function play(history: string): void {
  for (const event of history.split(' ')) {
    const [from, to] = event.split(/[>+-]/).map(at) as [string, string];
    const isCopy = event.includes('+');
    if (event.startsWith('-')) rmSync(to, { recursive: true });
    else {
      mkdirSync(dirname(to), { recursive: true });
      if (isCopy) cpSync(from, to, { recursive: true, preserveTimestamps: true });
      else renameSync(from, to);
      filesIn(to).forEach(queueFileAdd);
    }
    if (isCopy) for (const path of filesIn(to)) index(path);
    else queueFileDelete(event.startsWith('-') ? to : from);
  }
}

/** The titles of the clips that count as submitted, by their places. */
function submitted(): Record<string, string> {
  const sql = 'SELECT file_path, title FROM adobe_submissions JOIN image_metadata USING (file_path)';
  const rows = getDb().prepare<[], [string, string]>(sql).raw().all();
  return Object.fromEntries(
    rows.map(([path, title]) => [path.slice(root.length + 1).replaceAll(sep, '/'), title]),
  );
}

type Case = [string, clips: string[], history: string, expected: Record<string, string>];

test.each<Case>([
  [
    'its folder is renamed, and has a backup copy',
    ['Trip/a/1.mp4', 'Trip/b/1.mp4'],
    'Trip+Backup/Trip Trip>Alps',
    { 'Alps/a/1.mp4': 'Trip/a/1.mp4', 'Alps/b/1.mp4': 'Trip/b/1.mp4' },
  ],
  [
    'the backup is renamed with it',
    ['Trip/1.mp4'],
    'Trip+Backup/Trip Trip>Alps Backup/Trip>Backup/Alps',
    { 'Alps/1.mp4': 'Trip/1.mp4' },
  ],
  [
    'it leaves a folder that is deleted then, and has a backup copy',
    ['Card/DCIM/1.mp4'],
    'Card+Backup/Card Card/DCIM/1.mp4>Trip/1.mp4 -Card/DCIM -Card',
    { 'Trip/1.mp4': 'Card/DCIM/1.mp4' },
  ],
  [
    'another one that looks the same moves, too',
    ['Card1/1.mp4', 'Card2/1.mp4'],
    'Card1/1.mp4>Done1/1.mp4 Card2/1.mp4>Done2/1.mp4',
    { 'Done1/1.mp4': 'Card1/1.mp4', 'Done2/1.mp4': 'Card2/1.mp4' },
  ],
  [
    'its accents are written in another form there',
    ['Trip/caf\u00e9.mp4'],
    'Trip/caf\u00e9.mp4>Done/cafe\u0301.mp4',
    { 'Done/cafe\u0301.mp4': 'Trip/caf\u00e9.mp4' },
  ],
  [
    'its folder gets its old name back, and has a backup copy',
    ['Card/1.mp4'],
    'Card>Trip | Trip+Backup/Trip Trip>Alps | Alps>Trip',
    { 'Trip/1.mp4': 'Card/1.mp4' },
  ],
  [
    'its folder is renamed, and a camera makes a new one of the old name',
    ['Incoming/1.mp4', 'Camera/2.mp4'],
    'Incoming>Trip Camera/2.mp4>Incoming/2.mp4',
    { 'Trip/1.mp4': 'Incoming/1.mp4', 'Incoming/2.mp4': 'Camera/2.mp4' },
  ],
  [
    'it is renamed, and another one gets its old name',
    ['Trip/1.mp4', 'Trip/2.mp4'],
    'Trip/1.mp4>Trip/3.mp4 | Trip/2.mp4>Trip/1.mp4',
    { 'Trip/3.mp4': 'Trip/1.mp4', 'Trip/1.mp4': 'Trip/2.mp4' },
  ],
])('a clip keeps its own text and mark when %s', keepsItsOwn);

test.skipIf(process.platform !== 'linux').each<Case>([
  [
    'its folder, and it has a backup copy',
    ['Card/1.mp4'],
    'Card>trip | trip+Backup/trip | trip>Trip',
    { 'Trip/1.mp4': 'Card/1.mp4' },
  ],
  [
    'its folder, and to the index that is another one',
    ['österreich/1.mp4'],
    'österreich>Österreich',
    { 'Österreich/1.mp4': 'österreich/1.mp4' },
  ],
  ['its name', ['Trip/über.mp4'], 'Trip/über.mp4>Trip/Über.mp4', { 'Trip/Über.mp4': 'Trip/über.mp4' }],
  [
    'nothing, but a folder beside its own is deleted',
    ['Ägypten/1.mp4', 'ägypten/1.mp4'],
    '-Ägypten/1.mp4 -Ägypten',
    { 'ägypten/1.mp4': 'ägypten/1.mp4' },
  ],
])('a clip keeps its own text and mark when the letter case changes of %s', keepsItsOwn);

async function keepsItsOwn(...[_, clips, history, expected]: Case): Promise<void> {
  clips.forEach(addClip);
  for (const part of history.split(' | ')) {
    play(part);
    await forgetVanished();
  }
  expect(submitted()).toEqual(expected);
}

test('a photo without marks keeps its record when only the letter case of its folder changes', async () => {
  addClip('trip/1.jpg');
  getDb().exec('DELETE FROM adobe_submissions');
  play('trip>Trip');
  await followAtOnce([at('trip/1.jpg')], [at('trip/1.jpg')]);
  expect(getEditableMetadata(at('Trip/1.jpg'))?.title).toBe('trip/1.jpg');
});

test.skipIf(process.platform !== 'linux')(
  'a copy takes nothing from a clip whose folder only changes its letter case',
  async () => {
    addSubmitted('trip/1.mp4');
    waitMinutes(60);
    play('trip>Trip Trip+Backup Trip/1.mp4+Trip/2.mp4');
    await followAtOnce([at('trip/1.mp4')], [at('trip/1.mp4')]);
    expect(submitted()).toEqual({ 'Trip/1.mp4': 'trip/1.mp4' });
  },
);

test.skipIf(process.platform === 'linux')(
  'a clip whose name has changed its letter case is forgotten once it is deleted',
  async () => {
    addClip('Trip/a.mp4');
    renameSync(at('Trip/a.mp4'), at('Trip/A.mp4'));
    // The system tells of both names in the order of the alphabet, and there is a file under both.
    for (const name of ['A', 'a']) queueFileAdd(at(`Trip/${name}.mp4`));
    play('-Trip/A.mp4');
    await forgetVanished();
    expect(submitted()).toEqual({});
  },
);

test('a deleted scan gives what was known of it to no other that looks the same, but gets it back', async () => {
  addClip('Old/1.tif');
  mkdirSync(at('New'));
  cpSync(at('Old/1.tif'), at('New/1.tif'), { preserveTimestamps: true });
  cpSync(at('Old/1.tif'), at('New/away.tif'), { preserveTimestamps: true });
  index(at('New/1.tif'));
  noteOfFiles('in-transit', 'shutterstock:1.tif', { absPath: at('Old/1.tif') });
  recordDestinationUploads('0123456789', at('Old'), ['1.tif']);
  play('-Old/1.tif');
  await forgetVanished();
  updateFolderPathInDb(at('Old'), at('Older'));
  await followAtOnce([at('New/1.tif')]);
  // Some program has changed nothing but its rights.
  queueFileAdd(at('New/1.tif'));
  await drainFileChanges();
  expect(submitted()).toEqual({});

  mkdirSync(at('Back'));
  renameSync(at('New/away.tif'), at('Back/1.tif'));
  queueFileAdd(at('Back/1.tif'));
  await drainFileChanges();
  expect(submitted()).toEqual({ 'Back/1.tif': 'Old/1.tif' });
  expect(listFileNotes('in-transit')).toMatchObject([{ note: { absPath: at('Back/1.tif') } }]);
  expect(sentUnderName('0123456789', '1.tif').map(({ path }) => path)).toEqual([at('Back/1.tif')]);
});

const CAMERA = 'OLYMPUS DIGITAL CAMERA';
const ENTERED = { category: 'Travel', creator: 'Anna' };
const [KNOWN, CORRECTED] = ['The old pier on a morning in July', 'The new pier on a morning in July'];

/** As a photo editor does it: each time it becomes another file. */
async function exportPhoto(name: string, time: string, text = CAMERA): Promise<void> {
  exported++;
  await sharp({ create: { width: 8, height: exported, channels: 3, background: '#246' } })
    .withExif({
      IFD0: { ImageDescription: text, Artist: 'E-M10' },
      IFD2: { DateTimeOriginal: `2026:07:01 ${time}` },
    })
    .toFile(at(name));
  const later = new Date(Date.now() + exported * 15_000);
  utimesSync(at(name), later, later);
}
let exported = 0;

interface Exports {
  what: string;
  times: Record<string, string>;
  /** Those of the files that come, if they are others, and their texts. */
  next?: Record<string, string>;
  text?: string;
  isAsked?: true;
  /** Before the watcher has told of them. */
  isPressed?: true;
  expected: Record<string, string>;
}

const TWO = { '1.jpg': '10:00:01', '2.jpg': '10:00:02' };

test.each<Exports>([
  { what: 'two of two seconds', times: TWO, expected: { '1.jpg': KNOWN, '2.jpg': KNOWN } },
  {
    what: 'one with a new text',
    times: { '1.jpg': '10:00:01' },
    text: CORRECTED,
    expected: { '1.jpg': CORRECTED },
  },
  {
    what: 'one of another second',
    times: TWO,
    next: { ...TWO, '1.jpg': '11:00:01' },
    expected: { '2.jpg': KNOWN },
  },
  {
    what: 'two that are sent at once',
    times: TWO,
    isPressed: true,
    expected: { '1.jpg': KNOWN, '2.jpg': KNOWN },
  },
  { what: 'one at another place', times: TWO, next: { '3.jpg': '10:00:01' }, expected: {} },
  { what: 'one of a burst', times: { ...TWO, '3.jpg': '10:00:01' }, next: TWO, expected: { '2.jpg': KNOWN } },
  { what: 'one with a date alone', times: { '1.jpg': '00:00:00' }, expected: {} },
  { what: 'one that may be new', times: { '1.jpg': '10:00:01' }, isAsked: true, expected: {} },
])(
  'a deleted photo gets back what was known of it only if it is sure to be the same: $what',
  async ({ times, next = times, text, isAsked, isPressed, expected }) => {
    for (const [name, time] of Object.entries(times)) {
      await exportPhoto(name, time);
      const metadata = { ...(await readMetadata(at(name))), description: KNOWN, ...ENTERED };
      saveMetadataCache(at(name), 1, metadata);
      commitBatch({ agency: 'adobe', filePaths: [at(name)], status: 'submitted' });
    }
    play(
      Object.keys(times)
        .map((name) => `-${name}`)
        .join(' '),
    );
    await drainFileChanges();
    for (const [name, time] of Object.entries(next)) {
      await exportPhoto(name, time, text);
      if (!isPressed) queueFileAdd(at(name));
      if (isAsked) await readMetadata(at(name));
    }
    if (isAsked) getDb().exec('UPDATE image_metadata SET may_be_new = 1');
    await (isPressed ? followAtOnce(Object.keys(next).map(at)) : drainFileChanges());
    const sql = 'SELECT file_path FROM adobe_submissions';
    const back = getDb().prepare<[], string>(sql).pluck().all();
    expect(
      Object.fromEntries(back.map((path) => [basename(path), getEditableMetadata(path)?.description])),
    ).toEqual(expected);
    // Nobody is asked whether it is a copy of itself.
    expect([...findCopies(back)]).toEqual([]);
    for (const path of back) {
      const { height } = await sharp(path).metadata();
      expect(getEditableMetadata(path, statSync(path).mtimeMs)).toMatchObject({ height, ...ENTERED });
    }
  },
);

test.each([
  ['exported anew', 'before', '1.jpg'],
  ['exported anew', 'after', '1.jpg'],
  ['taken to another folder', 'before', 'Back/1.jpg'],
  ['taken to another folder', 'after', 'Back/1.jpg'],
])(
  'a photo that is %s while it is being submitted counts as submitted: stored %s it is back',
  (_, moment, place) =>
    followingMoves('adobe', async () => {
      const store = () => commitBatch({ agency: 'adobe', filePaths: [at('1.jpg')], status: 'submitted' });
      await exportPhoto('1.jpg', '10:00:01');
      await readMetadata(at('1.jpg'));
      mkdirSync(at('Back'));
      cpSync(at('1.jpg'), at('Back/away'), { preserveTimestamps: true });
      play('-1.jpg');
      await drainFileChanges();
      if (moment === 'before') store();
      if (place === '1.jpg') await exportPhoto(place, '10:00:01');
      else renameSync(at('Back/away'), at(place));
      queueFileAdd(at(place));
      await drainFileChanges();
      if (moment === 'after') store();
      expect(Object.keys(submitted())).toEqual([place]);
    }),
);

test.each([
  ['is known again', 0.5],
  ['is not known again', 0],
])(
  'of two photos of one second, the other %s, and gets nothing of a deleted one with its name',
  async (_, part) => {
    for (const [name, minute] of [
      ['1.jpg', 0],
      ['2.jpg', 1],
    ] as const) {
      await exportPhoto(name, '10:00:01');
      utimesSync(at(name), 0, 1_700_000_000 + 60 * minute + part);
      await readMetadata(at(name));
    }
    commitBatch({ agency: 'adobe', filePaths: [at('1.jpg')], status: 'submitted' });
    play('-1.jpg');
    await drainFileChanges();
    play('2.jpg>1.jpg');
    await readMetadata(at('1.jpg'));
    await followAtOnce([at('1.jpg')]);
    await drainFileChanges();
    expect(submitted()).toEqual({});
  },
);

test('of two deleted photos of one name, each that is back gets its own marks and notes', async () => {
  const happens = async (history: string, time?: string) => {
    if (time) await exportPhoto('1.jpg', time).then(() => queueFileAdd(at('1.jpg')));
    else play(history);
    await drainFileChanges();
  };
  const notes = () => listFileNotes<{ absPath: string }>('in-transit').map(({ note }) => note.absPath);
  await happens('+', '10:00:01');
  noteOfFiles('in-transit', 'shutterstock:1.jpg', { absPath: at('1.jpg') });
  await happens('-1.jpg');
  await happens('+', '10:00:02');
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 3_600_000 });
  await followingMoves('adobe', async () => {
    await happens('-1.jpg');
    await happens('+', '10:00:01');
    expect(notes()).toEqual([at('1.jpg')]);
    await happens('1.jpg>Old/1.jpg');
    await happens('+', '10:00:02');
    commitBatch({ agency: 'adobe', filePaths: [at('1.jpg')], status: 'submitted' });
    expect([notes(), Object.keys(submitted())]).toEqual([[at('Old/1.jpg')], ['1.jpg']]);
  });
});

test('a press for many new photos on a drive that hangs waits for it once', async () => {
  const names = Array.from({ length: 40 }, (_, second) => `${second + 10}.jpg`);
  for (const name of names) await exportPhoto(name, `10:00:${name.slice(0, 2)}`);
  await readMetadataGroup(names.map(at));
  for (const name of names) play(`-${name}`);
  await drainFileChanges();
  for (const name of names) await exportPhoto(name, `10:00:${name.slice(0, 2)}`);
  names.map(at).forEach(queueFileAdd);
  Object.assign(drive, { hangs: true, reads: 0 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let isAnswered = false;
  void followAtOnce(names.map(at)).then(() => (isAnswered = true));
  while (drive.reads < 16) await nextTurn();
  while (!isAnswered) {
    await vi.advanceTimersByTimeAsync(10_000);
    await nextTurn();
  }
  expect(drive.reads).toBe(16);
});

test('what waits for a moved clip at its new place goes on waiting for it', async () => {
  addClip('Trip/1.mp4');
  play('Trip>Alps');
  const task = addTask({ type: 'adobe', folder: at('Alps'), files: ['1.mp4'] });
  getDb().exec(`INSERT INTO jobs (id, intent, folder, created_at, updated_at) VALUES ('j', 'submit-only', '${at('Alps')}', 0, 0);
    INSERT INTO job_steps (id, job_id, type, status, files, seq, created_at, updated_at)
    VALUES ('s', 'j', 'adobe', 'interrupted', '["1.mp4"]', 1, 0, 0)`);
  await forgetVanished();
  const files = getDb().prepare('SELECT files FROM job_steps').pluck().get();
  expect([submitted(), getTask(task.id)?.files, files]).toEqual([
    { 'Alps/1.mp4': 'Trip/1.mp4' },
    ['1.mp4'],
    '["1.mp4"]',
  ]);
});

test('whoever cannot wait has his clip follow first, and a new one at its old place keeps its own', async () => {
  const names = Array.from({ length: 300 }, (_, at) => `${at}.mp4`);
  for (const name of names) addClip(`Card/${name}`);
  play('Card>Done');
  const following = forgetVanished();
  await followAtOnce([at('Done/0.mp4')]);
  const first = Object.keys(submitted()).filter((path) => path.startsWith('Done/'));
  addClip('Card/0.mp4');
  await following;
  expect(first).toContain('Done/0.mp4');
  expect(first.length).toBeLessThan(names.length);
  expect(submitted()).toMatchObject({ 'Card/0.mp4': 'Card/0.mp4', 'Done/0.mp4': 'Card/0.mp4' });
});

test('what another program renames has its mark at once', async () => {
  addSubmitted('1.jpg');
  addSubmitted('2.jpg', 1_700_000_000.124);
  waitMinutes(60);
  play('1.jpg>aa.jpg 2.jpg>b.jpg');
  // A page has shown one of them before its name was corrected, and after.
  index(at('aa.jpg'));
  play('aa.jpg>a.jpg');
  index(at('a.jpg'));
  await followAtOnce([at('a.jpg'), at('b.jpg')]);
  expect(submitted()).toEqual({ 'a.jpg': '1.jpg', 'b.jpg': '2.jpg' });
});

test.each<[string, () => void]>([
  [
    'has the same whole second',
    () => {
      addSubmitted('1.jpg', 1_700_000_000);
      play('1.jpg>a.jpg');
    },
  ],
  [
    'may be another one that was submitted',
    () => {
      addSubmitted('1.jpg');
      addSubmitted('2.jpg');
      play('1.jpg>a.jpg -2.jpg');
    },
  ],
  [
    'may be another one that was not',
    () => {
      addSubmitted('1.jpg');
      play('1.jpg+2.jpg');
      waitMinutes(11);
      play('-1.jpg 2.jpg>a.jpg');
    },
  ],
  [
    'came together with another one like it',
    () => {
      addSubmitted('1.jpg');
      play('1.jpg+b.jpg 1.jpg>a.jpg');
    },
  ],
  [
    'was there before',
    () => {
      addSubmitted('1.jpg');
      play('1.jpg+a.jpg');
      waitMinutes(11);
      play('-1.jpg');
    },
  ],
  [
    'has replaced one that came a moment ago',
    () => {
      writeFileSync(at('a.jpg'), 'an earlier version');
      index(at('a.jpg'), 'typed here');
      addSubmitted('1.jpg');
      play('1.jpg>a.jpg');
      noteFileState(at('a.jpg'), statSync(at('a.jpg')));
    },
  ],
])('the mark of a photo that vanished goes to no file that %s', async (_, happens) => {
  happens();
  await forgetVanished();
  expect(submitted()).toEqual({});
});

test('clips that move on while they are looked for are found at their last place', async () => {
  const names = Array.from({ length: 300 }, (_, at) => `${at}.mp4`);
  for (const name of names) addClip(`Card/${name}`);
  const countIn = (folder: string) =>
    Object.keys(submitted()).filter((path) => path.startsWith(folder)).length;
  play('Card>Trip');
  const first = forgetVanished();
  await vi.waitUntil(() => countIn('Trip/') > 0, { interval: 1 });
  play('Trip>Alps');
  await Promise.all([first, forgetVanished()]);
  expect(countIn('Alps/')).toBe(names.length);
});
