import { ChevronRight, Folder } from 'lucide-react';
import type { KeyboardEvent, ReactElement } from 'react';
import type { SourceState } from '../../../../../common/library/records';
import { isPathWithin, isSameInsideOrParent } from '../../../../lib/files/paths';
import { SourceUnavailableError } from '../../../../lib/files/sources';
import { useSubfolders } from '../../../../lib/folders/subfolders';
import { SourceUnavailableIcon, SourceUnavailableLine } from '../../../common/source-unavailable';
import { cn } from '../../../ui/cn';

interface FolderPickerNodeProps {
  path: string;
  name: string;
  /** Only of a workspace. */
  availability?: SourceState;
  level: number;
  /** The folder that is to be moved. */
  sourceFolder: string | null;
  selected: string | null;
  expanded: ReadonlySet<string>;
  onSelect: (path: string) => void;
  onToggle: (path: string) => void;
}

/** A folder to choose, and below it those in it once it is opened. */
export function FolderPickerNode(props: FolderPickerNodeProps): ReactElement {
  const { path, name, availability, level, sourceFolder, selected, expanded, onSelect, onToggle } = props;
  const isOpen = expanded.has(path);
  const { data: subfolders, error } = useSubfolders(path, isOpen);
  const canOpen = subfolders?.length !== 0;
  const isDisabled = isPathWithin(path, sourceFolder);
  // The folder lies there already.
  const isPointless = sourceFolder !== null && isSameInsideOrParent(sourceFolder, path);

  const select = () => {
    if (!isDisabled) onSelect(path);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const opens = event.key === (isOpen ? 'ArrowLeft' : 'ArrowRight') && canOpen;
    const neighbour = rowBeside(event);
    if (neighbour) neighbour.focus();
    else if (opens) onToggle(path);
    else if (event.key === 'Enter' || event.key === ' ') select();
    else return;
    event.preventDefault();
  };

  return (
    <>
      <div
        role="treeitem"
        title={path}
        tabIndex={0}
        aria-level={level + 1}
        aria-selected={path === selected}
        aria-expanded={canOpen ? isOpen : undefined}
        aria-disabled={isDisabled || undefined}
        className={cn(
          'flex h-7 items-center gap-1.5 rounded pe-2 hover:bg-hover',
          path === selected && 'bg-selected',
          isPointless && 'text-muted-foreground',
          isDisabled && 'opacity-50',
        )}
        style={{ paddingInlineStart: level * 16 + 8 }}
        onClick={select}
        onDoubleClick={() => canOpen && onToggle(path)}
        onKeyDown={onKeyDown}
      >
        <button
          type="button"
          aria-hidden
          tabIndex={-1}
          className={cn('flex-none text-muted-foreground', !canOpen && 'invisible')}
          onClick={(event) => {
            event.stopPropagation();
            onToggle(path);
          }}
          onDoubleClick={(event) => event.stopPropagation()}
        >
          <ChevronRight size={14} className={cn(isOpen && 'rotate-90')} />
        </button>
        <Folder size={16} aria-hidden className="flex-none text-muted-foreground" />
        <span className="truncate">{name}</span>
        <SourceUnavailableIcon availability={availability} />
      </div>
      {isOpen && error instanceof SourceUnavailableError && (
        <SourceUnavailableLine state={error.state} className="px-2 py-1" />
      )}
      {isOpen &&
        subfolders?.map((folder) => (
          <FolderPickerNode
            key={folder.path}
            {...props}
            {...folder}
            availability={undefined}
            level={level + 1}
          />
        ))}
    </>
  );
}

/** The row above or below, whatever branch it belongs to. */
function rowBeside({ key, currentTarget }: KeyboardEvent): HTMLElement | undefined {
  const step = { ArrowDown: 1, ArrowUp: -1 }[key];
  const tree = currentTarget.closest('[role="tree"]');
  if (step === undefined || !tree) return undefined;
  const rows = [...tree.querySelectorAll<HTMLElement>('[role="treeitem"]')];
  return rows[rows.indexOf(currentTarget as HTMLElement) + step];
}
