import { expect, it } from 'vitest';
import { closeBranch, shareHeight, toggleFolder, toggleGroup } from './expansion';

const open = (...paths: string[]) => new Set(paths);

it.each([
  [
    'closes everything below',
    toggleFolder(open('D:\\P', 'D:\\P\\A', 'D:\\P\\A\\x', 'D:\\P\\A2'), 'D:\\P\\A', true),
    ['D:\\P', 'D:\\P\\A2'],
  ],
  [
    'opens beside others',
    toggleFolder(open('/p', '/p/may', '/p/may/1'), '/p/june', false),
    ['/p', '/p/may', '/p/may/1', '/p/june'],
  ],
  [
    'in solo mode closes its siblings and nothing above or elsewhere',
    toggleFolder(open('/p', '/p/2024', '/p/2024/may', '/p/2024/may/1', '/q'), '/p/2024/june', true),
    ['/p', '/p/2024', '/q', '/p/2024/june'],
  ],
  [
    'leaves a folder open whose name only begins the same',
    closeBranch(open('/Photos', '/Photos/a', '/Photos2'), '/Photos'),
    ['/Photos2'],
  ],
])('%s', (_case, result, expected) => {
  expect([...result]).toEqual(expected);
});

it('has one group open in solo mode', () => {
  expect([...toggleGroup(new Set(['default', 'ai']), 'editorial', true)]).toEqual(['editorial']);
  expect([...toggleGroup(new Set(['default', 'ai']), 'ai', true)]).toEqual([]);
  expect([...toggleGroup(new Set(['default', 'ai']), 'ai', false)]).toEqual(['default']);
});

it('shares the height by what the groups hold, and gives each a line for every workspace when it is low', () => {
  const groups = [
    { id: 'default', roots: 1, folders: 1 },
    { id: 'editorial', roots: 2, folders: 3 },
  ] as const;
  expect(shareHeight(648, groups, true)).toEqual({ default: 32 + 100, editorial: 64 + 300 });
  expect(shareHeight(60, groups, false)).toEqual({ default: 32, editorial: 64 });
});
