import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { fileNameOf, segmentsOf } from '../../../lib/files/paths';
import { folderContentTypeLabel } from '../../../lib/folders/content-type-colors';
import type { FolderFlagsMap } from '../../../lib/folders/folder-flags';
import type { ContentTypeColors } from '../../../lib/folders/folder-types';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Badge, EmptyState, ScrollArea } from '../../ui/display';

interface FolderHistoryListProps {
  recentFolders: readonly string[];
  openFolder: string | null;
  flags: FolderFlagsMap;
  colors: ContentTypeColors;
  onOpen: (path: string) => void;
  onClear: () => void;
}

/** The folders opened last, each in the colour of its content type. */
export function FolderHistoryList(props: FolderHistoryListProps): ReactElement {
  const { recentFolders, openFolder, flags, colors, onOpen, onClear } = props;
  const { t } = useTranslation();
  if (recentFolders.length === 0) return <EmptyState title={t('workspace:history.empty')} />;
  return (
    <div className="flex h-full min-h-0 flex-col">
      <div className="flex flex-none justify-end px-2 py-1">
        <Button variant="ghost" size="sm" onClick={onClear}>
          {t('common:button.clear')}
        </Button>
      </div>
      <ScrollArea className="flex-1 px-1 pb-1">
        {recentFolders.map((path) => (
          <button
            key={path}
            type="button"
            aria-current={path === openFolder || undefined}
            className={cn(
              'flex w-full flex-col items-start gap-0.5 rounded px-1 py-1.5 text-start hover:bg-hover',
              path === openFolder && 'bg-selected',
            )}
            onClick={() => onOpen(path)}
          >
            <Badge
              color={folderContentTypeLabel(flags[path], colors).color}
              className="max-w-full truncate"
              title={fileNameOf(path)}
            >
              {fileNameOf(path)}
            </Badge>
            <ParentPath path={path} />
          </button>
        ))}
      </ScrollArea>
    </div>
  );
}

function ParentPath({ path }: { path: string }): ReactElement | null {
  const parents = segmentsOf(path).slice(0, -1);
  if (parents.length === 0) return null;
  return (
    <span className="max-w-full truncate text-xs text-muted-foreground" title={path}>
      {`/${parents.join('/')}`}
    </span>
  );
}
