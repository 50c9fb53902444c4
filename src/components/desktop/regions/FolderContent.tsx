import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { folderKey } from '../../../../common/paths';
import { parentFolderOf } from '../../../lib/files/paths';
import { SelectionLockBanner } from '../../editor/SelectionLockBanner';
import { EmptyState } from '../../ui/display';
import { ReplacedFilesNotice } from '../../workspace/files/ReplacedFilesNotice';
import { useScreen } from '../../workspace/state/screen-state';
import { useBackgroundAction } from '../../workspace/toolbar/background-actions';
import { GridBackgroundMenu } from '../../workspace/toolbar/GridBackgroundMenu';
import { NoSearchMatch } from '../../workspace/toolbar/NoSearchMatch';
import { SubfolderStrip } from '../../workspace/toolbar/SubfolderStrip';
import { FileList } from './FileList';
import type { FolderContentProps } from './folder-props';

/** The folders in the open one, and its files. */
export function FolderContent(props: FolderContentProps): ReactElement {
  const { folder, folderPath, subfolders, lists, workspaces, folderTypes, navigation, fileActions } = props;
  const { t } = useTranslation('workspace');
  const hasClipboard = useScreen('copiedFiles').length > 0;
  const hasFiles = lists.files.length > 0;
  const isEmpty = !hasFiles && !lists.isSearched && lists.totalCount === 0 && subfolders.length === 0;
  const isWorkspace = workspaces.some(({ path }) => folderKey(path) === folderKey(folderPath));

  return (
    <>
      {(hasFiles || !lists.isSearched) && (
        <SubfolderStrip
          subfolders={subfolders}
          folderFlagsMap={folderTypes.flags.data}
          flagColors={folderTypes.colors}
          parentPath={isWorkspace ? null : parentFolderOf(folderPath)}
          selectedFolder={folderPath}
          onNavigate={navigation.navigateToFolder}
          onUpload={() => fileActions.pickFilesForImport(folderPath)}
          collapsible={hasFiles}
        />
      )}
      <GridBackgroundMenu
        onAction={useBackgroundAction(props.actions, fileActions.pickFilesForImport)}
        hasClipboard={hasClipboard}
      >
        <div className="flex min-h-0 flex-1 flex-col bg-background">
          <SelectionLockBanner />
          <ReplacedFilesNotice key={folderPath} files={folder.contents?.files} />
          {folder.contents?.hasHeic && !isEmpty && (
            <p className="flex-none border-b px-3 py-1 text-sm text-muted-foreground">
              {t('grid.emptyFolderHeic')}
            </p>
          )}
          {hasFiles && (
            <div className="min-h-0 flex-1">
              <FileList key={props.folderPath} {...props} />
            </div>
          )}
          {!hasFiles && lists.isSearched && <NoSearchMatch />}
          {!hasFiles && !lists.isSearched && lists.totalCount > 0 && (
            <EmptyState className="text-destructive" title={t('grid.activeFilter.noMatch')} />
          )}
          {isEmpty && <EmptyState title={t('grid.emptyFolder')} description={t('grid.emptyFolderHeic')} />}
        </div>
      </GridBackgroundMenu>
    </>
  );
}
