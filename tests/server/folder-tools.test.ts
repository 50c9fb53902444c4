import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, test, vi } from 'vitest';
import {
  at,
  library,
  otherDrive,
  post,
  refusal,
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
  ['files.missingFilesOrDestination', () => ({ files: [], targetFolder: library })],
  ['files.outsideWorkspace', () => ({ files: [at('a.jpg')], targetFolder: tmpdir() })],
  ['folders.notFound', () => ({ files: [at('a.jpg')], targetFolder: at('gone') })],
  ['folders.notDirectory', () => ({ files: [at('a.jpg')], targetFolder: write(at('a.jpg')) })],
])('copies nothing with %s', async (code, body) => {
  expect((await post('/api/files/copy', body()))[1]).toEqual(refusal(code));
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
    refusal('metadata.invalidScope'),
  ]);
  expect(await replace('dog', 'wolf', { folder: tmpdir() })).toEqual([
    403,
    refusal('files.outsideWorkspace'),
  ]);

  const inFile = () => readFileSync(at('a.jpg'), 'latin1');
  await vi.waitFor(() => expect(inFile()).toContain('$& () and $&'), 10_000);
});
