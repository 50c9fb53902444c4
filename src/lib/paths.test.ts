import { describe, expect, test } from 'vitest';
import {
  folderProcessingMarkers,
  isAtOrUnderFolder,
  isFolderSubmitting,
  isPathIncluded,
  parentFolderOf,
  toPathKey,
  withoutNormalizedPaths,
} from './paths';

test('removes paths whatever their spelling and keeps the others as they were stored', () => {
  const left = withoutNormalizedPaths(new Set(['C:\\Photos\\A', 'C:\\Photos\\B']), ['c:/photos//a']);
  expect([...left]).toEqual(['C:\\Photos\\B']);
});

test('a trimmed key keeps runs of separators', () => {
  expect(toPathKey('C:\\\\Photos\\')).toBe('c://photos');
});

test.each([
  ['no rules', 'D:\\Photos\\a.jpg', [], false],
  ['inside an included folder', 'D:\\Photos\\a.jpg', ['d:/photos/'], true],
  ['a sibling with a longer name', 'D:\\Photos 2\\a.jpg', ['D:\\Photos'], false],
  ['in an excluded subfolder', 'D:\\Photos\\Raw\\a.jpg', ['D:\\Photos', '!D:\\Photos\\Raw'], false],
  [
    'the deepest rule, whatever the order',
    'D:\\Photos\\Raw\\a.jpg',
    ['D:\\Photos\\Raw', '!D:\\Photos'],
    true,
  ],
  ['the first of two rules for one folder', 'D:\\Photos\\a.jpg', ['!D:\\Photos', 'D:\\Photos'], false],
])('include rules: %s', (_case, path, rules, included) => {
  expect(isPathIncluded(path, rules)).toBe(included);
});

test.each([
  ['D:\\Photos', 'd:/photos', true],
  ['D:\\Photos\\a.jpg', 'D:/Photos', true],
  ['D:\\Photos 2\\a.jpg', 'D:\\Photos', false],
  ['E:\\a.jpg', 'E:\\', true],
  ['D:\\Photos', null, false],
])('%s at or under %s: %s', (path, folder, expected) => {
  expect(isAtOrUnderFolder(path, folder)).toBe(expected);
});

describe('processing markers', () => {
  const markers = new Set(['d:/photos/beach/.submission', 'd:/other/a.jpg']);

  test('tell submission work from AI work below a folder', () => {
    expect(folderProcessingMarkers('D:\\Photos', markers)).toEqual({ ai: false, submission: true });
    expect(folderProcessingMarkers('D:\\Other', markers)).toEqual({ ai: true, submission: false });
    expect(folderProcessingMarkers('D:\\Pho', markers)).toEqual({ ai: false, submission: false });
  });

  test('a closed folder carries the mark of a folder in it, an open one only its own', () => {
    expect(isFolderSubmitting('D:\\Photos', markers, new Set())).toBe(true);
    expect(isFolderSubmitting('D:\\Photos', markers, new Set(['D:\\Photos']))).toBe(false);
    expect(isFolderSubmitting('D:\\Photos\\Beach', markers, new Set(['D:\\Photos\\Beach']))).toBe(true);
  });
});

test.each([
  ['C:\\Photos\\Beach\\', 'C:\\Photos'],
  ['/home/ann//a.jpg', '/home/ann'],
  ['a.jpg', 'a.jpg'],
  ['E:\\a.jpg', 'E:\\'],
  ['/a.jpg', '/'],
])('the parent of %s is %s', (path, parent) => {
  expect(parentFolderOf(path)).toBe(parent);
});
