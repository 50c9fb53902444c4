import { ChevronLeft, ChevronRight } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../ui/button';
import { type AdvancedSearch, useSearchField } from './advanced-search';
import { pageCount } from './hits';

/** How much was found, and which part of it is in view. */
export function SearchStatusBar({ search }: { search: AdvancedSearch }): ReactElement | null {
  const { t } = useTranslation('search');
  const { paths } = useSearchField(search, 'hits');
  const visibleCount = useSearchField(search, 'visible').length;
  const folderCount = useSearchField(search, 'selectedFolders').size;
  const page = useSearchField(search, 'renderPage');
  const pageSize = useSearchField(search, 'renderPageSize');
  const pages = pageCount(visibleCount, pageSize);
  if (paths.length === 0) return null;

  const start = (page - 1) * pageSize + 1;
  const end = Math.min(page * pageSize, visibleCount);
  const texts = [
    t('advanced.matches', { count: paths.length }),
    folderCount > 0 && t('advanced.selectedNarrow', { count: visibleCount, folders: folderCount }),
    pages > 1 && t('advanced.pageOf', { start, end, page, pages }),
  ];
  return (
    <div className="flex min-h-7 flex-none items-center gap-1 border-b px-2 py-1 text-sm text-muted-foreground">
      <span role="status" className="min-w-0 flex-1 tabular-nums">
        {texts.filter(Boolean).join(' · ')}
      </span>
      {pages > 1 && <PageButtons search={search} page={page} pages={pages} />}
    </div>
  );
}

interface PageButtonsProps {
  search: AdvancedSearch;
  page: number;
  pages: number;
}

function PageButtons({ search, page, pages }: PageButtonsProps): ReactElement {
  const { t } = useTranslation('search');
  return (
    <>
      <IconButton
        size="sm"
        label={t('advanced.previousPage')}
        disabled={page === 1}
        onClick={() => search.goToPage(page - 1)}
      >
        <ChevronLeft />
      </IconButton>
      <IconButton
        size="sm"
        label={t('advanced.nextPage')}
        disabled={page === pages}
        onClick={() => search.goToPage(page + 1)}
      >
        <ChevronRight />
      </IconButton>
    </>
  );
}
