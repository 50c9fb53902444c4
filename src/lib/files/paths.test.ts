/*
 * Pins down how paths are compared and how they are written. Comparisons disregard letter case,
 * the kind of separator and doubled separators, while results keep the spelling of the stored path
 * or of the folder it is put under. Most cases are tables of Windows and POSIX paths, with the
 * tops of drives as the edge.
 */
import { expect, test } from 'vitest';
import {
  dedupePaths,
  folderPathPrefixes,
  isPathWithin,
  isSameInsideOrParent,
  parentFolderOf,
  pathInRootStyle,
  rebasePath,
  rebasePaths,
  withoutNormalizedPaths,
} from './paths';

test('removes paths whatever their spelling and keeps the others as they were stored', () => {
  const left = withoutNormalizedPaths(new Set(['C:\\Photos\\A', 'C:\\Photos\\B']), ['c:/photos//a']);
  expect([...left]).toEqual(['C:\\Photos\\B']);
});

// A shared beginning is not enough: "Photos 2" starts with "Photos" but is a sibling. A null
// folder contains nothing.
test.each([
  ['D:\\Photos', 'd:/photos', true],
  ['D:\\Photos\\a.jpg', 'D:/Photos', true],
  ['D:\\Photos 2\\a.jpg', 'D:\\Photos', false],
  ['E:\\a.jpg', 'E:\\', true],
  ['/a', '/', true],
  ['/Volumes/NAS2/a', '/Volumes/NAS', false],
  ['D:\\Photos', null, false],
])('%s at or under %s: %s', (path, folder, expected) => {
  expect(isPathWithin(path, folder)).toBe(expected);
});

// A name without a separator is its own parent, which is what ends the recursion in
// `folderPathPrefixes`. For "E:\a.jpg" the cut leaves "E:", and the separator is put back.
test.each([
  ['C:\\Photos\\Beach\\', 'C:\\Photos'],
  ['/home/ann//a.jpg', '/home/ann'],
  ['a.jpg', 'a.jpg'],
  ['E:\\a.jpg', 'E:\\'],
  ['/a.jpg', '/'],
])('the parent of %s is %s', (path, parent) => {
  expect(parentFolderOf(path)).toBe(parent);
});

// The direct parent is refused because the folder already lies there. The grandparent is allowed:
// "C:\A\B" may go to "C:\".
test.each([
  ['C:\\A\\B', 'c:/a/b/', true],
  ['C:\\A\\B', 'C:\\A\\B\\C', true],
  ['C:\\A\\B', 'C:\\A', true],
  ['C:\\A', 'C:\\', true],
  ['C:\\A\\B', 'C:\\A\\BC', false],
  ['C:\\A\\B', 'C:\\', false],
])('%s cannot be moved to %s: %s', (folder, destination, expected) => {
  expect(isSameInsideOrParent(folder, destination)).toBe(expected);
});

test.each([
  ['d:/photos/2024/x', 'D:\\Photos\\2024', 'D:\\Photos\\2024\\x'],
  ['D:/Photos', 'D:\\Photos\\', 'D:\\Photos\\'],
  ['e:/a', 'E:\\', 'E:\\a'],
  ['D:\\PhotosOld', 'D:\\Photos', 'D:\\PhotosOld'],
])('%s under %s is spelled %s', (path, root, expected) => {
  expect(pathInRootStyle(path, root)).toBe(expected);
});

// The old folder has three segments, so of "D:\Photos\Trip\day1" only "day1" is left to be joined
// to the new one.
test.each([
  ['D:\\Photos\\Trip\\day1', 'E:\\Archive\\Trip\\day1'],
  ['d:/photos/trip', 'E:\\Archive\\Trip'],
  ['D:\\Photos\\Trips', null],
  [null, null],
])('after its folder has moved, %s is %s', (path, expected) => {
  expect(rebasePath(path, 'd:/photos/trip', 'E:\\Archive\\Trip')).toBe(expected);
});

test('a list in which nothing has moved stays the same list', () => {
  const paths = ['/a/x', '/b'];
  // `toBe` checks identity, since an equal copy would make views render again.
  expect(rebasePaths(paths, '/c', '/d')).toBe(paths);
  expect(rebasePaths(paths, '/a', '/d')).toEqual(['/d/x', '/b']);
});

test.each([
  ['D:\\a\\b', ['D:\\', 'D:\\a', 'D:\\a\\b']],
  ['/a//b', ['/', '/a', '/a//b']],
])('to show %s, the tree opens %j', (path, expected) => {
  expect(folderPathPrefixes(path)).toEqual(expected);
});

test('keeps the first spelling of each folder', () => {
  expect(dedupePaths(['C:\\A', 'C:\\B', 'c:/a/'])).toEqual(['C:\\A', 'C:\\B']);
});
