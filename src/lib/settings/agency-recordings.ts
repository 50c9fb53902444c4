import { useQuery } from '@tanstack/react-query';
import type { RecordingsSummary } from '../../../common/agencies/browser';
import { callServer } from '../client/api';

const BYTES_PER_MB = 1024 * 1024;

/** How much the recorder of agency replies has kept; asked for only while it is on. */
export function useAgencyRecordingsSummary(enabled: boolean): RecordingsSummary | undefined {
  const { data } = useQuery({
    queryKey: ['agency-recordings-summary'],
    queryFn: fetchAgencyRecordingsSummary,
    enabled,
  });
  return enabled ? data : undefined;
}

export function formatRecordingMegabytes(bytes: number): string {
  return (amountOf(bytes) / BYTES_PER_MB).toFixed(1);
}

async function fetchAgencyRecordingsSummary(): Promise<RecordingsSummary> {
  const { ok, status, body } = await callServer<RecordingsSummary>('/api/agency-recordings/summary');
  if (!ok) throw new Error(`Failed to read the recording summary (status ${status})`);
  return { files: amountOf(body?.files), bytes: amountOf(body?.bytes) };
}

function amountOf(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0;
}
