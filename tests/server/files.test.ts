/*
 * Runs a library server and checks what its file routes do with uploads, imports, renames, moves,
 * deletions, downloads and forgotten records. A typical test puts files in place, stores titles
 * for them, sends a request and then compares three things: the answer, the files on disk and what
 * is still stored about them. Some tests also reach past HTTP: they hold a file lock, listen to
 * announcements or put a trigger into the database, which works because the server's own modules
 * are used in this process. Exact folder listings are expected, so a test relies on starting
 * without files left by the one before.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { describe, expect, it } from 'vitest';
import type { FileNumbers } from '../../common/library/file-numbers';
import type { OrphanScanResult } from '../../common/library/operation-results';
import type { FolderContents } from '../../common/library/records';
import { withFileLock } from '../../server/lib/turns/file-lock';
import { queueFileDelete } from '../../server/services/library/watch/file-changes';
import { FFMPEG_BIN } from '../../server/services/media/ffmpeg';
import { subscribe } from '../../server/services/status-controller/broadcast';
import { getDb } from '../../server/services/storage/database';
import {
  at,
  base,
  call,
  get,
  JSON_HEADERS,
  library,
  makeFolder,
  otherDrive,
  post,
  refusal,
  rememberTitle,
  runLibraryServer,
  titleOf,
  write,
} from './running-library';

// Stands outside the tests because the whole file shares the one setup; the helpers below send
// their requests to that server.
runLibraryServer();

/**
 * Sends a multipart form as a browser would and gives back status and parsed body as a pair, so
 * that one `toEqual` covers both. The keys of `files` are the names sent, and may carry a folder,
 * as in `folder/香港.jpg`.
 */
async function upload(
  files: Record<string, string>,
  fields: Record<string, string>,
): Promise<[number, unknown]> {
  const form = new FormData();
  // Fields go in ahead of the files, so a receiver that reads the form as a stream knows the
  // destination before the first file comes.
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  for (const [name, content] of Object.entries(files)) {
    form.append('files', new Blob([content]), name);
  }
  const response = await call('/api/files/upload', { method: 'POST', body: form });
  return [response.status, await response.json()];
}

/** The folders that were announced as changed while the work was done. */
async function foldersChangedBy(work: () => Promise<unknown>): Promise<string[]> {
  const folders: string[] = [];
  // Does nothing until `subscribe` hands over its listener through `onClose`; the call after the
  // work then plays a connection that closes.
  let leave = () => {};
  subscribe({
    closed: false,
    isRead: true,
    send: () => {},
    // A frame is `data: ` followed by JSON. The prefix is cut off once, and `JSON.parse` takes no
    // offence at line ends behind the object.
    write: (frame) => folders.push(JSON.parse(frame.replace('data: ', '')).folder),
    end: () => {},
    onClose: (listener) => {
      leave = listener;
    },
  });
  // The subscription stands before the work begins, so an early announcement is collected too.
  // What comes after the work has settled is not waited for.
  await work();
  leave();
  return folders;
}

