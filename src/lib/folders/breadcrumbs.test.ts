import { expect, test } from 'vitest';
import { folderBreadcrumbs } from './breadcrumbs';

test.each([
  ['d:/photos/Sea', ['Shoots D:\\Photos', 'Sea D:\\Photos\\Sea']],
  ['/work', ['work /work']],
  ['/elsewhere', []],
])('the way to %s', (folder, expected) => {
  const workspaces = [{ path: 'D:\\Photos', name: 'Shoots' }, { path: '/work' }];
  const steps = folderBreadcrumbs(folder, workspaces).map(({ label, path }) => `${label} ${path}`);
  expect(steps).toEqual(expected);
});
