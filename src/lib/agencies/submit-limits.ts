import { useQuery } from '@tanstack/react-query';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { SubmitLimitStatus } from '../../../common/agencies/preflight';
import type { LimitHit } from '../../../common/jobs/history';
import { isRecord } from '../../../common/json';
import type { ReportMediaType } from '../../../common/reports/report';
import { callServer } from '../client/api';

export interface QuotaLine {
  mediaType: ReportMediaType;
  cap: number;
  remaining: number;
  selected: number;
}

export type SubmitNoticeLine = LimitHit | QuotaLine;

const DAY_MS = 86_400_000;

const EMPTY_LIMIT_STATUS: SubmitLimitStatus = { limits: [] };

const hasLimitStatus = (agency: TrackedAgency) => agency !== 'getty';

/** Read afresh for each question, and empty until then. */
export function useSubmitLimitStatus(agency: TrackedAgency): SubmitLimitStatus {
  const { data, isFetchedAfterMount } = useQuery({
    queryKey: ['submit-limit-status', agency],
    queryFn: () => fetchSubmitLimitStatus(agency),
    enabled: hasLimitStatus(agency),
    gcTime: 0,
    refetchOnMount: 'always',
    retry: false,
  });
  return (isFetchedAfterMount && data) || EMPTY_LIMIT_STATUS;
}

/** For uploads that nobody watches: after a day it is worth another try. */
export async function leaveOutLimited<File extends { name: string }>(
  agency: TrackedAgency,
  files: readonly File[],
): Promise<File[]> {
  const { limits } = hasLimitStatus(agency) ? await fetchSubmitLimitStatus(agency) : EMPTY_LIMIT_STATUS;
  const recent = limits.filter(({ at }) => Date.now() - Date.parse(at) < DAY_MS);
  return files.filter((file) => submitLimitLines(agency, { limits: recent }, [file]).length === 0);
}

/** Never fails: the notice is only advice. */
async function fetchSubmitLimitStatus(agency: TrackedAgency): Promise<SubmitLimitStatus> {
  const address = `/api/microstock/limit-status?agency=${agency}`;
  const answer = await callServer<SubmitLimitStatus>(address).catch(() => null);
  if (!answer?.ok || !Array.isArray(answer.body?.limits)) return EMPTY_LIMIT_STATUS;
  const { limits, quota } = answer.body;
  const hasQuota = agency === 'shutterstock' && isFigures(quota?.photo) && isFigures(quota?.video);
  return { limits: limits.filter(isRefusal), ...(hasQuota && { quota }) };
}

export function submitLimitLines(
  agency: TrackedAgency,
  { limits, quota }: SubmitLimitStatus,
  files: readonly { name: string }[],
): SubmitNoticeLine[] {
  if (agency !== 'shutterstock') return limits;
  const countOf = (type: ReportMediaType) =>
    files.filter(({ name }) => limitMediaTypeOfName(name) === type).length;
  const refusals = limits.filter(({ mediaType }) => mediaType === null || countOf(mediaType) > 0);
  if (!quota) return refusals;
  const overQuota = (['video', 'photo'] as const).flatMap((mediaType): QuotaLine[] => {
    const { cap, remaining } = quota[mediaType];
    const selected = countOf(mediaType);
    const isTold = refusals.some((refusal) => refusal.mediaType === mediaType);
    return selected > remaining && !isTold ? [{ mediaType, cap, remaining, selected }] : [];
  });
  return [...refusals, ...overQuota];
}

function limitMediaTypeOfName(name: string): ReportMediaType | undefined {
  if (/.\.(jpe?g|png|tiff?)$/i.test(name)) return 'photo';
  return /.\.(mp4|mov|avi|mkv)$/i.test(name) ? 'video' : undefined;
}

function isRefusal(entry: unknown): boolean {
  if (!isRecord(entry) || typeof entry.at !== 'string' || Number.isNaN(Date.parse(entry.at))) return false;
  return entry.mediaType === null || entry.mediaType === 'photo' || entry.mediaType === 'video';
}

function isFigures(value: unknown): boolean {
  const isCount = (count: unknown) => typeof count === 'number' && Number.isFinite(count) && count >= 0;
  return isRecord(value) && [value.used, value.cap, value.remaining].every(isCount);
}
