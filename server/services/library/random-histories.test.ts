import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join, relative } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { IndexedMetadata } from '../../../common/library/records';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { playFixedHistory, playRandomHistories, type World } from '../../../tests/random-histories';
import { readMetadataToEdit } from '../metadata/embedded/embedded-import';
import { PhotoGoneError } from '../metadata/metadata-edits';
import { addWorkspace, invalidateSourceRoots } from '../sources/workspaces';
import { commitBatch } from '../status-controller';
import { insertUntrackedUploads } from '../status-controller/upload-records';
import { closeDatabase, getDb } from '../storage/database';
import { copyFiles } from './files/file-copies';
import { importFiles } from './files/file-import';
import { deleteFiles, moveFiles, renameFiles } from './files/file-operations';
import { copyFile } from './files/file-transfer';
import { type PagePhoto, savePageEdit } from './files/page-edits';
import type { FolderResult } from './folders/folder-edits';
import { moveFolder, renameFolder } from './folders/folder-transfer';
import { drainFileChanges, followAtOnce } from './watch/file-changes';
import { startWatching, stopWatching } from './watch/folder-watcher';
import type { Found } from './watch/tree-watcher';

/*
 * What people do to clips, in Corvalo and in other programs, in any order. What is known of a clip stays with it, and is
 * never shown for another one. So each clip holds the number of its picture, and so does all that is stored about it.
 */

type Listener = (path: string, found: Found) => void;
const { listeners, begun } = vi.hoisted(() => ({
  listeners: new Map<string, Listener>(),
  begun: { count: 0 },
}));

vi.mock('./watch/tree-watcher', () => ({
  watchTree: async (root: string, { onChange }: { onChange: Listener }) => {
    listeners.set(root, onChange);
    return { isBusy: () => false, toldSoFar: async () => {}, close: async () => void listeners.delete(root) };
  },
  interruptWatches: async () => {},
}));

// With this the watcher has done all that a start asks of it.
vi.mock('./records/pictures/followed-pictures', async (importActual) => {
  const actual = await importActual<typeof import('./records/pictures/followed-pictures')>();
  const followPicturesBelow: typeof actual.followPicturesBelow = async (...args) => {
    await actual.followPicturesBelow(...args);
    begun.count++;
  };
  return { ...actual, followPicturesBelow };
});

vi.mock('node:fs/promises', async (importActual) => {
  const actual = await importActual<typeof import('node:fs/promises')>();
  const isOnStick = (path: string) => /[\\/]Stick([\\/]|$)/.test(path);
  const onOneDrive = (work: typeof actual.rename) => async (from: string, to: string) => {
    if (isOnStick(from) === isOnStick(to)) return work(from, to);
    throw Object.assign(new Error('EXDEV'), { code: 'EXDEV' });
  };
  return { ...actual, link: onOneDrive(actual.link), rename: onOneDrive(actual.rename) };
});

// What takes longer than a whole history, and changes nothing in it: waits, a slow disk, and other programs.
vi.mock('../../lib/waits', async (importActual) => ({
  ...(await importActual<typeof import('../../lib/waits')>()),
  sleep: async () => 'done',
}));
vi.mock('../../lib/reach-disk', () => ({ reachDisk: async () => {} }));
vi.mock('../metadata/dates/video-dates', async (importActual) => ({
  ...(await importActual<typeof import('../metadata/dates/video-dates')>()),
  resolveStampShootDate: async () => null,
}));

/** No two clips of any world have the same date, but for copies. */
let pictures = 0;
/** The five seconds are played. */
const timing = { debounceMs: 1e9, settleMs: 1e9 };

