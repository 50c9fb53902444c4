import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { EnrichedFile } from '../../../../common/library/records';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { noteTransit } from '../../../submission/core/same-name/in-transit';
import { FFMPEG_BIN } from '../../media/ffmpeg';
import { updateVideoInfo } from '../../media/stored-video-info';
import { saveCacheEntry } from '../../media/thumbnail-cache';
import { resolveShootDatesForFiles } from '../../metadata/dates/shoot-date-resolution';
import { readMetadata } from '../../metadata/embedded/embedded-import';
import { stopFileUpdates } from '../../metadata/embedded/file-updates';
import { listNotes } from '../../metadata/embedded/write-notes';
import { saveMetadataEdit } from '../../metadata/metadata-edits';
import { saveMetadataCache } from '../../metadata/metadata-index';
import { addTask, commitBatch, removeTask, setStatus } from '../../status-controller';
import { findCopies } from '../../status-controller/copies';
import { recordDestinationUploads, recordProvenUploads } from '../../status-controller/upload-records';
import { closeDatabase } from '../../storage/database';
import { followingMoves } from '../../storage/moved-files';
import { listFolder } from '../folders/folder-listing';
import { registerFiles } from '../watch/backfill';
import { lookAgain } from '../watch/folder-watcher';
import { copyMarks, copyMarksAndTexts } from './file-copies';
import { renameFiles } from './file-operations';
import { takeForNew, takeForSame } from './new-shots';

vi.mock('../watch/folder-watcher', { spy: true });

const NAMES = ['1.jpg', '2.jpg', '3.jpg'];
const OLD_TIMES = ['10:00:01', '10:00:02', '10:00:03'];
const NEW_TIMES = ['11:00:01', '11:00:02', '11:00:03'];

let folder: string;
const at = (name: string) => join(folder, name);

beforeEach(async () => {
  openMemoryDatabase();
  folder = mkdtempSync(join(tmpdir(), 'new-shots-'));
  await shoot(OLD_TIMES);
  for (const name of NAMES) {
    saveMetadataCache(at(name), 0, { ...(await readMetadata(at(name))), title: 'Old pier', editorial: true });
  }
  setStatus('adobe', NAMES.map(at), 'submitted');
});

afterEach(async () => {
  // Texts may still be on their way into the files.
  await stopFileUpdates();
  closeDatabase();
  rmSync(folder, { recursive: true });
});

/** Whatever is written later is newer by some seconds. */
let clock = Date.now();

/** Puts photos into the folder that were taken at these times, under the names that each card begins with. */
async function shoot(times: (string | undefined)[], { ageMs = 0 } = {}): Promise<void> {
  for (const [index, time] of times.entries()) {
    const taken = time && { DateTimeOriginal: `2026:08:01 ${time}` };
    const texts = { ImageDescription: `A boat leaves the harbour in the morning, number ${index}` };
    const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } });
    await picture.withExif({ IFD0: texts, ...(taken && { IFD2: taken }) }).toFile(at(NAMES[index]!));
    clock += 5000;
    utimesSync(at(NAMES[index]!), new Date(), new Date(clock - ageMs));
  }
}

async function list(): Promise<EnrichedFile[]> {
  const files: EnrichedFile[] = [];
  for await (const portion of (await listFolder(folder)).files) files.push(...portion);
  // What has changed is read in the background.
  await Promise.all(vi.mocked(lookAgain).mock.results.map(({ value }) => value));
  return files;
}

/** The files that the page asks about soon after the folder was opened. */
async function asked(): Promise<string[]> {
  await list();
  return (await list()).filter(({ mayBeNew }) => mayBeNew).map(({ name }) => name);
}

