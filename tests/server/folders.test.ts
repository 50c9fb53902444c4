import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { createServer, type RunningServer } from '../../server/app';
import { broadcastFolderChange, broadcastNewFolders } from '../../server/services/library/folder-events';
import {
  releaseFolderMutationLock,
  tryAcquireFolderMutationLock,
} from '../../server/services/library/folder-move';
import { getDb } from '../../server/services/storage/database';

const HOME = process.env.HOME as string;
const programs = join(HOME, 'programs');
const OTHER_DRIVE = '/dev/shm';
const hasOtherDrive = existsSync(OTHER_DRIVE) && statSync(OTHER_DRIVE).dev !== statSync(HOME).dev;

let running: RunningServer;
let base: string;
/** A workspace of its own for every test. */
let library: string;

beforeAll(async () => {
  mkdirSync(programs);
  process.env.PATH = `${programs}:${process.env.PATH}`;
  running = await createServer({ port: 0 });
  base = `http://127.0.0.1:${await running.listening}`;
});

afterAll(() => running.shutdown());

beforeEach(async () => {
  library = await addWorkspace(HOME);
});

afterEach(() => {
  getDb().exec('DROP TRIGGER IF EXISTS no_updates');
});

async function addWorkspace(parent: string): Promise<string> {
  const path = mkdtempSync(join(parent, 'Library-'));
  await call('POST', '/api/workspaces', { path });
  return path;
}

async function call(method: string, path: string, body?: object): Promise<[number, unknown]> {
  const headers = { 'Content-Type': 'application/json' };
  const response = await fetch(base + path, { method, headers, body: body && JSON.stringify(body) });
  return [response.status, await response.json()];
}

const post = (path: string, body: object) => call('POST', path, body);
const ask = (route: string, path: string, more = '') =>
  call('GET', `/api/${route}?path=${encodeURIComponent(path)}${more}`);
const refusal = (status: number, code: string, message: unknown = expect.any(String)) => [
  status,
  { error: { code, message } },
];
const at = (...parts: string[]) => join(library, ...parts);

function makeFolder(...parts: string[]): string {
  mkdirSync(at(...parts), { recursive: true });
  return at(...parts);
}

function makeFile(...parts: string[]): string {
  writeFileSync(at(...parts), parts.join());
  return at(...parts);
}

function index(path: string, title = 'Title'): void {
  getDb()
    .prepare(
      `INSERT INTO image_metadata (file_path, file_mtime, title, description, keywords)
       VALUES (?, 0, ?, 'Text', '["a","b"]')`,
    )
    .run(path, title);
}

const titleOf = (path: string) =>
  getDb().prepare('SELECT title FROM image_metadata WHERE file_path = ?').pluck().get(path);

const flagsOf = (path: string) =>
  getDb()
    .prepare(
      'SELECT commercial, editorial, ai_generated, illustration FROM folder_flags WHERE folder_path = ?',
    )
    .raw()
    .get(path);

function failDatabase(): void {
  getDb().exec(
    `CREATE TRIGGER no_updates BEFORE UPDATE ON image_metadata BEGIN SELECT RAISE(ABORT, 'disk full'); END`,
  );
}

/** Puts a stand-in first on the search path; gives what it has recorded. */
function installProgram(name: string, script: string): () => string {
  const program = join(programs, name);
  writeFileSync(program, `#!/bin/sh\n${script}\n`);
  chmodSync(program, 0o755);
  return () => (existsSync(`${program}.record`) ? readFileSync(`${program}.record`, 'utf8') : '');
}

const RECORD_ARGUMENTS = `printf '%s\\n' "$@" > "$0.new"; mv "$0.new" "$0.record"`;

