import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { SourceUnavailableNotice } from '../../common/source-unavailable';
import { Button } from '../../ui/button';
import { EmptyState, Notice } from '../../ui/display';
import { Spinner } from '../../ui/spinner';
import {
  canActOnFolder,
  FolderNotFoundNotice,
  useSourceUnavailable,
} from '../../workspace/folders/source-guard';
import { setFilter } from '../../workspace/state/list-controls';
import { useScreen } from '../../workspace/state/screen-state';
import { ActiveFilterBar } from '../../workspace/toolbar/ActiveFilterBar';
import { AddFolderMenu } from './AddFolderMenu';
import { FolderContent } from './FolderContent';
import type { FolderFilesProps } from './folder-props';

/** The open folder's files, or why there are none to see. */
export function FolderFiles(props: FolderFilesProps): ReactElement {
  const { folder, lists, checkSources } = props;
  const filter = useScreen('filter');
  const source = useSourceUnavailable(folder.error, folder.refetch, checkSources);

  if (folder.path === null) return <NoFolder {...props} />;
  if (folder.isLoading) return <Loading />;
  if (!folder.contents || !canActOnFolder(source.error, folder.error)) {
    return <FolderProblem error={folder.error} onRetry={source.error ? source.retry : folder.refetch} />;
  }
  return (
    <>
      <ActiveFilterBar
        filter={filter}
        onFilterChange={setFilter}
        shownCount={lists.shownCount}
        totalCount={lists.totalCount}
      />
      <FolderContent {...props} folderPath={folder.path} subfolders={folder.contents.folders} />
    </>
  );
}

function NoFolder({ folderTypes, addFolder }: FolderFilesProps): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <EmptyState title={t('grid.addFolderToStart')} description={t('grid.filesStay')}>
      <AddFolderMenu colors={folderTypes.colors} onAddFolder={addFolder} isMainAction />
    </EmptyState>
  );
}

function Loading(): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    // Most folders are there before anybody could read it.
    <EmptyState
      className="[animation:appear_200ms_400ms_both]"
      icon={<Spinner size={24} />}
      title={t('grid.loading')}
    />
  );
}

/** Each notice shows for its own kind of error. */
function FolderProblem({ error, onRetry }: { error: Error | null; onRetry: () => unknown }): ReactElement {
  const { t } = useTranslation('common');
  const retry = () => void onRetry();
  const isKnown = !canActOnFolder(null, error) || error?.name === 'SourceUnavailableError';
  return (
    <div className="min-h-0 flex-1 overflow-auto p-3">
      <SourceUnavailableNotice error={error} onRetry={retry} />
      <FolderNotFoundNotice error={error} onRetry={retry} />
      {!isKnown && (
        <div role="alert">
          <Notice tone="danger" className="select-text">
            <p>{error?.message}</p>
            <Button size="sm" className="mt-2" onClick={retry}>
              {t('button.retry')}
            </Button>
          </Notice>
        </div>
      )}
    </div>
  );
}
