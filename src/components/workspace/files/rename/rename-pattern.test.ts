import { expect, test } from 'vitest';
import { applyRenamePattern, previewRenames, type RenameRule, renamesIn } from './rename-pattern';

test.each<[string, RenameRule, string]>([
  ['a.jpg', { type: 'direct', name: 'b?.jpg' }, 'b.jpg'],
  ['a.jpg', { type: 'prefix', prefix: 'x/y:' }, 'xya.jpg'],
  ['a.b.c', { type: 'suffix', suffix: '_final' }, 'ab_final.c'],
  ['.hidden', { type: 'suffix', suffix: '_1' }, 'hidden_1'],
  ['banana.jpg', { type: 'find-replace', find: 'a', replace: 'b' }, 'bbnbnb.jpg'],
  ['photo.a', { type: 'find-replace', find: 'a', replace: 'b' }, 'photo.a'],
  ['a+b.jpg', { type: 'find-replace', find: '+', replace: '$&' }, 'ab.jpg'],
  [' a: b.jpg', { type: 'find-replace', find: '', replace: 'x' }, ' a: b.jpg'],
  [
    'E\u0301te\u0301 à Cilaos (1).JPG',
    { type: 'find-replace', find: 'Été à Cilaos', replace: 'Été à Mafate' },
    'Ete_a_Mafate_1.jpg',
  ],
  ['Été (1).JPG', { type: 'find-replace', find: 'Cilaos', replace: 'x' }, 'Été (1).JPG'],
  // The server refuses these, and says why: without the letters, the names of many photos would be the same.
  ['海岸 1.jpg', { type: 'prefix', prefix: 'été ' }, 'été 海岸 1.jpg'],
  ['Beach.jpg', { type: 'find-replace', find: 'Beach', replace: '' }, '.jpg'],
])('%s with %o becomes %s', (name, rule, newName) => {
  expect(applyRenamePattern(name, rule, 0)).toBe(newName);
});

test('numbers count on from the start, each file with its own extension', () => {
  const files = ['b.jpg', 'a.mov', 'file11.png'].map((name) => ({ name, path: `/${name}` }));
  const preview = previewRenames(files, { type: 'sequential', template: 'file', start: 9, padding: 2 });
  expect(preview.map(({ newName }) => newName)).toEqual(['file09.jpg', 'file10.mov', 'file11.png']);
  // The last one has its name already.
  expect(renamesIn(preview).map(({ oldPath }) => oldPath)).toEqual(['/b.jpg', '/a.mov']);
});

test.each<[RenameRule, RegExp]>([
  [
    { type: 'sequential', template: 'file', start: 1, padding: 1 },
    /^file1\.cr2 file1\.jpg file2\.jpg file3\.jpg$/,
  ],
  [
    { type: 'random', length: 8, prefix: '' },
    /^(\w{8})\.cr2 \1\.jpg (?!\1)(\w{8})\.jpg (?!\1|\2)\w{8}\.jpg$/,
  ],
])('a raw file and its JPEG keep one name, and not the same name in another folder: %o', (rule, names) => {
  const paths = ['/a/IMG_1.CR2', '/a/IMG_1.JPG', '/a/IMG_2.JPG', '/b/IMG_1.JPG'];
  const files = paths.map((path) => ({ name: path.slice(3), path }));
  const preview = previewRenames(files, rule);
  expect(preview.map(({ newName }) => newName).join(' ')).toMatch(names);
});

test('random names have the length asked for, behind the prefix', () => {
  expect(applyRenamePattern('a.jpg', { type: 'random', length: 32, prefix: '' }, 0)).toMatch(
    /^[a-z0-9]{32}\.jpg$/,
  );
  expect(applyRenamePattern('a.jpg', { type: 'random', length: 8, prefix: 'img' }, 0)).toMatch(
    /^img_[a-z0-9]{8}\.jpg$/,
  );
});