describe('GET /api/folders', () => {
  it('joins each file with what is known of it', async () => {
    // Outside the workspaces, where nobody reads new files into the index.
    library = mkdtempSync(join(HOME, 'Elsewhere-'));
    makeFolder('Zoo');
    makeFolder('._hidden');
    for (const name of ['._a.jpg', 'notes.txt', 'A.JPG', 'b.jpg', 'clip.mp4']) makeFile(name);
    symlinkSync(at('b.jpg'), at('link.jpg'));
    index(at('a.jpg'), 'Harbour');
    index(at('clip.mp4'));
    const db = getDb();
    db.prepare("UPDATE image_metadata SET shot_speed = 'slow', editorial = 1 WHERE file_path LIKE ?").run(
      `${library}%`,
    );
    db.prepare(
      "INSERT INTO adobe_submissions (file_path, status, file_id) VALUES (?, 'submitted', '77')",
    ).run(at('A.JPG'));
    db.prepare(
      `INSERT INTO thumbnails (source_path, source_mtime, thumb_path, duration_secs, video_codec)
       VALUES (?, 0, '', 2.5, 'h264')`,
    ).run(at('clip.mp4'));
    db.prepare('INSERT INTO folder_flags (folder_path, illustration) VALUES (?, 1)').run(library);
    await call('PUT', '/api/settings/readyMinKeywords', { value: '2' });

    const [status, body] = await ask('folders', library);
    expect(status).toBe(200);
    const untouched = {
      adobeFileId: null,
      shutterstockFileId: null,
      gettyFileId: null,
      gettyBatchId: null,
      adobeStatus: 0,
      shutterstockStatus: 0,
      gettyStatus: 0,
      adobeApproval: null,
      shutterstockApproval: null,
      gettyApproval: null,
      msStatus: 0,
      processingState: null,
      processingAgency: null,
    };
    const known = {
      metadataComplete: true,
      editorial: true,
      aiGenerated: false,
      illustration: true,
      folderForcedFlags: { illustration: true },
      keywordCount: 2,
      title: 'Title',
      description: 'Text',
      keywords: ['a', 'b'],
      captureDate: null,
    };
    const onDisk = (name: string, mediaType: string) => {
      const { size, mtimeMs, birthtimeMs } = statSync(at(name));
      return { name, path: at(name), size, modifiedTime: mtimeMs, createdTime: birthtimeMs, mediaType };
    };
    expect(body).toStrictEqual({
      files: [
        {
          ...onDisk('A.JPG', 'photo'),
          ...known,
          ...untouched,
          title: 'Harbour',
          adobeFileId: '77',
          adobeStatus: 3,
          msStatus: 3,
        },
        {
          ...onDisk('b.jpg', 'photo'),
          ...known,
          ...untouched,
          metadataComplete: null,
          editorial: false,
          keywordCount: 0,
          title: '',
          description: '',
          keywords: [],
        },
        {
          ...onDisk('clip.mp4', 'video'),
          ...known,
          ...untouched,
          shotSpeed: 'slow',
          duration: 2.5,
          videoCodec: 'h264',
        },
      ],
      folders: [{ name: 'Zoo', path: at('Zoo') }],
      totalFiles: 3,
    });
  });

  it('lists more files than it handles at once, in order and each once', async () => {
    const names = Array.from({ length: 600 }, (_, number) => `${1000 + number}.jpg`);
    for (const name of names) makeFile(name);
    const [, body] = await ask('folders', library);
    expect((body as { files: { name: string }[] }).files.map((file) => file.name)).toEqual(names);
  });

  it('tells a folder that is gone from a workspace that is away', async () => {
    makeFolder('Trip');
    const requests = ['folders', 'folder-tree', 'folders/exists'];
    const answers = () => Promise.all(requests.map((route) => ask(route, at('Trip'))));
    rmSync(at('Trip'), { recursive: true });
    const gone = refusal(404, 'folders.notFound', 'Folder not found');
    expect(await answers()).toEqual([gone, gone, [200, { exists: false, path: at('Trip') }]]);

    renameSync(library, `${library}-unplugged`);
    const source = { root: library, state: 'missing' };
    const away = [503, { error: expect.objectContaining({ code: 'folders.sourceUnavailable', ...source }) }];
    // The last look found the workspace; only an answer that says "gone" looks again.
    expect((await answers()).slice(0, 2)).toEqual([away, away]);
    expect(await ask('folders/exists', at('Trip'))).toEqual([
      200,
      { exists: false, path: at('Trip'), state: 'missing' },
    ]);
    expect(await ask('folders', '')).toEqual(
      refusal(400, 'folders.missingPath', "Missing 'path' query parameter"),
    );
  });
});