async function begin(): Promise<World> {
  const base = mkdtempSync(join(tmpdir(), 'corvalo-histories-'));
  openMemoryDatabase();
  const roots = ['Photos', 'Stick'].map((name) => join(base, name));
  for (const folder of [...roots, join(base, 'Away'), join(base, 'Card')]) mkdirSync(folder);
  roots.forEach(addWorkspace);
  invalidateSourceRoots();

  /** "A/1" is a clip in the first workspace, "Stick/1" one on another drive, and "Away/1" lies in no workspace. */
  const at = (place: string) => {
    const path = join(base, /^(Stick|Away)/.test(place) ? '' : 'Photos', place);
    return isClip(place) ? `${path}.mp4` : path;
  };
  const placeOf = (path: string) =>
    relative(base, path)
      .replaceAll('\\', '/')
      .replace(/^Photos\//, '')
      .replace(/\.mp4$/, '');

  /** All that lies there, by its place: clips with what they hold. */
  function look(folder = base, found = new Map<string, string>()): Map<string, string> {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (folder !== base) found.set(placeOf(path), entry.isFile() ? readFileSync(path, 'utf8') : 'folder');
      if (entry.isDirectory() && entry.name !== 'Card') look(path, found);
    }
    return found;
  }

  let disk = new Map<string, string>();
  const pictureAt = (place: string) => Number.parseInt(disk.get(place) ?? '', 10);
  const clipsIn = (place: string) =>
    [...disk.keys()].filter((other) => isClip(other) && isAtOrIn(other, place));

  const copiesOf = (picture: number) =>
    [...disk.keys()].filter((place) => isClip(place) && pictureAt(place) === picture);

  /** The pictures of all clips that should be there. */
  let owned: number[] = [];
  /** What has been stored, as "text of 7". */
  const known = new Set<string>();
  /** Pictures that may have lost it. */
  const givenUp = new Set<number>();
  const isKept = (picture: number) =>
    !givenUp.has(picture) && !clipsIn('Away').some((clip) => pictureAt(clip) === picture);
  /** Where clips vanished in the last five seconds: to those places other programs bring no other ones. */
  const vacated = new Map<string, number>();
  /** Where something is stored for longer of clips that have left: with their folder, or just before the end. */
  const leftBehind = new Map<string, number>();
  /** Changed, or moved by another program, in the last five seconds. Nobody could know again what is both. */
  const [changed, moved] = [new Set<number>(), new Set<number>()];
  /** The same for their names. Of one that goes on, the other looks like an export that was put in its place. */
  const swapped = new Set<number>();
  const isUnclear = (picture: number) => changed.has(picture) || swapped.has(picture);
  /** Got another name in the last five seconds. Nobody could know again what has moved, too. */
  const renamed = new Set<number>();
  /** Changed right before an end, of which nobody heard: their records do not follow them into a moved folder. */
  const unread = new Set<number>();
  /** A clip that was opened on its way may be met twice, and then only one of its records counts. */
  let page: (PagePhoto & { picture: number; isOnItsWay: boolean }) | undefined;

  function isFree(from: string, to: string): boolean {
    if (!disk.has(from) || disk.has(to) || isAtOrIn(to, from)) return false;
    return clipsIn(from).every((clip) => {
      const before = [vacated, leftBehind].map((places) => places.get(to + clip.slice(from.length)));
      return before.every((picture) => (picture ?? pictureAt(clip)) === pictureAt(clip));
    });
  }

  function addClip(path: string): void {
    pictures++;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, `${pictures} `);
    utimesSync(path, pictures * 10, pictures * 10);
    owned.push(pictures);
  }

  async function open(): Promise<void> {
    const before = begun.count;
    startWatching(
      roots,
      () => {},
      () => {},
      timing,
    );
    while (begun.count < before + roots.length) await nextTurn();
  }

  /** As the system tells it: of a folder that has gone, only the folder. */
  function tellNews(): void {
    const before = disk;
    disk = look();
    const tell = (place: string, found: Found) => {
      for (const [root, listener] of listeners) if (at(place).startsWith(root)) listener(at(place), found);
    };
    const isGone = (place: string) => before.has(place) && !disk.has(place);
    for (const [place, state] of before) {
      if (!isGone(place)) continue;
      if (isClip(place)) vacated.set(place, Number.parseInt(state, 10));
      if (!isGone(dirname(place))) tell(place, 'gone');
    }
    for (const [place, state] of disk) {
      if (state === before.get(place)) continue;
      vacated.delete(place);
      tell(place, isClip(place) ? 'file' : 'folder');
    }
  }

  function check(): void {
    const there = [...disk.keys()].filter(isClip).map(pictureAt);
    expect(there.sort(byNumber), 'Some clip is lost').toEqual(owned.sort(byNumber));
    const found = new Set<string>();
    for (const { path, what, picture } of getDb().prepare<[], Stored>(ALL_STORED).all()) {
      const place = placeOf(path);
      if (!disk.has(place)) continue;
      if (Number(picture) !== pictureAt(place)) {
        throw new Error(`${place} holds ${pictureAt(place)} and has the ${what} of ${picture}`);
      }
      found.add(`${what} of ${picture}`);
    }
    for (const fact of known) {
      const picture = Number(fact.split(' ').at(-1));
      if (!found.has(fact) && isKept(picture)) throw new Error(`The ${fact} is lost`);
    }
  }

  async function show(path: string): Promise<IndexedMetadata> {
    await followAtOnce([path]);
    return readMetadataToEdit(path);
  }

  /** What a page does with files before a press for them reaches anybody: it shows them, and asks where they are. */
  async function chosen(...clips: string[]): Promise<string[]> {
    const paths = clips.map(at);
    for (const path of paths) await show(path);
    await followAtOnce(paths);
    return paths;
  }

  /** What is stored about clips that have left moves with their folder. */
  function carryLeft(from: string, { path }: FolderResult): void {
    for (const places of path ? [vacated, leftBehind] : []) {
      for (const [place, picture] of places) {
        const carried = placeOf(path!) + place.slice(from.length);
        if (isAtOrIn(place, from) && !places.has(carried)) places.set(carried, picture);
      }
    }
  }

  /** Of a clip that another program has moved. */
  function noteMove(picture: number, from: string, to: string, isInFolder: boolean): void {
    const isBack = isAtOrIn(from, 'Away') && !isAtOrIn(to, 'Away');
    if (isBack && page?.picture === picture) page.isOnItsWay = true;
    if (isBack && [...leftBehind].some(([place, other]) => other === picture && place !== to)) {
      givenUp.add(picture);
    }
    if (isAtOrIn(to, 'Away') && moved.has(picture)) {
      // Its record is still where it was first, and nobody hears of more than a folder that has gone from there.
      for (const [place, other] of vacated) if (other === picture) leftBehind.set(place, picture);
    }
    if (isInFolder && (isAtOrIn(to, 'Away') || unread.has(picture))) leftBehind.set(from, picture);
    moved.add(picture);
  }

  async function submit(clips: string[]): Promise<void> {
    const filePaths = await chosen(...clips);
    const names = clips.map((clip) => String(pictureAt(clip)));
    const fileIdEntries = filePaths.map((filePath, i) => ({ filePath, fileId: names[i]! }));
    commitBatch({ agency: 'adobe', filePaths, status: 'submitted', fileIdEntries });
    insertUntrackedUploads(getDb(), 'pond5', filePaths, 'run', names);
    for (const name of names) known.add(`mark of ${name}`).add(`upload of ${name}`);
  }

  const ACTIONS: Record<string, (from: string, to: string) => unknown> = {
    'Explorer moves': (from, to) => {
      if (!isFree(from, to) || clipsIn(from).some((clip) => isUnclear(pictureAt(clip)))) return;
      mkdirSync(dirname(at(to)), { recursive: true });
      renameSync(at(from), at(to));
      for (const clip of clipsIn(from)) {
        const picture = pictureAt(clip);
        if (renamed.has(picture)) givenUp.add(picture);
        noteMove(picture, clip, to + clip.slice(from.length), !isClip(from));
      }
    },
    'Explorer renames': (from, to) => {
      const picture = pictureAt(from);
      if (!isFree(from, to) || isUnclear(picture)) return;
      renameSync(at(from), at(to));
      // Nobody can tell which of two copies it was.
      const isCopy = copiesOf(picture).length > 1;
      if ((moved.has(picture) && !renamed.has(picture)) || isCopy) givenUp.add(picture);
      renamed.add(picture);
      noteMove(picture, from, to, false);
    },
    'Explorer swaps': (one, other) => {
      const pictures = [one, other].map(pictureAt);
      // Nobody could know again what has just come, or changed, nor which of two copies it was.
      const isSeen = (place: string) =>
        getDb().prepare(SEEN).get(at(place)) &&
        !changed.has(pictureAt(place)) &&
        copiesOf(pictureAt(place)).length === 1;
      if (one === other || !isSeen(one) || !isSeen(other)) return;
      const aside = join(base, 'aside');
      renameSync(at(one), aside);
      renameSync(at(other), at(one));
      renameSync(aside, at(other));
      for (const picture of pictures) {
        moved.add(picture);
        swapped.add(picture);
      }
    },
    'Explorer copies': (from, to) => {
      if (!isFree(from, to)) return;
      const pictures = clipsIn(from).map(pictureAt);
      owned.push(...pictures);
      for (const picture of pictures) if (renamed.has(picture)) givenUp.add(picture);
      cpSync(at(from), at(to), { recursive: true, preserveTimestamps: true });
    },
    'Editor changes': (clip) => {
      if (!disk.has(clip) || moved.has(pictureAt(clip))) return;
      const { mtime } = statSync(at(clip));
      writeFileSync(at(clip), `${readFileSync(at(clip), 'utf8')} `);
      utimesSync(at(clip), mtime, mtime);
      changed.add(pictureAt(clip));
    },
    'Camera brings': (clip) => {
      if (!disk.has(clip) && !vacated.has(clip) && !leftBehind.has(clip)) addClip(at(clip));
    },
    'Corvalo moves': async (from, to) => {
      if (!existsSync(at(to))) return;
      if (isClip(from)) await moveFiles(await chosen(from), at(to));
      else if (disk.has(from)) carryLeft(from, await moveFolder(at(from), at(to)));
    },
    'Corvalo renames': async (from, to) => {
      const newName = `${to}.mp4`;
      if (isClip(from)) await renameFiles((await chosen(from)).map((oldPath) => ({ oldPath, newName })));
      else if (disk.has(from)) carryLeft(from, await renameFolder(at(from), to));
    },
    'Corvalo copies': async (clip, folder) => {
      const { copied } = await copyFiles(await chosen(clip), at(folder));
      if (copied.length > 0) owned.push(pictureAt(clip));
    },
    'Corvalo deletes': async (clip) => {
      const { deleted } = await deleteFiles(await chosen(clip));
      if (deleted.length === 0) return;
      owned = owned.toSpliced(owned.indexOf(pictureAt(clip)), 1);
      // Of two copies nobody can tell which one has what was known.
      givenUp.add(pictureAt(clip));
    },
    'Corvalo imports': async (name, folder) => {
      const path = join(base, 'Card', `${name}.mp4`);
      addClip(path);
      const { saved } = await importFiles([{ name: basename(path), path }], at(folder), 'rename', copyFile);
      if (saved.length === 0) owned.pop();
      rmSync(path);
    },
    'Page opens': async (clip) => {
      if (!disk.has(clip)) return;
      const { number } = await show(at(clip));
      const picture = pictureAt(clip);
      page = { path: at(clip), number, picture, isOnItsWay: moved.has(picture) };
    },
    'Page saves': async () => {
      if (!page) return;
      const { picture, isOnItsWay, ...photo } = page;
      try {
        await savePageEdit(photo, { edit: { title: String(picture) }, isWhole: false });
        known.add(`text of ${picture}`);
      } catch (error) {
        const mayBeGone = isOnItsWay || !isKept(picture);
        if (!mayBeGone || !(error instanceof PhotoGoneError)) throw error;
      }
    },
    'Run submits': (clip) => disk.has(clip) && submit([clip]),
    'Seconds pass': async () => {
      await drainFileChanges();
      vacated.clear();
      changed.clear();
      moved.clear();
      swapped.clear();
      renamed.clear();
      check();
    },
    'Corvalo restarts': async () => {
      await stopWatching();
      await open();
      for (const [place, picture] of vacated) leftBehind.set(place, picture);
      for (const picture of changed) unread.add(picture);
      for (const picture of [...changed, ...clipsIn('Away').map(pictureAt)]) givenUp.add(picture);
      check();
    },
  };

  const clips = ['A/1', 'A/2', 'B/1'];
  for (const clip of clips) addClip(at(clip));
  disk = look();
  await open();
  await submit(clips);
  await ACTIONS['Page opens']!('A/1', '');
  await ACTIONS['Page saves']!('', '');
  // The index has known them for a while, and the program has been started since.
  await stopWatching();
  await open();
  getDb().exec("UPDATE image_metadata SET cached_at = datetime('now', '-1 hour')");

  const play = async (step: string) => {
    const [who, does, from = '', , to = ''] = step.split(' ');
    await ACTIONS[`${who} ${does}`]!(from, to);
    tellNews();
  };
  return {
    play,
    choose: (random) => chooseStep(random, disk),
    settle: () => play('Seconds pass'),
    async close() {
      await stopWatching();
      closeDatabase();
      rmSync(base, { recursive: true });
    },
  };
}