describe('uploads and imports', () => {
  // The answer to a request in which each file found a place: paths in the order the files were
  // sent, nothing skipped, no errors.
  const saved = (...names: string[]) => [
    200,
    { saved: names.map((name) => at(name)), skipped: [], errors: [] },
  ];

  it('keep what is there, by the wish of the request or the setting', async () => {
    write(at('a.jpg'), 'old');
    // The folder in the second name is dropped: the file is expected directly in the library, as
    // `香港.jpg`.
    const files = { 'a.jpg': 'new', 'folder/香港.jpg': 'also new' };
    expect(await upload(files, { destination: library, duplicateAction: 'skip' })).toEqual([
      200,
      { saved: [at('香港.jpg')], skipped: ['a.jpg'], errors: [] },
    ]);
    // The first upload has left `香港.jpg` behind, so now both names are taken and both files get
    // `_01`.
    expect(await upload(files, { destination: library, duplicateAction: 'rename' })).toEqual(
      saved('a_01.jpg', '香港_01.jpg'),
    );
    const setAction = (value: string) =>
      call('/api/settings/importDuplicateAction', {
        method: 'PUT',
        headers: JSON_HEADERS,
        body: JSON.stringify({ value }),
      });
    // An upload that names no action falls back on the setting. With `ask` it takes a free name
    // instead of stopping: `a_01.jpg` exists from the step before, so this one becomes `a_02.jpg`.
    await setAction('ask');
    expect(await upload({ 'a.jpg': 'new' }, { destination: library })).toEqual(saved('a_02.jpg'));
    await setAction('skip');
    expect(await upload({ 'a.jpg': 'new' }, { destination: library })).toMatchObject([200, { saved: [] }]);
    expect(readFileSync(at('a.jpg'), 'utf8')).toBe('old');
  });

  it('keep the time of a file, which may be all that dates a picture', async () => {
    // One time for two files: it belongs to the first, and `b.jpg` must not get it as well.
    // 1500000000000 are milliseconds, the same 1.5e12 that `mtimeMs` is compared with.
    await upload({ 'a.jpg': 'old', 'b.jpg': 'new' }, { destination: library, lastModified: '1500000000000' });
    expect(['a.jpg', 'b.jpg'].map((name) => statSync(at(name)).mtimeMs === 1.5e12)).toEqual([true, false]);
  });

  it('skip only the same shots when nobody was asked: the next card has the same names', async () => {
    const ffmpeg = (...args: string[]) => execFileSync(FFMPEG_BIN, ['-v', 'error', ...args]);
    // `-t` stands after the last input and so limits the output. Without it the clip would never
    // end, since both the test picture and the tone run on forever.
    const sound = ['-f', 'lavfi', '-i', 'sine', '-t', '1'];
    const date = ['-metadata', 'creation_time=2024-05-06T07:08:09Z'];
    // Two cameras whose clocks say the same.
    const paths = ['testsrc', 'smptebars'].flatMap((scene) => {
      const card = join(otherDrive, scene);
      mkdirSync(card);
      ffmpeg('-f', 'lavfi', '-i', scene, '-frames:v', '1', join(card, 'IMG_1.jpg'));
      ffmpeg('-f', 'lavfi', '-i', scene, ...sound, ...date, join(card, 'C1.mp4'));
      // Both photos now agree in name and time, so what tells them apart has to come from their
      // content.
      utimesSync(join(card, 'IMG_1.jpg'), 1.5e9, 1.5e9);
      return ['IMG_1.jpg', 'C1.mp4'].map((name) => join(card, name));
    });
    // No `duplicateAction` is sent, which is the case of nobody having been asked.
    const bringIn = (cards: string[]) =>
      post('/api/files/import-local', { paths: cards, destination: library });
    // `paths` holds photo and clip of the first card, then those of the second. The second pair
    // has the same names but other pictures, so it is saved with `_01` and not skipped.
    expect(await bringIn(paths)).toEqual(saved('IMG_1.jpg', 'C1.mp4', 'IMG_1_01.jpg', 'C1_01.mp4'));

    const photo = readFileSync(at('IMG_1_01.jpg'));
    // A JPEG comment segment: the marker, then a length of 7 that counts its own two bytes and the
    // five of `title`. `latin1` keeps each character one byte; UTF-8 would turn `\xff` into two.
    const comment = Buffer.from('\xff\xfe\0\x07title', 'latin1');
    // The segment goes in right behind the two bytes that open a JPEG. The file's bytes and size
    // change, the picture does not.
    writeFileSync(at('IMG_1_01.jpg'), Buffer.concat([photo.subarray(0, 2), comment, photo.subarray(2)]));
    // Writing has renewed the time, so it is set back; the import then meets a file that differs
    // in its metadata alone.
    utimesSync(at('IMG_1_01.jpg'), 1.5e9, 1.5e9);
    // `paths[3]` is the clip of the second card, saved as `C1_01.mp4`. It is written anew without
    // sound while the picture stream is copied as it is, so the shot must still be known although
    // the file is another.
    ffmpeg('-y', '-i', paths[3]!, '-c', 'copy', '-an', ...date, at('C1_01.mp4'));
    expect(await bringIn(paths)).toMatchObject([200, { saved: [], errors: [] }]);
    // Frees the plain name. The second card's photo is still skipped, because its shot lies in the
    // library as `IMG_1_01.jpg`: a free name alone does not make a file new.
    rmSync(at('IMG_1.jpg'));
    const skipped = ['IMG_1.jpg', 'C1.mp4'];
    expect(await bringIn(paths.slice(2))).toEqual([200, { saved: [], skipped, errors: [] }]);
  });

  it('that run at once all find a name of their own', async () => {
    const source = write(join(otherDrive, 'x.jpg'), 'imported');
    // Three uploads and an import want `x.jpg` at the same moment. If looking for a free name and
    // taking it were two separate steps, two of them could choose the same one and a file would be
    // lost.
    await Promise.all([
      ...['1', '2', '3'].map((text) =>
        upload({ 'x.jpg': text }, { destination: library, duplicateAction: 'rename' }),
      ),
      post('/api/files/import-local', { paths: [source], destination: library, duplicateAction: 'rename' }),
    ]);
    // Which request gets which name is open, so the contents are compared, sorted, and not the
    // names.
    const contents = readdirSync(library).map((name) => readFileSync(at(name), 'utf8'));
    expect(contents.sort()).toEqual(['1', '2', '3', 'imported']);
  });

  it('are refused where they do not belong, and leave nothing behind', async () => {
    const file = write(at('file.jpg'));
    // In order: no destination, one outside the workspace, one that is a file, and one that does
    // not exist. Each has its own code, and the status differs for the second.
    const cases: [Record<string, string>, number, string][] = [
      [{}, 400, 'files.missingDestination'],
      [{ destination: tmpdir() }, 403, 'files.outsideWorkspace'],
      [{ destination: file }, 400, 'folders.notDirectory'],
      [{ destination: at('gone') }, 400, 'files.destinationNotExists'],
    ];
    for (const [fields, status, code] of cases) {
      expect(await upload({ 'refused.jpg': 'x' }, fields)).toEqual([status, refusal(code)]);
    }
    expect(await upload({}, { destination: library })).toEqual([400, refusal('files.noFilesProvided')]);
    // The folder where uploads wait has the user's number in its name where the system knows one;
    // `getuid` does not exist on Windows.
    const account = process.getuid ? `-${process.getuid()}` : '';
    const waiting = readdirSync(join(tmpdir(), `microstock-upload${account}`));
    // Looks at the end of the names, so whatever else waits in that folder does not disturb the
    // check.
    expect(waiting.filter((name) => name.endsWith('refused.jpg'))).toEqual([]);
  });

  it('by path copy what exists and tell the rest', async () => {
    const source = write(join(otherDrive, 'card.jpg'), 'photo');
    // As a camera protects it.
    chmodSync(source, 0o444);
    // A missing file, a good one and a folder in a single request: the two bad ones are told as
    // errors and do not keep the good one from being copied.
    const paths = [join(otherDrive, 'gone.jpg'), source, otherDrive];
    expect(await post('/api/files/import-local', { paths, destination: library })).toMatchObject([
      200,
      { saved: [at('card.jpg')], errors: [{ file: 'gone.jpg' }, { error: 'Not a file' }] },
    ]);
    expect(readFileSync(source, 'utf8')).toBe('photo');
    // `0o200` is the owner's right to write. The source stays protected (`0o444 & 0o200` is 0),
    // but the copy must not inherit that.
    expect([source, at('card.jpg')].map((path) => statSync(path).mode & 0o200)).toEqual([0, 0o200]);
  });

  it('by path are for this computer only', async () => {
    const { port } = new URL(base);
    const status = await new Promise((resolve) => {
      request({
        port,
        host: '127.0.0.1',
        localAddress: '127.0.0.2',
        path: '/api/files/import-local',
        method: 'POST',
      })
        .on('response', (response) => resolve(response.resume().statusCode))
        .end();
    });
    expect(status).toBe(403);
  });
});

