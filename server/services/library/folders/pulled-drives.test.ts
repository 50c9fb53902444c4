import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  type PathLike,
  readdirSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  type StatOptions,
  writeFileSync,
} from 'node:fs';
import { link, rename, stat, unlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setDriveTables } from '../../../../tests/drive-tables';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { noteMissingStates } from '../../metadata/dates/stored-date-tags';
import { isHeld } from '../../sources/index-gate';
import { addWorkspace, invalidateSourceRoots } from '../../sources/workspaces';
import { setStatus } from '../../status-controller';
import { closeDatabase, getDb } from '../../storage/database';
import { followingMoves, placeNow } from '../../storage/moved-files';
import { listUnfinished } from '../../storage/unfinished-work';
import { moveFiles } from '../files/file-operations';
import { forgetVanished, queueFileDelete } from '../watch/file-changes';
import { startWatching, stopWatching } from '../watch/folder-watcher';
import type { FolderResult } from './folder-edits';
import { releaseFolderMutationLock, tryAcquireFolderMutationLock } from './folder-lock';
import { moveFolder, renameFolder } from './folder-transfer';
import { completeInterruptedMoves } from './interrupted-moves';

// Two folders play drives. Pulling one leaves an empty folder in its place, as a mount point does.

vi.mock('node:fs/promises', { spy: true });
const real = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');

let root: string;
const at = (path: string) => join(root, path);
const PHOTOS = ['1.jpg', '2.jpg', '3.jpg'];
const rows = () => getDb().prepare('SELECT file_path FROM image_metadata ORDER BY file_path').pluck().all();
const photosIn = (folder: string) => PHOTOS.map((name) => at(`${folder}/${name}`));
const failure = (code: string) => Object.assign(new Error(code), { code });

let pulled: string;
function pull(drive: string): void {
  pulled = drive;
  renameSync(at(drive), at('drawer'));
  mkdirSync(at(drive));
}

/** A start without the drive, then one with it. */
async function startTwice(drive: string): Promise<void> {
  await completeInterruptedMoves();
  expect(listUnfinished('move')).toHaveLength(1);
  rmdirSync(at(drive));
  renameSync(at('drawer'), at(drive));
  await completeInterruptedMoves();
  await vi.waitUntil(() => listUnfinished('move').length === 0, 30_000);
}

beforeEach(async () => {
  root = mkdtempSync(join(realpathSync(tmpdir()), 'corvalo-drives-'));
  openMemoryDatabase();
  for (const folder of ['source/shoot', 'target']) mkdirSync(at(folder), { recursive: true });
  for (const path of photosIn('source/shoot')) {
    writeFileSync(path, path);
    getDb()
      .prepare(
        "INSERT INTO image_metadata (file_path, file_mtime, date_created) VALUES (?, 0, 'Sun Jun 02 2024 14:03:11')",
      )
      .run(path);
  }
  await noteMissingStates(root, () => false);
  vi.mocked(rename).mockImplementationOnce(() => Promise.reject(failure('EXDEV')));
  vi.mocked(stat).mockImplementation((async (path: string, options?: StatOptions) => {
    const entry = await real.stat(path, options);
    const drive = ['source', 'target'].find((name) => at(name) === path);
    const isMounted = drive && !(drive === pulled && existsSync(at('drawer')));
    return isMounted ? Object.assign(entry, { dev: -1 }) : entry;
  }) as typeof stat);
});

afterEach(async () => {
  await stopWatching();
  vi.resetAllMocks();
  closeDatabase();
  rmSync(root, { recursive: true, force: true });
});

test('a photo that another program has just deleted is forgotten where its folder arrives', async () => {
  const gone = at('source/shoot/1.jpg');
  addWorkspace(at('source/shoot'));
  startWatching([at('source/shoot')], vi.fn(), vi.fn());
  rmSync(gone);
  queueFileDelete(gone);
  vi.mocked(link).mockImplementationOnce(async (...paths) => {
    // To copy a folder may take longer than the watcher waits.
    await forgetVanished();
    await real.link(...paths);
  });
  expect(await moveFolder(at('source/shoot'), at('target'))).toEqual({ path: at('target/shoot') });
  await forgetVanished();
  expect(rows()).toEqual(photosIn('target/shoot').slice(1));
});

