import { describe, expect, it } from 'vitest';
import { deleteKeysAtOrUnder, isDescendantKey, isKeyAtOrUnder, normalizePath } from './paths';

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