it.each<[string, () => Promise<void>, string[]]>([
  ['new photos', () => shoot(NEW_TIMES), NAMES],
  ["an older card's photos", () => shoot(NEW_TIMES, { ageMs: 60 * 24 * 3_600_000 }), NAMES],
  [
    'photos older than the last texts, which somebody clicks and edits at once',
    async () => {
      await shoot(NEW_TIMES, { ageMs: 60 * 24 * 3_600_000 });
      await readMetadata(at('1.jpg'));
      await resolveShootDatesForFiles([at('1.jpg')]);
      await saveMetadataEdit(at('2.jpg'), { title: 'New pier' }, { isWhole: false });
      await vi.waitFor(() => expect(listNotes()).toEqual([]));
    },
    NAMES,
  ],
  [
    'new photos with their raw files, of which one is met first',
    async () => {
      await shoot(NEW_TIMES);
      copyFileSync(at('1.jpg'), at('raw.jpg'));
      await readMetadata(at('raw.jpg'));
    },
    NAMES,
  ],
  ['one new photo', () => shoot([NEW_TIMES[0], ...OLD_TIMES.slice(1)]), ['1.jpg']],
  ['an export under shifted numbers', () => shoot([...OLD_TIMES.slice(1), OLD_TIMES[0]]), []],
  ['edited ones', () => shoot(OLD_TIMES), []],
  ['ones without their metadata', () => shoot([undefined, undefined, undefined]), []],
  [
    'old ones that are back',
    async () => {
      await shoot(NEW_TIMES);
      expect(await asked()).toEqual(NAMES);
      await shoot(OLD_TIMES);
    },
    [],
  ],
  [
    'new photos in the place of some that had no texts',
    async () => {
      for (const name of NAMES) {
        saveMetadataCache(at(name), 0, { ...(await readMetadata(at(name))), title: '', keywords: [] });
      }
      await shoot(NEW_TIMES);
    },
    [],
  ],
])(
  'where another program puts %s, the user is asked only of what may be new',
  async (_, replace, expected) => {
    await replace();
    expect(await asked()).toEqual(expected);
    const files = (await list()).filter(({ name }) => NAMES.includes(name));
    for (const file of files) expect(file).toMatchObject({ editorial: true, adobeStatus: 3 });
  },
);

it('the answer decides what the files show', async () => {
  await shoot(NEW_TIMES);
  expect(await asked()).toEqual(NAMES);
  takeForSame([at('1.jpg')]);
  await takeForNew(NAMES.map(at));
  expect(await asked()).toEqual([]);
  const old = { title: 'Old pier', editorial: true, adobeStatus: 3 };
  const own = { title: '', description: expect.stringMatching(/^A boat/), editorial: false, adobeStatus: 0 };
  expect(await list()).toMatchObject([old, own, own]);
});

it('the question follows a file to its new name, and the marks or texts into a copy', async () => {
  saveMetadataCache(at('2.jpg'), 0, { ...(await readMetadata(at('2.jpg'))), editorial: false });
  await shoot(NEW_TIMES.slice(0, 2));
  expect(await asked()).toEqual(['1.jpg', '2.jpg']);
  copyFileSync(at('1.jpg'), at('copy.jpg'));
  copyFileSync(at('2.jpg'), at('muted.jpg'));
  await copyMarks(at('1.jpg'), at('copy.jpg'));
  const renames = ['1.jpg', '2.jpg'].map((name) => ({ oldPath: at(name), newName: `boat-${name}` }));
  expect(await renameFiles(renames)).toMatchObject({ errors: [] });
  // The clip was renamed while its copy was made.
  await copyMarksAndTexts(at('2.jpg'), at('muted.jpg'));
  expect(await asked()).toEqual(['boat-1.jpg', 'boat-2.jpg', 'copy.jpg', 'muted.jpg']);
});

it('nothing is asked any more about what an agency has got, nor while it is on its way', async () => {
  const leave = () => noteTransit('adobe', '3', { name: '3.jpg', absPath: at('3.jpg'), leftAt: 1, dueAt: 2 });
  // The earlier one, which no run has seen arrive.
  leave();
  await shoot(NEW_TIMES);
  expect(await asked()).toEqual(NAMES);
  commitBatch({ agency: 'getty', filePaths: [at('1.jpg')], status: 'submitted' });
  recordProvenUploads('pond5', folder, ['2.jpg']);
  recordDestinationUploads('0123456789', folder, ['3.jpg']);
  // An earlier run's word is about the earlier photo.
  commitBatch({ agency: 'getty', filePaths: [at('3.jpg')], status: 'submitted', holder: Symbol('earlier') });
  expect(await asked()).toEqual(['3.jpg']);

  expect(await followingMoves('pond5', asked, [at('3.jpg')])).toEqual([]);
  const { id } = addTask({ type: 'adobe', folder, files: ['3.jpg'] });
  expect(await asked()).toEqual([]);
  await takeForNew(NAMES.map(at));
  for (const file of await list()) expect(file).toMatchObject({ title: 'Old pier', adobeStatus: 3 });

  removeTask(id);
  expect(await asked()).toEqual(['3.jpg']);
  leave();
  expect(await asked()).toEqual([]);
});