test('half a copy never gets the rows while its original is not to be seen, but is marked as it', async () => {
  setStatus('getty', photosIn('source/shoot'), 'uploaded');
  await new Promise<void>((killed) => {
    vi.mocked(link)
      .mockImplementationOnce(real.link)
      .mockImplementationOnce(() => new Promise(() => killed()));
    void moveFolder(at('source/shoot'), at('target'));
  });
  releaseFolderMutationLock();
  pull('source');
  await completeInterruptedMoves();
  const marks = () => getDb().prepare('SELECT file_path FROM getty_submissions').pluck().all();
  await vi.waitFor(() => expect(marks()).toContain(at('target/shoot/1.jpg')));
  await startTwice('source');
  expect([rows(), readdirSync(at('target'))]).toEqual([photosIn('source/shoot'), []]);
  expect(marks()).toEqual(photosIn('source/shoot'));
});

test('originals on a drive that was pulled while they were removed go when it is back', async () => {
  vi.mocked(unlink).mockImplementation(async (path) => {
    await real.unlink(path);
    if (String(path).startsWith(at('source')) && !existsSync(at('drawer'))) {
      vi.mocked(unlink).mockImplementation(real.unlink);
      pull('source');
    }
  });
  const moved = { path: at('target/shoot'), isSourceLeft: true };
  expect(await moveFolder(at('source/shoot'), at('target'))).toEqual(moved);
  await startTwice('source');
  expect([rows(), readdirSync(at('source'))]).toEqual([photosIn('target/shoot'), []]);
});

test.each([
  ['a start', () => void vi.mocked(unlink).mockImplementation(real.unlink)],
  ['their user', () => rmSync(at('source/shoot'), { recursive: true })],
])(
  'photos that stay behind a broken line keep their marks until %s removes them, and then the move is over',
  async (_, remove) => {
    const marks = () => getDb().prepare('SELECT file_path FROM getty_submissions').pluck().all();
    setStatus('getty', photosIn('source/shoot'), 'uploaded');
    vi.mocked(unlink).mockImplementation(async (path) => {
      if (String(path).startsWith(at('source'))) throw failure('EIO');
      await real.unlink(path);
    });
    await moveFolder(at('source/shoot'), at('target'));
    // The drive is mounted anew, and is numbered anew by that.
    renameSync(at('source'), at('first'));
    mkdirSync(at('source'));
    renameSync(at('first/shoot'), at('source/shoot'));
    await completeInterruptedMoves();
    await vi.waitFor(() => expect(marks()).toEqual(expect.arrayContaining(photosIn('source/shoot'))));
    await vi.waitUntil(() => tryAcquireFolderMutationLock(), 30_000);
    releaseFolderMutationLock();
    expect(listUnfinished('move')).toHaveLength(1);

    remove();
    await completeInterruptedMoves();
    await vi.waitUntil(() => listUnfinished('move').length === 0, 30_000);
    expect([readdirSync(at('source')), marks()]).toEqual([
      [],
      expect.arrayContaining(photosIn('target/shoot')),
    ]);
  },
);

test.each([
  ['what a locked card has kept stays when it is unlocked', 'EROFS', PHOTOS],
  ['what is left by a line that broke goes at the next start', 'EIO', []],
])('%s', async (_, code, left) => {
  vi.mocked(unlink).mockImplementation(async (path) => {
    if (String(path).startsWith(at('source'))) throw failure(code);
    await real.unlink(path);
  });
  await moveFolder(at('source/shoot'), at('target'));
  vi.mocked(unlink).mockImplementation(real.unlink);
  await completeInterruptedMoves();
  await vi.waitUntil(() => listUnfinished('move').length === 0, 30_000);
  expect([rows(), photosIn('source/shoot').filter(existsSync)]).toEqual([
    photosIn('target/shoot'),
    left.map((name) => at(`source/shoot/${name}`)),
  ]);
});

test('originals whose copies are on a drive that is pulled while a start removes them go when it is back', async () => {
  for (const path of photosIn('source/shoot')) setStatus('getty', [path], 'uploaded');
  vi.mocked(unlink).mockImplementation(async (path) => {
    if (String(path).startsWith(at('source'))) throw failure('EIO');
    await real.unlink(path);
  });
  addWorkspace(root);
  invalidateSourceRoots();
  await moveFolder(at('source/shoot'), at('target'));
  vi.mocked(unlink)
    .mockImplementation(real.unlink)
    .mockImplementationOnce(async (path) => {
      await real.unlink(path);
      pull('target');
    });
  await completeInterruptedMoves();
  const left = photosIn('source/shoot').slice(1);
  await vi.waitUntil(() => !left.some(isHeld), 30_000);
  await vi.waitFor(() => expect(rows()).toEqual([...left, ...photosIn('target/shoot')]));
  expect(left.every(existsSync)).toBe(true);
  await startTwice('target');
  expect([rows(), readdirSync(at('source'))]).toEqual([photosIn('target/shoot'), []]);
  // They are at their agency as what they are, and nothing of them was deleted.
  expect(getDb().prepare('SELECT * FROM deleted_submissions').all()).toEqual([]);
});