/** Most disks of Windows and macOS do not. */
const tellsCaseApart = !existsSync(tmpdir().toUpperCase());

describe('renaming', () => {
  // `newName` is a bare name; the file stays in its folder.
  const rename = (oldName: string, newName: string) =>
    post('/api/files/rename', { renames: [{ oldPath: at(oldName), newName }] });

  // The second name has nothing usable left. The last case needs a disk that keeps `a.JPG` and
  // `a.jpg` as two files: the ending is made lower case, so even a rename to another spelling can
  // meet an existing file.
  it.each([
    ['b c.jpg', 'File name contains characters not allowed by stock agencies. Suggested: "b_c.jpg"'],
    [' ?* ', 'Invalid file name'],
    ['taken.jpg', 'A file named "taken.jpg" already exists in this folder'],
    ...(tellsCaseApart ? [['a.jpg', 'A file named "a.jpg" already exists in this folder']] : []),
  ])('refuses %j', async (newName, error) => {
    for (const name of ['a.JPG', 'a.jpg', 'taken.jpg']) write(at(name));
    expect(await rename('a.JPG', newName)).toEqual([
      200,
      { renamed: [], errors: [{ oldPath: at('a.JPG'), error }] },
    ]);
    // `write` without a content puts the path into the file, so this shows that `a.jpg` was not
    // overwritten by `a.JPG`.
    expect(readFileSync(at('a.jpg'), 'utf8')).toBe(at('a.jpg'));
  });

  it('takes everything that is known of the file along', async () => {
    write(at('a.JPG'));
    rememberTitle(at('a.JPG'), 'Harbour');
    // Asking for the same name is still a change here, since the ending becomes lower case. Once
    // it is, the same request is neither a rename nor an error.
    expect(await rename('a.JPG', 'a.JPG')).toEqual([
      200,
      { renamed: [{ oldPath: at('a.JPG'), newPath: at('a.jpg') }], errors: [] },
    ]);
    expect(await rename('a.jpg', 'a.jpg')).toEqual([200, { renamed: [], errors: [] }]);
    // The short form with one `filePath`. Colon and angle brackets are dropped from the name,
    // which gives `bc.jpg`, and the folder is announced once.
    const folders = await foldersChangedBy(() =>
      post('/api/files/rename', { filePath: at('a.jpg'), newName: 'b:<c>.jpg' }),
    );
    expect([readdirSync(library), titleOf(at('bc.jpg')), folders]).toEqual([
      ['bc.jpg'],
      'Harbour',
      [library],
    ]);
  });

  // The number at each place is the new name of file 1, 2 and 3. With 2, 3, 4 a rename in the
  // given order would hit the next file; with 3, 1, 2 the names form a ring, which no order of
  // single renames can solve without a name in between.
  it.each([
    ['overlap', [2, 3, 4]],
    ['change places', [3, 1, 2]],
  ])('numbers a series anew whose names %s', async (_, numbers) => {
    for (const number of [1, 2, 3]) rememberTitle(write(at(`${number}.jpg`), `${number}`), `Title ${number}`);
    const renames = numbers.map((number, index) => ({
      oldPath: at(`${index + 1}.jpg`),
      newName: `${number}.jpg`,
    }));
    expect(await post('/api/files/rename', { renames })).toMatchObject([200, { errors: [] }]);
    // Goes through the new names in the order of the old files, so content and title must read 1,
    // 2, 3 again.
    const found = numbers
      .map((number) => at(`${number}.jpg`))
      .map((path) => [readFileSync(path, 'utf8'), titleOf(path)]);
    expect(found).toEqual([1, 2, 3].map((number) => [`${number}`, `Title ${number}`]));
    // A fourth entry would be a name in between that was left over.
    expect(readdirSync(library)).toHaveLength(3);
  });
});

