import { useQuery } from '@tanstack/react-query';
import { callServer } from '../client/api';

/** What the recording of agency replies has gathered so far. */
export interface AgencyRecordingsSummary {
  files: number;
  bytes: number;
}

export async function fetchAgencyRecordingsSummary(signal?: AbortSignal): Promise<AgencyRecordingsSummary> {
  const { ok, status, body } = await callServer<Partial<AgencyRecordingsSummary>>(
    '/api/agency-recordings/summary',
    { signal },
  );
  if (!ok) throw new Error(`Failed to read the recording summary (status ${status})`);
  return { files: countOf(body?.files), bytes: countOf(body?.bytes) };
}

/** Nothing while the recording is off. */
export function useAgencyRecordingsSummary(enabled: boolean): AgencyRecordingsSummary | undefined {
  const { data } = useQuery({
    queryKey: ['agency-recordings-summary'],
    queryFn: ({ signal }) => fetchAgencyRecordingsSummary(signal),
    enabled,
    staleTime: 0,
  });
  return enabled ? data : undefined;
}

export function formatRecordingMegabytes(bytes: number): string {
  return (countOf(bytes) / 1024 ** 2).toFixed(1);
}

function countOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0;
}
