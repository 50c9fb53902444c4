import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { EmptyState } from '../../ui/display';
import { Spinner } from '../../ui/spinner';
import { FolderProblem } from '../../workspace/folders/FolderProblem';
import { canActOnFolder, useSourceUnavailable } from '../../workspace/folders/source-guard';
import { setFilter } from '../../workspace/grid/list-controls';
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

function NoFolder({ workspaces, folderTypes, addFolder }: FolderFilesProps): ReactElement {
  const { t } = useTranslation('workspace');
  const hint = t(workspaces.length > 0 ? 'grid.orOpenFolder' : 'grid.filesStay');
  return (
    <EmptyState title={t('grid.addFolderToStart')} description={hint}>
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
