import { expect, it } from 'vitest';
import type { FolderRow, GroupRow, TreeRow } from '../rows/tree-rows';
import { landingOn, moveWorkspace } from './drag-folder';

const folder = (path: string) => ({ kind: 'subfolder', path, root: 7, group: 'ai' }) as FolderRow;
const header = { kind: 'group', group: 'ai' } as GroupRow;
const FOLDER = 'application/x-folder-move';
const FILES = 'application/x-media-files';
const WORKSPACE = 'application/x-workspace-reorder';

it.each<[string, string, TreeRow, { from?: string; open?: string; group?: 'ai' | 'default' }, unknown]>([
  ['a folder lands in another', FOLDER, folder('/p/b'), { from: '/p/a' }, { kind: 'folder', path: '/p/b' }],
  ['but not in itself', FOLDER, folder('C:\\P\\A'), { from: 'c:/p/a' }, null],
  ['nor below itself', FOLDER, folder('/p/a/x'), { from: '/p/a' }, null],
  ['nor where it is already', FOLDER, folder('/p'), { from: '/p/a' }, null],
  ['nor on a group', FOLDER, header, { from: '/p/a' }, null],
  ['files land in a folder', FILES, folder('/p/a'), { open: '/p' }, { kind: 'folder', path: '/p/a' }],
  ['but not in the open one', FILES, folder('/p/a'), { open: '/p/a' }, null],
  ['a workspace lands on a group', WORKSPACE, header, { group: 'default' }, { kind: 'group', group: 'ai' }],
  ['but not on its own', WORKSPACE, header, { group: 'ai' }, null],
  [
    'or beside the workspace of any row',
    WORKSPACE,
    folder('/p/a'),
    {},
    { kind: 'place', root: 7, after: true },
  ],
  ['foreign things do not land', 'Files', folder('/p/a'), {}, null],
])('%s', (_case, type, row, { from = null, open = null, group }, expected) => {
  const surroundings = {
    types: [type],
    draggedFolder: from,
    openFolder: open,
    draggedWorkspace: group ? { id: 1, group } : null,
  };
  expect(landingOn(row, true, surroundings)).toEqual(expected);
});

it.each([
  [3, 1, false, [3, 1, 2]],
  [1, 3, true, [2, 3, 1]],
  [1, 3, false, [2, 1, 3]],
  [1, 2, false, null],
  [2, 1, true, null],
  [1, 1, true, null],
  [9, 1, true, null],
])('workspace %i dropped beside %i (after: %s) gives the order %j', (moved, beside, after, order) => {
  expect(moveWorkspace([1, 2, 3], moved, beside, after)).toEqual(order);
});
