import { queryOptions } from '@tanstack/react-query';
import type { MicrostockReport } from '../../../common/reports/report';
import { fetchJson } from '../client/api';

export const fetchMsReport = () => fetchJson<MicrostockReport>('/api/microstock/report');

export const msReportQuery = queryOptions({
  queryKey: ['ms-report'],
  queryFn: fetchMsReport,
  staleTime: 30_000,
});