test.each([
  ['a locked card keeps its photos', () => Promise.reject(failure('EROFS')), PHOTOS],
  [
    'a photo came while the others were removed',
    async (path: PathLike) => {
      writeFileSync(at('source/shoot/new.jpg'), 'new');
      await real.unlink(path);
    },
    ['new.jpg'],
  ],
])('whoever moves a folder hears that %s', async (_reason, remove, left) => {
  vi.mocked(unlink).mockImplementation((path) =>
    String(path).startsWith(at('source')) ? remove(path) : real.unlink(path),
  );
  const moved = { path: at('target/shoot'), isSourceLeft: true };
  expect(await moveFolder(at('source/shoot'), at('target'))).toEqual(moved);
  expect([rows(), readdirSync(at('source/shoot'))]).toEqual([photosIn('target/shoot'), left]);
});

const CHANGES: [string, string, () => Promise<FolderResult>][] = [
  ['moves', 'target/shoot', () => moveFolder(at('source/shoot'), at('target'))],
  ['gets another name', 'source/other', () => renameFolder(at('source/shoot'), 'other')],
];
test.each(CHANGES)(
  'a folder that %s does not take the place of one on a drive that is away',
  async (_, place, change) => {
    vi.mocked(rename).mockReset();
    for (const name of ['1.jpg', '4.jpg']) {
      getDb()
        .prepare('INSERT INTO image_metadata (file_path, file_mtime) VALUES (?, 0)')
        .run(at(`${place}/${name}`));
    }
    if (process.platform === 'linux') {
      const before = rows();
      setDriveTables(`UUID=1 ${at(place.split('/')[0]!)} ext4`);
      expect([(await change()).refusal?.code, rows()]).toEqual(['folders.mayBeAway', before]);
    }
    // Others were archived by another program.
    setDriveTables('');
    expect([await change(), rows()]).toEqual([
      { path: at(place) },
      [...photosIn(place), at(`${place}/4.jpg`)],
    ]);
  },
);

test.skipIf(process.platform !== 'linux')(
  'photos do not go to the empty place of a drive that is away, where the drive would hide them',
  async () => {
    vi.mocked(rename).mockReset();
    setDriveTables(`UUID=1 ${at('target')} ext4`);
    const [photo] = photosIn('source/shoot') as [string];
    const { errors } = await moveFiles([photo], at('target'));
    const { refusal } = await moveFolder(at('source/shoot'), at('target'));
    expect([errors, refusal?.code, readdirSync(at('target')), rows()]).toEqual([
      [{ file: photo, error: 'Source folder unavailable' }],
      'folders.sourceUnavailable',
      [],
      photosIn('source/shoot'),
    ]);
    // What has come there already can leave.
    cpSync(at('source/shoot'), at('target/hidden'), { recursive: true });
    expect(await moveFolder(at('target/hidden'), at('source'))).toEqual({ path: at('source/hidden') });
  },
);

test('originals that were registered again go with their rows, and leave what was submitted of them', async () => {
  vi.mocked(unlink).mockImplementation(async (path) => {
    await real.unlink(path);
    if (String(path).startsWith(at('source')) && !existsSync(at('drawer'))) pull('source');
  });
  await moveFolder(at('source/shoot'), at('target'));
  // The drive is back before the program ends, and the watcher finds new photos on it.
  rmdirSync(at('source'));
  renameSync(at('drawer'), at('source'));
  const again = photosIn('source/shoot').filter(existsSync);
  for (const path of again) {
    getDb().prepare('INSERT INTO image_metadata (file_path, file_mtime) VALUES (?, 0)').run(path);
    getDb().prepare("INSERT INTO untracked_uploads VALUES (?, 'pond5', 'run', 1, NULL, NULL)").run(path);
  }
  vi.mocked(unlink).mockImplementation(real.unlink);
  await completeInterruptedMoves();
  expect([again.length, again.every(isHeld)]).toEqual([2, true]);
  await vi.waitUntil(() => listUnfinished('move').length === 0, 30_000);
  await vi.waitUntil(() => !again.some(isHeld));
  expect([rows(), readdirSync(at('source'))]).toEqual([photosIn('target/shoot'), []]);
  const sent = getDb().prepare('SELECT file_path FROM untracked_uploads ORDER BY file_path').pluck().all();
  expect(sent).toEqual(photosIn('target/shoot').slice(1));
});

