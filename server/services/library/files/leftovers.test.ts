import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { link, stat, unlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { setDriveTables } from '../../../../tests/drive-tables';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { pathKey } from '../../../lib/path-key';
import { withFileLock } from '../../../lib/turns/file-lock';
import { emptyMetadata } from '../../metadata/embedded/embedded-import';
import { resolveImageFlags, setFolderFlag } from '../../metadata/folder-flags';
import { getEditableMetadata } from '../../metadata/metadata-index';
import { holdKey, releaseKey } from '../../sources/index-gate';
import { addWorkspace, invalidateSourceRoots } from '../../sources/workspaces';
import { closeDatabase, getDb } from '../../storage/database';
import { createFolder } from '../folders/folder-edits';
import { listFolder } from '../folders/folder-listing';
import { moveFolder, renameFolder } from '../folders/folder-transfer';
import { copyFiles } from './file-copies';
import { importFiles } from './file-import';
import { deleteFiles, moveFiles, renameFiles } from './file-operations';
import { copyFile } from './file-transfer';
import { findAvailablePath, replaceAt } from './free-places';

vi.mock('node:fs/promises', { spy: true });
const system = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');

let root: string;
const at = (path: string) => join(root, path);
const texts = (sql: string) => getDb().prepare(sql).pluck().all();

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'corvalo-leftovers-'));
  openMemoryDatabase();
  addWorkspace(root);
  invalidateSourceRoots();
  for (const folder of ['new', 'old']) mkdirSync(at(folder));
});

afterEach(() => {
  closeDatabase();
  rmSync(root, { recursive: true, force: true });
});

/** What the index knows of a file; `mark` tells whose it is. */
function describeFile(path: string, mark: string, agencies: string[] = []): void {
  const db = getDb();
  db.prepare('INSERT INTO image_metadata (file_path, file_mtime, title) VALUES (?, 0, ?)').run(
    at(path),
    mark,
  );
  db.prepare('INSERT INTO adobe_submissions (file_path, file_id) VALUES (?, ?)').run(at(path), mark);
  for (const agency of agencies) {
    db.prepare("INSERT INTO untracked_uploads VALUES (?, ?, 'run', 1, NULL, NULL)").run(at(path), agency);
  }
}

function addPhoto(path: string, mark?: string): string {
  writeFileSync(at(path), path);
  if (mark) describeFile(path, mark);
  return at(path);
}

/** Of one path, in the letter case in which it is stored. */
const known = (path: string) =>
  ['title FROM image_metadata', 'file_id FROM adobe_submissions', 'agency FROM untracked_uploads'].flatMap(
    (what) => getDb().prepare(`SELECT ${what} WHERE file_path = ?`).pluck().all(at(path)),
  );

const upload = (path: string, folder: string, action: 'skip' | 'rename' = 'rename') =>
  importFiles([{ name: basename(path), path }], at(folder), action, copyFile);

describe('a photo that comes to the path of a deleted one', () => {
  const WAYS: [string, string[], () => Promise<unknown>][] = [
    ['is moved there', ['mine', 'mine'], () => moveFiles([addPhoto('old/x.jpg', 'mine')], at('new'))],
    [
      'gets its name',
      ['mine', 'mine'],
      () => renameFiles([{ oldPath: addPhoto('new/y.jpg', 'mine'), newName: 'x.jpg' }]),
    ],
    ['is copied there', [], () => copyFiles([addPhoto('old/x.jpg', 'original')], at('new'))],
    ['is uploaded', [], () => upload(addPhoto('old/x.jpg'), 'new')],
    ['is made anew', [], () => replaceAt(at('new/x.jpg'), '', async () => addPhoto('new/x.jpg'))],
    ['is uploaded by who wants no duplicates', [], () => upload(addPhoto('old/x.jpg'), 'new', 'skip')],
  ];
  test.each(WAYS)('takes over nothing when it %s', async (_, expected, bring) => {
    describeFile('new/x.jpg', 'deleted', ['pond5']);
    getDb()
      .prepare("INSERT INTO thumbnails (source_path, source_mtime, thumb_path) VALUES (?, 9e15, 'x')")
      .run(at('new/x.jpg'));
    getDb().exec(`INSERT INTO jobs (id, intent, folder, created_at, updated_at)
      VALUES ('j', 'submit-only', '${at('new')}', 0, 0);
      INSERT INTO job_steps (id, job_id, type, status, files, seq, created_at, updated_at)
      VALUES ('s', 'j', 'adobe', 'interrupted', '["x.jpg"]', 1, 0, 0)`);
    await bring();
    expect(readdirSync(at('new'))).toEqual(['x.jpg']);
    expect(known('new/x.jpg')).toEqual(expected);
    expect(texts('SELECT source_path FROM thumbnails')).toEqual([]);
    expect(texts('SELECT files FROM job_steps')).toEqual([JSON.stringify([at('new/.deleted/x.jpg')])]);
  });
});

