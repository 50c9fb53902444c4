import { ArrowUp, Sparkles } from 'lucide-react';
import { type CSSProperties, memo, type ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { isPathWithin } from '../../../../lib/files/paths';
import type { ContentTypeColors } from '../../../../lib/folders/folder-types';
import { folderProcessingMarkers, isFolderSubmitting } from '../../../../lib/folders/processing-marks';
import { useSubfolders } from '../../../../lib/folders/subfolders';
import type { FolderWatch } from '../../../../processing/ai/watch-marks';
import { SourceUnavailableIcon, SourceUnavailableLine } from '../../../common/source-unavailable';
import { AutoSubmitBadges } from '../../../submit/AutoSubmitBadge';
import { cn } from '../../../ui/cn';
import { Spinner } from '../../../ui/spinner';
import type { Landing } from '../input/drag-folder';
import { ContentTypeBadge } from './content-type-badge';
import type { FolderRow, TreeRow, UnavailableRow } from './tree-rows';
import { FolderWatchToggle } from './WatchToggle';

/** What all rows of the tree have in common. */
export interface TreeLook {
  colors: ContentTypeColors;
  /** As the tree writes it. */
  selectedPath: string | null;
  /** The one row that the Tab key leads to. */
  activeKey: string | null;
  mutatingPath: string | null;
  processingPaths: ReadonlySet<string>;
  expandedPaths: ReadonlySet<string>;
  watch?: FolderWatch;
  draggedWorkspace: number | null;
  landing: Landing | null;
  /** The row at whose edge a dragged workspace would land. */
  placeKey: string | null;
}

interface FolderTreeNodeProps {
  row: FolderRow;
  /** Rows that only fly past load nothing. */
  isScrolling: boolean;
  look: TreeLook;
}

/** It hears no events: the tree does, and finds the row by `data-row`. */
export const FolderTreeNode = memo(function FolderTreeNode({
  row,
  isScrolling,
  look,
}: FolderTreeNodeProps): ReactElement {
  const { path, name, open, canOpen } = row;
  const isRoot = row.kind === 'root';
  const isAway = row.availability !== 'ok';
  // Asked while its drive is away, it would keep the failure when that is back.
  useSubfolders(path, open && !isScrolling && !isAway);
  const writing = look.mutatingPath !== null && isPathWithin(path, look.mutatingPath);
  const faint = writing || (isRoot && isAway);
  const { landing } = look;
  // Tab leads on from the row to its star.
  const tabIndex = row.key === look.activeKey ? 0 : -1;

  return (
    <div
      role="treeitem"
      data-row={row.key}
      data-folder-path={path}
      tabIndex={tabIndex}
      aria-level={row.level}
      aria-selected={path === look.selectedPath}
      aria-expanded={canOpen ? open : undefined}
      draggable
      title={isRoot ? path : name}
      style={isRoot ? undefined : ({ '--depth': row.depth } as CSSProperties)}
      className={cn(
        'tree-row',
        !isRoot && 'tree-row-nested',
        !isRoot && row.depth > 1 && 'tree-row-deep',
        landing?.kind === 'folder' && landing.path === path && 'tree-row-target',
        placeClass(row, look),
        row.root === look.draggedWorkspace ? 'opacity-30' : faint && 'opacity-50',
        writing && 'pointer-events-none',
      )}
    >
      <TreeChevron expanded={open && canOpen} visible={canOpen} size={isRoot ? 11 : 10} />
      <ContentTypeBadge
        flags={row.flags}
        colors={look.colors}
        size={isRoot ? 'normal' : 'small'}
        showBadge={isRoot}
      />
      <span className="min-w-0 flex-1 truncate">{name}</span>
      {isRoot && <SourceUnavailableIcon availability={row.availability} />}
      {path === look.mutatingPath ? <UpdatingMark /> : <WorkMarks path={path} look={look} />}
      {!isRoot && <AutoSubmitBadges folder={path} />}
      {look.watch && <FolderWatchToggle path={path} watch={look.watch} tabIndex={tabIndex} />}
    </div>
  );
});

export function UnavailableRoot({ row, look }: { row: UnavailableRow; look: TreeLook }): ReactElement {
  return (
    <div
      data-row={row.key}
      role="treeitem"
      tabIndex={-1}
      aria-disabled
      aria-level={row.level}
      className={cn('relative h-full ps-6 pe-2', placeClass(row, look))}
    >
      <SourceUnavailableLine state={row.state} className="truncate leading-5" />
    </div>
  );
}

/** The line that shows between which workspaces the dragged one would land. */
function placeClass(row: TreeRow, { landing, placeKey }: TreeLook): string | false {
  if (landing?.kind !== 'place' || row.key !== placeKey) return false;
  return landing.after ? 'tree-place tree-place-after' : 'tree-place tree-place-before';
}

interface TreeChevronProps {
  expanded: boolean;
  visible?: boolean;
  /** In px. */
  size?: number;
}

/** A triangle that points right, or down at what stands open. */
export function TreeChevron({ expanded, visible = true, size = 9 }: TreeChevronProps): ReactElement {
  return (
    <span
      aria-hidden
      className={cn('tree-chevron', expanded && 'rotate-90', !visible && 'invisible')}
      style={{ '--size': `${size}px`, '--half': `${Math.floor(size / 2)}px` } as CSSProperties}
    />
  );
}

function WorkMarks({
  path,
  look: { processingPaths, expandedPaths },
}: {
  path: string;
  look: TreeLook;
}): ReactElement {
  return (
    <>
      {folderProcessingMarkers(path, processingPaths).ai && <AiWorkMark />}
      {isFolderSubmitting(path, processingPaths, expandedPaths) && <SubmissionMark />}
    </>
  );
}

export function AiWorkMark(): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <Sparkles
      size={12}
      role="img"
      aria-label={t('work.processing')}
      className="work-turning flex-none text-purple-500"
    />
  );
}

function SubmissionMark(): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <ArrowUp
      size={13}
      role="img"
      aria-label={t('work.submitting')}
      className="work-rising flex-none text-[#f7a900]"
    />
  );
}

function UpdatingMark(): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <span className="flex min-w-4 shrink items-center gap-1 text-xs text-warning">
      <Spinner size={12} />
      <span className="truncate">{t('folderTree.updatingDb')}</span>
    </span>
  );
}
