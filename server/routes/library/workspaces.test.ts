import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Koa from 'koa';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { readBody } from '../../lib/http/request-body';
import { addRoot, removeRoot } from '../../services/library/watch/folder-watcher';
import { type FolderFlagColumn, setFolderFlag } from '../../services/metadata/folder-flags';
import { closeDatabase, getDb } from '../../services/storage/database';
import { workspaceRoutes } from './workspaces';

vi.mock('../../services/library/watch/folder-watcher', () => ({ addRoot: vi.fn(), removeRoot: vi.fn() }));

let folder: string;
let server: Server;

beforeEach(async () => {
  vi.clearAllMocks();
  folder = mkdtempSync(join(tmpdir(), 'corvalo-workspace-routes-'));
  openMemoryDatabase();
  const app = new Koa().use(readBody).use(workspaceRoutes.routes());
  server = createServer(app.callback());
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});

afterEach(async () => {
  await new Promise((resolve) => server.close(resolve));
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

async function call(method: string, path = '', body?: object): Promise<[number, unknown]> {
  const { port } = server.address() as AddressInfo;
  const response = await fetch(`http://127.0.0.1:${port}/api/workspaces${path}`, {
    method,
    headers: { 'Content-Type': 'application/json', Connection: 'close' },
    body: body && JSON.stringify(body),
  });
  return [response.status, await response.json()];
}

const at = (...parts: string[]) => join(folder, ...parts);
const add = (path: string, groupId?: string) => call('POST', '', { path, groupId });
const flagsOf = (path: string) =>
  getDb()
    .prepare(
      'SELECT commercial, editorial, ai_generated, illustration FROM folder_flags WHERE folder_path = ?',
    )
    .raw()
    .get(path);

test('lists what was added, with the reach of each folder', async () => {
  mkdirSync(at('Here'));
  const [status, added] = await add(at('Here'));
  expect([status, added]).toEqual([
    201,
    { id: 1, path: at('Here'), name: 'Here', added_at: expect.stringContaining('T'), sort_order: 0 },
  ]);
  await add(at('Unplugged'));
  expect(addRoot).toHaveBeenCalledWith(at('Here'));
  expect(await call('GET')).toEqual([
    200,
    [
      expect.objectContaining({ path: at('Here'), availability: 'ok', accessible: true }),
      expect.objectContaining({ path: at('Unplugged'), availability: 'missing', accessible: false }),
    ],
  ]);
  await call('PATCH', '/reorder', { orderedIds: [2, 99, 1] });
  expect(await call('GET')).toMatchObject([200, [{ id: 2 }, { id: 1 }]]);
});

test('a folder above or below a workspace must have its content type', async () => {
  await add(at('Photos'), 'commercial');
  const refusal = {
    error:
      'Folder overlaps with "Photos" (Commercial). ' +
      'A folder and its parent/child cannot be in different content type groups.',
    conflictPath: at('Photos'),
    conflictGroup: 'commercial',
  };
  expect(await add(at('Photos', 'News'), 'editorial')).toEqual([409, refusal]);
  expect(await add(at('Photos'), 'ai')).toEqual([409, refusal]);
  expect(await add(folder)).toEqual([409, refusal]);
  expect(await add(at('Photos'), 'commercial')).toEqual([409, { error: 'Workspace already exists' }]);
  expect((await add(at('Photos', 'Trips')))[0]).toBe(201);
  expect((await add(at('PhotosExtra'), 'ai'))[0]).toBe(201);
  expect([flagsOf(at('Photos')), flagsOf(at('PhotosExtra'))]).toEqual([
    [1, 0, 0, 0],
    [0, 0, 1, 0],
  ]);
  expect(addRoot).toHaveBeenCalledTimes(3);
});

test('a folder is no second workspace because it is spelled in other letters, or has a link to it', async () => {
  mkdirSync(at('Photos'));
  symlinkSync(at('Photos'), at('Former place'), 'junction');
  // On disks that tell the two apart, a link plays one that does not.
  if (!existsSync(at('PHOTOS'))) symlinkSync(at('Photos'), at('PHOTOS'));
  const isThere = [409, { error: 'Workspace already exists' }];
  await add(at('Photos'));
  expect([await add(at('PHOTOS')), await add(at('Former place'))]).toEqual([isThere, isThere]);
  await call('DELETE', '', { path: at('Photos') });
  expect([(await add(at('Former place')))[0], await add(at('Photos'))]).toEqual([201, isThere]);
});

test('removes a workspace and ends its watch', async () => {
  await add(at('Photos'), 'editorial');
  expect(await call('DELETE', '', { path: at('Other') })).toEqual([404, { error: 'Workspace not found' }]);
  expect(removeRoot).not.toHaveBeenCalled();
  expect(await call('DELETE', '', { path: `${at('Photos')}/` })).toEqual([200, { ok: true }]);
  expect(removeRoot).toHaveBeenCalledExactlyOnceWith(at('Photos'));
  expect(flagsOf(at('Photos'))).toBeUndefined();
  expect(await call('GET')).toEqual([200, []]);
});

test.each<[string, string, object | undefined, string]>([
  ['POST', '', { path: '' }, "Missing 'path' in request body"],
  ['POST', '', { path: ['/a'] }, "Missing 'path' in request body"],
  ['DELETE', '', {}, "Missing 'path' in request body"],
  ['PATCH', '/reorder', { orderedIds: [] }, "Missing or invalid 'orderedIds' array"],
  ['PATCH', '/reorder', { orderedIds: [1, '2'] }, "Missing or invalid 'orderedIds' array"],
  ['GET', '/retype-eligibility', undefined, "Missing 'path' query parameter"],
  ['GET', '/retype-eligibility?path=/a&path=/b', undefined, "Missing 'path' query parameter"],
])('refuses %s %s with %j', async (method, path, body, error) => {
  expect(await call(method, path, body)).toEqual([400, { error }]);
});

test.each<[string, FolderFlagColumn, string, object]>([
  ['file', 'ai_generated', 'default', { commercial: true, editorial: true, illustration: true, ai: false }],
  ['file', 'editorial', 'default', { commercial: true, editorial: false, ai: true }],
  ['file', 'editorial', 'editorial', { commercial: false, ai: false }],
  ['file', 'ai_generated', 'editorial', { commercial: true }],
  ['file', 'illustration', 'default', { commercial: false, ai: false }],
  ['subfolder', 'ai_generated', 'default', { commercial: true, ai: false, default: true }],
  ['subfolder', 'editorial', 'editorial', { commercial: false }],
])(
  'a %s marked "%s" in a folder typed "%s" loses that to other types: %j',
  async (what, mark, present, losses) => {
    await add(at('Photos'), present);
    const insert = getDb().prepare(
      `INSERT INTO image_metadata (file_path, file_mtime, editorial, ai_generated, illustration)
     VALUES (?, 0, ?, ?, ?)`,
    );
    const isFile = what === 'file';
    const marks = ['editorial', 'ai_generated', 'illustration'].map((name) =>
      isFile && name === mark ? 1 : 0,
    );
    insert.run(at('Photos', 'Trip', 'a.jpg'), marks);
    if (!isFile) setFolderFlag(at('Photos', 'Trip'), mark, true);
    insert.run(at('PhotosExtra', 'b.jpg'), 1, 1, 1);
    setFolderFlag(at('PhotosExtra'), 'editorial', true);
    for (const [group, losesMarks] of Object.entries(losses)) {
      const [, verdict] = await call('GET', `/retype-eligibility?path=${at('Photos')}&groupId=${group}`);
      expect([group, verdict]).toEqual([group, { blocked: false, losesMarks }]);
    }
  },
);

test('a workspace keeps its content type while submissions of its files run or wait', async () => {
  const ask = async (path: string) => (await call('GET', `/retype-eligibility?path=${path}`))[1];
  const job = (id: string, jobFolder: string, status: string, type: string) => {
    getDb()
      .prepare(
        'INSERT INTO jobs (id, intent, folder, status, created_at, updated_at) VALUES (?, ?, ?, ?, 0, 0)',
      )
      .run(id, 'test', jobFolder, status);
    getDb()
      .prepare(
        'INSERT INTO job_steps (id, job_id, type, seq, created_at, updated_at) VALUES (?, ?, ?, 0, 0, 0)',
      )
      .run(`${id}-step`, id, type);
  };
  const schedule = (file: string, status: string) =>
    getDb()
      .prepare(
        `INSERT INTO scheduled_submissions (file_path, agency, scheduled_at, status, created_at, updated_at)
         VALUES (?, 'adobe', '', ?, '', '')`,
      )
      .run(file, status);

  job('ai', '/Photos', 'running', 'ai');
  job('over', '/Photos', 'done', 'adobe');
  job('sibling', '/PhotosExtra', 'running', 'getty');
  schedule('/Photos/a.jpg', 'cancelled');
  expect(await ask('/Photos')).toEqual({ blocked: false });
  schedule('/photos/Trips/b.jpg', 'snoozed');
  expect(await ask('/Photos/')).toEqual({ blocked: true, reason: 'scheduled-submission' });
  job('live', '/Photos/Trips', 'stopping', 'shutterstock');
  expect(await ask('/Photos')).toEqual({ blocked: true, reason: 'active-submission' });
  expect(await ask('/Elsewhere')).toEqual({ blocked: false });
});
