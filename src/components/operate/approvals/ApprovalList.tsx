import { useInfiniteQuery } from '@tanstack/react-query';
import { type ReactElement, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { ApprovalListItem, Verdict } from '../../../../common/agencies/approvals';
import { splitFolderAndName } from '../../../lib/agencies/schedule-rules';
import { fetchApprovalList } from '../../../lib/agencies/statuses/approvals';
import { formatRejectionReason } from '../../../lib/agencies/statuses/rejections';
import { timeOf } from '../../../lib/jobs/history';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Spinner } from '../../ui/spinner';

const APPROVAL_LIST_FIRST_FETCH = 200;
const APPROVAL_LIST_PAGE_SIZE = 100;
const DAY = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric', year: 'numeric' });

type SortKey = 'date' | 'filename' | 'reason';

interface Entry {
  id: string;
  path: string;
  /** 0 when it is not known. */
  date: number;
  filename: string;
  reason: string;
}

function entryOf(item: ApprovalListItem): Entry {
  const date = item.dateChecked || item.dateReviewed || item.dateSubmitted || '';
  return {
    id: item.fileId,
    path: item.filePath,
    // A bare day would be read as UTC, and shown as the day before in the Americas.
    date: timeOf(/^\d{4}-\d\d-\d\d$/.test(date) ? `${date}T12:00` : date) || 0,
    filename: item.fileName || item.fileId,
    reason: formatRejectionReason(item.reason),
  };
}

export interface ApprovalListProps {
  agency: TrackedAgency;
  status: Verdict;
  onNavigateToFile?: (folder: string, fileName: string) => void;
}

export function ApprovalList({ agency, status, onNavigateToFile }: ApprovalListProps): ReactElement {
  const { t, i18n } = useTranslation('operate');
  const [chosenPage, setPage] = useState(1);
  const [sort, setSort] = useState({ key: 'date' as SortKey, isAscending: false });
  const { entries, isLoading } = useApprovalList(agency, status, chosenPage);
  const sorted = useMemo(() => {
    const { key, isAscending } = sort;
    const compare = (a: Entry, b: Entry) => (key === 'date' ? a.date - b.date : a[key].localeCompare(b[key]));
    return entries.toSorted((a, b) => (isAscending ? compare(a, b) : compare(b, a)));
  }, [entries, sort]);

  if (isLoading) return <Spinner className="mx-auto my-3" />;
  if (entries.length === 0)
    return <div className="border-t p-3 text-center text-muted-foreground">{t('approval.noRecords')}</div>;

  const hasReasons = status === 'rejected';
  const columns: SortKey[] = hasReasons ? ['date', 'filename', 'reason'] : ['date', 'filename'];
  const row = cn(
    'grid w-full gap-2 px-2.5 py-1 text-start',
    hasReasons ? 'grid-cols-[5rem_1fr_1fr]' : 'grid-cols-[5rem_1fr]',
  );
  const totalPages = Math.ceil(sorted.length / APPROVAL_LIST_PAGE_SIZE);
  // The last one may have lost all its files.
  const page = Math.min(chosenPage, totalPages);
  const sortBy = (key: SortKey) => {
    setSort({ key, isAscending: key === sort.key ? !sort.isAscending : key === 'filename' });
    setPage(1);
  };
  const reveal = (path: string) => {
    const { folder, filename } = splitFolderAndName(path);
    onNavigateToFile?.(folder, filename);
  };

  return (
    <div className="border-t text-xs">
      <div className={cn(row, 'font-medium text-muted-foreground')}>
        {columns.map((key) => (
          <button
            key={key}
            type="button"
            className="text-start hover:text-foreground"
            onClick={() => sortBy(key)}
          >
            {t(`approval.${key}`)}
            {key === sort.key && (sort.isAscending ? ' ▲' : ' ▼')}
          </button>
        ))}
      </div>
      <div key={page} className="max-h-72 overflow-y-auto">
        {sorted.slice((page - 1) * APPROVAL_LIST_PAGE_SIZE, page * APPROVAL_LIST_PAGE_SIZE).map((entry) => (
          <button
            key={entry.id}
            type="button"
            className={cn(row, 'hover:bg-hover')}
            onClick={() => reveal(entry.path)}
          >
            <span className="whitespace-nowrap text-muted-foreground">
              {entry.date > 0 && DAY.format(entry.date)}
            </span>
            <span className="truncate" title={entry.path}>
              {entry.filename}
            </span>
            {hasReasons && (
              <span className="truncate text-muted-foreground" title={entry.reason}>
                {agency === 'getty' ? entry.reason : entry.reason.split(':')[0]}
              </span>
            )}
          </button>
        ))}
      </div>
      {totalPages > 1 && (
        <div className="flex items-center gap-1 border-t py-1 ps-2.5 pe-1 text-muted-foreground">
          <span className="me-auto">
            {t('common:pagination.totalItems', {
              replace: { count: sorted.length.toLocaleString(i18n.language) },
            })}
          </span>
          <Button size="sm" variant="ghost" disabled={page === 1} onClick={() => setPage(page - 1)}>
            {t('common:pagination.prev')}
          </Button>
          {t('common:pagination.pageOf', { page, totalPages })}
          <Button size="sm" variant="ghost" disabled={page >= totalPages} onClick={() => setPage(page + 1)}>
            {t('common:pagination.next')}
          </Button>
        </div>
      )}
    </div>
  );
}

/** Reads ahead of the page that is shown. A list that is closed forgets what it read. */
function useApprovalList(agency: TrackedAgency, status: Verdict, page: number) {
  const { data, isLoading, isFetching, isError, hasNextPage, fetchNextPage } = useInfiniteQuery({
    queryKey: ['approval-list', agency, status],
    queryFn: ({ pageParam: { limit, offset } }) => fetchApprovalList(agency, status, limit, offset),
    initialPageParam: { limit: APPROVAL_LIST_FIRST_FETCH, offset: 0 },
    getNextPageParam: ({ items }, _, { limit, offset }) =>
      items.length < limit ? undefined : { limit: APPROVAL_LIST_PAGE_SIZE, offset: offset + limit },
    gcTime: 0,
    retry: false,
  });
  const entries = useMemo(() => {
    const items = data?.pages.flatMap(({ items }) => items).filter(({ filePath }) => filePath) ?? [];
    // A verdict that arrives between two reads shifts the list by one.
    return [...new Map(items.map((item) => [item.fileId, entryOf(item)])).values()];
  }, [data]);
  const wantsMore =
    hasNextPage && !isFetching && !isError && entries.length <= (page + 1) * APPROVAL_LIST_PAGE_SIZE;
  useEffect(() => {
    if (wantsMore) void fetchNextPage();
  }, [wantsMore, fetchNextPage]);
  return { entries, isLoading };
}
