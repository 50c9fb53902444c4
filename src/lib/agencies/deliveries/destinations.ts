import { queryOptions, useQuery, useQueryClient } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import type {
  DestinationInput,
  DestinationTestResult,
  DestinationUploadBody,
  DestinationView,
  RunState,
} from '../../../../common/agencies/deliveries/destinations';
import { isRecord } from '../../../../common/json';
import type { ChosenFiles } from '../../../../common/library/file-numbers';
import { callServer, fetchJson } from '../../client/api';
import type { Translate } from '../../text/i18n';
import { httpStatus, type Outcome, requestJson, serverAnswered, withPassword } from './answers';

const ALL = '/api/ftp-destinations';
const NONE: readonly DestinationView[] = [];

export const destinationAddress = (id: string) => `${ALL}/${encodeURIComponent(id)}`;

/** Whoever follows the runs marks it as stale when another window or device changes the list. */
export const destinationsQuery = queryOptions({
  queryKey: ['ftp-destinations'],
  queryFn: fetchFtpDestinations,
  refetchOnWindowFocus: true,
});

export function useFtpDestinations(): {
  destinations: readonly DestinationView[];
  isLoaded: boolean;
  isError: boolean;
} {
  const { data, isError } = useQuery(destinationsQuery);
  return { destinations: data ?? NONE, isLoaded: data !== undefined, isError };
}

async function fetchFtpDestinations(): Promise<readonly DestinationView[]> {
  const { ok, status, body } = await callServer<{ destinations?: DestinationView[] }>(ALL);
  if (!ok) throw new Error(`GET ${ALL} answered ${status}`);
  return Array.isArray(body?.destinations) ? body.destinations : NONE;
}

/** The changes of the list. Each settles once the list has been read again, whatever came of it. */
export function useDestinationChanges() {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const thenReread = async <Body>(request: Promise<Outcome<Body>>) => {
    const outcome = await request;
    const reread = queryClient.invalidateQueries({ queryKey: destinationsQuery.queryKey });
    // A server that is away would be asked several times over.
    if (outcome.ok) await reread;
    return outcome;
  };
  return {
    /** Without an id a new destination is made. */
    saveDestination: (id: string | undefined, body: DestinationInput) =>
      thenReread(
        requestJson<{ destination: DestinationView }>(
          id ? destinationAddress(id) : ALL,
          { method: id ? 'PUT' : 'POST', body },
          ({ destination }) => isRecord(destination),
          serverAnswered(t),
        ),
      ),
    deleteDestination: (id: string) =>
      thenReread(
        requestJson<{ removedRecords: number }>(
          destinationAddress(id),
          { method: 'DELETE' },
          ({ removedRecords }) => typeof removedRecords === 'number',
          serverAnswered(t),
        ),
      ),
  };
}

/** Why the destination cannot be used; null when it can. */
export async function testDestination(id: string, t: Translate): Promise<string | null> {
  const outcome = await withPassword(id, () =>
    requestJson<DestinationTestResult>(
      `${destinationAddress(id)}/test`,
      { method: 'POST' },
      (result) => result.ok || typeof result.message === 'string',
      httpStatus,
    ),
  );
  if (!outcome.ok) return t('settings:ftp.form.testFailed', { message: outcome.error.message });
  return outcome.body.ok ? null : outcome.body.message;
}

/** How many files are recorded as sent to the destination. */
export async function fetchUploadedCount(id: string): Promise<number> {
  const { uploadedCount } = await fetchJson<{ uploadedCount?: unknown }>(destinationAddress(id));
  if (typeof uploadedCount !== 'number') throw new Error('The answer has no count');
  return uploadedCount;
}

export function startDestinationUpload(id: string, body: DestinationUploadBody & ChosenFiles, t: Translate) {
  return withPassword(id, () =>
    requestJson<{ runId: string }>(
      `${destinationAddress(id)}/upload`,
      { method: 'POST', body },
      ({ runId }) => typeof runId === 'string',
      serverAnswered(t),
    ),
  );
}

/** Whether the server took the request. */
export function stopDestinationUpload(id: string): Promise<boolean> {
  return callServer(`${destinationAddress(id)}/stop`, { method: 'POST' }).then(
    ({ ok }) => ok,
    () => false,
  );
}

/** By destination id. */
export type DestinationRuns = Readonly<Record<string, RunState>>;

/** Null when there was no usable answer. */
export async function fetchDestinationRuns(): Promise<DestinationRuns | null> {
  const answer = await fetchJson<{ runs?: DestinationRuns }>('/api/ftp-destination-runs').catch(() => null);
  return isRecord(answer?.runs) ? answer.runs : null;
}