it('gives the tree of folders to a depth', async () => {
  const levels = ['1', '2', '3', '4', '5', '6', '7'];
  makeFolder(...levels);
  const expected = (depth: number) => [
    200,
    { paths: Array.from({ length: depth + 1 }, (_, level) => at(...levels.slice(0, level))) },
  ];
  for (const [query, depth] of [
    ['', 4],
    ['&depth=0', 0],
    ['&depth=1', 1],
    ['&depth=9', 6],
    ['&depth=x', 4],
  ] as const) {
    expect(await ask('folder-tree', library, query)).toEqual(expected(depth));
  }
});

it('browses the folders of this computer', async () => {
  for (const name of ['b', 'a', '.hidden']) makeFolder(name);
  makeFile('file.jpg');
  const folders = ['.hidden', 'a', 'b'].map((name) => ({ name, path: at(name) }));
  expect(await ask('browse', library)).toEqual([200, { current: library, parent: HOME, folders }]);
  expect(await ask('browse', '/')).toEqual([200, expect.objectContaining({ current: '/', parent: null })]);
  expect(await ask('browse', at('none'))).toEqual(
    refusal(500, 'folders.browseFailed', expect.stringContaining('ENOENT')),
  );

  process.env.HOME = library;
  const home = await call('GET', '/api/browse');
  process.env.HOME = HOME;
  expect(home).toEqual([200, { current: library, parent: HOME, folders: folders.slice(1) }]);
});

describe('creating and deleting', () => {
  it.each([
    ['a:b*c', 'abc'],
    [' spaces ', ' spaces '],
    ['../up', '..up'],
  ])('makes %j as %j', async (name, cleaned) => {
    const created = { path: at(cleaned), name: cleaned };
    expect(await post('/api/folders/create', { parent: library, name })).toEqual([200, created]);
    expect(readdirSync(library)).toEqual([cleaned]);
    expect(await post('/api/folders/create', { parent: library, name })).toEqual(
      refusal(409, 'folders.alreadyExists', `Folder "${cleaned}" already exists`),
    );
  });

  it('gives a new folder the types of its parent', async () => {
    const parent = makeFolder('Parent');
    const create = async (name: string, flags: number[]) => {
      getDb()
        .prepare(
          `REPLACE INTO folder_flags (folder_path, commercial, editorial, ai_generated, illustration)
           VALUES (?, ?, ?, ?, ?)`,
        )
        .run(parent, ...flags);
      await post('/api/folders/create', { parent, name });
      return flagsOf(join(parent, name));
    };
    expect(await create('one', [0, 1, 0, 1])).toEqual([0, 1, 0, 1]);
    expect(await create('two', [1, 0, 0, 1])).toEqual([1, 0, 0, 1]);
    expect(await create('three', [1, 0, 0, 0])).toBeUndefined();
  });

  it('deletes a folder only when nothing of worth is in it', async () => {
    makeFolder('Empty');
    for (const name of ['desktop.ini', 'data.txt', 'Thumbs.db']) makeFile('Empty', name);
    expect(await post('/api/folders/delete', { path: at('Empty') })).toEqual([200, { ok: true }]);
    expect(existsSync(at('Empty'))).toBe(false);

    makeFolder('Full', 'data.txt');
    makeFile('Full', 'desktop.ini');
    expect(await post('/api/folders/delete', { path: at('Full') })).toEqual(
      refusal(400, 'folders.notEmpty', 'Folder is not empty'),
    );
    expect(readdirSync(at('Full'))).toEqual(['data.txt', 'desktop.ini']);
  });
});

