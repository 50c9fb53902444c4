import { useCallback, useEffect, useRef } from 'react';
import type { ContentTypeGroup } from '../../../../common/library/records';
import { rootFinder } from '../../../../common/paths';
import { folderPathPrefixes, pathInRootStyle } from '../../../lib/files/paths';
import type { FolderFlagsMap } from '../../../lib/folders/folder-flags';
import { getWorkspaceGroup } from '../../../lib/folders/folder-types';
import { useLatest } from '../../../lib/view/use-latest';

export interface RevealSurroundings {
  workspacePaths: readonly string[];
  flags: FolderFlagsMap;
  flagsLoading: boolean;
  activeTab: 'all' | ContentTypeGroup;
  hiddenGroups: ReadonlySet<ContentTypeGroup>;
  expandedGroups: ReadonlySet<ContentTypeGroup>;
  showGroupHeaders: boolean;
  soloMode: boolean;
}

interface RevealPlan extends Pick<RevealSurroundings, 'activeTab' | 'hiddenGroups' | 'expandedGroups'> {
  /** The workspace that holds the folder. */
  root: string | null;
  group: ContentTypeGroup | 'unknown' | null;
}

/** What of the tree must change for the folder to be seen. What may stay is the same object as before. */
export function planRevealFolder(path: string, surroundings: RevealSurroundings): RevealPlan {
  const { workspacePaths, flags, activeTab, hiddenGroups, expandedGroups } = surroundings;
  const root = rootFinder(workspacePaths)(path) ?? null;
  if (root === null) return { root, group: null, activeTab, hiddenGroups, expandedGroups };
  if (!flags[root] && surroundings.flagsLoading) {
    return { root, group: 'unknown', activeTab: 'all', hiddenGroups, expandedGroups };
  }
  const group = getWorkspaceGroup(flags[root]);
  const isClosed = surroundings.showGroupHeaders && !expandedGroups.has(group);
  return {
    root,
    group,
    activeTab: activeTab === 'all' ? 'all' : group,
    hiddenGroups: hiddenGroups.has(group)
      ? new Set([...hiddenGroups].filter((hidden) => hidden !== group))
      : hiddenGroups,
    expandedGroups: isClosed
      ? new Set([...(surroundings.soloMode ? [] : expandedGroups), group])
      : expandedGroups,
  };
}

interface RevealFolderOptions extends RevealSurroundings {
  onActiveTabChange: (tab: 'all' | ContentTypeGroup) => void;
  onHiddenGroupsChange: (groups: Set<ContentTypeGroup>) => void;
  onExpandedGroupsChange: (groups: Set<ContentTypeGroup>) => void;
  setExpandedPaths: (update: (previous: ReadonlySet<string>) => Set<string>) => void;
  showTree: () => void;
}

/** Shows a folder in the tree, however it was opened: unfolds what is above it, scrolls there, lights it up. */
export function useRevealFolder(options: RevealFolderOptions): (path: string) => void {
  const latest = useLatest(options);
  const stopWaiting = useRef(() => {});
  useEffect(() => () => stopWaiting.current(), []);

  return useCallback((path) => {
    const now = latest.current;
    const plan = planRevealFolder(path, now);
    if (plan.activeTab !== now.activeTab) now.onActiveTabChange(plan.activeTab);
    if (plan.hiddenGroups !== now.hiddenGroups) now.onHiddenGroupsChange(new Set(plan.hiddenGroups));
    if (plan.expandedGroups !== now.expandedGroups) now.onExpandedGroupsChange(new Set(plan.expandedGroups));
    now.showTree();

    const shownPath = plan.root === null ? path : pathInRootStyle(path, plan.root);
    now.setExpandedPaths((previous) => new Set([...previous, ...folderPathPrefixes(shownPath)]));
    stopWaiting.current();
    stopWaiting.current = afterTwoFrames(() => {
      stopWaiting.current = flashFolderRowWhenShown(shownPath);
    });
  }, []);
}

/** By then the page shows what has just been changed. Returns the way out. */
function afterTwoFrames(run: () => void): () => void {
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(run);
  });
  return () => cancelAnimationFrame(frame);
}

// Rows carry their path in `data-folder-path`.

const FLASH_CLASS = 'search-highlight-flash';
const FLASH_MS = 1500;
const PATIENCE_MS = 5000;

/** Scrolls to the row and lights it up for a moment; false while the tree does not show it. */
function flashFolderRow(path: string): boolean {
  const rows = document.querySelectorAll<HTMLElement>('[data-folder-path]');
  const row = [...rows].find(({ dataset }) => dataset.folderPath === path);
  if (!row) return false;
  row.scrollIntoView({ behavior: 'smooth', block: 'center' });
  row.classList.add(FLASH_CLASS);
  setTimeout(() => row.classList.remove(FLASH_CLASS), FLASH_MS);
  return true;
}

/** The same for a row whose branches are still opening. Returns the way out. */
function flashFolderRowWhenShown(path: string): () => void {
  if (flashFolderRow(path)) return () => {};
  const observer = new MutationObserver(() => {
    if (flashFolderRow(path)) stop();
  });
  const timer = setTimeout(() => observer.disconnect(), PATIENCE_MS);
  const stop = () => {
    clearTimeout(timer);
    observer.disconnect();
  };
  observer.observe(document.body, { childList: true, subtree: true });
  return stop;
}
