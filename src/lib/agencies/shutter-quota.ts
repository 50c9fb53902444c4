import { queryOptions } from '@tanstack/react-query';
import type { ShutterQuotaAnswer } from '../../../common/reports/quota';
import type { ReportMediaType } from '../../../common/reports/report';
import { callServer } from '../client/api';

const REREAD_MS = 30_000;

async function fetchShutterQuota(mediaType: ReportMediaType): Promise<ShutterQuotaAnswer> {
  const { ok, status, body } = await callServer<ShutterQuotaAnswer>(
    `/api/microstock/shutter-quota?mediaType=${mediaType}`,
  );
  if (!ok || !body) throw new Error(`Shutterstock quota fetch failed: ${status}`);
  return body;
}

export const shutterQuotaQuery = (mediaType: ReportMediaType) =>
  queryOptions({
    queryKey: ['shutter-quota', mediaType],
    queryFn: () => fetchShutterQuota(mediaType),
    refetchInterval: REREAD_MS,
    staleTime: REREAD_MS,
  });
