import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase, getDb } from '../storage/database';
import {
  addWorkspace,
  findSourceRoot,
  invalidateSourceRoots,
  listSourceRoots,
  listWorkspaces,
  removeWorkspace,
  reorderWorkspaces,
  resetSourceRootsMemo,
  resolveSourceRoots,
} from './workspaces';

test.each([
  ['d:/photos/TRIPS\\Rome\\a.jpg', 'D:\\Photos\\Trips'],
  ['D:\\Photos\\a.jpg', 'D:\\Photos'],
  ['D:\\Photos', 'D:\\Photos'],
  ['D:\\PhotosExtra\\a.jpg', undefined],
  ['M:\\x\\y.jpg', 'M:\\'],
])('the workspace of %s is %s', (path, root) => {
  expect(findSourceRoot(path, ['D:\\Photos', 'D:\\Photos\\Trips', 'M:\\'])).toBe(root);
});

test('a workspace at the root of the file system holds what no other one holds', () => {
  expect([...resolveSourceRoots(['/mnt/a.jpg', '/home/me/a.jpg'], ['/', '/home'])]).toEqual([
    ['/mnt/a.jpg', '/'],
    ['/home/me/a.jpg', '/home'],
  ]);
});

describe('the stored list', () => {
  let folder: string;

  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'corvalo-workspaces-'));
    openMemoryDatabase();
    resetSourceRootsMemo();
  });

  afterEach(() => {
    closeDatabase();
    rmSync(folder, { recursive: true, force: true });
  });

  function flag(...folders: string[]): void {
    const insert = getDb().prepare('INSERT INTO folder_flags (folder_path, editorial) VALUES (?, 1)');
    for (const path of folders) insert.run(resolve(path));
  }

  const flagged = () =>
    getDb().prepare('SELECT folder_path FROM folder_flags ORDER BY folder_path').pluck().all();

  test('adds a folder once, under its resolved path', () => {
    expect(addWorkspace('/lib/x/../Nature/')).toMatchObject({
      id: expect.any(Number),
      path: resolve('/lib/Nature'),
      name: 'Nature',
      added_at: expect.stringMatching(/^\d{4}-\d\d-\d\dT.*Z$/),
      sort_order: 0,
    });
    expect(addWorkspace('/lib/Nature')).toBeUndefined();
    expect(addWorkspace('/')).toMatchObject({ name: '/' });
    expect(listWorkspaces()).toHaveLength(2);
  });

  test('keeps the order that the user gave', () => {
    const [a, b, c] = ['/a', '/b', '/c'].map((path) => addWorkspace(path)?.id ?? 0);
    reorderWorkspaces([c!, 999, a!, b!]);
    addWorkspace('/d');
    expect(listWorkspaces().map(({ name }) => name)).toEqual(['c', 'd', 'a', 'b']);
  });

  test('a removed workspace takes the content types below it along, and no others', () => {
    addWorkspace('/lib/My_Shots');
    flag('/lib/My_Shots', '/lib/my_shots/Spring', '/lib/My_Shots2', '/lib/MyXShots/Day1');
    expect(removeWorkspace('/lib/Elsewhere')).toBe(false);
    expect(flagged()).toHaveLength(4);
    expect(removeWorkspace('/lib/My_Shots/')).toBe(true);
    expect(flagged()).toEqual(['/lib/My_Shots2', '/lib/MyXShots/Day1'].map((path) => resolve(path)));
  });

  test('folders that another workspace still shows keep their content types', () => {
    addWorkspace('/');
    addWorkspace('/lib');
    addWorkspace('/lib/Trips');
    flag('/mnt/a', '/lib/Spring', '/lib/Trips', '/lib/Trips/Rome');
    removeWorkspace('/lib/Trips');
    expect(flagged()).toHaveLength(4);
    removeWorkspace('/');
    expect(flagged()).toEqual(['/lib/Spring', '/lib/Trips', '/lib/Trips/Rome'].map((path) => resolve(path)));
    removeWorkspace('/lib');
    expect(flagged()).toEqual([]);
  });

  test('paths find a new workspace at once, and none while there is no database', () => {
    const photo = resolve('/lib/a.jpg');
    expect(findSourceRoot(photo)).toBeUndefined();
    addWorkspace('/lib');
    invalidateSourceRoots();
    expect(findSourceRoot(photo)).toBe(resolve('/lib'));
    resetSourceRootsMemo();
    closeDatabase();
    expect(listSourceRoots()).toEqual([]);
  });
});
