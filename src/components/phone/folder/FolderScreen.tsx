import { ChevronRight } from 'lucide-react';
import { type ReactElement, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { type Breadcrumb, useBreadcrumbs } from '../../../lib/folders/breadcrumbs';
import { folderContentTypeLabel } from '../../../lib/folders/content-type-colors';
import { useSettings } from '../../../lib/settings/settings';
import { Button } from '../../ui/button';
import { Spinner } from '../../ui/spinner';
import { ReplacedFilesNotice } from '../../workspace/files/ReplacedFilesNotice';
import { FolderProblem } from '../../workspace/folders/FolderProblem';
import { canActOnFolder, useSourceUnavailable } from '../../workspace/folders/source-guard';
import { setFilter, useListView } from '../../workspace/grid/list-controls';
import type { Library } from '../../workspace/library/use-library';
import { useNarrowedFiles } from '../../workspace/lists/file-lists';
import { activeFilterChips } from '../../workspace/lists/filter';
import type { GridFile } from '../../workspace/lists/grid-file';
import { useFollowFolder } from '../../workspace/state/follow-folder';
import { restoreSelection } from '../../workspace/state/selection';
import { ActiveFilterBar } from '../../workspace/toolbar/ActiveFilterBar';
import { Subfolders } from './Subfolders';
import { TileGrid } from './TileGrid';

const MOBILE_GRID_COLUMN_CHOICES = [3, 5, 7] as const;
const NO_FILES: GridFile[] = [];

/** The open folder. Mounted anew for each, so that it begins at the top. */
export function FolderScreen({ path, library }: { path: string; library: Library }): ReactElement {
  const { t } = useTranslation('workspace');
  const { folder, workspaces, navigation } = library;
  const { flags, colors } = library.folderTypes;
  const { settings, updateSetting } = useSettings();
  const listed = folder.contents?.files;
  const view = useListView(path);
  const { files, totalCount } = useNarrowedFiles(listed ?? NO_FILES, view);
  useFollowFolder(folder, listed ? files : null);
  useEffect(() => restoreSelection(listed ?? NO_FILES), [listed]);

  const source = useSourceUnavailable(folder.error, folder.refetch, library.checkSources);
  const crumbs = useBreadcrumbs(path, workspaces);
  const type = folderContentTypeLabel(flags.data[path], colors);
  const columns = MOBILE_GRID_COLUMN_CHOICES.find((count) => String(count) === settings.mobileGridCols) ?? 3;
  const isEmpty = listed?.length === 0 && folder.contents?.folders.length === 0;
  const isFiltered = activeFilterChips(view.filter).length > 0;

  return (
    <main className="relative min-h-0 flex-1 overflow-y-auto overscroll-contain bg-background">
      <ActiveFilterBar
        filter={view.filter}
        onFilterChange={setFilter}
        shownCount={files.length}
        totalCount={totalCount}
      />
      <Breadcrumbs crumbs={crumbs} color={type.color} onOpen={navigation.navigateToFolder} />
      <Subfolders
        path={path}
        parent={crumbs.at(-2)?.path}
        canAct={canActOnFolder(source.error, folder.error)}
        library={library}
      />
      {folder.isLoading && (
        <div className="flex justify-center p-10 [animation:appear_200ms_400ms_both]">
          <Spinner size={24} label={t('grid.loading')} />
        </div>
      )}
      {!listed && folder.error && (
        <FolderProblem error={folder.error} onRetry={source.error ? source.retry : folder.refetch} />
      )}
      <ReplacedFilesNotice files={listed} />
      {folder.contents?.hasHeic && !isEmpty && (
        <p className="border-b px-3 py-1.5 text-sm text-muted-foreground">{t('grid.emptyFolderHeic')}</p>
      )}
      {isEmpty && (
        <p className="p-6 text-center text-muted-foreground">
          {t('grid.emptyFolder')}
          <br />
          {t('grid.emptyFolderHeic')}
        </p>
      )}
      {totalCount > 0 && (
        <>
          <div className="flex items-center justify-between px-3 pt-3 pb-2">
            <h2 className="text-sm font-medium text-muted-foreground">
              {t('mobile.images')} ({isFiltered ? `${files.length} / ${totalCount}` : files.length})
            </h2>
            <fieldset aria-label={t('mobile.columns')} className="flex gap-1">
              {MOBILE_GRID_COLUMN_CHOICES.map((count) => (
                <Button
                  key={count}
                  size="sm"
                  className="w-9"
                  variant={count === columns ? 'primary' : 'secondary'}
                  aria-pressed={count === columns}
                  onClick={() => void updateSetting('mobileGridCols', String(count))}
                >
                  {count}
                </Button>
              ))}
            </fieldset>
          </div>
          <TileGrid
            files={files}
            columns={columns}
            typeBadgeLabel={type.label}
            typeBadgeColor={type.color}
            flagColors={colors}
          />
          {files.length === 0 && (
            <p className="p-6 text-center text-destructive">{t('grid.activeFilter.noMatch')}</p>
          )}
        </>
      )}
    </main>
  );
}

function Breadcrumbs(props: {
  crumbs: readonly Breadcrumb[];
  color: string;
  onOpen: (path: string) => void;
}): ReactElement {
  const { crumbs, color, onOpen } = props;
  return (
    <nav className="flex flex-wrap items-center px-3 py-2 text-sm">
      {crumbs.map(({ path, label }, at) => (
        <span key={path} className="flex max-w-full items-center">
          {at > 0 && (
            <ChevronRight aria-hidden size={14} className="mx-0.5 flex-none text-muted-foreground" />
          )}
          {at === crumbs.length - 1 ? (
            <span
              aria-current="page"
              className="truncate rounded-full px-3 py-1 font-medium text-white"
              style={{ background: color }}
            >
              {label}
            </span>
          ) : (
            <button
              type="button"
              className="h-8 truncate px-1 text-muted-foreground"
              onClick={() => onOpen(path)}
            >
              {label}
            </button>
          )}
        </span>
      ))}
    </nav>
  );
}