it.each([
  ['a new clip', { creationTime: '2026-08-02T10:00:00.000000Z', duration: 7 }, ['a.mp4']],
  [
    'a new clip whose length is checked at once',
    { creationTime: '2026-08-02T10:00:00.000000Z', duration: 7 },
    ['a.mp4'],
    true,
  ],
  ['one that was cut', { creationTime: '2026-08-01T10:00:00.000000Z', duration: 7 }, []],
  ['one that was cut and exported just now', { creationTime: new Date().toISOString(), duration: 7 }, []],
  ['one that was encoded anew', { creationTime: '2026-08-02T10:00:00.000000Z', duration: 9.02 }, []],
])('%s in the place of another', async (_, video, expected, isChecked = false) => {
  writeFileSync(at('a.mp4'), 'clip');
  const entry = { key: at('a.mp4'), sourceMtime: 1, thumbPath: '' };
  saveMetadataCache(at('a.mp4'), 0, { ...(await readMetadata(at('a.mp4'))), title: 'Old clip' });
  await saveCacheEntry({ ...entry, video: { creationTime: '2026-08-01T10:00:00.000000Z', duration: 9 } });
  // A clip that is half there tells nothing.
  await saveCacheEntry({ ...entry, video: {} });
  expect(await asked()).toEqual([]);
  if (isChecked) updateVideoInfo(at('a.mp4'), video);
  await saveCacheEntry({ ...entry, video });
  expect(await asked()).toEqual(expected);
});

/** In the place of another, whose texts it seems to have. */
async function filmAnew({ isOfSameTime = false } = {}): Promise<string> {
  const clip = at('a.mp4');
  saveMetadataCache(clip, 0, { ...(await readMetadata(clip)), title: 'Old clip' });
  const picture = ['-f', 'lavfi', '-i', 'color=s=64x36:d=2'];
  const time = ['-metadata', 'creation_time=2026-08-02T10:00:00Z'];
  execFileSync(FFMPEG_BIN, ['-v', 'error', ...picture, ...time, clip]);
  const video = { creationTime: '2026-08-01T10:00:00.000000Z', duration: 9 };
  const sourceMtime = isOfSameTime ? statSync(clip).mtimeMs : 1;
  await saveCacheEntry({ key: clip, sourceMtime, sourceSize: 1, thumbPath: '', video });
  return clip;
}

it.each([{ when: 'later' }, { when: 'in the same second', isOfSameTime: true }])(
  'the length of a clip filmed $when is known also where a page shows its picture already',
  async (made) => {
    const clip = await filmAnew(made);
    // The watcher may have met it before the page lists the folder again.
    await registerFiles([clip]);
    await vi.waitFor(async () => expect(await asked()).toEqual(['a.mp4']), 30_000);
    await takeForNew([clip]);
    const shown = async () => (await list()).find(({ path }) => path === clip);
    await vi.waitFor(async () => expect(await shown()).toMatchObject({ title: '', duration: 2 }), 30_000);
  },
);

it('a muted copy of a new clip is asked about, too, though nobody has looked at the clip yet', async () => {
  const clip = await filmAnew();
  setStatus('adobe', [clip], 'submitted');
  copyFileSync(clip, at('a-muted.mp4'));
  await copyMarksAndTexts(clip, at('a-muted.mp4'));
  expect((await asked()).sort()).toEqual(['a-muted.mp4', 'a.mp4']);
  // The clip may only have been edited.
  expect([...findCopies([at('a-muted.mp4')]).values()]).toEqual([['adobe']]);
});

it('what new files have replaced is still at its agencies, and nothing is a copy of itself', async () => {
  const film = async (name: string, day: number) => {
    const video = { creationTime: `2026-08-0${day}T10:00:00.000000Z`, duration: day };
    // A clip that is half there tells nothing.
    for (const facts of [{}, video]) {
      await saveCacheEntry({ key: at(name), sourceMtime: day, thumbPath: '', video: facts });
    }
  };
  const [files, copies] = [['1.jpg', 'a.mp4'].map(at), ['again/1.jpg', 'again/a.mp4'].map(at)];
  mkdirSync(at('again'));
  copyFileSync(at('1.jpg'), at('again/1.jpg'));
  saveMetadataCache(at('again/1.jpg'), 0, await readMetadata(at('again/1.jpg')));
  for (const name of ['a.mp4', 'again/a.mp4']) {
    writeFileSync(at(name), 'clip');
    saveMetadataCache(at(name), 0, { ...(await readMetadata(at(name))), title: 'Old clip' });
    await film(name, 1);
  }
  setStatus('adobe', [at('a.mp4')], 'submitted');
  const found = () => [...findCopies([...files, ...copies]).keys()];
  expect(found()).toEqual(copies);

  // Another card comes before anybody has answered.
  for (const day of [2, 3]) {
    await shoot([`1${day}:30:00`]);
    await film('a.mp4', day);
    expect(await asked()).toEqual(['1.jpg', 'a.mp4']);
    expect(found()).toEqual(copies);
  }
  await takeForNew(files);
  expect(found()).toEqual(copies);
});
