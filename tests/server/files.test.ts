import { execFileSync } from 'node:child_process';
import {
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
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { createServer, type RunningServer } from '../../server/app';
import { FFMPEG_BIN } from '../../server/services/media/ffmpeg';
import { blockPaths, unblockPaths } from '../../server/services/media/stream-registry';
import { addStatusSubscriber } from '../../server/services/status-controller/broadcast';
import { getDb } from '../../server/services/storage/database';

let running: RunningServer;
let base: string;
/** The workspace of each test, and one on another drive where the system has one in memory. */
let library: string;
let otherDrive: string;

const IN_MEMORY = '/dev/shm';

beforeAll(async () => {
  running = await createServer({ port: 0 });
  base = `http://127.0.0.1:${await running.listening}`;
});

afterAll(() => running.shutdown());

beforeEach(async () => {
  library = mkdtempSync(join(tmpdir(), 'corvalo-files-'));
  otherDrive = mkdtempSync(join(existsSync(IN_MEMORY) ? IN_MEMORY : tmpdir(), 'corvalo-files-'));
  for (const path of [library, otherDrive]) await post('/api/workspaces', { path });
});

afterEach(async () => {
  for (const path of [library, otherDrive]) {
    await call('/api/workspaces', {
      method: 'DELETE',
      headers: JSON_HEADERS,
      body: JSON.stringify({ path }),
    });
    rmSync(path, { recursive: true, force: true });
  }
});

const JSON_HEADERS = { 'Content-Type': 'application/json' };
const call = (path: string, init?: RequestInit) => fetch(base + path, init);
const get = (path: string, query: Record<string, string>, headers?: Record<string, string>) =>
  call(`${path}?${new URLSearchParams(query)}`, { headers });

async function post(path: string, body: object): Promise<[number, unknown]> {
  const response = await call(path, { method: 'POST', headers: JSON_HEADERS, body: JSON.stringify(body) });
  return [response.status, await response.json()];
}

const at = (...parts: string[]) => join(library, ...parts);
const refusal = (code: string) => ({ error: expect.objectContaining({ code }) });

function write(path: string, content = path): string {
  writeFileSync(path, content);
  return path;
}

const photo = (width = 600, height = 400) =>
  sharp({ create: { width, height, channels: 3, background: '#c63' } })
    .jpeg()
    .toBuffer();

function makeClip(path: string): void {
  const source = ['-f', 'lavfi', '-i', 'testsrc=size=320x180:rate=25:duration=1'];
  execFileSync(FFMPEG_BIN, [...source, '-metadata', 'creation_time=2024-05-01T10:00:00Z', path], {
    stdio: 'ignore',
  });
}

async function upload(
  files: Record<string, string | Buffer>,
  fields: Record<string, string>,
): Promise<[number, unknown]> {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  for (const [name, content] of Object.entries(files)) {
    form.append('files', new Blob([typeof content === 'string' ? content : new Uint8Array(content)]), name);
  }
  const response = await call('/api/files/upload', { method: 'POST', body: form });
  return [response.status, await response.json()];
}

function rememberTitle(path: string, title: string): void {
  getDb()
    .prepare('INSERT INTO image_metadata (file_path, file_mtime, title) VALUES (?, 1, ?)')
    .run(path, title);
}

const titleOf = (path: string) =>
  getDb().prepare('SELECT title FROM image_metadata WHERE file_path = ?').pluck().get(path);

/** The folders that were announced as changed while the work was done. */
async function foldersChangedBy(work: () => Promise<unknown>): Promise<string[]> {
  const folders: string[] = [];
  let leave = () => {};
  addStatusSubscriber({
    closed: false,
    send: () => {},
    write: (frame) => folders.push(JSON.parse(frame.replace('data: ', '')).folder),
    comment: () => {},
    end: () => {},
    onClose: (listener) => {
      leave = listener;
    },
  });
  await work();
  leave();
  return folders;
}

describe('uploads and imports', () => {
  const saved = (...names: string[]) => [
    200,
    { saved: names.map((name) => at(name)), skipped: [], errors: [] },
  ];

  it('keep what is there, by the wish of the request or the setting', async () => {
    write(at('a.jpg'), 'old');
    const files = { 'a.jpg': 'new', 'folder/香港.jpg': 'also new' };
    expect(await upload(files, { destination: library, duplicateAction: 'skip' })).toEqual([
      200,
      { saved: [at('香港.jpg')], skipped: ['a.jpg'], errors: [] },
    ]);
    expect(await upload(files, { destination: library, duplicateAction: 'rename' })).toEqual(
      saved('a_01.jpg', '香港_01.jpg'),
    );
    const setAction = (value: string) =>
      call('/api/settings/importDuplicateAction', {
        method: 'PUT',
        headers: JSON_HEADERS,
        body: JSON.stringify({ value }),
      });
    await setAction('ask');
    expect(await upload({ 'a.jpg': 'new' }, { destination: library })).toEqual(saved('a_02.jpg'));
    await setAction('skip');
    expect(await upload({ 'a.jpg': 'new' }, { destination: library })).toMatchObject([200, { saved: [] }]);
    expect(readFileSync(at('a.jpg'), 'utf8')).toBe('old');
  });

  it('that run at once all find a name of their own', async () => {
    const source = write(join(otherDrive, 'x.jpg'), 'imported');
    await Promise.all([
      ...['1', '2', '3'].map((text) =>
        upload({ 'x.jpg': text }, { destination: library, duplicateAction: 'rename' }),
      ),
      post('/api/files/import-local', { paths: [source], destination: library, duplicateAction: 'rename' }),
    ]);
    const contents = readdirSync(library).map((name) => readFileSync(at(name), 'utf8'));
    expect(contents.sort()).toEqual(['1', '2', '3', 'imported']);
  });

  it('are refused where they do not belong, and leave nothing behind', async () => {
    const file = write(at('file.jpg'));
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
    const waiting = readdirSync(join(tmpdir(), 'microstock-upload'));
    expect(waiting.filter((name) => name.endsWith('refused.jpg'))).toEqual([]);
  });

  it('by path copy what exists and tell the rest', async () => {
    const source = write(join(otherDrive, 'card.jpg'), 'photo');
    const paths = [join(otherDrive, 'gone.jpg'), source, otherDrive];
    expect(await post('/api/files/import-local', { paths, destination: library })).toMatchObject([
      200,
      { saved: [at('card.jpg')], errors: [{ file: 'gone.jpg' }, { error: 'Not a file' }] },
    ]);
    expect(readFileSync(source, 'utf8')).toBe('photo');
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

describe('thumbnails', () => {
  it('fit the wanted size and are not sent twice', async () => {
    writeFileSync(at('photo.png'), await photo());
    makeClip(at('CLIP.MOV'));
    const cases = [
      ['photo.png', '', 256],
      ['photo.png', '100px', 100],
      ['photo.png', '3000', 256],
      ['CLIP.MOV', '64', 64],
    ] as const;
    for (const [name, size, width] of cases) {
      const response = await get('/api/thumbnails', { path: at(name), size });
      expect(response.headers.get('cache-control')).toBe('public, max-age=86400');
      const picture = await sharp(Buffer.from(await response.arrayBuffer())).metadata();
      expect([name, size, picture.format, picture.width]).toEqual([name, size, 'jpeg', width]);

      const etag = response.headers.get('etag') as string;
      const again = await get('/api/thumbnails', { path: at(name), size }, { 'If-None-Match': etag });
      expect([again.status, await again.text()]).toEqual([304, '']);
    }
    expect(await post('/api/thumbnails/clear-folder', { path: library })).toEqual([200, { cleared: 3 }]);
    const files = ['photo.png', 'gone.jpg'].map((name) => ({ path: at(name), mediaType: 'photo' }));
    expect(await post('/api/thumbnails/batch', { files: [...files, null] })).toEqual([
      200,
      { generated: 1, cached: 0, failed: 2 },
    ]);
  });

  it('stay visible while the workspace is away', async () => {
    writeFileSync(at('photo.jpg'), await photo());
    const ask = async (name: string, size = '') => {
      const response = await get('/api/thumbnails', { path: at(name), size });
      const { status, headers } = response;
      await response.arrayBuffer();
      return [status, headers.get('x-source-unavailable'), headers.get('cache-control')];
    };
    expect(await ask('photo.jpg')).toEqual([200, null, 'public, max-age=86400']);
    expect(await ask('gone.jpg')).toEqual([404, null, null]);

    // A recent look that found the workspace there holds for two seconds.
    await new Promise((resolve) => setTimeout(resolve, 2100));
    renameSync(library, `${library}-away`);
    try {
      expect(await ask('photo.jpg', '2048')).toEqual([200, '1', 'no-cache']);
      expect(await ask('new.jpg')).toEqual([503, null, null]);
      expect(await post('/api/db/orphan-purge', { prefixes: [tmpdir()] })).toEqual([
        503,
        refusal('folders.sourceUnavailable'),
      ]);
    } finally {
      renameSync(`${library}-away`, library);
    }
  });
});

describe('the media stream', () => {
  it('sends the ranges that players ask for', async () => {
    const bytes = Buffer.from(Array.from({ length: 1000 }, (_, index) => index % 251));
    writeFileSync(at('clip.MKV'), bytes);
    writeFileSync(at('empty.mp4'), '');
    const cases: [file: string, range: string, status: number, contentRange: string | null, bytes: Buffer][] =
      [
        ['clip.MKV', '', 200, null, bytes],
        ['clip.MKV', 'bytes=0-', 206, 'bytes 0-999/1000', bytes],
        ['clip.MKV', 'bytes=0-1', 206, 'bytes 0-1/1000', bytes.subarray(0, 2)],
        ['clip.MKV', 'bytes=0-99, 200-299', 206, 'bytes 0-99/1000', bytes.subarray(0, 100)],
        ['clip.MKV', 'bytes=0-1000', 416, 'bytes */1000', Buffer.alloc(0)],
        ['clip.MKV', 'bytes=500-400', 416, 'bytes */1000', Buffer.alloc(0)],
        ['clip.MKV', 'bytes=-100', 416, 'bytes */1000', Buffer.alloc(0)],
        ['empty.mp4', '', 200, null, Buffer.alloc(0)],
        ['empty.mp4', 'bytes=0-', 416, 'bytes */0', Buffer.alloc(0)],
      ];
    for (const [file, range, status, contentRange, body] of cases) {
      const response = await get('/api/stream', { path: at(file) }, range ? { Range: range } : {});
      const received = Buffer.from(await response.arrayBuffer());
      const { headers } = response;
      expect([file, range, response.status, headers.get('content-range')]).toEqual([
        file,
        range,
        status,
        contentRange,
      ]);
      expect(headers.get('content-length')).toBe(String(body.length));
      expect(received.equals(body)).toBe(true);
    }
    const whole = await get('/api/stream', { path: at('clip.MKV') }, { Origin: 'https://example.com' });
    expect(whole.headers.get('content-type')).toBe('video/x-matroska');
    expect(whole.headers.get('access-control-allow-origin')).toBeNull();
    const own = await get('/api/stream', { path: at('clip.MKV') }, { Origin: base });
    expect(own.headers.get('access-control-allow-origin')).toBe(base);
    await Promise.all([whole.arrayBuffer(), own.arrayBuffer()]);
  });

  it('gives way to an operation that replaces the file', async () => {
    const path = at('long.mp4');
    writeFileSync(path, Buffer.alloc(64 * 1024 * 1024));
    const playing = await get('/api/stream', { path });
    blockPaths([path]);
    await expect(playing.arrayBuffer()).rejects.toThrow();
    expect((await get('/api/stream', { path })).status).toBe(409);
    unblockPaths([path]);
    expect((await get('/api/stream', { path }, { Range: 'bytes=0-9' })).status).toBe(206);
  });

  it('tells why there is nothing to play', async () => {
    const cases: [Record<string, string>, number, string][] = [
      [{}, 400, 'stream.missingPath'],
      [{ path: join(tmpdir(), 'a.mp4') }, 403, 'stream.outsideWorkspace'],
      [{ path: at('gone.mp4') }, 404, 'files.notFound'],
    ];
    for (const [query, status, code] of cases) {
      const response = await get('/api/stream', query);
      expect([response.status, await response.json()]).toEqual([status, refusal(code)]);
    }
  });
});

describe('renaming', () => {
  const rename = (oldName: string, newName: string) =>
    post('/api/files/rename', { renames: [{ oldPath: at(oldName), newName }] });

  it.each([
    ['b c.jpg', 'File name contains characters not allowed by stock agencies. Suggested: "b_c.jpg"'],
    [' ?* ', 'Invalid file name'],
    ['taken.jpg', 'A file named "taken.jpg" already exists in this folder'],
    // A photo of its own on a volume that tells letter case apart.
    ['a.jpg', 'A file named "a.jpg" already exists in this folder'],
  ])('refuses %j', async (newName, error) => {
    for (const name of ['a.JPG', 'a.jpg', 'taken.jpg']) write(at(name));
    expect(await rename('a.JPG', newName)).toEqual([
      200,
      { renamed: [], errors: [{ oldPath: at('a.JPG'), error }] },
    ]);
    expect(readFileSync(at('a.jpg'), 'utf8')).toBe(at('a.jpg'));
  });

  it('takes everything that is known of the file along', async () => {
    write(at('a.JPG'));
    rememberTitle(at('a.JPG'), 'Harbour');
    expect(await rename('a.JPG', 'a.JPG')).toEqual([
      200,
      { renamed: [{ oldPath: at('a.JPG'), newPath: at('a.jpg') }], errors: [] },
    ]);
    expect(await rename('a.jpg', 'a.jpg')).toEqual([200, { renamed: [], errors: [] }]);
    const folders = await foldersChangedBy(() =>
      post('/api/files/rename', { filePath: at('a.jpg'), newName: 'b:<c>.jpg' }),
    );
    expect([readdirSync(library), titleOf(at('bc.jpg')), folders]).toEqual([
      ['bc.jpg'],
      'Harbour',
      [library],
    ]);
  });
});

describe('moving', () => {
  const move = (files: string[], destination: string) => post('/api/files/move', { files, destination });

  it('brings files to another drive with their times and texts', async () => {
    const taken = new Date('2024-05-01T10:00:00.5Z');
    utimesSync(write(at('a.jpg'), 'photo'), taken, taken);
    rememberTitle(at('a.jpg'), 'Harbour');
    const target = join(otherDrive, 'a.jpg');
    expect(await move([at('a.jpg'), at('gone.jpg')], otherDrive)).toEqual([
      200,
      { moved: [target], errors: [{ file: at('gone.jpg'), error: expect.stringContaining('ENOENT') }] },
    ]);
    expect([readdirSync(library), readdirSync(otherDrive)]).toEqual([[], ['a.jpg']]);
    expect([statSync(target).mtime, titleOf(target)]).toEqual([taken, 'Harbour']);
  });

  it('changes nothing within one folder or onto an existing name', async () => {
    mkdirSync(at('sub'));
    write(at('a.jpg'), 'one');
    write(at('sub', 'a.jpg'), 'two');
    expect(await move([at('a.jpg')], `${at('sub')}/..`)).toEqual([200, { moved: [at('a.jpg')], errors: [] }]);
    const error = 'Destination already has a file named "a.jpg"';
    expect(await move([at('a.jpg')], at('sub'))).toEqual([
      200,
      { moved: [], errors: [{ file: at('a.jpg'), error }] },
    ]);
    const contents = [at('a.jpg'), at('sub', 'a.jpg')].map((path) => readFileSync(path, 'utf8'));
    expect(contents).toEqual(['one', 'two']);
  });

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

it('deletes files for good and announces each folder once', async () => {
  mkdirSync(at('sub'));
  const files = [at('a.jpg'), at('sub', 'b.jpg'), at('c.jpg')];
  for (const file of files) rememberTitle(write(file), 'Harbour');
  rememberTitle(at('gone.jpg'), 'Still known');
  let answer: unknown;
  const folders = await foldersChangedBy(async () => {
    answer = await post('/api/files/delete', { files: [...files, at('gone.jpg'), at('sub')] });
  });
  expect(answer).toMatchObject([
    200,
    { deleted: files, errors: [{ file: at('gone.jpg') }, { file: at('sub') }] },
  ]);
  expect(folders).toEqual([library, at('sub')]);
  expect([...files, at('gone.jpg')].map(titleOf)).toEqual([undefined, undefined, undefined, 'Still known']);
});

it('downloads a file under its own name, and tells which names a folder has', async () => {
  write(at('香港.cr2'), 'raw bytes');
  const response = await get('/api/files/download', { path: at('香港.cr2') });
  expect(response.headers.get('content-disposition')).toContain("filename*=UTF-8''%E9%A6%99%E6%B8%AF.cr2");
  expect(await response.text()).toBe('raw bytes');
  const missing = await get('/api/files/download', { path: at('gone.jpg') });
  expect([missing.status, await missing.json()]).toEqual([404, refusal('files.notFound')]);

  const filenames = ['x\\香港.cr2', 'new.jpg'];
  expect(await post('/api/files/check-duplicates', { destination: library, filenames })).toEqual([
    200,
    { duplicates: ['x\\香港.cr2'] },
  ]);
});

it('mutes videos and tells of each what became of it', async () => {
  makeClip(at('silent.mp4'));
  write(at('broken.mp4'), 'no video');
  const paths = [at('silent.mp4'), at('broken.mp4')];
  expect(await post('/api/files/mute-video', { paths })).toEqual([
    200,
    {
      results: [
        { file: 'silent.mp4', ok: true, skipped: true },
        { file: 'broken.mp4', ok: false, error: expect.any(String) },
      ],
    },
  ]);
  const items = [{ path: at('silent.mp4'), target: '30' }];
  expect(await post('/api/files/fps-fix/execute', { items })).toEqual([
    400,
    refusal('files.invalidFpsFixItems'),
  ]);
});

it('lists files that are gone and forgets only those that were chosen', async () => {
  for (const path of [at('gone.jpg'), at('Trip', 'a.jpg'), at('Trip2', 'b.jpg')])
    rememberTitle(path, 'Harbour');
  const scan = await call('/api/db/orphan-scan');
  expect(await scan.json()).toMatchObject({
    groups: [{ prefix: at('Trip') }, { prefix: at('Trip2') }],
    individualFiles: [at('gone.jpg')],
  });
  const purge = (body: object) => post('/api/db/orphan-purge', body);
  expect(await purge({ prefixes: [''] })).toMatchObject([200, { totalDeleted: 0 }]);
  expect(await purge({ prefixes: [at('Trip')] })).toMatchObject([200, { totalDeleted: 1 }]);
  expect(await purge({ prefixes: [] })).toEqual([400, refusal('db.missingPurgeTargets')]);
  expect(titleOf(at('Trip2', 'b.jpg'))).toBe('Harbour');
});