const isClip = (place: string) => /^\d/.test(basename(place));
const isAtOrIn = (place: string, folder: string) => `${place}/`.startsWith(`${folder}/`);
const byNumber = (a: number, b: number) => a - b;

interface Stored {
  path: string;
  what: string;
  picture: string;
}

const SEEN = 'SELECT 1 FROM image_metadata WHERE file_path = ? AND picture IS NOT NULL';

const ALL_STORED = `SELECT file_path AS path, 'text' AS what, title AS picture FROM image_metadata WHERE title <> ''
  UNION ALL SELECT file_path, 'mark', file_id FROM adobe_submissions
  UNION ALL SELECT file_path, 'upload', sent_as FROM untracked_uploads`;

function chooseStep(random: () => number, disk: ReadonlyMap<string, string>): string {
  const pick = (choices: readonly string[]) => choices[Math.floor(random() * choices.length)]!;
  const isHere = (place: string) => !isAtOrIn(place, 'Away');
  const clips = [...disk.keys()].filter(isClip);
  if (!clips.some(isHere)) return 'Camera brings A/1';
  const folders = [...disk.keys()].filter((place) => !isClip(place));
  const targets = ['Stick', 'C', ...folders.filter(isHere)];
  /** Rarely to where something of that name lies. */
  const roomFor = (place: string, among = targets) =>
    pick([...among.filter((folder) => !disk.has(`${folder}/${basename(place)}`)), 'C']);

  const clip = pick(clips);
  const ownClip = pick(clips.filter(isHere));
  const anyFolder = pick(['A', ...folders]);
  const folder = pick(targets);
  const clipName = pick(['1', '2']);
  const folderName = ['A', 'B', 'C', 'D'].find((name) => !disk.has(name)) ?? 'E';
  const anywhere = ['Away', ...targets];
  return pick([
    `Explorer moves ${clip} to ${roomFor(clip, anywhere)}/${basename(clip)}`,
    `Explorer moves ${clip} to ${roomFor(clip)}/${basename(clip)}`,
    `Explorer moves ${anyFolder} to ${folderName}`,
    `Explorer moves ${anyFolder} to ${roomFor(anyFolder, anywhere)}/${basename(anyFolder)}`,
    `Explorer renames ${ownClip} to ${dirname(ownClip)}/${clipName}`,
    `Explorer swaps ${ownClip} with ${pick(clips.filter(isHere))}`,
    `Explorer copies ${clip} to ${roomFor(clip)}/${basename(clip)}`,
    `Explorer copies ${anyFolder} to ${folderName}`,
    `Editor changes ${ownClip}`,
    `Camera brings ${roomFor(clipName)}/${clipName}`,
    `Corvalo moves ${ownClip} to ${roomFor(ownClip)}`,
    `Corvalo moves ${folder} to ${roomFor(folder)}`,
    `Corvalo renames ${ownClip} to ${clipName}`,
    `Corvalo renames ${folder} to ${folderName}`,
    `Corvalo copies ${ownClip} to ${pick(targets)}`,
    `Corvalo deletes ${ownClip}`,
    `Corvalo imports ${clipName} to ${pick(targets)}`,
    `Page opens ${ownClip}`,
    'Page saves',
    `Run submits ${ownClip}`,
    'Seconds pass',
    'Seconds pass',
    'Seconds pass',
    'Corvalo restarts',
  ]);
}