describe('moving', () => {
  const move = (files: string[], destination: string) => post('/api/files/move', { files, destination });

  it('brings files to another drive with their times and texts', async () => {
    // Half a second is part of the time, so a copy that rounds to whole seconds would be noticed.
    const taken = new Date('2024-05-01T10:00:00.5Z');
    utimesSync(write(at('a.jpg'), 'photo'), taken, taken);
    rememberTitle(at('a.jpg'), 'Harbour');
    const target = join(otherDrive, 'a.jpg');
    const folders = await foldersChangedBy(async () => {
      // The missing file is told as an error while the other one still moves.
      expect(await move([at('a.jpg'), at('gone.jpg')], otherDrive)).toEqual([
        200,
        { moved: [target], errors: [{ file: at('gone.jpg'), error: expect.stringContaining('ENOENT') }] },
      ]);
    });
    // The folder that lost the file and the one that got it are both announced, once each.
    expect(folders).toEqual([library, otherDrive]);
    expect([readdirSync(library), readdirSync(otherDrive)]).toEqual([[], ['a.jpg']]);
    expect([statSync(target).mtime, titleOf(target)]).toEqual([taken, 'Harbour']);
  });

  it('changes nothing within one folder or onto an existing name', async () => {
    mkdirSync(at('sub'));
    write(at('a.jpg'), 'one');
    write(at('sub', 'a.jpg'), 'two');
    // `sub/..` is the library itself. The folder must be recognised in this spelling too: the file
    // counts as moved, under its unchanged path, and not as a clash with itself.
    expect(await move([at('a.jpg')], `${at('sub')}/..`)).toEqual([200, { moved: [at('a.jpg')], errors: [] }]);
    const error = 'Destination already has a file named "a.jpg"';
    expect(await move([at('a.jpg')], at('sub'))).toEqual([
      200,
      { moved: [], errors: [{ file: at('a.jpg'), error }] },
    ]);
    const contents = [at('a.jpg'), at('sub', 'a.jpg')].map((path) => readFileSync(path, 'utf8'));
    expect(contents).toEqual(['one', 'two']);
  });

  // The attempts are functions so that their files are written when the test runs, not while the
  // table is built. In the second case one file would be allowed; it must stay as well, because
  // one path outside refuses the whole request.
  it.each([
    ['files.missingFilesOrDestination', 400, () => move([], library)],
    ['files.outsideWorkspace', 403, () => move([write(at('a.jpg')), '/etc/hosts'], otherDrive)],
    ['folders.notDirectory', 400, () => move([at('a.jpg')], write(at('b.jpg')))],
    ['files.moveFailed', 500, () => move([at('a.jpg')], at('gone'))],
  ])('is refused as a whole with %s', async (code, status, attempt) => {
    expect(await attempt()).toEqual([status, refusal(code)]);
    expect(readdirSync(otherDrive)).toEqual([]);
  });
});

