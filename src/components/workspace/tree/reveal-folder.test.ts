import { expect, it } from 'vitest';
import type { FolderFlags } from '../../../../common/library/records';
import { planRevealFolder, type RevealSurroundings } from './reveal-folder';

const EDITORIAL: FolderFlags = {
  commercial: false,
  editorial: true,
  aiGenerated: false,
  illustration: false,
};

const surroundings: RevealSurroundings = {
  workspacePaths: ['D:\\Photos', 'D:\\Photos\\2024', 'D:\\Photos2'],
  flags: { 'D:\\Photos\\2024': EDITORIAL },
  flagsLoading: true,
  activeTab: 'default',
  hiddenGroups: new Set(['editorial', 'ai']),
  expandedGroups: new Set(['default']),
  showGroupHeaders: true,
  soloMode: false,
};

it('opens the way to a folder in the innermost workspace', () => {
  const plan = planRevealFolder('d:/photos/2024/trip', surroundings);
  expect(plan).toEqual({
    root: 'D:\\Photos\\2024',
    group: 'editorial',
    activeTab: 'editorial',
    hiddenGroups: new Set(['ai']),
    expandedGroups: new Set(['default', 'editorial']),
  });
  const solo = planRevealFolder('d:/photos/2024/trip', { ...surroundings, soloMode: true });
  expect(solo.expandedGroups).toEqual(new Set(['editorial']));
});

it('shows all groups while nobody knows in which the workspace belongs', () => {
  const { hiddenGroups, expandedGroups } = surroundings;
  const plan = planRevealFolder('D:\\Photos2\\x', surroundings);
  expect(plan).toEqual({
    root: 'D:\\Photos2',
    group: 'unknown',
    activeTab: 'all',
    hiddenGroups,
    expandedGroups,
  });
});

it('leaves the tree as it is for a folder outside the library, and for one in view', () => {
  const outside = planRevealFolder('E:\\x', surroundings);
  expect(outside.root).toBeNull();
  const inView = planRevealFolder('D:\\Photos\\a', { ...surroundings, flagsLoading: false });
  for (const plan of [outside, inView]) {
    expect(plan.activeTab).toBe('default');
    expect(plan.hiddenGroups).toBe(surroundings.hiddenGroups);
    expect(plan.expandedGroups).toBe(surroundings.expandedGroups);
  }
});
