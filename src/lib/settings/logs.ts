/*
 * Reads one of two server logs as text through the query cache and lets its user reload or empty
 * it. The route is both the address for reading and deleting and part of the cache key, so the two
 * logs never share an entry.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import { callServer, describeServerError, fetchJson } from '../client/api';
import { notify } from '../shell/toast';

const LOG_ROUTES = { debug: '/api/debug-log', error: '/api/error-log' };

export interface Log {
  text: string;
  /**
   * True after a failed read, while text may still hold the last good answer.
   */
  failed: boolean;
  refresh: () => unknown;
  clear: () => Promise<void>;
}

/** One of the server's two logs of today. */
export function useLog(kind: keyof typeof LOG_ROUTES, interval: number | false = false): Log {
  const { t } = useTranslation();
  const queryClient = useQueryClient();
  const path = LOG_ROUTES[kind];
  const queryKey = ['log', path];
  const { data, isError, refetch } = useQuery({
    queryKey,
    queryFn: async ({ signal }) => (await fetchJson<{ lines: string }>(path, { signal })).lines,
    refetchInterval: interval,
    staleTime: 0,
    retry: false,
  });
  const clear = async () => {
    const { ok, body } = await callServer(path, { method: 'DELETE' });
    // Readers see the emptied log without another request.
    if (ok) queryClient.setQueryData(queryKey, '');
    else notify.error(describeServerError(body, t));
  };
  return { text: data ?? '', failed: isError, refresh: refetch, clear };
}