// Disk and database have to agree after a failure: the file is back under its old path, no copy
// stays at the target, and the title still belongs to it.
it.each([
  ['another folder', 'files/move', () => ({ files: [at('a.jpg')], destination: at('sub') })],
  ['another drive', 'files/move', () => ({ files: [at('a.jpg')], destination: otherDrive })],
  ['another name', 'files/rename', () => ({ filePath: at('a.jpg'), newName: 'b.jpg' })],
])('a file comes back from %s when what is stored about it cannot follow', async (_, route, body) => {
  makeFolder('sub');
  rememberTitle(write(at('a.jpg'), 'photo'), 'Harbour');
  // A temporary trigger holds for the connection that made it, so this reaches the server because
  // both use the one from `getDb`. It fires when `file_path` is updated, which is the step that
  // carries the stored texts along.
  getDb().exec(`CREATE TEMP TRIGGER full BEFORE UPDATE OF file_path ON image_metadata
    BEGIN SELECT raise(ABORT, 'disk is full'); END`);
  const [status, answer] = await post(`/api/${route}`, body());
  // Goes before the checks; a failing one would otherwise leave the trigger to the tests that
  // follow.
  getDb().exec('DROP TRIGGER full');
  expect([status, answer]).toEqual([
    200,
    expect.objectContaining({ errors: [expect.objectContaining({ error: 'disk is full' })] }),
  ]);
  expect([readdirSync(library), readdirSync(at('sub')), readdirSync(otherDrive)]).toEqual([
    ['a.jpg', 'sub'],
    [],
    [],
  ]);
  expect(titleOf(at('a.jpg'))).toBe('Harbour');
});

it.each<[string, (file: string) => object]>([
  ['files/move', (file) => ({ files: [file], destination: otherDrive })],
  ['files/rename', (file) => ({ filePath: file, newName: 'b.jpg' })],
  ['files/delete', (file) => ({ files: [file] })],
  ['folders/rename', () => ({ source: at('Trip'), name: 'Journey' })],
])('%s lets metadata arrive that is on its way into the file', async (route, body) => {
  const file = write(join(makeFolder('Trip'), 'a.jpg'));
  let finishWriting = () => {};
  // Plays a metadata write under way: the lock is held until `finishWriting` is called, which
  // becomes the promise's `resolve` once the lock is granted.
  const writing = withFileLock(file, () => new Promise<void>((resolve) => (finishWriting = resolve)));
  // Not awaited here, since the answer waits for the lock and the lock is released further down.
  // Awaiting it now would hang.
  const answer = post(`/api/${route}`, body(file));
  // Time enough for the file to go, if nothing held it.
  await sleep(200);
  expect(existsSync(file)).toBe(true);
  finishWriting();
  await writing;
  expect((await answer)[0]).toBe(200);
  // Moved, renamed, deleted or in a renamed folder: in each case the old path is empty once the
  // lock is free.
  expect(existsSync(file)).toBe(false);
});