test.each<[string, string[]]>([
  ['is moved just before the end', ['Explorer moves A/1 to C/1', 'Corvalo restarts']],
  ['is brought back', ['Explorer moves A/1 to Away/1', 'Seconds pass', 'Explorer moves Away/1 to C/1']],
  ['leaves its name to an import', ['Explorer moves A/1 to C/1', 'Corvalo imports 1 to A']],
  ['is renamed, and an import gets its old name', ['Explorer renames A/1 to A/3', 'Corvalo imports 1 to A']],
  ['leaves its folder to another one', ['Explorer moves A to C', 'Corvalo renames B to A']],
  [
    'is deleted, and its folder renamed',
    ['Explorer moves A/1 to Away/1', 'Corvalo renames A to C', 'Seconds pass', 'Camera brings C/1'],
  ],
  [
    'is deleted, and its folder gets a name at which another one had just come',
    [
      'Camera brings D/1',
      'Explorer moves D to C',
      'Explorer moves A/1 to Away/1',
      'Corvalo renames A to D',
      'Seconds pass',
      'Camera brings D/1',
    ],
  ],
  [
    'is deleted, and another folder takes the place of its own',
    [
      'Explorer moves A/1 to Away/1',
      'Explorer moves A to C',
      'Corvalo renames B to A',
      'Seconds pass',
      'Explorer moves Away/1 to C/1',
    ],
  ],
  ['is changed and keeps its date', ['Editor changes A/1', 'Seconds pass', 'Explorer moves A/1 to C/1']],
])('all that is known of a clip stays with it when it %s', async (_, steps) => {
  await playFixedHistory(begin, steps);
});

test('all that is known of clips stays with them whatever happens', async () => {
  await playRandomHistories(begin, 300);
}, 600_000);