test('a copy is sold as what its original is, unless its new folder has a type', async () => {
  for (const folder of ['ai', 'editorial', 'commercial']) mkdirSync(at(folder));
  setFolderFlag(at('ai'), 'ai_generated', true);
  setFolderFlag(at('editorial'), 'editorial', true);
  setFolderFlag(at('commercial'), 'commercial', true);
  const marked = ['old/itself.mp4', 'commercial/hidden.mp4'].map((path) => addPhoto(path, 'mine'));
  const clips = [...marked, addPhoto('ai/folder.mp4'), addPhoto('old/plain.mp4')];
  getDb().exec(`UPDATE image_metadata SET ai_generated = 1, mature = 1, category = '7', model_release = 1,
    adobe_release_titles = '["Ann"]'`);
  await copyFiles(clips, at('new'));
  await copyFiles(clips, at('editorial'));
  const marksOf = (path: string) => {
    const { editorial, aiGenerated } = resolveImageFlags(at(path));
    const { mature, adobeReleaseTitles, category, title } = getEditableMetadata(at(path)) ?? emptyMetadata();
    return Object.entries({ editorial, aiGenerated, mature, adobeReleaseTitles, category, title })
      .filter(([, value]) => !['', 'false'].includes(String(value)))
      .map(([name]) => name);
  };
  const copies = ['itself', 'hidden', 'folder', 'plain'].map((name) => `new/${name}.mp4`);
  expect([...copies, 'editorial/folder.mp4'].map(marksOf)).toEqual([
    ['aiGenerated', 'mature', 'adobeReleaseTitles'],
    ['aiGenerated', 'mature', 'adobeReleaseTitles'],
    ['aiGenerated'],
    [],
    ['editorial'],
  ]);

  getDb().exec(
    `CREATE TRIGGER full BEFORE INSERT ON image_metadata BEGIN SELECT RAISE(FAIL, 'disk is full'); END`,
  );
  expect(await copyFiles(marked, at('new'))).toMatchObject({ copied: [], errors: [{}, {}] });
  expect(readdirSync(at('new')), 'A copy without its marks').toHaveLength(copies.length);
});

test('photos that the index has yet to meet take over nothing with their folder', async () => {
  for (const name of ['x.jpg', 'y.jpg']) describeFile(`Trip/${name}`, 'deleted', ['pond5']);
  addPhoto('new/X.jpg');
  expect(await renameFolder(at('new'), 'Trip')).toEqual({ path: at('Trip') });
  expect([known('Trip/X.jpg'), known('Trip/y.jpg')]).toEqual([[], ['deleted', 'deleted', 'pond5']]);
});

test.each([5, 8])('names are free where %i of 8 photos were archived by another program', async (gone) => {
  for (let shot = 1; shot <= 8; shot++) {
    if (shot > gone) addPhoto(`new/${shot}.jpg`, 'there');
    else describeFile(`new/${shot}.jpg`, 'deleted');
  }
  await upload(addPhoto('old/2.jpg'), 'new');
  await renameFiles([{ oldPath: at('new/2.jpg'), newName: '1.jpg' }]);
  await upload(at('old/2.jpg'), 'new');
  const there = ['1.jpg', '2.jpg', '6.jpg', '7.jpg', '8.jpg'].slice(0, 10 - gone);
  expect([readdirSync(at('new')), known('new/1.jpg'), known('new/2.jpg')]).toEqual([there, [], []]);
});

test('a photo that goes back keeps what is its own, and gets nothing of the deleted one', async () => {
  describeFile('new/x.jpg', 'deleted', ['pond5']);
  const photo = addPhoto('old/x.jpg', 'mine');
  getDb().exec(`CREATE TEMP TRIGGER full BEFORE UPDATE OF file_path ON adobe_submissions
    BEGIN SELECT raise(ABORT, 'disk is full'); END`);
  expect((await moveFiles([photo], at('new'))).errors).toEqual([{ file: photo, error: 'disk is full' }]);
  expect([known('old/x.jpg'), readdirSync(at('old'))]).toEqual([['mine', 'mine'], ['x.jpg']]);
});

