import { mkdirSync, mkdtempSync, renameSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { describe, expect, it } from 'vitest';
import {
  broadcastFolderChange,
  broadcastNewFolders,
} from '../../server/services/library/folders/folder-events';
import { getDb } from '../../server/services/storage/database';
import {
  at,
  base,
  call,
  flagsOf,
  get,
  JSON_HEADERS,
  library,
  makeFolder,
  post,
  read,
  refused,
  runLibraryServer,
  write,
} from './running-library';

runLibraryServer();

const ask = (route: string, path: string, more: Record<string, string> = {}) =>
  read(get(`/api/${route}`, { path, ...more }));

function index(path: string, title = 'Title'): void {
  getDb()
    .prepare(
      `INSERT INTO image_metadata (file_path, file_mtime, title, description, keywords)
       VALUES (?, 0, ?, 'Text', '["a","b"]')`,
    )
    .run(path, title);
}

describe('GET /api/folders', () => {
  it('joins each file with what is known of it', async () => {
    // Outside the workspaces, where nobody reads new files into the index.
    const folder = mkdtempSync(join(process.env.HOME as string, 'Elsewhere-'));
    const at = (name: string) => join(folder, name);
    for (const name of ['Zoo', '._hidden']) mkdirSync(at(name));
    for (const name of ['._a.jpg', 'notes.txt', 'A.JPG', 'b.jpg', 'clip.mp4']) write(at(name));
    symlinkSync(at('b.jpg'), at('link.jpg'));
    index(at('a.jpg'), 'Harbour');
    index(at('clip.mp4'));
    const db = getDb();
    db.prepare("UPDATE image_metadata SET shot_speed = 'slow', editorial = 1 WHERE file_path LIKE ?").run(
      `${folder}%`,
    );
    db.prepare(
      "INSERT INTO adobe_submissions (file_path, status, file_id) VALUES (?, 'submitted', '77')",
    ).run(at('A.JPG'));
    db.prepare(
      `INSERT INTO thumbnails (source_path, source_mtime, thumb_path, duration_secs, video_codec)
       VALUES (?, 0, '', 2.5, 'h264')`,
    ).run(at('clip.mp4'));
    db.prepare('INSERT INTO folder_flags (folder_path, illustration) VALUES (?, 1)').run(folder);
    await call('/api/settings/readyMinKeywords', {
      method: 'PUT',
      headers: JSON_HEADERS,
      body: JSON.stringify({ value: '2' }),
    });

    const [status, body] = await ask('folders', folder);
    expect(status).toBe(200);
    const folders = [{ name: 'Zoo', path: at('Zoo') }];
    expect(await ask('folders', folder, { only: 'folders' })).toEqual([200, { folders }]);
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
          number: 1,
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
          number: 2,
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
    for (const name of names) write(at(name));
    const [, body] = await ask('folders', library);
    expect((body as { files: { name: string }[] }).files.map((file) => file.name)).toEqual(names);
  });

  it('tells a folder that is gone from a workspace that is away', async () => {
    makeFolder('Trip');
    const requests = ['folders', 'folder-tree', 'folders/exists'];
    const answers = () => Promise.all(requests.map((route) => ask(route, at('Trip'))));
    rmSync(at('Trip'), { recursive: true });
    const gone = refused(404, 'folders.notFound', 'Folder not found');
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
      refused(400, 'folders.missingPath', "Missing 'path' query parameter"),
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
    [{}, 4],
    [{ depth: '0' }, 0],
    [{ depth: '1' }, 1],
    [{ depth: '9' }, 6],
    [{ depth: 'x' }, 4],
  ] as const) {
    expect(await ask('folder-tree', library, query)).toEqual(expected(depth));
  }
});

it('browses the folders of this computer', async () => {
  for (const name of ['b', 'a', '.hidden']) makeFolder(name);
  write(at('file.jpg'));
  const parent = dirname(library);
  const folders = ['.hidden', 'a', 'b'].map((name) => ({ name, path: at(name) }));
  expect(await ask('browse', library)).toEqual([200, { current: library, parent, folders }]);
  expect(await ask('browse', '/')).toEqual([200, expect.objectContaining({ current: '/', parent: null })]);
  expect(await ask('browse', at('none'))).toEqual(
    refused(500, 'folders.browseFailed', expect.stringContaining('ENOENT')),
  );
  // There the user begins with the drives.
  if (process.platform === 'win32') return;

  const home = process.env.HOME;
  process.env.HOME = library;
  const answer = await read(call('/api/browse'));
  process.env.HOME = home;
  expect(answer).toEqual([200, { current: library, parent, folders: folders.slice(1) }]);
});

describe('folder types', () => {
  it('reach a whole tree and its files', async () => {
    makeFolder('Trip', 'Day 1');
    index(write(at('Trip', 'a.jpg')));
    index(write(at('Trip', 'Day 1', 'b.jpg')));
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
    expect(await post(`/api/folder-flags/${route}`, body)).toEqual(refused(400, code, message));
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

it('knows the photos of a new workspace by their pictures once they are scanned', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvalo-new-'));
  const request = { headers: JSON_HEADERS, body: JSON.stringify({ path: folder }) };
  const photos = ['a.jpg', 'b.jpg'].map((name) => write(join(folder, name)));
  const pictures = () =>
    photos.map((path) =>
      getDb().prepare('SELECT picture FROM image_metadata WHERE file_path = ?').pluck().get(path),
    );
  try {
    await post('/api/workspaces', { path: folder });
    // The watcher has had its look by then.
    await setTimeout(300);
    await (await call('/api/metadata/scan-all', { method: 'POST', ...request })).text();
    await expect.poll(pictures, { timeout: 10_000 }).toEqual([expect.any(String), expect.any(String)]);
  } finally {
    await call('/api/workspaces', { method: 'DELETE', ...request });
    rmSync(folder, { recursive: true });
  }
});
