import { expect, test } from 'vitest';
import { rangeSelectFolderGroups } from './range-selection';

const GROUPS = ['a', 'b', 'c', 'd', 'e'].map((folder) => ({ folder }));
const IGNORED = new Set(['c']);

test.each([
  ['e', 'b', ['b', 'd', 'e']],
  ['b', 'e', ['b', 'd', 'e']],
  ['b', 'c', ['b']],
  ['c', 'e', ['e']],
  ['gone', 'b', ['b']],
  ['gone', 'c', []],
  ['b', 'gone', ['b']],
])('from %s to %s', (anchor, target, folders) => {
  expect([...rangeSelectFolderGroups(anchor, target, GROUPS, IGNORED)]).toEqual(folders);
});
