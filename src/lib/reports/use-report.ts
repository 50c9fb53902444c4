import { useQuery } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { agencyKey, TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import type { ReportAgency } from '../../../common/reports/report';
import { fetchMsReport, msReportQuery } from '../agencies/ms-report';
import { useRunningStepTypes } from '../client/jobs-store';
import { usePersistedChoice } from '../shell/page-storage';

const AUTO_REFRESH_STORAGE_KEY = 'cvo:ms-report:auto-refresh';
const AUTO_REFRESH_INTERVAL_MS = 30_000;

export function useReportAutoRefresh() {
  const [stored, store] = usePersistedChoice(AUTO_REFRESH_STORAGE_KEY, ['1', '0'], '1');
  return { enabled: stored === '1', setEnabled: (on: boolean) => store(on ? '1' : '0') };
}

/** The counts for the report's screen, whose first request has the server count them anew. */
export function useReport(autoRefresh: boolean) {
  const isFirstFetch = useRef(true);
  const report = useQuery({
    ...msReportQuery,
    queryFn() {
      const rebuild = isFirstFetch.current;
      isFirstFetch.current = false;
      return fetchMsReport(rebuild);
    },
    staleTime: 0,
    retry: 1,
  });

  // Not left to the query client, which on this page takes a hidden window for one in front.
  const { refetch } = report;
  useEffect(() => {
    if (!autoRefresh) return;
    const refresh = () => void (document.hidden || refetch({ cancelRefetch: false }));
    const timer = setInterval(refresh, AUTO_REFRESH_INTERVAL_MS);
    document.addEventListener('visibilitychange', refresh);
    return () => {
      clearInterval(timer);
      document.removeEventListener('visibilitychange', refresh);
    };
  }, [autoRefresh, refetch]);

  return report;
}

/** Those whose browser is taken by a submission. */
export function useSubmittingAgencies(): ReportAgency[] {
  const running = useRunningStepTypes();
  return TRACKED_AGENCIES.filter((id) => running.includes(id)).map(agencyKey);
}
