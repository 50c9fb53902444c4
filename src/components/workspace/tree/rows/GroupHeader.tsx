/*
 * Draws the header row of one workspace group as a tree item: label, number of workspaces, a mark
 * while AI work runs in one of them, a watch toggle, a button for the workspaces and a menu. It
 * keeps no state. What it shows comes in through the row and the look, and what the user picks in
 * the button or the menu goes back out through the callbacks in the actions.
 */
import { CircleHelp, Ellipsis, EyeOff, FolderPlus } from 'lucide-react';
import type { CSSProperties, ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { folderProcessingMarkers } from '../../../../lib/folders/processing-marks';
import { cn } from '../../../ui/cn';
import { DropdownMenu, MenuItem } from '../../../ui/menu';
import type { TreeGroup } from '../../folders/workspace-groups';
import { AiWorkMark, TreeChevron, type TreeLook } from './FolderRow';
import type { GroupRow } from './tree-rows';
import { GroupWatchToggle } from './WatchToggle';

/**
 * Each callback is handed the whole group, so one set of actions can serve the headers of several
 * groups.
 */
export interface GroupActions {
  onAddWorkspace: (group: TreeGroup) => void;
  onHide: (group: TreeGroup) => void;
  onHelp: (group: TreeGroup) => void;
  /** Opens or closes the workspaces of the group. */
  onToggleRoots: (group: TreeGroup) => void;
}

interface GroupHeaderProps {
  row: GroupRow;
  /**
   * Its activeKey decides which row Tab can reach: the header has tabIndex 0 if its key matches
   * and -1 otherwise, while its own buttons stay at -1 either way.
   */
  look: TreeLook;
  /** Whether a workspace of the group stands open. */
  rootsOpen: boolean;
  actions: GroupActions;
}

/** Clicks and keys on the row itself are the tree's. */
export function GroupHeader({ row, look, rootsOpen, actions }: GroupHeaderProps): ReactElement {
  // Two kinds of open meet here. The row's own flag says whether the group's rows are listed and
  // feeds aria-expanded; rootsOpen turns the chevron. A group can be listed with all its
  // workspaces closed.
  const { info: group, open } = row;
  const { landing } = look;
  const { t } = useTranslation('workspace');
  // Names what a click will do, not how things stand: with a workspace open it offers to collapse.
  const toggleLabel = t(rootsOpen ? 'folderTree.collapseGroup' : 'folderTree.expandGroup');
  return (
    <div
      role="treeitem"
      data-row={row.key}
      tabIndex={row.key === look.activeKey ? 0 : -1}
      aria-level={row.level}
      aria-expanded={open}
      aria-selected={false}
      style={{ '--type': look.colors[group.colorKey] } as CSSProperties}
      className={cn(
        'tree-row tree-group type-text border-t',
        landing?.kind === 'group' && landing.group === group.id && 'tree-row-target',
      )}
    >
      <span className="min-w-0 truncate">{group.label}</span>
      <span className="flex-1 font-normal text-muted-foreground tabular-nums">
        {group.roots.length > 0 && group.roots.length}
      </span>
      {group.roots.some(({ path }) => folderProcessingMarkers(path, look.processingPaths).ai) && (
        <AiWorkMark />
      )}
      {look.watch && <GroupWatchToggle roots={group.roots.map(({ path }) => path)} watch={look.watch} />}
      <button
        type="button"
        tabIndex={-1}
        aria-label={toggleLabel}
        title={toggleLabel}
        className="btn btn-icon btn-ghost btn-sm tree-group-button"
        onClick={() => actions.onToggleRoots(group)}
      >
        <TreeChevron expanded={rootsOpen} size={10} />
      </button>
      <DropdownMenu
        align="end"
        trigger={
          <button
            type="button"
            tabIndex={-1}
            aria-label={t('folderTree.moreActions')}
            title={t('folderTree.moreActions')}
            className="btn btn-icon btn-ghost btn-sm tree-group-button"
          >
            <Ellipsis />
          </button>
        }
      >
        <GroupMenuItems group={group} actions={actions} />
      </DropdownMenu>
    </div>
  );
}

/**
 * Returns bare items without a menu around them, so the caller has to supply one, as GroupHeader
 * does with DropdownMenu.
 */
export function GroupMenuItems({
  group,
  actions,
}: {
  group: TreeGroup;
  actions: GroupActions;
}): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <>
      <MenuItem icon={<FolderPlus size={14} />} onSelect={() => actions.onAddWorkspace(group)}>
        {t('folderTree.addFolder')}
      </MenuItem>
      <MenuItem icon={<EyeOff size={14} />} onSelect={() => actions.onHide(group)}>
        {t('folderTree.hide')}
      </MenuItem>
      <MenuItem icon={<CircleHelp size={14} />} onSelect={() => actions.onHelp(group)}>
        {t('folderTree.help')}
      </MenuItem>
    </>
  );
}