test.skipIf(process.platform !== 'linux').each([
  ['a folder', 'new/'],
  ['the workspace', ''],
])('photos on a drive that is away keep their paths: it belongs at %s', async (_, folder) => {
  setDriveTables(`UUID=1 ${at(folder)} ext4`);
  for (const name of ['old', 'new']) rmSync(at(name), { recursive: true });
  mkdirSync(at(folder), { recursive: true });
  const names = ['1.jpg', '2.jpg', '3.jpg'];
  for (const name of names) describeFile(folder + name, `away ${name}`);
  const outside = mkdtempSync(join(tmpdir(), 'corvalo-camera-'));
  for (const name of names) {
    writeFileSync(join(outside, name), name);
    const files = [{ name, path: join(outside, name) }];
    const { saved } = await importFiles(files, at(folder), 'skip', copyFile);
    // As soon as somebody looks at the folder, the index knows what has come.
    for (const path of saved) describeFile(path.slice(root.length + 1), 'new');
  }
  rmSync(outside, { recursive: true });
  expect(readdirSync(at(folder))).toEqual(['1_01.jpg', '2_01.jpg', '3_01.jpg']);
  for (const name of names) expect(known(folder + name)).toEqual([`away ${name}`, `away ${name}`]);

  // Nor does one get such a name, or come there from another folder.
  const renamed = await renameFiles([{ oldPath: at(`${folder}1_01.jpg`), newName: '2.jpg' }]);
  expect(renamed.renamed).toEqual([{ oldPath: at(`${folder}1_01.jpg`), newPath: at(`${folder}2_02.jpg`) }]);
  expect(await replaceAt(at(`${folder}1.jpg`), '', async () => {})).toBe(at(`${folder}1_01.jpg`));
});

describe.skipIf(process.platform !== 'linux')('two photos whose names differ only in letter case', () => {
  beforeEach(() => {
    addPhoto('new/Del.JPG');
    addPhoto('new/Del.jpg', 'both');
    getDb().exec(`INSERT INTO scheduled_submissions (file_path, agency, scheduled_at, created_at, updated_at)
      VALUES ('${at('new/Del.jpg')}', 'adobe', '', '', '')`);
  });
  const schedules = () => texts('SELECT file_path FROM scheduled_submissions');

  test('keep their row until the last of them is deleted', async () => {
    await deleteFiles([at('new/Del.JPG')]);
    expect([known('new/Del.jpg'), schedules()]).toEqual([['both', 'both'], [at('new/Del.jpg')]]);
    await deleteFiles([at('new/Del.jpg')]);
    expect([known('new/Del.jpg'), schedules()]).toEqual([[], []]);
  });

  test.each([
    ['moved', 'old/Del.JPG', () => moveFiles([at('new/Del.JPG')], at('old'))],
    ['renamed', 'new/b.jpg', () => renameFiles([{ oldPath: at('new/Del.JPG'), newName: 'b.jpg' }])],
  ])('both have their texts and statuses when one is %s', async (_, place, move) => {
    await move();
    expect([known('new/Del.jpg'), known(place)]).toEqual([
      ['both', 'both'],
      ['both', 'both'],
    ]);
    expect(schedules()).toEqual([at('new/Del.jpg')]);
  });

  test('keep their own row beside one that makes room for a moment', async () => {
    for (const name of ['a.jpg', 'b.jpg', 'A_01.jpg']) addPhoto(`old/${name}`, name);
    await renameFiles([
      { oldPath: at('old/a.jpg'), newName: 'b.jpg' },
      { oldPath: at('old/b.jpg'), newName: 'a.jpg' },
    ]);
    expect(['a.jpg', 'b.jpg', 'A_01.jpg'].map((name) => known(`old/${name}`)[0])).toEqual([
      'b.jpg',
      'a.jpg',
      'A_01.jpg',
    ]);
  });

  test('share the row of the one that was there when the other comes, and the index has a third spelling', async () => {
    rmSync(at('new/Del.jpg'));
    await moveFiles([addPhoto('old/del.jpg', 'mine')], at('new'));
    expect([readdirSync(at('new')), known('new/Del.jpg')]).toEqual([
      ['Del.JPG', 'del.jpg'],
      ['both', 'both'],
    ]);
  });

  // A renaming gives small letters behind the dot, as agencies want them, and cameras write large ones.
  test.each([
    ['moved', 'old/own.jpg', () => moveFiles([at('old/own.jpg')], at('new'))],
    ['renamed', 'new/b.jpg', () => renameFiles([{ oldPath: at('new/b.jpg'), newName: 'own.JPG' }])],
    ['copied', 'new/own_copy.jpg', () => copyFiles([at('old/own.jpg')], at('new'))],
    [
      'imported',
      'new/own_01.jpg',
      () => importFiles([{ name: 'own.jpg', path: at('old/own.jpg') }], at('new'), 'rename', copyFile),
    ],
  ])('do not come about when one is %s', async (_, place, bring) => {
    const photos = ['new/own.JPG', 'new/b.jpg', 'old/own.jpg'];
    for (const path of photos) addPhoto(path, path);
    await bring();
    expect(readdirSync(at('new')).filter((name) => /^own\.jpg$/i.test(name))).toEqual(['own.JPG']);
    expect(existsSync(at(place))).toBe(true);
    for (const path of photos) expect(known(path)).toEqual([path, path]);
  });

  test('are told as one shot when a card is imported again after a renaming', async () => {
    writeFileSync(at('own.JPG'), 'shot');
    const card = [{ name: 'own.JPG', path: at('own.JPG') }];
    await importFiles(card, at('new'), 'skip same shot', copyFile);
    describeFile('new/own.JPG', 'own');
    await renameFiles([{ oldPath: at('new/own.JPG'), newName: 'own.jpg' }]);
    expect((await importFiles(card, at('new'), 'skip same shot', copyFile)).skipped).toEqual(['own.JPG']);
    expect(await replaceAt(at('new/own.JPG'), at('own.JPG'), async () => {})).toBe(at('new/own.jpg'));
  });
});

