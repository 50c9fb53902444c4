/*
 * Assembles the folder tree of the workspaces. `useTreeModel` turns props into rows, and the hooks
 * for opening, input, dragging and scrolling work on those rows. The parent owns the selection and
 * the open and hidden sets, so changes leave through callbacks and return as props; the state
 * declared here is just the group whose help is shown. The hooks build on one another: moves feed
 * the folder actions, opening feeds actions and input, and input finds the rows for dragging.
 */
import { type ReactElement, type ReactNode, useCallback, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ContentTypeGroup, WorkspaceListEntry } from '../../../../common/library/records';
import { folderPathPrefixes, isPathWithin, parentFolderOf, pathInRootStyle } from '../../../lib/files/paths';
import type { FolderWatch } from '../../../processing/ai/watch-marks';
import { ContextMenu } from '../../ui/menu';
import { useSetFolderFlag } from '../folders/folder-flags';
import type { TreeGroup } from '../folders/workspace-groups';
import { FolderMenu, type FolderOperations } from './actions/FolderMenu';
import { useFolderActions } from './actions/folder-actions';
import { GroupHelpDialog } from './actions/GroupHelpDialog';
import { type FolderMoveHandle, useFolderMoves } from './folder-moves';
import { useTreeDrag } from './input/drag-folder';
import { useTreeInput } from './input/tree-input';
import { FolderTreeNode, type TreeLook, UnavailableRoot } from './rows/FolderRow';
import { type GroupActions, GroupHeader, GroupMenuItems } from './rows/GroupHeader';
import { TreeSections } from './rows/TreeSections';
import { heightOf, isFolderRow, type TreeRow } from './rows/tree-rows';
import { GroupTabs, TreeToolbar } from './TreeToolbar';
import { useTreeModel } from './tree-model';
import { type GroupHeights, type TreeOpeningState, useOpenSelected, useTreeOpening } from './tree-opening';
import { useTreeScroll } from './tree-scroll';
import './tree.css';

export interface FolderTreeProps extends TreeOpeningState {
  workspaces: readonly WorkspaceListEntry[];
  selectedPath: string | null;
  onSelectFolder: (path: string) => void;
  /** Asks first. */
  onRemoveWorkspace: (path: string) => void;
  onReorderWorkspaces?: (ids: number[]) => void;
  onAddWorkspace: (group: ContentTypeGroup) => void;
  onSelectGroup?: (group: ContentTypeGroup, rootPaths: string[]) => void;
  /** What is being worked on, in the form that `folderProcessingMarkers` reads. */
  processingPaths?: ReadonlySet<string>;
  /** Which folders Auto watches. Without it the rows offer no switch. */
  watch?: FolderWatch;
  folderMove: FolderMoveHandle;
  activeTab: 'all' | ContentTypeGroup;
  onActiveTabChange: (tab: 'all' | ContentTypeGroup) => void;
  hiddenGroups: ReadonlySet<ContentTypeGroup>;
  onHiddenGroupsChange: (groups: Set<ContentTypeGroup>) => void;
  groupHeights: GroupHeights;
  hasClipboard?: boolean;
  onPaste?: (path: string) => void;
  onAddToAdvancedSearch?: (path: string) => void;
}

/**
 * One shared set as the default keeps its identity from render to render; a set created in the
 * parameter list would look like a change each time.
 */
const NOTHING: ReadonlySet<string> = new Set();