// A request can send the numbers its files had in the listing. A number belongs to the photo and
// not to the path, so the server can tell when a path has come to mean another photo since the
// choice.
describe('a press for chosen files', () => {
  // Reads the numbers from the folder listing, as path to number, the same shape the requests
  // take.
  const numbersIn = async (folder: string) => {
    const listing = (await (await get('/api/folders', { path: folder })).json()) as FolderContents;
    return Object.fromEntries(listing.files.map(({ path, number }) => [path, number]));
  };

  it('begins nothing when another file has the name of one of them', async () => {
    const files = ['1.jpg', '2.jpg', '3.jpg'].map((name) => write(at(name)));
    for (const file of files) rememberTitle(file, file);
    const numbers = await numbersIn(library);
    // Turns the names in a ring: 1 becomes 2, 2 becomes 3 and 3 becomes 1. Each chosen path still
    // exists but holds another photo, so a check for existence would notice nothing.
    const renames = files.map((oldPath, place) => ({ oldPath, newName: `${((place + 1) % 3) + 1}.jpg` }));
    await post('/api/files/rename', { renames });
    const refused = [
      409,
      {
        error: {
          code: 'files.leftSinceChosen',
          message: '1.jpg was renamed, moved or deleted a moment ago. Choose it again.',
          params: { name: '1.jpg' },
        },
      },
    ];
    expect(await post('/api/files/delete', { files, numbers })).toEqual(refused);
    expect(await post('/api/jobs', { intent: 'submit-only', agency: 'adobe', files, numbers })).toEqual(
      refused,
    );
    // The files are still there, and the titles show the ring: `1.jpg` now holds what was `3.jpg`.
    expect([files.filter(existsSync), files.map(titleOf)]).toEqual([files, [files[2], files[0], files[1]]]);
  });

  it('goes on without those that have left, where each is worked on by itself', async () => {
    const names = ['1.jpg', '2.jpg', '3 ü.jpg', '4.jpg', '5.jpg', '6.jpg', 'stays.jpg'];
    const files = names.map((name) => write(at(name)));
    for (const file of files) rememberTitle(file, file);
    // The index may hold a path with other separators than the system's.
    const inIndex = (path: string) => path.replace('/1.jpg', '//1.jpg');
    // Read before the renames, so these are the numbers of the moment of choosing.
    const listed = Object.entries(await numbersIn(library));
    const numbers = Object.fromEntries(listed.map(([path, number]) => [inIndex(path), number]));
    // `1.jpg` becomes `0.jpg` and `2.jpg` becomes `1.jpg`. The path `1.jpg` therefore exists again
    // with a different photo, while `2.jpg` leads nowhere; both must count as left.
    const renames = files.slice(0, 2).map((oldPath, place) => ({ oldPath, newName: `${place}.jpg` }));
    await post('/api/files/rename', { renames });
    files[0] = inIndex(files[0]!);
    // Another program deletes these. The index does not know yet.
    for (const name of names.slice(2, 6)) {
      rmSync(at(name));
      queueFileDelete(at(name));
    }
    const ask = async (route: string, request: object) => {
      const body = JSON.stringify({ ...request, numbers });
      const response = await call(route, { method: 'POST', headers: JSON_HEADERS, body });
      // The names come percent-encoded, which lets a name such as `3 ü.jpg` travel in a header.
      // Without the header the text is empty and the check fails.
      const leftOut = decodeURIComponent(response.headers.get('X-Left-Out') ?? '');
      // Six of the seven have left: five are named and the sixth is counted as `+1`.
      expect(leftOut).toBe('1.jpg, 2.jpg, 3 ü.jpg, 4.jpg, 5.jpg, +1');
      return response.json();
    };
    expect(await ask('/api/search/enrich', { paths: files })).toMatchObject({
      enriched: [{ path: at('stays.jpg') }],
    });
    expect(await ask('/api/getty/preflight', { files })).toEqual({ missing: [at('stays.jpg')] });
    const plan = { agency: 'getty', scheduledAt: '2999-01-01 12:00' };
    expect(await ask('/api/schedule', { filePaths: files, ...plan })).toEqual({ created: 1 });
    const job = { intent: 'tavik-submit', agency: 'getty', folder: library };
    // The seven files are split into three paths and four bare names, and both lists are checked.
    // `stays.jpg` is the one requested, and it is skipped because the step before has scheduled it
    // for the same agency; the order of these requests matters.
    expect(await ask('/api/jobs', { ...job, files: files.slice(0, 3), readyFiles: names.slice(3) })).toEqual(
      expect.objectContaining({ coverage: expect.objectContaining({ requested: 1, scheduledSkipped: 1 }) }),
    );
    const task = { type: 'getty', folder: library, files: names };
    expect(await ask('/api/processing/queue', task)).toMatchObject({ task: { files: ['stays.jpg'] } });
  });

  // In these cases the photo keeps its number, so the choice stays valid. The functions are called
  // inside arrows because `changeTitle` and `renameThereAndBack` are declared further down and
  // cannot be read yet while the table is built.
  it.each<[string, (file: string) => unknown]>([
    ['it was renamed and got its name back', (file) => renameThereAndBack(file)],
    ['its drive was away', (file) => [renameSync(file, at('away')), renameSync(at('away'), file)]],
    ['another program has written it anew', (file) => write(file, 'new')],
    ['its texts were changed', (file) => changeTitle(file)],
  ])('goes through when %s', async (_, happen) => {
    const file = write(at('a.jpg'));
    rememberTitle(file, 'T');
    const numbers = await numbersIn(library);
    await happen(file);
    // As the index compares paths.
    const asked = { [at('A.JPG')]: numbers[file] };
    expect(await post('/api/files/delete', { files: [file], numbers: asked })).toMatchObject([200, {}]);
    expect(existsSync(file)).toBe(false);
  });

  it('goes through after "New files" with the numbers that are answered', async () => {
    const file = write(at('a.jpg'));
    rememberTitle(file, 'T');
    // Marks the photos as possibly replaced, which is the state that "New files" answers.
    getDb().exec('UPDATE image_metadata SET may_be_new = 1');
    const before = await numbersIn(library);
    const [, answer] = await post('/api/files/replaced', { files: [file], areNew: true, numbers: before });
    const { numbers } = answer as { numbers: FileNumbers };
    expect(numbers).toEqual(await numbersIn(library));
    // Under "New files" the photo has got a new number, so the old one is refused. This must come
    // first: the deletion below also shows that the refused one left the file alone.
    expect(await post('/api/files/delete', { files: [file], numbers: before })).toMatchObject([409, {}]);
    expect(await post('/api/files/delete', { files: [file], numbers })).toMatchObject([200, {}]);
    expect(existsSync(file)).toBe(false);
  });

  it('never means a photo that gets the name of one while "New files" is carried out', async () => {
    const [file, next, other] = [at('a.jpg'), at('b.jpg'), at('c.jpg')] as const;
    for (const path of [file, next, other]) rememberTitle(write(path), 'T');
    getDb().exec('UPDATE image_metadata SET may_be_new = 1');
    let finishWriting = () => {};
    // Holds the second file, so the request stops halfway: the first is done and the answer is
    // still open.
    void withFileLock(next, () => new Promise<void>((resolve) => (finishWriting = resolve)));
    const answer = post('/api/files/replaced', { files: [file, next], areNew: true });
    // The title of the first is forgotten once its turn is over; from then on its name can pass to
    // another photo.
    await expect.poll(() => titleOf(file)).toBeUndefined();
    const renames = [
      { oldPath: file, newName: 'd.jpg' },
      { oldPath: other, newName: 'a.jpg' },
    ];
    await post('/api/files/rename', { renames });
    finishWriting();
    // `a.jpg` now holds the former `c.jpg`. A number for that path would let the next press hit a
    // photo nobody chose, so the answer has one for `b.jpg` alone.
    expect(await answer).toEqual([200, { numbers: { [next]: expect.any(Number) } }]);
  });

  it.skipIf(process.platform !== 'linux')('knows photos apart whose names the index does', async () => {
    const files = ['ä.jpg', 'Ä.jpg'].map((name) => write(at(name)));
    for (const file of files) rememberTitle(file, file);
    for (const file of files) {
      // Asked anew for each file, by its exact path. `a.jpg` and `A.JPG` count as one path above,
      // but `ä` and `Ä` must stay two photos.
      const { [file]: number } = await numbersIn(library);
      expect(await post('/api/files/delete', { files: [file], numbers: { [file]: number } })).toEqual([
        200,
        { deleted: [file], errors: [] },
      ]);
    }
  });

  const changeTitle = async (file: string) => {
    const body = JSON.stringify({ paths: [file], patch: { title: 'New' } });
    await call('/api/metadata/batch', { method: 'PATCH', headers: JSON_HEADERS, body });
    // Makes sure the change has really happened; otherwise the case would pass without testing
    // anything.
    expect(titleOf(file)).toBe('New');
  };

  const renameThereAndBack = async (file: string) => {
    await post('/api/files/rename', { renames: [{ oldPath: file, newName: 'b.jpg' }] });
    await post('/api/files/rename', { renames: [{ oldPath: at('b.jpg'), newName: 'a.jpg' }] });
  };
});