describe('moving and renaming', () => {
  it('takes along all that is known of the files', async () => {
    makeFolder('Trip', 'Day 1');
    makeFolder('Archive');
    index(makeFile('Trip', 'Day 1', 'a.jpg'), 'Harbour');
    getDb().prepare('INSERT INTO folder_flags (folder_path, editorial) VALUES (?, 1)').run(at('Trip'));

    const moved = await post('/api/folders/move', { source: at('Trip'), destination: at('Archive') });
    expect(moved).toEqual([200, { path: at('Archive', 'Trip') }]);
    const renamed = await post('/api/folders/rename', { source: at('Archive', 'Trip'), name: ' Jour:ney ' });
    expect(renamed).toEqual([200, { path: at('Archive', 'Journey') }]);

    expect(readdirSync(at('Archive', 'Journey', 'Day 1'))).toEqual(['a.jpg']);
    expect(titleOf(at('Archive', 'Journey', 'Day 1', 'a.jpg'))).toBe('Harbour');
    expect(flagsOf(at('Archive', 'Journey'))).toEqual([0, 1, 0, 0]);
    expect(await post('/api/folders/count', { path: library })).toEqual([200, { count: 1 }]);
  });

  it('puts the folder back when the database cannot follow', async () => {
    makeFolder('Trip');
    makeFolder('Archive');
    index(makeFile('Trip', 'a.jpg'));
    failDatabase();
    const failed = refusal(500, 'folders.moveFailed', 'disk full');
    expect(await post('/api/folders/move', { source: at('Trip'), destination: at('Archive') })).toEqual(
      failed,
    );
    expect(await post('/api/folders/rename', { source: at('Trip'), name: 'New' })).toEqual(failed);
    expect([readdirSync(library).sort(), readdirSync(at('Archive'))]).toEqual([['Archive', 'Trip'], []]);
    expect(titleOf(at('Trip', 'a.jpg'))).toBe('Title');
  });

  it('refuses what would lose or mix something, and touches nothing', async () => {
    makeFolder('A', 'B', 'C');
    makeFolder('Taken', 'B');
    makeFile('A', 'file.v2');
    const move = (source: string, destination: string) => post('/api/folders/move', { source, destination });
    const rename = (name: string) => post('/api/folders/rename', { source: at('A', 'B'), name });
    const intoSelf = refusal(400, 'folders.moveIntoSelf', 'Cannot move folder into itself');

    expect(await move(at('A', 'B'), at('A', 'B', 'C'))).toEqual(intoSelf);
    expect(await move(at('A', 'B'), at('A'))).toEqual(intoSelf);
    expect(await move(at('A', 'B'), at('Taken'))).toEqual(
      refusal(409, 'folders.alreadyExists', 'Folder "B" already exists in destination'),
    );
    expect(await move(at('A', 'file.v2'), at('Taken'))).toEqual(refusal(500, 'folders.moveFailed'));
    expect(await move(at('None'), at('Taken'))).toEqual(refusal(500, 'folders.moveFailed'));
    expect(await rename('file.v2')).toEqual(refusal(409, 'folders.alreadyExistsAsFile'));
    expect(await rename('b')).toEqual([200, { path: at('A', 'B') }]);
    expect(await rename('..')).toEqual(refusal(400, 'folders.invalidName', 'Invalid folder name'));

    expect(tryAcquireFolderMutationLock()).toBe(true);
    const busy = refusal(409, 'folders.moveInProgress');
    expect([await move(at('A', 'B'), library), await rename('New')]).toEqual([busy, busy]);
    releaseFolderMutationLock();
    expect([readdirSync(at('A')), readdirSync(at('Taken', 'B'))]).toEqual([['B', 'file.v2'], []]);
  });

  it('works inside workspaces only', async () => {
    const outside = `${library}2`;
    mkdirSync(outside);
    const outsiders: [string, object][] = [
      ['create', { parent: outside, name: 'x' }],
      ['delete', { path: outside }],
      ['move', { source: outside, destination: library }],
      ['move', { source: makeFolder('In'), destination: outside }],
      ['rename', { source: outside, name: 'x' }],
    ];
    for (const [operation, body] of outsiders) {
      expect(await post(`/api/folders/${operation}`, body)).toEqual(
        refusal(403, 'folders.outsideWorkspace', 'Path is not within a registered workspace'),
      );
    }
    expect([readdirSync(outside), readdirSync(library)]).toEqual([[], ['In']]);
  });
});

