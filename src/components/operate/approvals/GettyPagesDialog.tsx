import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { GettyBatchPageCount, GettyBatchPageSummary } from '../../../../common/agencies/approvals';
import { pagesWithNewReviews } from '../../../processing/approvals/ranges';
import { Button } from '../../ui/button';
import { Checkbox } from '../../ui/choices';
import { cn } from '../../ui/cn';
import { Dialog, DialogBody } from '../../ui/dialog';
import { ApprovalDialogFooter } from './ApprovalDialogFooter';

interface Column {
  head: string;
  field: keyof GettyBatchPageSummary;
  mark: string;
  color: string;
  /** How many of them are not stored yet. */
  news?: (page: GettyBatchPageSummary) => number;
}

// biome-ignore format: a table
const COLUMNS: readonly Column[] = [
  { head: 'accepted', field: 'accepted', mark: '✓', color: 'text-success', news: (page) => page.trackedAccepted - page.dbApproved },
  { head: 'rejectedShort', field: 'rejected', mark: '✗', color: 'text-destructive', news: (page) => page.trackedRejected - page.dbRejected },
  { head: 'revision', field: 'needsRevision', mark: '⟳', color: 'text-warning' },
  { head: 'review', field: 'inReview', mark: '◎', color: 'text-foreground' },
  { head: 'pending', field: 'notSubmitted', mark: '◇', color: 'text-muted-foreground' },
];

const ROW =
  'grid min-h-7 grid-cols-[7rem_repeat(5,1fr)] items-center gap-1 tabular-nums max-sm:grid-cols-5 max-sm:py-1 max-sm:*:first:col-span-full';

interface GettyPagesDialogProps {
  overview: GettyBatchPageCount;
  onFetch: (pages: number[]) => unknown;
  onClose: () => void;
}

/** Which pages of Getty's batch list to read. Those with news are ticked. */
export function GettyPagesDialog({ overview, onFetch, onClose }: GettyPagesDialogProps): ReactElement {
  const { t } = useTranslation('operate');
  const { totalPages, pageSummaries } = overview;
  const wanted = pagesWithNewReviews(pageSummaries);
  const pages = Array.from({ length: totalPages }, (_, at) => at + 1);
  const [selected, setSelected] = useState(wanted);
  const hasSummaries = pageSummaries.length > 0;
  const fetchSelected = () => {
    onClose();
    onFetch(selected.toSorted((a, b) => a - b));
  };
  return (
    <Dialog open width={560} title={t('approval.selectBatchPages', { total: totalPages })} onClose={onClose}>
      <DialogBody>
        <div className={cn(ROW, 'border-b')}>
          <Checkbox
            checked={totalPages > 0 && selected.length === totalPages}
            onCheckedChange={(all) => setSelected(all ? pages : [1])}
          >
            {t('common:button.selectAll')}
          </Checkbox>
          {hasSummaries &&
            COLUMNS.map(({ head, color }) => (
              <span key={head} className={cn('text-end text-xs', color)}>
                {t(`approval.${head}`)}
              </span>
            ))}
        </div>
        <div className="max-h-72 overflow-y-auto">
          {pages.map((page) => (
            <div key={page} className={ROW}>
              <Checkbox
                checked={selected.includes(page)}
                onCheckedChange={(on) =>
                  setSelected(on ? [...selected, page] : selected.filter((other) => other !== page))
                }
              >
                {t('approval.page', { page })}
              </Checkbox>
              <Counts summary={pageSummaries.find((summary) => summary.page === page)} />
            </div>
          ))}
        </div>
        {hasSummaries && (
          <div className={cn('mt-2 text-sm', wanted.length > 0 ? 'text-warning' : 'text-muted-foreground')}>
            {wanted.length > 0 ? t('approval.diffHint', { count: wanted.length }) : t('approval.allSynced')}
          </div>
        )}
      </DialogBody>
      <ApprovalDialogFooter>
        <Button variant="primary" disabled={selected.length === 0} onClick={fetchSelected}>
          {t('approval.fetchSelected')}
        </Button>
      </ApprovalDialogFooter>
    </Dialog>
  );
}

function Counts({ summary }: { summary?: GettyBatchPageSummary }): ReactElement[] | undefined {
  return (
    summary &&
    COLUMNS.map(({ field, mark, color, news }) => {
      const fresh = news?.(summary) ?? 0;
      return (
        <span key={field} className={cn('text-end text-sm', color)}>
          {summary[field] > 0 && `${summary[field]}${mark}`}
          {fresh > 0 && <b className="ms-1">+{fresh}</b>}
        </span>
      );
    })
  );
}