it('deletes files for good and announces each folder once', async () => {
  mkdirSync(at('sub'));
  const files = [at('a.jpg'), at('sub', 'b.jpg'), at('c.jpg')];
  for (const file of files) rememberTitle(write(file), 'Harbour');
  // Known to the database but not on disk. The deletion fails for it, and what is stored must
  // survive that.
  rememberTitle(at('gone.jpg'), 'Still known');
  let answer: unknown;
  const folders = await foldersChangedBy(async () => {
    answer = await post('/api/files/delete', { files: [...files, at('gone.jpg'), at('sub')] });
  });
  expect(answer).toMatchObject([
    200,
    { deleted: files, errors: [{ file: at('gone.jpg') }, { file: at('sub') }] },
  ]);
  // Two files left the library itself, yet it is announced once.
  expect(folders).toEqual([library, at('sub')]);
  expect([...files, at('gone.jpg')].map(titleOf)).toEqual([undefined, undefined, undefined, 'Still known']);
});

it('downloads a file under its own name, and tells which names a folder has', async () => {
  write(at('香港.cr2'), 'raw bytes');
  const response = await get('/api/files/download', { path: at('香港.cr2') });
  // The name as UTF-8 bytes in percent form, three for each of the two characters.
  expect(response.headers.get('content-disposition')).toContain("filename*=UTF-8''%E9%A6%99%E6%B8%AF.cr2");
  expect(await response.text()).toBe('raw bytes');
  const missing = await get('/api/files/download', { path: at('gone.jpg') });
  expect([missing.status, await missing.json()]).toEqual([404, refusal('files.notFound')]);

  // A backslash separates folders here on any system: the part behind it is compared, but the
  // answer repeats the name as it was asked.
  const filenames = ['x\\香港.cr2', 'new.jpg'];
  expect(await post('/api/files/check-duplicates', { destination: library, filenames })).toEqual([
    200,
    { duplicates: ['x\\香港.cr2'] },
  ]);
});