describe.skipIf(!hasOtherDrive)('moving to another drive', () => {
  let drive: string;

  beforeEach(async () => {
    drive = await addWorkspace(OTHER_DRIVE);
    makeFolder('Trip', 'Day 1');
    index(makeFile('Trip', 'Day 1', 'a.jpg'), 'Harbour');
    utimesSync(at('Trip', 'Day 1', 'a.jpg'), 1_500_000_000, 1_500_000_000);
    symlinkSync('Day 1/a.jpg', at('Trip', 'best.jpg'));
  });

  afterEach(() => rmSync(drive, { recursive: true, force: true }));

  const move = () => post('/api/folders/move', { source: at('Trip'), destination: drive });

  it('takes everything over as it was', async () => {
    const there = join(drive, 'Trip');
    expect(await move()).toEqual([200, { path: there }]);
    expect(existsSync(at('Trip'))).toBe(false);
    expect(statSync(join(there, 'Day 1', 'a.jpg')).mtimeMs).toBe(1_500_000_000_000);
    expect(readlinkSync(join(there, 'best.jpg'))).toBe('Day 1/a.jpg');
    expect(titleOf(join(there, 'Day 1', 'a.jpg'))).toBe('Harbour');
  });

  it('keeps the original, and the copy, when the database cannot follow', async () => {
    failDatabase();
    expect(await move()).toEqual(
      refusal(500, 'folders.moveFailed', expect.stringContaining('has been left in place')),
    );
    expect(titleOf(at('Trip', 'Day 1', 'a.jpg'))).toBe('Harbour');
    for (const parent of [library, drive]) {
      expect(existsSync(join(parent, 'Trip', 'Day 1', 'a.jpg'))).toBe(true);
    }
    expect(await move()).toEqual(refusal(409, 'folders.alreadyExists'));
  });
});

describe('folder types', () => {
  it('reach a whole tree and its files', async () => {
    makeFolder('Trip', 'Day 1');
    index(makeFile('Trip', 'a.jpg'));
    index(makeFile('Trip', 'Day 1', 'b.jpg'));
    const set = (flag: string, value: boolean, recursive?: boolean) =>
      post('/api/folder-flags/set', { path: at('Trip'), flag, value, recursive });
    const state = () => [
      flagsOf(at('Trip')),
      flagsOf(at('Trip', 'Day 1')),
      getDb()
        .prepare('SELECT editorial, ai_generated, illustration FROM image_metadata WHERE file_path LIKE ?')
        .raw()
        .all(`${at('Trip')}%`),
    ];
    const all = (folder: number[], file: number[]) => [folder, folder, [file, file]];
    const both = [200, { updatedFolders: 2, updatedImages: 2 }];

    expect(await set('commercial', true)).toEqual(both);
    expect(await set('editorial', true)).toEqual(both);
    expect(state()).toEqual(all([0, 1, 0, 0], [1, 0, 0]));
    await set('illustration', true);
    await set('ai-generated', true);
    expect(state()).toEqual(all([0, 0, 1, 1], [0, 1, 1]));
    expect(await set('commercial', false)).toEqual([200, { updatedFolders: 2, updatedImages: 0 }]);
    await set('commercial', true);
    expect(state()).toEqual(all([1, 0, 0, 1], [0, 0, 1]));

    expect(await set('default', true, false)).toEqual([200, { updatedFolders: 1, updatedImages: 1 }]);
    const [folder, subfolder, files] = state();
    expect([folder, subfolder]).toEqual([
      [0, 0, 0, 0],
      [1, 0, 0, 1],
    ]);
    expect(files).toEqual(
      expect.arrayContaining([
        [0, 0, 0],
        [0, 0, 1],
      ]),
    );
    expect(await set('default', true)).toEqual(both);
    expect(state()).toEqual(all([0, 0, 0, 0], [0, 0, 0]));
  });

  it('are read for folders and what is directly in them', async () => {
    makeFolder('Trip', 'Day 1', 'Deeper');
    await post('/api/folder-flags/set', { path: library, flag: 'editorial', value: true });
    const editorial = { commercial: false, editorial: true, aiGenerated: false, illustration: false };
    expect(await post('/api/folder-flags/batch', { paths: [at('Trip')] })).toEqual([
      200,
      { [at('Trip')]: editorial, [at('Trip', 'Day 1')]: editorial },
    ]);
    expect(await post('/api/folder-flags/batch', { paths: [] })).toEqual([200, {}]);
  });

  it.each([
    ['batch', {}, 'folderFlags.missingPaths', "Missing 'paths' array in request body"],
    ['set', { flag: 'x' }, 'folderFlags.missingPath', "Missing 'path' in request body"],
    [
      'set',
      { path: '/x', flag: 'Editorial' },
      'folderFlags.invalidFlag',
      'Invalid flag: Editorial. Use: default, commercial, editorial, ai-generated, illustration',
    ],
    [
      'set',
      { path: '/x', flag: 'default' },
      'folderFlags.missingValue',
      "Missing boolean 'value' in request body",
    ],
  ])('refuse %s of %j', async (route, body, code, message) => {
    expect(await post(`/api/folder-flags/${route}`, body)).toEqual(refusal(400, code, message));
  });
});

