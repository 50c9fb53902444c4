import { expect, test } from 'vitest';
import {
  addToSearchScope,
  disambiguateLeafNames,
  hasActiveSearchFilters,
  resolveScopeFolders,
} from './search-scope';

test.each([
  [['D:\\Photos'], 'd:/photos/', { status: 'duplicate', scope: ['D:\\Photos'], existingLeaf: 'Photos' }],
  [['D:\\Photos'], 'D:\\Photos\\Sea', { status: 'covered', scope: ['D:\\Photos'], coveringLeaf: 'Photos' }],
  [
    ['D:\\Photos\\Sea', 'D:\\Photos 2'],
    'D:\\Photos',
    { status: 'added', scope: ['D:\\Photos 2', 'D:\\Photos'], addedLeaf: 'Photos' },
  ],
])('adding to %s the folder %s', (scope, folder, change) => {
  expect(addToSearchScope(scope, folder)).toEqual(change);
});

test('folders of the same name show their parents', () => {
  expect(disambiguateLeafNames(['D:\\2024\\Beach', '/photos/2025/beach', '/photos/City'])).toEqual([
    'Beach\\2024\\..',
    'beach/2025/..',
    'City',
  ]);
});

test('a scope goes before a content type, which may have no folders', () => {
  const foldersOfType = (type: string) => (type === 'editorial' ? ['/news'] : []);
  expect(resolveScopeFolders(['/a'], 'type:editorial', foldersOfType)).toEqual(['/a']);
  expect(resolveScopeFolders([], 'type:editorial', foldersOfType)).toEqual(['/news']);
  expect(resolveScopeFolders([], 'type:ai', foldersOfType)).toEqual([]);
  expect(resolveScopeFolders([], '/a', foldersOfType)).toBeUndefined();
});

test('empty filters are not active', () => {
  expect(hasActiveSearchFilters({ folder: '', agency: null, folderScope: [] })).toBe(false);
  expect(hasActiveSearchFilters({ folder: '', folderScope: ['/a'] })).toBe(true);
});
