import { join, normalize } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { FolderFlags } from '../../../common/library/records';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase, getDb } from '../storage/database';
import {
  batchGetFolderFlags,
  batchSetFolderImageFlag,
  batchSetFolderImageFlagDirectOnly,
  clearConflictingFlag,
  getFolderFlags,
  pathsOverlap,
  resolveContentTypeGroup,
  resolveImageFlags,
  resolveImageFlagsFromData,
  setFolderFlag,
} from './folder-flags';

const untyped: FolderFlags = { commercial: false, editorial: false, aiGenerated: false, illustration: false };
beforeEach(() => {
  openMemoryDatabase();
});

afterEach(closeDatabase);

function storedFolders(): unknown[] {
  return getDb().prepare('SELECT folder_path FROM folder_flags ORDER BY folder_path').pluck().all();
}

function addFiles(...paths: string[]): void {
  const insert = getDb().prepare('INSERT INTO image_metadata (file_path, file_mtime) VALUES (?, 1)');
  for (const path of paths) insert.run(path);
}

function filesWith(column: string, value: string | number): unknown[] {
  return getDb()
    .prepare(`SELECT file_path FROM image_metadata WHERE ${column} = ? ORDER BY file_path`)
    .pluck()
    .all(value);
}

describe('inheritance', () => {
  it('takes the nearest typed ancestor and keeps what it took', () => {
    setFolderFlag('/lib/news', 'editorial', true);
    expect(getFolderFlags('/lib/news/2025/may')).toEqual({ ...untyped, editorial: true });
    expect(storedFolders()).toEqual(['/lib/news', '/lib/news/2025/may']);

    setFolderFlag('/lib/news', 'editorial', false);
    setFolderFlag('/lib/news', 'commercial', true);
    expect(getFolderFlags('/LIB/news/2025/may')).toEqual({ ...untyped, editorial: true });
    expect(getFolderFlags('/lib/news/2026')).toEqual({ ...untyped, commercial: true });
  });

  it('ends at a folder that is explicitly untyped, and writes nothing then', () => {
    setFolderFlag('/lib', 'editorial', true);
    setFolderFlag('/lib/own', 'editorial', false);
    expect(getFolderFlags('/lib/own/trip')).toEqual(untyped);
    expect(getFolderFlags('/elsewhere/deep')).toEqual(untyped);
    expect(storedFolders()).toEqual(['/lib', '/lib/own']);
  });

  it('answers every folder of a batch under the text that was asked', () => {
    setFolderFlag('/lib', 'illustration', true);
    const flags = batchGetFolderFlags(['/LIB', '/lib/a', '/other']);
    expect(flags.get('/LIB')).toEqual({ ...untyped, illustration: true });
    expect(flags.get('/lib/a')).toEqual({ ...untyped, illustration: true });
    expect(flags.get('/other')).toEqual(untyped);
  });
});

it.each<[string, Partial<FolderFlags>, { editorial?: boolean; aiGenerated?: boolean }, object]>([
  [
    'an untyped folder leaves all to the file',
    {},
    { aiGenerated: true },
    { editorial: false, aiGenerated: true, illustration: false },
  ],
  [
    'editorial wins over the file being AI-generated',
    { editorial: true },
    { aiGenerated: true },
    {
      editorial: true,
      aiGenerated: false,
      illustration: false,
      folderForcedFlags: { editorial: true, aiGenerated: true },
    },
  ],
  [
    'commercial clears both',
    { commercial: true },
    { editorial: true },
    {
      editorial: false,
      aiGenerated: false,
      illustration: false,
      folderForcedFlags: { editorial: true, aiGenerated: true },
    },
  ],
  [
    'illustration joins the file’s own type',
    { illustration: true },
    { editorial: true },
    { editorial: true, aiGenerated: false, illustration: true, folderForcedFlags: { illustration: true } },
  ],
  [
    'a folder typed as both makes neither',
    { editorial: true, aiGenerated: true },
    {},
    {
      editorial: false,
      aiGenerated: false,
      illustration: false,
      folderForcedFlags: { editorial: true, aiGenerated: true },
    },
  ],
])('effective flags: %s', (_case, folder, own, expected) => {
  const dbFlags = { editorial: false, aiGenerated: false, illustration: false, ...own };
  expect(resolveImageFlagsFromData(dbFlags, { ...untyped, ...folder })).toEqual(expected);
});

it('joins the row of a file with the type of its folder', () => {
  const lib = normalize('/lib');
  addFiles(join(lib, 'a.jpg'));
  batchSetFolderImageFlag(lib, 'editorial', true);
  expect(resolveImageFlags(join(lib, 'a.jpg'))).toEqual({
    editorial: true,
    aiGenerated: false,
    illustration: false,
  });
  setFolderFlag(lib, 'ai_generated', true);
  expect(resolveImageFlags(join(lib, 'a.jpg'))).toMatchObject({ editorial: false, aiGenerated: true });
  expect(resolveImageFlags(join(lib, 'unknown.jpg'))).toMatchObject({ aiGenerated: true });
});

describe('pushing a type into the files of a folder', () => {
  const inside = ['C:/My_Pics/sub/b.jpg', 'c:\\my_pics\\A.jpg', 'C:\\My_Pics\\sub\\c.jpg'];
  const outside = ['C:\\MyxPics\\d.jpg', 'C:\\My_Pics2\\e.jpg', 'C:\\My_Pic\\f.jpg'];

  it('reaches every depth and both separators, and no namesake', () => {
    addFiles(...inside, ...outside);
    expect(batchSetFolderImageFlag('C:\\My_Pics\\', 'ai_generated', true)).toBe(3);
    expect(filesWith('ai_generated', 1)).toEqual(inside);
  });

  it('can stop at the folder itself', () => {
    addFiles(...inside, ...outside, 'D:\\top.jpg', 'D:\\sub\\deep.jpg', '/top.jpg', '/sub/deep.jpg');
    expect(batchSetFolderImageFlagDirectOnly('C:/My_Pics', 'editorial', true)).toBe(1);
    expect(filesWith('editorial', 1)).toEqual(['c:\\my_pics\\A.jpg']);
    expect(batchSetFolderImageFlagDirectOnly('D:\\', 'illustration', true)).toBe(1);
    expect(batchSetFolderImageFlagDirectOnly('/', 'illustration', true)).toBe(1);
    expect(filesWith('illustration', 1)).toEqual(['/top.jpg', 'D:\\top.jpg']);
  });
});

it.each([
  [{ editorial: true, aiGenerated: true }, 'editorial'],
  [{ aiGenerated: true, commercial: true }, 'ai'],
  [{ commercial: true, illustration: true }, 'commercial'],
  [{ illustration: true }, 'illustration'],
  [{}, 'default'],
])('%j groups as %s', (flags, group) => {
  expect(resolveContentTypeGroup({ ...untyped, ...flags })).toBe(group);
});

it('names the type that another one excludes', () => {
  expect(clearConflictingFlag('editorial', true)).toBe('ai_generated');
  expect(clearConflictingFlag('ai_generated', true)).toBe('editorial');
  expect(clearConflictingFlag('illustration', true)).toBeNull();
  expect(clearConflictingFlag('editorial', false)).toBeNull();
});

it.each([
  ['/lib/Photo', '/lib/Photos', false],
  ['/lib/Photo', '/LIB//photo/x/../y', true],
  ['/', '/any/where', true],
  ['/lib/a/', '/lib/a', true],
])('%s and %s overlap: %s', (a, b, overlap) => {
  expect(pathsOverlap(a, b)).toBe(overlap);
  expect(pathsOverlap(b, a)).toBe(overlap);
});
