import { useVirtualizer } from '@tanstack/react-virtual';
import { Folder } from 'lucide-react';
import { type CSSProperties, type MouseEvent, type ReactElement, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import type { ContentTypeGroup } from '../../../common/library/records';
import type { FolderGroup } from '../../../common/library/search';
import { Button } from '../ui/button';
import { cn } from '../ui/cn';
import { ScrollArea } from '../ui/display';
import { ContextMenu, MenuItem } from '../ui/menu';
import { toggleInSet } from '../workspace/lists/filter';
import { type AdvancedSearch, useSearchField } from './advanced-search';
import { orderFolderGroups, rangeSelectFolderGroups } from './hits';

interface SearchFolderListProps {
  search: AdvancedSearch;
  onOpenInWorkspace: (folder: string) => void;
}

/** The folders in which files were found. Choosing some shows only their files. */
export function SearchFolderList({ search, onOpenInWorkspace }: SearchFolderListProps): ReactElement {
  const { t } = useTranslation(['search', 'common']);
  const { folderGroups } = useSearchField(search, 'hits');
  const sortFoldersByPath = useSearchField(search, 'sortFoldersByPath');
  const selectedFolders = useSearchField(search, 'selectedFolders');
  const ignoredFolders = useSearchField(search, 'ignoredFolders');
  const groups = useMemo(
    () => orderFolderGroups(folderGroups, sortFoldersByPath),
    [folderGroups, sortFoldersByPath],
  );
  /** The folder that was last clicked alone: where a click with Shift begins. */
  const anchor = useRef<string>(null);
  const [menuFolder, setMenuFolder] = useState<string>();

  const choose = (folder: string, { shiftKey, ctrlKey, metaKey }: MouseEvent) => {
    if (ignoredFolders.has(folder)) return;
    if (shiftKey && anchor.current !== null) {
      search.selectFolders(rangeSelectFolderGroups(anchor.current, folder, groups, ignoredFolders));
    } else if (ctrlKey || metaKey) {
      search.selectFolders(toggleInSet(selectedFolders, folder));
    } else {
      anchor.current = folder;
      search.openFolder(folder);
    }
  };
  const showAll = () => {
    anchor.current = null;
    search.openFolder(null);
  };
  // One menu serves all rows; the event that opens it needs to find it filled.
  const aim = ({ target }: MouseEvent) => {
    const row = target instanceof Element ? target.closest<HTMLElement>('[data-search-folder]') : null;
    flushSync(() => setMenuFolder(row?.dataset.searchFolder));
  };
  const isMenuFolderIgnored = menuFolder !== undefined && ignoredFolders.has(menuFolder);

  return (
    <div className="flex min-h-32 flex-1 flex-col">
      <ListHead search={search} onShowAll={showAll} />
      <div className="contents" onContextMenuCapture={aim}>
        <ContextMenu
          disabled={menuFolder === undefined}
          trigger={
            <div className="flex min-h-0 flex-1 flex-col">
              <FolderRows
                groups={groups}
                selectedFolders={selectedFolders}
                ignoredFolders={ignoredFolders}
                onChoose={choose}
              />
            </div>
          }
        >
          <MenuItem onSelect={() => menuFolder && onOpenInWorkspace(menuFolder)}>
            {t('advanced.openInWorkspace')}
          </MenuItem>
          <MenuItem
            onSelect={() =>
              menuFolder && search.set({ ignoredFolders: toggleInSet(ignoredFolders, menuFolder) })
            }
          >
            {t(isMenuFolderIgnored ? 'advanced.unignoreFolder' : 'advanced.ignoreFolder')}
          </MenuItem>
        </ContextMenu>
      </div>
    </div>
  );
}

function ListHead({ search, onShowAll }: { search: AdvancedSearch; onShowAll: () => void }): ReactElement {
  const { t } = useTranslation(['search', 'common']);
  const { paths } = useSearchField(search, 'hits');
  const isByPath = useSearchField(search, 'sortFoldersByPath');
  const isAll = useSearchField(search, 'selectedFolders').size === 0;
  return (
    <div className="flex flex-none items-center gap-1 px-1 py-1">
      <button
        type="button"
        aria-pressed={isAll}
        className={cn(
          'flex h-6 min-w-0 flex-1 items-center gap-1 rounded px-1.5 text-start hover:bg-hover',
          isAll && 'bg-selected',
        )}
        onClick={({ shiftKey, ctrlKey, metaKey }) => !(shiftKey || ctrlKey || metaKey) && onShowAll()}
      >
        <span className="min-w-0 flex-1 truncate">{t('advanced.allResults')}</span>
        <span className="text-sm text-muted-foreground tabular-nums">{paths.length}</span>
      </button>
      <Button
        size="sm"
        variant="ghost"
        className="px-1.5"
        title={t(isByPath ? 'advanced.sortByCount' : 'advanced.sortByPath')}
        onClick={() => search.setSortFoldersByPath(!isByPath)}
      >
        {isByPath ? 'A→Z' : '#↓'}
      </Button>
      <Button size="sm" variant="ghost" className="px-1.5" onClick={search.clearResults}>
        {t('common:button.clear')}
      </Button>
    </div>
  );
}

type Row = { heading: ContentTypeGroup } | FolderGroup;

const ROW_HEIGHT = 24;

interface FolderRowsProps {
  groups: readonly FolderGroup[];
  selectedFolders: ReadonlySet<string>;
  ignoredFolders: ReadonlySet<string>;
  onChoose: (folder: string, event: MouseEvent) => void;
}

function FolderRows(props: FolderRowsProps): ReactElement {
  const { groups, selectedFolders, ignoredFolders, onChoose } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useMemo(() => withHeadings(groups), [groups]);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 10,
  });
  return (
    <ScrollArea ref={scroller} className="flex-1 px-1">
      <div className="relative" style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => {
          const row = rows[index]!;
          const place = { top: start, height: ROW_HEIGHT };
          if ('heading' in row) return <TypeHeading key={row.heading} type={row.heading} place={place} />;
          return (
            <SearchFolderRow
              key={row.folder}
              group={row}
              place={place}
              isSelected={selectedFolders.has(row.folder)}
              isIgnored={ignoredFolders.has(row.folder)}
              onClick={(event) => onChoose(row.folder, event)}
            />
          );
        })}
      </div>
    </ScrollArea>
  );
}