it('tells followers of folders, on a stream of their own and on the common one', async () => {
  const news = [
    { type: 'folder:new-detected', folders: [at('Fresh')] },
    { type: 'folder:changed', parentPath: library },
  ];
  const expected = {
    '/api/folders/events': news,
    '/api/events': news.map((payload) => ({ channel: 'folders', type: payload.type, payload })),
  };
  const streams = await Promise.all(Object.keys(expected).map((path) => fetch(base + path)));
  broadcastNewFolders([]);
  broadcastNewFolders([at('Fresh')]);
  broadcastFolderChange(library);
  for (const [index, events] of Object.values(expected).entries()) {
    const frames = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('');
    const reader = streams[index]!.body!.pipeThrough(new TextDecoderStream()).getReader();
    let received = '';
    while (!received.includes(frames)) {
      const { done, value } = await reader.read();
      if (done) throw new Error(`The stream has ended after ${received}`);
      received += value;
    }
    await reader.cancel();
  }
});

describe.skipIf(process.platform !== 'linux')('programs of this computer', () => {
  it('shows paths in the file manager', async () => {
    const record = installProgram('xdg-open', RECORD_ARGUMENTS);
    const open = async (path: string, select?: boolean) => {
      rmSync(join(programs, 'xdg-open.record'), { force: true });
      expect(await post('/api/open-in-explorer', { path, select })).toEqual([200, { ok: true }]);
      await expect.poll(record).not.toBe('');
      return record();
    };
    expect(await open(library)).toBe(`${library}\n`);
    expect(await open(makeFile('a.jpg'), true)).toBe(`${library}\n`);
    expect(await open(at('a.jpg'))).toBe(`${at('a.jpg')}\n`);
    expect(await open(makeFile('run.desktop'))).toBe(`${library}\n`);
  });

  it('copies a text although the tool stays in the background', async () => {
    const record = installProgram('xclip', `{ printf '%s\\n' "$@"; cat; } > "$0.record"; sleep 3 &`);
    const started = Date.now();
    expect(await post('/api/clipboard', { text: 'Höhle 香港' })).toEqual([200, { ok: true }]);
    expect(record()).toBe('-selection\nclipboard\nHöhle 香港');
    expect(Date.now() - started).toBeLessThan(2500);

    installProgram('xclip', `echo "Error: Can't open display" >&2; exit 1`);
    expect(await post('/api/clipboard', { text: 'x' })).toEqual(
      refusal(500, 'generic.serverError', "Error: Can't open display"),
    );
  });

  it('gives the folder that was picked, and none when there is no picker', async () => {
    expect(await call('GET', '/api/pick-folder')).toEqual([200, { path: null }]);
    const record = installProgram('powershell', `${RECORD_ARGUMENTS}; printf 'D:\\\\Höhle 香港\\r\\n'`);
    expect(await call('GET', '/api/pick-folder')).toEqual([200, { path: 'D:\\Höhle 香港' }]);
    const script = record().trim().split('\n').at(-1) as string;
    expect(lstatSync(script).isFile()).toBe(true);
  });
});
