import { useQueryClient } from '@tanstack/react-query';
import { type RefObject, useEffect, useRef } from 'react';
import type { ContentTypeGroup } from '../../../../common/library/records';
import { folderKey } from '../../../../common/paths';
import { rebasePath } from '../../../lib/files/paths';
import { FOLDER_TYPE_GROUPS, getWorkspaceGroup } from '../../../lib/folders/folder-types';
import { useLatest } from '../../../lib/view/use-latest';
import type { TreeGroup } from '../folders/workspace-groups';
import { closeBranch, shareHeight, toggleFolder, toggleGroup } from './expansion';
import { loadFoldersBelow } from './rows/subfolder-lists';
import { isFolderRow, type TreeRow } from './rows/tree-rows';
import type { TreeModel } from './tree-model';

type Groups = ReadonlySet<ContentTypeGroup>;
export type GroupHeights = Readonly<Partial<Record<ContentTypeGroup, number>>>;

/** Which branches stand open. The screen keeps it, since other parts of it open folders too. */
export interface TreeOpeningState {
  expandedPaths: ReadonlySet<string>;
  onExpandedPathsChange: (paths: Set<string>) => void;
  expandedGroups: Groups;
  onExpandedGroupsChange: (groups: Set<ContentTypeGroup>) => void;
  onGroupHeightsChange: (heights: GroupHeights) => void;
}

export function useTreeOpening(
  state: TreeOpeningState,
  model: TreeModel,
  scroller: RefObject<HTMLElement | null>,
) {
  const { expandedGroups, onExpandedGroupsChange } = state;
  const { soloMode, showGroupHeaders, perGroupScroll } = model.settings;
  const queryClient = useQueryClient();

  // Several changes can come from one click, or long after it.
  const open = useLatest(state.expandedPaths);
  const change = (next: Set<string>) => {
    open.current = next;
    state.onExpandedPathsChange(next);
  };

  const openFolders = (paths: Iterable<string>) => change(new Set([...open.current, ...paths]));
  const toggle = (path: string) => change(toggleFolder(open.current, path, soloMode));

  return {
    toggle,
    openFolder: (path: string) => openFolders([path]),
    closeBranch: (path: string) => change(closeBranch(open.current, path)),

    /** A workspace that was just chosen. In solo mode it is all that stays open. False: that was so already. */
    openRoot: (path: string): boolean => {
      if (open.current.has(path) && (!soloMode || open.current.size === 1)) return false;
      change(new Set(soloMode ? [path] : [...open.current, path]));
      return true;
    },

    /** Several levels at once; only the folder itself when the server cannot tell what is below. */
    openAllBelow: async (path: string) =>
      openFolders(await loadFoldersBelow(queryClient, path).catch(() => [path])),

    followRename: (path: string, newPath: string) =>
      change(new Set(Array.from(open.current, (other) => rebasePath(other, path, newPath) ?? other))),

    toggleGroup: (group: ContentTypeGroup) =>
      onExpandedGroupsChange(toggleGroup(expandedGroups, group, soloMode)),

    openGroup: (group: ContentTypeGroup) => {
      if (!expandedGroups.has(group)) onExpandedGroupsChange(toggleGroup(expandedGroups, group, soloMode));
    },

    toggleRootsOf: ({ id, roots }: TreeGroup) => {
      const paths = roots.map(({ path }) => path);
      if (expandedGroups.has(id) && paths.some((path) => open.current.has(path))) {
        change(paths.reduce(closeBranch, new Set(open.current)));
        return;
      }
      if (!expandedGroups.has(id)) onExpandedGroupsChange(new Set([...expandedGroups, id]));
      openFolders(paths);
    },

    toggleAll: () => {
      if (expandedGroups.size > 0) {
        onExpandedGroupsChange(new Set());
        change(new Set());
        return;
      }
      onExpandedGroupsChange(new Set(FOLDER_TYPE_GROUPS));
      openFolders(model.groups.flatMap(({ roots }) => roots.map(({ path }) => path)));
      if (!perGroupScroll || model.sections.length === 0) return;
      const sizes = model.sections.map(({ group: { id, roots } }) => ({
        id,
        roots: roots.length,
        folders: roots.reduce((sum, { path }) => sum + 1 + (model.subfolders.get(path)?.length ?? 0), 0),
      }));
      state.onGroupHeightsChange(shareHeight(scroller.current?.clientHeight ?? 0, sizes, showGroupHeaders));
    },
  };
}

export type TreeOpening = ReturnType<typeof useTreeOpening>;

/** A folder that was opened elsewhere lies in a group or workspace that may be closed. */
export function useOpenSelected(
  selectedPath: string | null,
  state: TreeOpeningState,
  model: TreeModel,
): void {
  const handled = useRef<string | null>(null);
  useEffect(() => {
    if (!selectedPath || selectedPath === handled.current) return;
    const root = model.rootOf(selectedPath);
    // Neither the workspaces nor their groups need be known yet.
    if (!root || (!model.flags[root.path] && model.flagsLoading)) return;
    handled.current = selectedPath;
    // Workspaces can lie in one another. Whoever clicked a row must not lose it to the other one's group.
    if (model.rows.some((row) => isRowOf(row, selectedPath))) return;

    if (!state.expandedPaths.has(root.path)) {
      state.onExpandedPathsChange(new Set([...state.expandedPaths, root.path]));
    }
    const group = getWorkspaceGroup(model.flags[root.path]);
    if (model.settings.showGroupHeaders && !state.expandedGroups.has(group)) {
      const others = model.settings.soloMode ? [] : state.expandedGroups;
      state.onExpandedGroupsChange(new Set([...others, group]));
    }
  });
}

function isRowOf(row: TreeRow, path: string): boolean {
  return isFolderRow(row) && folderKey(row.path) === folderKey(path);
}
