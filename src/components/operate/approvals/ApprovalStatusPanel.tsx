import { useQuery, useQueryClient } from '@tanstack/react-query';
import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { Verdict } from '../../../../common/agencies/approvals';
import { fetchApprovalCounts } from '../../../lib/agencies/statuses/approvals';
import { subscribeServerEvents } from '../../../lib/client/event-bus';
import { useApprovalCheck, useApprovalDelta } from '../../../processing/approvals/approval-check';
import { VERDICTS } from '../../../processing/approvals/ranges';
import { cn } from '../../ui/cn';
import { Spinner } from '../../ui/spinner';
import { ApprovalList, type ApprovalListProps } from './ApprovalList';

const APPROVAL_COUNT_DEBOUNCE_MS = 500;
const COLORS = { approved: 'text-success', rejected: 'text-destructive' };

/** How many of the agency's files are approved and rejected, and on a click which. */
export function ApprovalStatusPanel(props: Omit<ApprovalListProps, 'status'>): ReactElement | null {
  const { t, i18n } = useTranslation('operate');
  const { data: counts, isLoading } = useApprovalCounts(props.agency);
  const delta = useApprovalDelta(props.agency);
  const [open, setOpen] = useState<Verdict>();
  if (isLoading) return <Spinner className="mx-auto my-3" />;
  if (!counts) return null;
  if (counts.approved + counts.rejected === 0) {
    const text = t(delta ? 'approval.stillNoVerdicts' : 'approval.noVerdicts');
    return <p className="py-3 text-center text-sm text-muted-foreground">{text}</p>;
  }
  return (
    <section aria-label={t('approval.title')} className="rounded-md border">
      <h3 className="px-2.5 pt-2 text-xs font-medium text-muted-foreground">{t('approval.title')}</h3>
      <div className="grid grid-cols-2 gap-1 p-1">
        {VERDICTS.map((status) => (
          <button
            key={status}
            type="button"
            aria-expanded={open === status}
            className="rounded-sm py-1.5 tabular-nums hover:bg-hover"
            onClick={() => setOpen(open === status ? undefined : status)}
          >
            <span className={cn('text-lg font-semibold', COLORS[status], open === status && 'underline')}>
              {counts[status].toLocaleString(i18n.language)}
            </span>
            {delta && <span className={cn('ms-1 text-xs', COLORS[status])}>+{delta[status]}</span>}
            <span className="block text-xs text-muted-foreground">
              {`${t(`approval.${status}`)} ${open === status ? '▴' : '▾'}`}
            </span>
          </button>
        ))}
      </div>
      {open && <ApprovalList key={open} {...props} status={open} />}
    </section>
  );
}

function useApprovalCounts(agency: TrackedAgency) {
  const queryClient = useQueryClient();
  const query = useQuery({
    queryKey: ['approval-count', agency],
    queryFn: () => fetchApprovalCounts(agency),
    retry: false,
  });
  const { refetch } = query;
  const { summary } = useApprovalCheck(agency).state;
  useEffect(() => {
    if (summary) void refetch();
  }, [summary, refetch]);
  useEffect(() => {
    // A check sends one of these for each write.
    let timer: ReturnType<typeof setTimeout> | undefined;
    let hasLostFiles = false;
    const unsubscribe = subscribeServerEvents('status', (event) => {
      const isLoss = event.type === 'status:cleared' || event.type === 'files:left';
      if (!isLoss && event.type !== 'approval:changed') return;
      if ('agency' in event && event.agency !== agency) return;
      hasLostFiles ||= isLoss;
      timer ??= setTimeout(() => {
        timer = undefined;
        void refetch();
        // An open list does not follow new verdicts: it would change under its reader all through a check.
        if (hasLostFiles) void queryClient.invalidateQueries({ queryKey: ['approval-list', agency] });
        hasLostFiles = false;
      }, APPROVAL_COUNT_DEBOUNCE_MS);
    });
    return () => {
      unsubscribe();
      clearTimeout(timer);
    };
  }, [agency, refetch, queryClient]);
  return query;
}