/** What raw converters keep in a folder. */
const edits = (folder: string) =>
  Object.fromEntries(
    readdirSync(at(folder))
      .filter((name) => /\.(xmp|pp3|dop)$/.test(name))
      .map((name) => [name, readFileSync(at(`${folder}/${name}`), 'utf8')]),
  );

test('what a raw converter keeps beside a raw file never meets another photo', async () => {
  for (const number of [1, 2, 3, 4]) {
    addPhoto(`new/${number}.DNG`);
    writeFileSync(at(`new/${number}.xmp`), `of ${number}`);
  }
  // Deleted, it leaves its edits behind. The grid shows the newest first.
  await deleteFiles([at('new/2.DNG')]);
  const renames = [4, 3, 1].map((old, place) => ({
    oldPath: at(`new/${old}.DNG`),
    newName: `${place + 1}.dng`,
  }));
  expect((await renameFiles(renames)).errors).toEqual([]);
  expect(edits('new')).toEqual({ '1.xmp': 'of 4', '2.xmp': 'of 3', '3.xmp': 'of 1', '2.old.xmp': 'of 2' });

  // To another drive, and the files of two cameras or formats one after the other.
  vi.mocked(link).mockImplementation(async (from, to) => {
    if (dirname(String(from)) !== dirname(String(to))) throw Object.assign(new Error(), { code: 'EXDEV' });
    linkSync(from, to);
  });
  onTestFinished(() => void vi.mocked(link).mockReset());
  addPhoto('new/1.NEF');
  writeFileSync(at('old/3.xmp'), 'of one that is gone');
  await moveFiles(
    [1, 2, 3].map((number) => at(`new/${number}.dng`)),
    at('old'),
  );
  expect(edits('new')).toEqual({ '1.xmp': 'of 4', '2.old.xmp': 'of 2' });
  await moveFiles([at('new/1.NEF')], at('old'));
  expect([edits('new'), edits('old')]).toEqual([
    { '2.old.xmp': 'of 2' },
    { '1.xmp': 'of 4', '2.xmp': 'of 3', '3.xmp': 'of 1', '3.old.xmp': 'of one that is gone' },
  ]);
  await copyFiles([at('old/1.NEF'), at('old/2.dng')], at('new'));
  expect(edits('new')).toEqual({ '1.xmp': 'of 4', '2.xmp': 'of 3', '2.old.xmp': 'of 2' });
});

test('nor does what converters keep beside any photo by its whole name', async () => {
  const beside = (name: string, whose: string) =>
    Object.fromEntries(['xmp', 'pp3', 'dop'].map((kind) => [`${name}.${kind}`, whose + kind]));
  const develop = (photo: string) => {
    for (const [file, text] of Object.entries(beside(photo, photo))) writeFileSync(at(file), text);
  };
  for (const photo of ['new/IMG_1.JPG', 'new/IMG_1.png', 'new/b.jpg']) develop(photo);
  addPhoto('new/IMG_1.JPG');
  addPhoto('new/IMG_1.png');
  await renameFiles([{ oldPath: at('new/IMG_1.JPG'), newName: 'IMG_1.jpg' }]);
  await renameFiles([{ oldPath: at('new/IMG_1.jpg'), newName: 'b.jpg' }]);
  const others = { ...beside('IMG_1.png', 'new/IMG_1.png'), ...beside('b.jpg.old', 'new/b.jpg') };
  const own = beside('b.jpg', 'new/IMG_1.JPG');
  expect(edits('new')).toEqual({ ...own, ...others });

  await moveFiles([at('new/b.jpg')], at('old'));
  expect([edits('new'), edits('old')]).toEqual([others, own]);
  await copyFiles([at('old/b.jpg')], at('new'));
  expect([edits('new'), edits('old')]).toEqual([{ ...own, ...others }, own]);
});

