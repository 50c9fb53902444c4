import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, test, vi } from 'vitest';
import { getDb } from '../../server/services/storage/database';
import {
  at,
  library,
  makeFolder,
  otherDrive,
  post,
  rememberTitle,
  runLibraryServer,
  titleOf,
  write,
} from './running-library';

runLibraryServer();

it('copies files under free names and tells which it could not', async () => {
  const [photo, archive] = [write(at('photo.jpg'), 'new'), write(at('archive.tar.gz'))];
  for (const name of ['photo.jpg', 'photo_copy.jpg']) write(join(otherDrive, name), 'old');
  const outside = join(tmpdir(), 'private.jpg');
  expect(
    await post('/api/files/copy', {
      files: [photo, at('gone.jpg'), outside, archive],
      targetFolder: otherDrive,
    }),
  ).toEqual([
    200,
    {
      copied: [join(otherDrive, 'photo_copy_2.jpg'), join(otherDrive, 'archive.tar.gz')],
      errors: [expect.objectContaining({ file: at('gone.jpg') }), expect.objectContaining({ file: outside })],
    },
  ]);
  expect(readFileSync(join(otherDrive, 'photo.jpg'), 'utf8')).toBe('old');
  expect(readFileSync(join(otherDrive, 'photo_copy_2.jpg'), 'utf8')).toBe('new');

  await post('/api/files/copy', { files: [archive], targetFolder: library });
  expect(readdirSync(library)).toContain('archive.tar_copy.gz');
});

test.each([
  ["Missing 'files' or 'targetFolder' in body", () => ({ files: [], targetFolder: library })],
  ['Path is not within a registered workspace', () => ({ files: [at('a.jpg')], targetFolder: tmpdir() })],
  ['Target directory does not exist', () => ({ files: [at('a.jpg')], targetFolder: at('gone') })],
  ['Target is not a directory', () => ({ files: [at('a.jpg')], targetFolder: write(at('a.jpg')) })],
])('copies nothing with "%s"', async (error, body) => {
  expect(await post('/api/files/copy', body())).toEqual([400, { error }]);
});

it('keeps every copy when files of one name are pasted at the same time', async () => {
  const sources = ['1', '2', '3', '4'].map((name) => write(join(makeFolder(name), 'photo.jpg'), name));
  await Promise.all(
    sources.map((file) => post('/api/files/copy', { files: [file], targetFolder: otherDrive })),
  );
  const copies = readdirSync(otherDrive).map((name) => readFileSync(join(otherDrive, name), 'utf8'));
  expect(copies.sort()).toEqual(['1', '2', '3', '4']);
});

it('replaces past a row with damaged keywords, and leaves those as they are', async () => {
  for (const name of ['a.jpg', 'b.jpg']) rememberTitle(write(at(name)), 'Cat');
  getDb().prepare("UPDATE image_metadata SET keywords = 'cat, pet' WHERE file_path = ?").run(at('a.jpg'));
  const request = { folder: library, find: 'cat', replace: 'Dog', scope: ['title', 'keywords'] };
  expect(await post('/api/metadata/search-replace', request)).toEqual([200, { updatedCount: 2 }]);
  expect([at('a.jpg'), at('b.jpg')].map(titleOf)).toEqual(['Dog', 'Dog']);
  const keywords = getDb().prepare('SELECT keywords FROM image_metadata WHERE file_path = ?').pluck();
  expect(keywords.get(at('a.jpg'))).toBe('cat, pet');
});

it('replaces a text in the metadata of a folder, as typed and in that folder alone', async () => {
  const draw = (name: string) =>
    sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } }).toFile(at(name));
  mkdirSync(at('sub'));
  for (const name of ['a.jpg', 'b.jpg', 'sub/c.jpg']) await draw(name);
  rememberTitle(at('a.jpg'), 'Cat (a.b) and CAT');
  rememberTitle(at('b.jpg'), 'A dog, axb');
  rememberTitle(at('sub', 'c.jpg'), 'cat');
  const replace = (find: string, replacement: string, more: object = {}) =>
    post('/api/metadata/search-replace', {
      folder: library,
      find,
      replace: replacement,
      scope: ['title', 'keywords'],
      ...more,
    });

  expect(await replace('cat', 'dog', { caseSensitive: true })).toEqual([200, { updatedCount: 0 }]);
  expect(await replace('cat', '$&')).toEqual([200, { updatedCount: 1 }]);
  expect(titleOf(at('a.jpg'))).toBe('$& (a.b) and $&');
  expect(await replace('a.b', '')).toEqual([200, { updatedCount: 1 }]);
  expect([at('b.jpg'), at('sub', 'c.jpg')].map(titleOf)).toEqual(['A dog, axb', 'cat']);
  expect(await replace('dog', 'wolf', { scope: ['category'] })).toEqual([
    400,
    { error: 'Invalid scope: category' },
  ]);
  expect(await replace('dog', 'wolf', { folder: tmpdir() })).toEqual([
    400,
    { error: 'Path is not within a registered workspace' },
  ]);

  const inFile = () => readFileSync(at('a.jpg'), 'latin1');
  await vi.waitFor(() => expect(inFile()).toContain('$& () and $&'), 30_000);
});
