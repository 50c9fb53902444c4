import { Fragment, type ReactElement, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { Breadcrumb } from '../../../lib/folders/breadcrumbs';
import { Button } from '../../ui/button';
import { Select } from '../../ui/select';
import { MediaReadyCounts, type MediaReadyCountsProps } from './MediaReadyCounts';

export interface BreadcrumbBarProps extends Omit<MediaReadyCountsProps, 'hasWords'>, PagingProps {
  folderName: string;
  /** The colour of the folder's content type. */
  folderColor?: string;
  /** From the workspace down to the folder itself. */
  breadcrumbs?: readonly Breadcrumb[];
  onNavigateToFolder?: (path: string) => void;
  /** Of the bar, in px. */
  width: number;
}

const ROOM_FOR_WORDS = 640;
const ROOM_FOR_GROUPING = 160;

/** Where the files lie, and how many of what they are. */
export function BreadcrumbBar(props: BreadcrumbBarProps): ReactElement {
  const { folderName, folderColor, breadcrumbs = [], onNavigateToFolder, width } = props;
  return (
    <div className="flex min-h-7 flex-wrap items-center gap-x-3 gap-y-1 px-2 py-0.5">
      <nav className="flex min-w-0 flex-auto flex-wrap items-center gap-1 text-sm">
        <ParentFolders parents={breadcrumbs.slice(0, -1)} onOpen={(path) => onNavigateToFolder?.(path)} />
        <span
          title={folderName}
          className="min-w-8 truncate rounded-sm bg-primary px-1.5 py-0.5 font-medium text-white"
          style={{ background: folderColor }}
        >
          {folderName}
        </span>
      </nav>
      <MediaReadyCounts
        {...props}
        hasWords={width >= ROOM_FOR_WORDS + (props.onGroupByFolderChange ? ROOM_FOR_GROUPING : 0)}
      />
      <Paging {...props} />
    </div>
  );
}

interface ParentFoldersProps {
  parents: readonly Breadcrumb[];
  onOpen: (path: string) => void;
}

function ParentFolders({ parents, onOpen }: ParentFoldersProps): ReactElement {
  return (
    <>
      {parents.map(({ label, path }) => (
        <Fragment key={path}>
          <button
            type="button"
            title={label}
            onClick={() => onOpen(path)}
            className="max-w-36 min-w-8 shrink-[100] truncate rounded-sm bg-secondary px-1.5 py-0.5 hover:bg-accent"
          >
            {label}
          </button>
          <Step />
        </Fragment>
      ))}
    </>
  );
}

function Step(): ReactElement {
  return (
    <span aria-hidden className="text-muted-foreground">
      ›
    </span>
  );
}

interface PagingProps {
  pageSize?: number;
  /** 0 stands for all files on one page. */
  pageSizes?: readonly number[];
  onPageSizeChange?: (size: number) => void;
  groupByFolder?: boolean;
  onGroupByFolderChange?: (grouped: boolean) => void;
  /** The buttons that turn the pages. */
  pagination?: ReactNode;
}

function Paging(props: PagingProps): ReactElement | null {
  const { pageSize, pageSizes = [], onPageSizeChange, groupByFolder = false, onGroupByFolderChange } = props;
  const { t } = useTranslation('workspace');
  if (!props.pagination && !onGroupByFolderChange && !onPageSizeChange) return null;
  return (
    <div className="ms-auto flex flex-none items-center gap-2 text-sm">
      {onPageSizeChange && pageSize !== undefined && (
        <div className="flex items-center gap-1.5" title={t('grid.perPage.tooltip')}>
          {t('grid.perPage.label')}
          <Select
            size="sm"
            label={t('grid.perPage.label')}
            className="w-18"
            value={String(pageSize)}
            onValueChange={(size) => onPageSizeChange(Number(size))}
            options={pageSizes.map((size) => ({
              value: String(size),
              label: size === 0 ? t('grid.perPage.all') : size,
            }))}
          />
        </div>
      )}
      {onGroupByFolderChange && (
        <Button
          size="sm"
          variant="ghost"
          aria-pressed={groupByFolder}
          title={t('grid.groupByFolder.tooltip')}
          onClick={() => onGroupByFolderChange(!groupByFolder)}
        >
          {t('grid.groupByFolder.label')}
        </Button>
      )}
      {props.pagination}
    </div>
  );
}