function withHeadings(groups: readonly FolderGroup[]): Row[] {
  return groups.flatMap((group, at) =>
    groups[at - 1]?.contentType === group.contentType ? [group] : [{ heading: group.contentType }, group],
  );
}

/** Of the search tab, whatever colours the user gave the types. */
export const SEARCH_TYPE_COLORS: Readonly<Record<ContentTypeGroup, string>> = {
  default: 'text-blue-700 dark:text-blue-300',
  commercial: 'text-success',
  editorial: 'text-destructive',
  ai: 'text-purple-700 dark:text-purple-400',
  illustration: 'text-yellow-800 dark:text-yellow-300',
};

interface RowPlace {
  place: Pick<CSSProperties, 'top' | 'height'>;
}

function TypeHeading({ type, place }: RowPlace & { type: ContentTypeGroup }): ReactElement {
  return (
    <h3
      className={cn('absolute flex items-center px-2 text-xs font-semibold', SEARCH_TYPE_COLORS[type])}
      style={place}
    >
      {type.toUpperCase()}
    </h3>
  );
}

interface SearchFolderRowProps extends RowPlace {
  group: FolderGroup;
  isSelected: boolean;
  isIgnored: boolean;
  onClick: (event: MouseEvent) => void;
}

function SearchFolderRow(props: SearchFolderRowProps): ReactElement {
  const { group, place, isSelected, isIgnored, onClick } = props;
  const color = SEARCH_TYPE_COLORS[group.contentType];
  return (
    <button
      type="button"
      title={group.folder}
      data-search-folder={group.folder}
      aria-pressed={isSelected}
      aria-disabled={isIgnored}
      className={cn(
        'absolute flex w-full items-center gap-1.5 rounded px-2 text-sm',
        isSelected ? 'bg-selected' : 'hover:bg-hover',
        isIgnored && 'line-through opacity-40',
      )}
      style={place}
      onClick={onClick}
    >
      <Folder className={cn('size-3.5 flex-none', color)} aria-hidden />
      {/* Written from the right, so that what is cut off is the beginning; the mark keeps the separators in place. */}
      <span
        className={cn('min-w-0 flex-1 truncate text-left [direction:rtl]', color)}
      >{`\u200e${group.folder}`}</span>
      <span className="flex-none text-muted-foreground tabular-nums">{group.count}</span>
    </button>
  );
}
