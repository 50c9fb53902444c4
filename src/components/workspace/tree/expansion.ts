import type { ContentTypeGroup } from '../../../../common/library/records';
import { isPathWithin, parentFolderOf } from '../../../lib/files/paths';
import type { OpenFolders } from './rows/tree-rows';

/* Which folders and groups of the tree stand open after something was opened or closed. */

export function toggleFolder(open: OpenFolders, path: string, soloMode: boolean): Set<string> {
  if (open.has(path)) return closeBranch(open, path);
  const kept = soloMode ? closeSiblings(open, path) : open;
  return new Set([...kept, path]);
}

/** The folder and everything below it. */
export function closeBranch(open: OpenFolders, path: string): Set<string> {
  return new Set([...open].filter((other) => !isPathWithin(other, path)));
}

function closeSiblings(open: OpenFolders, path: string): Set<string> {
  const parent = parentFolderOf(path);
  const isBeside = (other: string) => isPathWithin(other, parent) && !isPathWithin(path, other);
  return new Set([...open].filter((other) => !isBeside(other)));
}

export function toggleGroup(
  open: ReadonlySet<ContentTypeGroup>,
  group: ContentTypeGroup,
  soloMode: boolean,
): Set<ContentTypeGroup> {
  if (soloMode) return new Set(open.has(group) ? [] : [group]);
  const next = new Set(open);
  if (!next.delete(group)) next.add(group);
  return next;
}

interface GroupSize {
  id: ContentTypeGroup;
  roots: number;
  /** Roots and the folders directly in them. */
  folders: number;
}

/** Between two groups, for changing their heights. */
export const GRIP_HEIGHT = 6;

/** What sharing the height reckons with, in px. */
const ALLOWANCE = { header: 56, group: 16, tree: 8, root: 32 };

/** Shares the height of the tree among its groups: a line for each root, and the rest by what they hold. */
export function shareHeight(
  height: number,
  groups: readonly GroupSize[],
  showHeaders: boolean,
): Partial<Record<ContentTypeGroup, number>> {
  const fixed = groups.length * ((showHeaders ? ALLOWANCE.header : 0) + ALLOWANCE.group) + ALLOWANCE.tree;
  const baseOf = ({ roots }: GroupSize) => Math.max(1, roots) * ALLOWANCE.root;
  const weightOf = ({ folders }: GroupSize) => Math.max(1, folders);
  const spare = Math.max(0, height - fixed - sumOf(groups, baseOf));
  const weights = sumOf(groups, weightOf);
  return Object.fromEntries(
    groups.map((group) => [group.id, baseOf(group) + Math.floor((weightOf(group) / weights) * spare)]),
  );
}

function sumOf<Item>(items: readonly Item[], sizeOf: (item: Item) => number): number {
  return items.reduce((sum, item) => sum + sizeOf(item), 0);
}