it('lists files that are gone and forgets only those that were chosen', async () => {
  write(at('here.jpg'));
  // The folder of `gone.jpg` exists, so the file is listed by itself. `Trip` and `Trip2` were
  // never made and come back as groups.
  for (const path of [at('gone.jpg'), at('Trip', 'a.jpg'), at('Trip2', 'b.jpg')])
    rememberTitle(path, 'Harbour');
  const scan = (await (await call('/api/db/orphan-scan')).json()) as OrphanScanResult;
  const prefixes = scan.groups.map(({ prefix }) => prefix).filter((prefix) => prefix.startsWith(library));
  expect([prefixes, scan.individualFiles]).toEqual([[at('Trip'), at('Trip2')], [at('gone.jpg')]]);
  const purge = (body: object) => post('/api/db/orphan-purge', body);
  expect(await purge({ prefixes: [''] })).toMatchObject([200, { totalDeleted: 0 }]);
  // `Trip2` begins with the same letters but is another folder. One record goes, not two.
  expect(await purge({ prefixes: [at('Trip')] })).toMatchObject([200, { totalDeleted: 1 }]);
  expect(await purge({ prefixes: [] })).toEqual([400, refusal('db.missingPurgeTargets')]);
  expect(titleOf(at('Trip2', 'b.jpg'))).toBe('Harbour');
});

it('takes nothing for gone at the empty folder where a drive was mounted', async () => {
  const trip = join(otherDrive, 'Trip');
  // Stores a title without making the folder or the file, which is how the library looks while its
  // drive is away.
  rememberTitle(join(trip, 'a.jpg'), 'Harbour');
  // Not being reachable is answered with 503 and not with "gone", so neither the lookup nor the
  // purge draws conclusions from the empty place.
  const away = [503, refusal('folders.sourceUnavailable')];
  expect(await post('/api/search/folder-existence', { folder: trip, files: [] })).toEqual(away);
  expect(await post('/api/db/orphan-purge', { prefixes: [trip] })).toEqual(away);
  const scan = (await (await call('/api/db/orphan-scan')).json()) as OrphanScanResult;
  // The scan names the root it left out and why, and offers nothing below it for forgetting.
  expect(scan.skippedRoots).toContainEqual({ root: otherDrive, state: 'notMounted' });
  expect(scan.groups.filter(({ prefix }) => prefix === trip)).toEqual([]);
  expect(titleOf(join(trip, 'a.jpg'))).toBe('Harbour');
});
