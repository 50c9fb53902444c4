import { queryOptions } from '@tanstack/react-query';
import { AGENCIES, TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import { BROWSER_LAUNCH_CODES } from '../../../common/agencies/browser';
import type {
  AgencyTaskResults,
  BackfillAnswer,
  EarningsPayload,
  LiveFetchAnswer,
} from '../../../common/reports/earnings';
import type { ReportAgency } from '../../../common/reports/report';
import { callServer, fetchJson } from '../client/api';
import type { Translate } from '../text/i18n';

const EARNINGS = '/api/microstock/report/earnings';

export const NO_EARNINGS: EarningsPayload = { history: [], live: {} };

export const EARNING_HISTORY_AGENCIES: readonly { key: ReportAgency; label: string }[] = TRACKED_AGENCIES.map(
  (agency) => ({ key: AGENCIES[agency].key, label: AGENCIES[agency].name }),
);

/** Changes only when somebody fetches, and who does so invalidates it. */
export const earningsQuery = queryOptions({
  queryKey: ['ms-earnings'],
  queryFn: fetchEarnings,
  staleTime: Infinity,
  retry: 1,
});

async function fetchEarnings(): Promise<EarningsPayload> {
  const { ok, status, body } = await callServer<EarningsPayload>(EARNINGS);
  if (!ok || !body) throw new Error(`Earnings fetch failed: ${status}`);
  return { ...NO_EARNINGS, ...body };
}

/** Of every enabled agency unless one is named. Only Getty heeds the months. May take minutes. */
export async function requestBackfill(
  agency?: ReportAgency,
  months?: readonly string[],
): Promise<AgencyTaskResults> {
  const query = agency
    ? `?${new URLSearchParams({ agency, ...(months && { periods: months.join() }) })}`
    : '';
  return (await fetchJson<BackfillAnswer>(`${EARNINGS}/backfill${query}`, { method: 'POST' }))
    .backfillResults;
}

export async function requestLiveFetch(skipped: readonly ReportAgency[]): Promise<AgencyTaskResults> {
  const path = `${EARNINGS}/fetch-live${skipped.length > 0 ? `?skip=${skipped.join()}` : ''}`;
  return (await fetchJson<LiveFetchAnswer>(path, { method: 'POST' })).fetchResults;
}

/** An English sentence, unless Chrome did not start. */
export function taskErrorText(error: string | undefined, t: Translate): string {
  if (!error) return t('common:error.unknown');
  return Object.values<string>(BROWSER_LAUNCH_CODES).includes(error) ? t(`errors:${error}`) : error;
}
