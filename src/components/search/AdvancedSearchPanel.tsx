import { memo, type ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { Library } from '../../lib/search/list-request';
import { ConfirmDialog } from '../common/ConfirmDialog';
import { SourceUnavailableNotice } from '../common/source-unavailable';
import { type AdvancedSearch, canSearch, useSearchField } from './advanced-search';
import { SearchFolderList } from './SearchFolderList';
import { SearchForm } from './SearchForm';
import { SearchStatusBar } from './SearchStatusBar';

interface AdvancedSearchPanelProps extends Library {
  search: AdvancedSearch;
  /** The folder was there a moment ago. */
  onOpenInWorkspace: (folder: string) => void;
}

/** The left side of the search tab: what to look for, and the folders in which it was found. */
export const AdvancedSearchPanel = memo(function AdvancedSearchPanel(
  props: AdvancedSearchPanelProps,
): ReactElement {
  const { search, workspaces, folderFlags, onOpenInWorkspace } = props;
  const { paths } = useSearchField(search, 'hits');
  const unavailableFolder = useSearchField(search, 'unavailableFolder');
  const openInWorkspace = async (folder: string) => {
    if (await search.verifyFolderOnOpen(folder)) onOpenInWorkspace(folder);
  };
  return (
    <div className="flex h-full min-h-0 flex-col overflow-y-auto">
      <SearchForm search={search} workspaces={workspaces} folderFlags={folderFlags} />
      <SearchStatusBar search={search} />
      {unavailableFolder && (
        <div className="flex-none p-2">
          <SourceUnavailableNotice
            error={unavailableFolder}
            onRetry={() => void search.verifyFolderOnOpen(unavailableFolder.path ?? unavailableFolder.root)}
          />
        </div>
      )}
      {paths.length > 0 ? (
        <SearchFolderList search={search} onOpenInWorkspace={openInWorkspace} />
      ) : (
        <NothingFound search={search} />
      )}
      <PurgeQuestion search={search} />
    </div>
  );
});

function NothingFound({ search }: { search: AdvancedSearch }): ReactElement | null {
  const { t } = useTranslation('search');
  const filters = useSearchField(search, 'filters');
  const error = useSearchField(search, 'error');
  const isLoading = useSearchField(search, 'isLoading');
  const hasSearched = useSearchField(search, 'hasSearched');
  if (isLoading && !hasSearched) return null;
  if (error !== null) {
    return (
      <div role="alert" className="p-3 text-sm text-destructive select-text">
        {t('advanced.searchFailed', { message: error })}
      </div>
    );
  }
  // Chosen folders alone ask for nothing yet.
  const isAsked = canSearch({ ...filters, folderScope: [] });
  return (
    <p className="p-3 text-center text-sm text-muted-foreground">
      {t(isAsked ? 'advanced.noResults' : 'advanced.enterQuery')}
    </p>
  );
}

function PurgeQuestion({ search }: { search: AdvancedSearch }): ReactElement {
  const { t } = useTranslation(['search', 'common']);
  const folder = useSearchField(search, 'missingFolder');
  return (
    <ConfirmDialog
      open={folder !== null}
      title={t('advanced.folderMissingTitle')}
      description={t('advanced.folderMissingBody', { folder })}
      variant="destructive"
      confirmLabel={t('common:button.delete')}
      cancelLabel={t('common:button.cancel')}
      onConfirm={() => void search.confirmMissingFolderPurge()}
      onCancel={() => search.set({ missingFolder: null })}
    />
  );
}
