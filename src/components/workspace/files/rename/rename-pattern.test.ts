import { expect, test } from 'vitest';
import { applyRenamePattern, previewRenames, type RenameRule, renamesIn } from './rename-pattern';

test.each<[string, RenameRule, string]>([
  ['a.jpg', { type: 'direct', name: 'b?.jpg' }, 'b.jpg'],
  ['a.jpg', { type: 'prefix', prefix: 'x/y:' }, 'xya.jpg'],
  ['a.b.c', { type: 'suffix', suffix: '_final' }, 'a.b_final.c'],
  ['.hidden', { type: 'suffix', suffix: '_1' }, '.hidden_1'],
  ['banana.jpg', { type: 'find-replace', find: 'a', replace: 'b' }, 'bbnbnb.jpg'],
  ['photo.a', { type: 'find-replace', find: 'a', replace: 'b' }, 'photo.a'],
  ['a+b.jpg', { type: 'find-replace', find: '+', replace: '$&' }, 'a$&b.jpg'],
  [' a: b.jpg', { type: 'find-replace', find: '', replace: 'x' }, ' a: b.jpg'],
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

test('random names have the length asked for, behind the prefix', () => {
  expect(applyRenamePattern('a.jpg', { type: 'random', length: 32, prefix: '' }, 0)).toMatch(
    /^[a-z0-9]{32}\.jpg$/,
  );
  expect(applyRenamePattern('a.jpg', { type: 'random', length: 8, prefix: 'img' }, 0)).toMatch(
    /^img_[a-z0-9]{8}\.jpg$/,
  );
});
