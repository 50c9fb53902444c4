import { queryOptions } from '@tanstack/react-query';
import type { MicrostockReport } from '../../../common/reports/report';
import { callServer } from '../client/api';

/** `rebuild` has the server count everything anew, which takes a while in a large library. */
export async function fetchMsReport(rebuild = false): Promise<MicrostockReport> {
  const path = rebuild ? '/api/microstock/report?rebuild=true' : '/api/microstock/report';
  const { ok, status, body } = await callServer<MicrostockReport>(path);
  if (!ok || !body) throw new Error(`Report fetch failed: ${status}`);
  return body;
}

export const msReportQuery = queryOptions({
  queryKey: ['ms-report'],
  queryFn: () => fetchMsReport(),
  staleTime: 30_000,
});
