import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ReportAgencyFilter } from '../../lib/reports/counts';
import { handleBackfillHistory, handleFetchEarnings, logEarnings } from '../../lib/reports/earnings-actions';
import { earningsQuery, NO_EARNINGS } from '../../lib/reports/earnings-requests';
import { REPORT_AGENCIES } from '../../lib/reports/formats';
import { useReport, useReportAutoRefresh, useSubmittingAgencies } from '../../lib/reports/use-report';
import { useAgencyEnabled } from '../../lib/settings/settings';
import { Button } from '../ui/button';
import { Segmented } from '../ui/choices';
import { EmptyState, Notice, ScrollArea } from '../ui/display';
import { EarningsSection } from './EarningsSection';
import { RefreshButton } from './RefreshButton';
import { SubmissionsSection } from './SubmissionsSection';

/** What the work has earned, and what became of the files. Its texts are English in every language. */
export function MsReportScreen(): ReactElement {
  const { t } = useTranslation('submission');
  const queryClient = useQueryClient();
  const { enabledList, enabledSet } = useAgencyEnabled();
  const autoRefresh = useReportAutoRefresh();
  const report = useReport(autoRefresh.enabled);
  const earnings = useQuery(earningsQuery);
  const fetching = useMutation({ mutationFn: () => handleFetchEarnings(enabledList, { queryClient, t }) });
  const backfilling = useMutation({ mutationFn: () => handleBackfillHistory({ queryClient, t }) });
  const isSubmitting = useSubmittingAgencies().some((agency) => enabledSet.has(agency));

  const [filter, setFilter] = useState<ReportAgencyFilter>('all');
  if (filter !== 'all' && !enabledSet.has(filter)) setFilter('all');

  useEffect(() => {
    if (earnings.data) logEarnings(earnings.data);
  }, [earnings.data]);

  const refresh = () => {
    void report.refetch({ cancelRefetch: false });
    void earnings.refetch();
  };
  const toggleAutoRefresh = () => {
    autoRefresh.setEnabled(!autoRefresh.enabled);
    if (!autoRefresh.enabled) refresh();
  };

  if (report.isPending) return <EmptyState title="Loading report..." />;
  if (report.isError) {
    return (
      <EmptyState title="Failed to load report" description={report.error.message}>
        <Button onClick={refresh}>Retry</Button>
      </EmptyState>
    );
  }
  if (enabledList.length === 0) {
    return (
      <EmptyState
        title="No agencies enabled"
        description="Enable at least one agency in Settings → Credentials to see the report."
      />
    );
  }

  const fetchLabel = fetching.isPending ? 'Fetching...' : '$ Fetch Earnings';
  return (
    <div className="flex h-full min-h-0 flex-1 flex-col tabular-nums">
      <div className="flex flex-none flex-col gap-2 border-b p-3">
        <div className="flex items-center justify-between gap-2">
          <h2 className="text-lg font-semibold">MS-Report</h2>
          <Button
            busy={fetching.isPending}
            disabled={isSubmitting || earnings.isPending}
            title={
              isSubmitting ? t('actionButtonMutedTooltip') : 'Fetch live earnings from Adobe + Shutterstock'
            }
            onClick={() => fetching.mutate()}
          >
            {isSubmitting ? t('actionButtonMutedLabel') : fetchLabel}
          </Button>
        </div>
        <Segmented<ReportAgencyFilter>
          label="Agency filter"
          className="*:flex-1"
          value={filter}
          onValueChange={setFilter}
          options={[
            { value: 'all', label: 'All' },
            ...enabledList.map((value) => ({ value, label: REPORT_AGENCIES[value].name })),
          ]}
        />
      </div>
      <ScrollArea className="flex-1">
        <div className="flex flex-col gap-4 p-3">
          {earnings.isError && <Notice tone="danger">{earnings.error.message}</Notice>}
          {!earnings.isPending && (
            <EarningsSection
              stored={earnings.data ?? NO_EARNINGS}
              filter={filter}
              enabled={enabledSet}
              isBackfilling={backfilling.isPending}
              onBackfill={() => backfilling.mutate()}
            />
          )}
          <SubmissionsSection
            daily={report.data.daily ?? []}
            filter={filter}
            enabled={enabledSet}
            refreshButton={
              <RefreshButton
                autoRefresh={autoRefresh.enabled}
                onShortPress={refresh}
                onLongPress={toggleAutoRefresh}
              />
            }
          />
        </div>
      </ScrollArea>
    </div>
  );
}
