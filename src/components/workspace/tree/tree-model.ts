/*
 * Gathers settings, folder flags and loaded subfolder lists into the rows that the tree draws.
 * Workspaces are grouped, groups are filtered into sections, and the sections are joined into one
 * flat list. There is a loop in it: the lists of rows report which folders are in view, that
 * widens the request for flags, and new flags build the rows anew.
 */
import { useCallback, useMemo, useState } from 'react';
import type { ContentTypeGroup, WorkspaceListEntry } from '../../../../common/library/records';
import { rootFinder } from '../../../../common/paths';
import { useContentTypeColors } from '../../../lib/folders/content-type-colors';
import { orderedContentTypeGroups } from '../../../lib/folders/folder-types';
import { settingOrDefault, useSettings } from '../../../lib/settings/settings';
import { useFolderFlags } from '../folders/folder-flags';
import { groupWorkspaces } from '../folders/workspace-groups';
import { useOpenFoldersLoaded, useSubfolderLists } from './rows/subfolder-lists';
import { rowsOfGroup } from './rows/tree-rows';

interface TreeModelOptions {
  workspaces: readonly WorkspaceListEntry[];
  expandedPaths: ReadonlySet<string>;
  expandedGroups: ReadonlySet<ContentTypeGroup>;
  hiddenGroups: ReadonlySet<ContentTypeGroup>;
  activeTab: 'all' | ContentTypeGroup;
}

/** All that the tree shows, before anything is drawn. */
export function useTreeModel(options: TreeModelOptions) {
  const { workspaces, expandedPaths, expandedGroups, hiddenGroups, activeTab } = options;
  const { settings: stored, updateSetting } = useSettings();
  const colors = useContentTypeColors(stored);
  // Stored values are strings. The first two are on unless they say 'false', the last is off
  // unless it says 'true', so a missing value falls back to that default.
  const settings = {
    soloMode: stored.soloMode !== 'false',
    showGroupHeaders: stored.showGroupHeaders !== 'false',
    perGroupScroll: stored.perGroupScroll === 'true',
  };
  // Taken out as a plain boolean, since the settings object is new at each render and would defeat
  // the memo of the sections.
  const { showGroupHeaders } = settings;

  const { inView, onFoldersInView } = useFoldersInView();
  // Workspaces are asked for whether in view or not. The rest are parents of visible subfolder
  // rows, so a workspace can be named twice.
  const flagged = useMemo(() => [...workspaces.map(({ path }) => path), ...inView], [workspaces, inView]);
  const { data: flags, isLoading: flagsLoading } = useFolderFlags(flagged);

  const typeOrder = settingOrDefault(stored, 'contentTypeOrder');
  const groups = useMemo(
    () => groupWorkspaces(workspaces, orderedContentTypeGroups(typeOrder), flags),
    [workspaces, typeOrder, flags],
  );

  const subfolders = useSubfolderLists();
  // Turns true even if some lists failed to load, and does not go back to false.
  const isComplete = useOpenFoldersLoaded(workspaces, expandedPaths);
  const sections = useMemo(() => {
    const state = {
      showHeaders: showGroupHeaders,
      openGroups: expandedGroups,
      openFolders: expandedPaths,
      subfolders,
      flags,
    };
    // A hidden group stays out even when its own tab is active. A closed one stays in, with just
    // its header row.
    return groups
      .filter(({ id }) => !hiddenGroups.has(id) && (activeTab === 'all' || activeTab === id))
      .map((group) => ({ group, rows: rowsOfGroup(group, state) }));
  }, [groups, showGroupHeaders, expandedGroups, expandedPaths, subfolders, flags, hiddenGroups, activeTab]);
  const rows = useMemo(() => sections.flatMap((section) => section.rows), [sections]);
  const rootOf = useMemo(() => rootFinder(workspaces), [workspaces]);

  return {
    settings,
    updateSetting,
    colors,
    groups,
    /** The groups that are shown, each with its rows. */
    sections,
    rows,
    /** False while branches that stood open at the start are still being loaded. */
    isComplete,
    subfolders,
    flags,
    flagsLoading,
    rootOf,
    onFoldersInView,
  };
}

export type TreeModel = ReturnType<typeof useTreeModel>;

/** Each list of rows reports for itself, under a name of its own. */
function useFoldersInView() {
  const [byList, setByList] = useState<Readonly<Record<string, readonly string[]>>>({});
  // Must keep its identity: the effect in RowScroller depends on it and would restart its timer
  // with each new function.
  const onFoldersInView = useCallback((list: string, folders: readonly string[]) => {
    setByList((previous) => {
      // Handing back the previous object stops the loop: new flags make new rows, whose lists
      // report again, mostly the same folders.
      const isSame = previous[list]?.join('\n') === folders.join('\n');
      return isSame ? previous : { ...previous, [list]: folders };
    });
  }, []);
  const inView = useMemo(() => Object.values(byList).flat(), [byList]);
  return { inView, onFoldersInView };
}