export function FolderTree(props: FolderTreeProps): ReactElement {
  const { workspaces, onSelectFolder, hiddenGroups, processingPaths = NOTHING, groupHeights } = props;
  const { t } = useTranslation('workspace');
  const scroller = useRef<HTMLDivElement>(null);
  const tree = useRef<HTMLDivElement>(null);
  const model = useTreeModel(props);
  const { rows, colors, settings, flags } = model;
  const opening = useTreeOpening(props, model, scroller);
  useOpenSelected(props.selectedPath, props, model);
  const [helpFor, setHelpFor] = useState<TreeGroup | null>(null);

  /** Other screens may spell the open folder in another way than the tree. */
  const selectedRoot = props.selectedPath === null ? undefined : model.rootOf(props.selectedPath);
  // Brings the path into the spelling of its root, so that it can be compared with the paths of
  // the rows. A path under no known root is kept as it is, and null stays null.
  const selectedPath =
    props.selectedPath && selectedRoot
      ? pathInRootStyle(props.selectedPath, selectedRoot.path)
      : props.selectedPath;

  const { setFlag, mutatingPath } = useSetFolderFlag();
  const moves = useFolderMoves({
    workspaces,
    flags,
    processingPaths,
    folderMove: props.folderMove,
  });
  const actions = useFolderActions({
    workspaces,
    flags,
    processingPaths,
    setFlag,
    moves,
    onOpened: opening.openFolder,
    // Closes the deleted branch, then moves a selection that lay inside it to the parent. Deleting
    // `/lib/Trips/May` while `/lib/Trips/May/Raw` is open selects `/lib/Trips`; a selection
    // elsewhere stays untouched.
    onDeleted: (path) => {
      opening.closeBranch(path);
      if (selectedPath !== null && isPathWithin(selectedPath, path)) onSelectFolder(parentFolderOf(path));
    },
    // Open folders are remembered by path, so they have to be carried over to the new one. The
    // mover gets the same news if it offers a handler for it.
    onRenamed: (path, newPath) => {
      opening.followRename(path, newPath);
      props.folderMove.followRename?.(path, newPath);
    },
    onSelectFolder,
  });
  const operations: FolderOperations = {
    ...actions.operations,
    hasClipboard: props.hasClipboard ?? false,
    onPaste: props.onPaste,
    onAddToAdvancedSearch: props.onAddToAdvancedSearch,
    onExpandAll: (path) => void opening.openAllBelow(path),
    onCollapseAll: opening.closeBranch,
    onRemoveWorkspace: props.onRemoveWorkspace,
  };

  // Takes the group out before possibly adding it, and passes on a new set instead of changing the
  // one from the props. Hiding and showing can therefore be repeated without harm.
  const setHidden = (group: ContentTypeGroup, hidden: boolean) => {
    const others = [...hiddenGroups].filter((other) => other !== group);
    props.onHiddenGroupsChange(new Set(hidden ? [...others, group] : others));
  };
  const groupActions: GroupActions = {
    onAddWorkspace: ({ id }) => props.onAddWorkspace(id),
    // Hiding from the group's own menu also closes the group, so it is closed when shown again.
    // The toolbar's switch calls `setHidden` alone and leaves the open state as it was.
    onHide: ({ id }) => {
      setHidden(id, true);
      props.onExpandedGroupsChange(new Set([...props.expandedGroups].filter((group) => group !== id)));
    },
    onHelp: setHelpFor,
    onToggleRoots: opening.toggleRootsOf,
  };

  const input = useTreeInput({
    tree,
    rows,
    selectedPath,
    opening,
    onSelectFolder,
    // Pressing a header does two things: it toggles the group and, if the parent listens, reports
    // the group with the paths of its roots.
    onPressGroup: ({ id, roots }) => {
      opening.toggleGroup(id);
      props.onSelectGroup?.(
        id,
        roots.map(({ path }) => path),
      );
    },
  });

  // The memo keeps the list of ids the same array until the workspaces change, so a plain render
  // does not look like a new order.
  const drag = useTreeDrag({
    workspaceIds: useMemo(() => workspaces.map(({ id }) => id), [workspaces]),
    openFolder: selectedPath,
    rowOf: input.rowOf,
    // Measures against the whole workspace with its open folders, not the row under the pointer.
    // The block's top is worked out from that row, as the first rows may be out of the page. With
    // four rows of 30 and the third at 160, the block starts at 160 - 60 = 100 and its middle is
    // 160, so a pointer at 170 is in the lower half.
    isInLowerHalf: (row, clientY) => {
      const block = rowsOfWorkspace(rows, row);
      const top = input.elementOf(row.key)?.getBoundingClientRect().top ?? 0;
      return clientY > top - heightOf(block.slice(0, block.indexOf(row))) + heightOf(block) / 2;
    },
    onReorder: props.onReorderWorkspaces,
    // Opens the target group before asking for the new type, so the workspace does not vanish into
    // a closed group. An id that is no longer in the list is ignored.
    onRetype: (id, group) => {
      const workspace = workspaces.find((candidate) => candidate.id === id);
      if (!workspace) return;
      opening.openGroup(group);
      moves.requestRetype(workspace, group);
    },
    onMoveFolder: moves.requestMove,
    onMoveFiles: moves.moveFilesInto,
  });

  // Separate scrolling per group needs both the setting and the tab with all groups; a tab for one
  // type ignores the setting.
  const split = settings.perGroupScroll && props.activeTab === 'all';
  useTreeScroll({
    scroller,
    split,
    rows,
    isComplete: model.isComplete,
    selectedPath,
    // Passed as a function so that the element is looked up when needed; the selected row may not
    // be in the page during this render.
    findSelectedRow: () => input.elementOf(input.selectedKey),
  });

  const { landing, draggedRow } = drag;
  const look: TreeLook = {
    colors,
    selectedPath,
    activeKey: input.activeKey,
    mutatingPath,
    processingPaths,
    watch: props.watch,
    expandedPaths: props.expandedPaths,
    draggedWorkspace: drag.draggedWorkspace?.id ?? null,
    landing,
    placeKey: landing?.kind === 'place' ? placeKeyIn(rows, landing.root, landing.after) : null,
  };

  // Taken out of `input` so that the callback below depends on the key alone, not on the whole
  // object.
  const { activeKey } = input;
  // A set, because `isKept` may be asked about a great many rows, and rebuilt only when the
  // selection changes.
  const leadsToSelected = useMemo(
    () => new Set(selectedPath === null ? [] : folderPathPrefixes(selectedPath)),
    [selectedPath],
  );
  // Picks the rows that should stay in the page even when scrolled out of view. Removing the
  // active row would lose the keyboard focus, and removing the dragged one would cut off its drag
  // events. Folders on the path to the selection count as well.
  const isKept = useCallback(
    (row: TreeRow) =>
      row.key === activeKey || row.key === draggedRow || (isFolderRow(row) && leadsToSelected.has(row.path)),
    [activeKey, draggedRow, leadsToSelected],
  );

  // The order of the checks narrows the type: once unavailable roots and folders are dealt with,
  // only a group header is left.
  const renderRow = (row: TreeRow, isScrolling: boolean): ReactNode => {
    if (row.kind === 'unavailable') return <UnavailableRoot row={row} look={look} />;
    if (row.kind !== 'group') return <FolderTreeNode row={row} isScrolling={isScrolling} look={look} />;
    // A closed group counts as having no open roots, even if their paths are still among the
    // expanded ones.
    const rootsOpen = row.open && row.info.roots.some(({ path }) => props.expandedPaths.has(path));
    return <GroupHeader row={row} look={look} rootsOpen={rootsOpen} actions={groupActions} />;
  };

  // The row for which the menu was opened decides its content; without such a row neither part is
  // rendered.
  const { menuRow } = input;
  return (
    <div className="flex h-full min-h-0 flex-col">
      <TreeToolbar
        settings={settings}
        onSettingChange={(key, value) => void model.updateSetting(key, String(value))}
        groups={model.groups}
        colors={colors}
        hiddenGroups={hiddenGroups}
        onToggleHidden={(group) => setHidden(group, !hiddenGroups.has(group))}
        onOrderChange={(order) => void model.updateSetting('contentTypeOrder', order.join(','))}
      />
      <GroupTabs
        groups={model.groups}
        colors={colors}
        activeTab={props.activeTab}
        onActiveTabChange={props.onActiveTabChange}
        anyOpen={props.expandedGroups.size > 0}
        onToggleAll={opening.toggleAll}
      />
      <ContextMenu
        trigger={
          <div
            ref={tree}
            role="tree"
            aria-label={t('tabs.workspace')}
            className="min-h-0 flex-1"
            {...input.handlers}
            {...drag.handlers}
          >
            <TreeSections
              ref={scroller}
              model={model}
              split={split}
              groupHeights={groupHeights}
              onGroupHeightChange={(group, height) =>
                props.onGroupHeightsChange({ ...groupHeights, [group]: height })
              }
              isKept={isKept}
              steadyKey={activeKey}
              onFoldersInView={model.onFoldersInView}
              renderRow={renderRow}
            />
          </div>
        }
      >
        {menuRow?.kind === 'group' && <GroupMenuItems group={menuRow.info} actions={groupActions} />}
        {isFolderRow(menuRow) && <FolderMenu row={menuRow} colors={colors} operations={operations} />}
      </ContextMenu>
      {actions.dialogs}
      {moves.dialogs}
      {helpFor && <GroupHelpDialog group={helpFor} colors={colors} onClose={() => setHelpFor(null)} />}
    </div>
  );
}

/** The row of a workspace and all that stands open below it. */
function rowsOfWorkspace(rows: readonly TreeRow[], row: TreeRow): TreeRow[] {
  // A group header belongs to no workspace and gives an empty block, whose height adds nothing to
  // the sum in `isInLowerHalf`.
  return row.kind === 'group'
    ? []
    : rows.filter((other) => other.kind !== 'group' && other.root === row.root);
}

/**
 * Finds the row that carries the landing mark. If Trips is open with May and June below it,
 * landing after it yields the key of June, the last row of the block, and landing before it yields
 * that of Trips. A workspace without rows gives null.
 */
function placeKeyIn(rows: readonly TreeRow[], root: number, after: boolean): string | null {
  const isPart = (row: TreeRow) => row.kind !== 'group' && row.root === root;
  return (after ? rows.findLast(isPart) : rows.find(isPart))?.key ?? null;
}
