import type { ReactElement, RefObject } from 'react';
import { useTranslation } from 'react-i18next';
import { SEARCH_RENDER_PAGE_SIZES } from '../../lib/view/search-options';
import { Button } from '../ui/button';
import type { FileActions } from '../workspace/files/file-actions';
import { useToolbarControls } from '../workspace/grid/list-controls';
import type { SearchLists } from '../workspace/lists/search-lists';
import { guarded } from '../workspace/state/questions';
import { setterOf, useScreen } from '../workspace/state/screen-state';
import { useSelectedFiles } from '../workspace/state/selection';
import type { OpenFolderActions } from '../workspace/toolbar/background-actions';
import { FileGridToolbar } from '../workspace/toolbar/FileGridToolbar';
import { type AdvancedSearch, useSearchField } from './advanced-search';
import { pageCount } from './hits';

interface SearchToolbarProps {
  search: AdvancedSearch;
  lists: SearchLists;
  gridWidth: number;
  fileActions: FileActions;
  actions: OpenFolderActions;
  searchInputRef: RefObject<HTMLInputElement | null>;
}

const setViewMode = setterOf('viewMode');

/** The bars above the search results. */
export function SearchToolbar(props: SearchToolbarProps): ReactElement {
  const { search, lists, gridWidth, fileActions, actions, searchInputRef } = props;
  const { t } = useTranslation('search');
  const count = useSearchField(search, 'hits').paths.length;
  return (
    <FileGridToolbar
      {...useToolbarControls(gridWidth, 'searchTextInResults')}
      folderName={t('results.title', { total: count })}
      mediaCounts={lists.mediaCounts}
      readyCount={lists.readyCount}
      incompleteCount={lists.incompleteCount}
      searchInputRef={searchInputRef}
      viewMode={useScreen('viewMode')}
      onViewModeChange={setViewMode}
      hasClipboard={useScreen('copiedFiles').length > 0}
      selectedCount={useSelectedFiles().length}
      onCopy={guarded(actions.copySelection)}
      onPaste={guarded(() => void actions.pasteFiles())}
      onRename={fileActions.renameSelection}
      onDelete={fileActions.deleteSelection}
      pageSize={useSearchField(search, 'renderPageSize')}
      pageSizes={SEARCH_RENDER_PAGE_SIZES}
      onPageSizeChange={search.setRenderPageSize}
      groupByFolder={useSearchField(search, 'groupByFolder')}
      onGroupByFolderChange={search.setGroupByFolder}
      pagination={<Pager search={search} />}
    />
  );
}

function Pager({ search }: { search: AdvancedSearch }): ReactElement | null {
  const { t } = useTranslation('search');
  const page = useSearchField(search, 'renderPage');
  const pageSize = useSearchField(search, 'renderPageSize');
  const pages = pageCount(useSearchField(search, 'visible').length, pageSize);
  if (pages === 1) return null;
  return (
    <span className="flex items-center gap-1 tabular-nums">
      <Button size="sm" disabled={page === 1} onClick={() => search.goToPage(page - 1)}>
        {t('results.previous')}
      </Button>
      {t('results.page', { page, pages })}
      <Button size="sm" disabled={page === pages} onClick={() => search.goToPage(page + 1)}>
        {t('results.next')}
      </Button>
    </span>
  );
}
