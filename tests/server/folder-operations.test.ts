import { existsSync, mkdirSync, readdirSync, readlinkSync, statSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { WorkspaceListEntry } from '../../common/library/records';
import {
  releaseFolderMutationLock,
  tryAcquireFolderMutationLock,
} from '../../server/services/library/folders/folder-lock';
import { getDb } from '../../server/services/storage/database';
import {
  at,
  call,
  flagsOf,
  hasOtherDrive,
  library,
  makeFolder,
  otherDrive,
  post,
  refused,
  rememberTitle,
  runLibraryServer,
  titleOf,
  write,
} from './running-library';

runLibraryServer();

afterEach(() => {
  getDb().exec('DROP TRIGGER IF EXISTS no_updates');
});

function failDatabase(): void {
  getDb().exec(
    `CREATE TRIGGER no_updates BEFORE UPDATE ON image_metadata BEGIN SELECT RAISE(ABORT, 'disk full'); END`,
  );
}

describe('creating and deleting', () => {
  it.each([
    ['a:b*c', 'abc'],
    [' spaces ', process.platform === 'win32' ? ' spaces' : ' spaces '],
    ['../up', '..up'],
  ])('makes %j as %j', async (name, cleaned) => {
    const created = { path: at(cleaned), name: cleaned };
    expect(await post('/api/folders/create', { parent: library, name })).toEqual([200, created]);
    expect(readdirSync(library)).toEqual([cleaned]);
    expect(await post('/api/folders/create', { parent: library, name })).toEqual(
      refused(409, 'folders.alreadyExists', `Folder "${cleaned}" already exists`),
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

  it('does not give a new folder the type of a deleted one of its name', async () => {
    const parent = makeFolder('Parent');
    const path = join(parent, 'Shoot');
    const create = (name: string) => post('/api/folders/create', { parent, name });
    const setType = (folder: string, flag: string) =>
      post('/api/folder-flags/set', { path: folder, flag, value: true });
    await create('Shoot');
    await setType(path, 'ai-generated');
    await post('/api/folders/delete', { path });
    await setType(parent, 'editorial');
    await create('Shoot');
    expect(flagsOf(path)).toEqual([0, 1, 0, 0]);

    // A folder that is there keeps its type, whatever is made beside it.
    await setType(path, 'illustration');
    await create('Shoot');
    await create('shoot');
    expect(flagsOf(path)).toEqual([0, 1, 0, 1]);
  });

  it('deletes a folder only when nothing of worth is in it', async () => {
    makeFolder('Empty');
    for (const name of ['desktop.ini', 'data.txt', 'Thumbs.db', '._gone.jpg']) write(at('Empty', name));
    expect(await post('/api/folders/delete', { path: at('Empty') })).toEqual([200, { ok: true }]);
    expect(existsSync(at('Empty'))).toBe(false);

    makeFolder('Full', 'data.txt');
    write(at('Full', 'desktop.ini'));
    expect(await post('/api/folders/delete', { path: at('Full') })).toEqual(
      refused(400, 'folders.notEmpty', 'Folder is not empty'),
    );
    expect(readdirSync(at('Full'))).toEqual(['data.txt', 'desktop.ini']);
  });
});

describe('moving and renaming', () => {
  it('takes along all that is known of the files', async () => {
    makeFolder('Trip', 'Day 1');
    makeFolder('Archive');
    rememberTitle(write(at('Trip', 'Day 1', 'a.jpg')), 'Harbour');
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

  it('does not take the types of a deleted folder of its new name, nor drops those of a case twin', async () => {
    const addType = getDb().prepare('INSERT INTO folder_flags (folder_path, ai_generated) VALUES (?, 1)');
    for (const path of [at('Gone'), at('Gone', 'deep'), makeFolder('there')]) addType.run(path);
    makeFolder('Plain', 'deep');
    await post('/api/folders/rename', { source: at('Plain'), name: 'Gone' });
    expect([flagsOf(at('Gone')), flagsOf(at('Gone', 'deep'))]).toEqual([undefined, undefined]);

    await post('/api/folders/rename', { source: at('Gone'), name: 'There' });
    expect(flagsOf(at('there'))).toEqual([0, 0, 1, 0]);
  });

  it('takes the type of its new surroundings when asked to', async () => {
    const setType = (path: string, flag: string) =>
      post('/api/folder-flags/set', { path, flag, value: true });
    await setType(makeFolder('Ads'), 'commercial');
    for (const name of ['A', 'B']) await setType(makeFolder(name, 'deep'), 'editorial');
    for (const [name, takeType] of [
      ['A', true],
      ['B', false],
    ] as const) {
      await post('/api/folders/move', { source: at(name), destination: at('Ads'), takeType });
    }
    expect(flagsOf(at('Ads', 'A', 'deep'))).toEqual([1, 0, 0, 0]);
    expect(flagsOf(at('Ads', 'B', 'deep'))).toEqual([0, 1, 0, 0]);
  });

  it('takes along the workspaces that it holds', async () => {
    const addWorkspace = (path: string) => post('/api/workspaces', { path });
    await addWorkspace(makeFolder('Clients'));
    await addWorkspace(makeFolder('Clients', 'Adams'));
    await post('/api/folders/rename', { source: at('Clients'), name: 'Customers' });

    const workspaces = (await (await call('/api/workspaces')).json()) as WorkspaceListEntry[];
    const shown = workspaces.filter(({ path }) => path.startsWith(at('C')));
    expect(shown).toMatchObject([
      { path: at('Customers'), name: 'Customers', availability: 'ok' },
      { path: at('Customers', 'Adams'), name: 'Adams', availability: 'ok' },
    ]);
    expect(await addWorkspace(at('Customers'))).toMatchObject([409, {}]);
  });

  it('puts the folder back when the database cannot follow', async () => {
    makeFolder('Trip');
    makeFolder('Archive');
    rememberTitle(write(at('Trip', 'a.jpg')), 'Title');
    failDatabase();
    const failed = refused(500, 'folders.moveFailed', 'disk full');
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
    write(at('A', 'file.v2'));
    const move = (source: string, destination: string) => post('/api/folders/move', { source, destination });
    const rename = (name: string) => post('/api/folders/rename', { source: at('A', 'B'), name });
    const intoSelf = refused(400, 'folders.moveIntoSelf', 'Cannot move folder into itself');

    expect(await move(at('A', 'B'), at('A', 'B', 'C'))).toEqual(intoSelf);
    expect(await move(at('A', 'B'), at('A'))).toEqual(intoSelf);
    expect(await move(at('A', 'B'), at('Taken'))).toEqual(
      refused(409, 'folders.alreadyExists', 'Folder "B" already exists in destination'),
    );
    expect(await move(at('A', 'file.v2'), at('Taken'))).toEqual(refused(500, 'folders.moveFailed'));
    expect(await move(at('None'), at('Taken'))).toEqual(refused(500, 'folders.moveFailed'));
    expect(await rename('file.v2')).toEqual(refused(409, 'folders.alreadyExistsAsFile'));
    expect(await rename('b')).toEqual([200, { path: at('A', 'B') }]);
    expect(await rename('..')).toEqual(refused(400, 'folders.invalidName', 'Invalid folder name'));

    expect(tryAcquireFolderMutationLock()).toBe(true);
    const busy = refused(409, 'folders.moveInProgress');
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
        refused(403, 'folders.outsideWorkspace', 'Path is not within a registered workspace'),
      );
    }
    expect([readdirSync(outside), readdirSync(library)]).toEqual([[], ['In']]);
  });
});

describe.skipIf(!hasOtherDrive)('moving to another drive', () => {
  beforeEach(() => {
    makeFolder('Trip', 'Day 1');
    rememberTitle(write(at('Trip', 'Day 1', 'a.jpg')), 'Harbour');
    utimesSync(at('Trip', 'Day 1', 'a.jpg'), 1_500_000_000, 1_500_000_000);
    symlinkSync('Day 1/a.jpg', at('Trip', 'best.jpg'));
  });

  const move = () => post('/api/folders/move', { source: at('Trip'), destination: otherDrive });

  it('takes everything over as it was', async () => {
    const there = join(otherDrive, 'Trip');
    expect(await move()).toEqual([200, { path: there }]);
    expect(existsSync(at('Trip'))).toBe(false);
    expect(statSync(join(there, 'Day 1', 'a.jpg')).mtimeMs).toBe(1_500_000_000_000);
    expect(readlinkSync(join(there, 'best.jpg'))).toBe('Day 1/a.jpg');
    expect(titleOf(join(there, 'Day 1', 'a.jpg'))).toBe('Harbour');
  });

  it('keeps the original, and the copy, when the database cannot follow', async () => {
    failDatabase();
    expect(await move()).toEqual(
      refused(500, 'folders.moveFailed', expect.stringContaining('has been left in place')),
    );
    expect(titleOf(at('Trip', 'Day 1', 'a.jpg'))).toBe('Harbour');
    for (const parent of [library, otherDrive]) {
      expect(existsSync(join(parent, 'Trip', 'Day 1', 'a.jpg'))).toBe(true);
    }
    expect(await move()).toEqual(refused(409, 'folders.alreadyExists'));
  });
});