test('a folder stays on its drive while another program has a photo of it open', async () => {
  const [, open] = photosIn('source/shoot');
  vi.mocked(rename).mockImplementation(async (from, to) => {
    if (from === open) throw failure('EBUSY');
    await real.rename(from, to);
  });
  vi.mocked(unlink).mockImplementation(async (path) => {
    if (path === open) throw failure('EBUSY');
    await real.unlink(path);
  });
  const { refusal } = await moveFolder(at('source/shoot'), at('target'));
  expect(refusal?.message).toBe('"2.jpg" is open in another program');
  expect([rows(), readdirSync(at('source/shoot')), readdirSync(at('target'))]).toEqual([
    photosIn('source/shoot'),
    PHOTOS,
    [],
  ]);
});

test('what the user puts at the place of a failed move is not taken for half a copy', async () => {
  vi.mocked(link).mockImplementationOnce(async (from, to) => {
    writeFileSync(at('target/shoot/2.jpg'), 'uploaded meanwhile');
    await real.link(from, to);
  });
  expect((await moveFolder(at('source/shoot'), at('target'))).refusal?.code).toBe('folders.moveFailed');
  cpSync(at('source/shoot/1.jpg'), at('target/shoot/1.jpg'), { preserveTimestamps: true });
  await completeInterruptedMoves();
  await vi.waitUntil(() => listUnfinished('move').length === 0, 30_000);
  expect(readdirSync(at('target/shoot'))).toEqual(['1.jpg', '2.jpg']);
});

test('the copy of a file on a drive that was pulled is taken back when it is back', async () => {
  vi.mocked(rename).mockReset();
  vi.mocked(link)
    .mockRejectedValueOnce(failure('EXDEV'))
    .mockImplementationOnce(async (from, to) => {
      await real.link(from, to);
      pull('target');
    });
  expect((await moveFiles([at('source/shoot/1.jpg')], at('target'))).errors).toHaveLength(1);
  await startTwice('target');
  expect([rows(), existsSync(at('target/1.jpg'))]).toEqual([photosIn('source/shoot'), false]);
});

test('a copy stays when its share breaks off while the original is deleted', async () => {
  vi.mocked(rename).mockReset();
  vi.mocked(link).mockRejectedValueOnce(failure('EXDEV'));
  const [photo, ...others] = photosIn('source/shoot') as [string, string, string];
  vi.mocked(unlink).mockImplementation(async (path) => {
    await real.unlink(path);
    if (path === photo) throw failure('EIO');
  });
  expect((await moveFiles([photo], at('target'))).errors).toEqual([]);
  expect([rows(), existsSync(photo), readdirSync(at('target'))]).toEqual([
    [...others, at('target/1.jpg')],
    false,
    ['1.jpg'],
  ]);
});

test('a folder in whose move the program is killed takes no types of a deleted one of its new name', async () => {
  const types = () => getDb().prepare('SELECT folder_path FROM folder_flags').pluck().all();
  getDb()
    .prepare('INSERT INTO folder_flags (folder_path, ai_generated) VALUES (?, 1)')
    .run(at('target/shoot'));
  await new Promise<void>((killed) => {
    vi.mocked(rename)
      .mockReset()
      .mockImplementationOnce(async (from, to) => {
        await real.rename(from, to);
        killed();
        await new Promise(() => {});
      });
    void moveFolder(at('source/shoot'), at('target'));
  });
  releaseFolderMutationLock();
  await completeInterruptedMoves();
  expect([rows(), types()]).toEqual([photosIn('target/shoot'), []]);
});

test.each(['on one drive', 'across drives'])(
  'a run finds its file when the database fails at the end of a move %s',
  async (where) => {
    if (where === 'on one drive') vi.mocked(rename).mockReset();
    getDb().exec(`
    CREATE TABLE disk (space INTEGER PRIMARY KEY);
    CREATE TABLE used (space REFERENCES disk DEFERRABLE INITIALLY DEFERRED);
    CREATE TRIGGER full AFTER UPDATE ON image_metadata BEGIN INSERT INTO used VALUES (1); END`);
    const [photo] = photosIn('source/shoot') as [string];
    await followingMoves('run', async () => {
      expect((await moveFolder(at('source/shoot'), at('target'))).refusal?.message).toContain('FOREIGN KEY');
      expect([rows()[0], existsSync(photo), placeNow('run', photo)]).toEqual([photo, true, photo]);
    });
  },
);