test.skipIf(process.platform === 'win32')('nothing comes to the empty place of a lost drive', async () => {
  let isThere = true;
  vi.mocked(stat).mockImplementation(async (path, options) => {
    const stats = await system.stat(path, options);
    return path === `${at('new')}/.` && isThere ? Object.assign(stats, { dev: -1 }) : stats;
  });
  onTestFinished(() => void [stat, link].forEach((request) => void vi.mocked(request).mockReset()));
  const photo = addPhoto('old/x.jpg', 'mine');
  const bringing = [
    () => upload(photo, 'new'),
    () => copyFiles([photo], at('new')),
    () => moveFiles([photo], at('new')),
  ];
  const refused = { errors: [{ error: 'Source folder unavailable' }] };
  await listFolder(at('new'));
  isThere = false;
  expect(await upload(photo, 'new')).toMatchObject(refused);
  for (const bring of bringing) {
    isThere = true;
    vi.mocked(link).mockImplementation(async (from, to) => {
      isThere = false;
      linkSync(from, to);
    });
    expect(await bring()).toMatchObject(refused);
  }
  describeFile('new/x.jpg', 'on the drive');
  for (const bring of bringing) expect(await bring()).toMatchObject(refused);
  for (const change of [() => createFolder(at('new'), 'Trip'), () => moveFolder(at('old'), at('new'))]) {
    expect((await change()).refusal?.code).toBe('folders.sourceUnavailable');
  }
  expect([readdirSync(at('new')), known('old/x.jpg'), known('new/x.jpg')]).toEqual([
    [],
    ['mine', 'mine'],
    ['on the drive', 'on the drive'],
  ]);

  // What was renamed on the drive right before that went has its new name there.
  isThere = true;
  const renamed = { oldPath: addPhoto('new/y.jpg', 'renamed'), newPath: at('new/z.jpg') };
  vi.mocked(link).mockReset();
  vi.mocked(unlink).mockImplementationOnce(async () => {
    isThere = false;
    for (const name of readdirSync(at('new'))) rmSync(at(`new/${name}`));
  });
  expect(await renameFiles([{ oldPath: renamed.oldPath, newName: 'z.jpg' }])).toEqual({
    renamed: [renamed],
    errors: [],
  });
  expect(known('new/z.jpg')).toEqual(['renamed', 'renamed']);
});

test('finds the first free name', async () => {
  for (const name of ['a.b.jpg', 'a.b_01.jpg']) addPhoto(name);
  expect(await findAvailablePath(root, 'a.b.jpg')).toBe(at('a.b_02.jpg'));
  expect(await findAvailablePath(root, 'c.jpg')).toBe(at('c.jpg'));
});

test.each<[string, (files: string[]) => Promise<unknown>]>([
  ['deleted', (files) => deleteFiles(files)],
  ['moved', (files) => moveFiles(files, at('old'))],
])('a photo that gets the name of one whose turn comes later is not %s', async (_, act) => {
  const files = ['new/1.jpg', 'new/2.jpg'].map((path) => addPhoto(path));
  const other = addPhoto('new/other.jpg');
  const work = withFileLock(files[0]!, async () => {
    const acting = act(files);
    for (const [oldPath, newName] of [
      [files[1]!, 'aside.jpg'],
      [other, '2.jpg'],
    ] as const)
      await renameFiles([{ oldPath, newName }]);
    return { acting };
  });
  const errors = [{ file: files[1], error: 'renamed, moved or deleted meanwhile' }];
  expect(await (await work).acting).toMatchObject({ errors });
  expect(readFileSync(files[1]!, 'utf8')).toBe('new/other.jpg');
});

test('a photo cannot be deleted while its folder moves: its copy would lose all that is known of it', async () => {
  const [path, key] = [addPhoto('old/x.jpg', 'mine'), pathKey(at('old'))];
  holdKey(key);
  onTestFinished(() => void releaseKey(key));
  const errors = [{ file: path, error: '"x.jpg" is being moved' }];
  expect(await deleteFiles([path])).toEqual({ deleted: [], errors });
  expect([readdirSync(at('old')), known('old/x.jpg')]).toEqual([['x.jpg'], ['mine', 'mine']]);
});
