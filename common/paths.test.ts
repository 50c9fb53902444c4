import { describe, expect, it } from 'vitest';
import {
  deleteKeysAtOrUnder,
  folderKey,
  isDescendantKey,
  isKeyAtOrUnder,
  normalizePath,
  rootFinder,
} from './paths';

describe('normalizePath', () => {
  it.each([
    ['C:\\Photos\\\\Trip', 'c:/photos/trip'],
    ['c:/PHOTOS/trip', 'c:/photos/trip'],
    ['C:\\Photos\\', 'c:/photos/'],
    ['\\\\NAS\\Share', '/nas/share'],
    ['/a/\\/b\\/c//', '/a/b/c/'],
    ['/Volumes/Ärchiv', '/volumes/ärchiv'],
    ['./a/../B', './a/../b'],
    ['', ''],
  ])('gives %j the key %j', (path, key) => {
    expect(normalizePath(path)).toBe(key);
    expect(normalizePath(key)).toBe(key);
  });
});

it.each([
  ['D:\\Photos\\', 'd:/photos'],
  ['d:/PHOTOS', 'd:/photos'],
  ['\\\\NAS\\Share\\', '/nas/share'],
  ['Z:', 'z:/'],
  ['Z:\\', 'z:/'],
  ['/', '/'],
  ['//', '/'],
  ['', ''],
])('the folder key of %j is %j', (path, key) => {
  expect(folderKey(path)).toBe(key);
});

it('the innermost root decides, and of two spellings the first', () => {
  const find = rootFinder(['D:\\Photos', 'D:\\Photos\\2024', 'd:/photos/2024/']);
  expect(find('d:/photos/2024/x')).toBe('D:\\Photos\\2024');
  expect(find('D:\\PhotosOld\\x')).toBeUndefined();
});

describe('subtrees of keys', () => {
  it.each([
    ['c:/nature/x', 'c:/nature', true],
    ['c:/natureextra', 'c:/nature', false],
    ['c:/nature', 'c:/nature', false],
    ['d:/photos', 'd:/', true],
    ['d:/', 'd:/', false],
    ['/home', '/', true],
  ])('%s below %s: %s', (child, ancestor, below) => {
    expect(isDescendantKey(child, ancestor)).toBe(below);
    expect(isKeyAtOrUnder(child, ancestor)).toBe(below || child === ancestor);
  });

  it('removes a folder with what is below it and leaves its namesakes', () => {
    const store = new Map(['c:/a', 'c:/a/b', 'c:/ab', 'c:/b'].map((key) => [key, 1]));
    expect(deleteKeysAtOrUnder(store, 'c:/a')).toBe(2);
    expect([...store.keys()]).toEqual(['c:/ab', 'c:/b']);
    expect(deleteKeysAtOrUnder(new Set<string>(), 'c:/a')).toBe(0);
  });
});
