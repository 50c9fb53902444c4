import { beforeEach, expect, test } from 'vitest';
import {
  readSearchAutoRefresh,
  readSearchGroupByFolder,
  readSearchRenderPageSize,
  searchPathsTouched,
  writeSearchGroupByFolder,
} from './search-options';

beforeEach(() => localStorage.clear());

test.each([
  [null, 1000],
  ['0', 0],
  ['250', 1000],
  ['3000px', 3000],
])('a stored page size of %s reads as %i', (stored, size) => {
  if (stored !== null) localStorage.setItem('cvo:advancedSearch:renderPageSize', stored);
  expect(readSearchRenderPageSize()).toBe(size);
});

test('a switch has its own default until it is set', () => {
  expect([readSearchGroupByFolder(), readSearchAutoRefresh()]).toEqual([true, false]);
  writeSearchGroupByFolder(false);
  expect(readSearchGroupByFolder()).toBe(false);
});

test('finds the results that an upload names, in their exact spelling', () => {
  const paths = ['C:\\a\\IMG_1.JPG', '/b/img_1.jpg', '/b/2.jpg'];
  expect(searchPathsTouched(paths, ['img_1.jpg'])).toEqual(['/b/img_1.jpg']);
});
