import { useQuery, useQueryClient } from '@tanstack/react-query';
import type { WanIpResult } from '../../../common/remote-access';
import { fetchJson } from '../client/api';

/* Where other devices find this computer. */

export function useLanIps(): string[] {
  const { data: lanIps = [] } = useQuery({
    queryKey: ['lan-addresses'],
    queryFn: async ({ signal }) =>
      (await fetchJson<{ lanIps: string[] }>('/api/server/network', { signal })).lanIps,
    staleTime: 0,
  });
  return lanIps;
}

const FRESH_MS = 60_000;
const WAN_IP_KEY = ['wan-ip'];

/** Asks the router and the internet, so it is only asked while somebody looks at the answer. */
export function useWanIp() {
  const queryClient = useQueryClient();
  const { data, isFetching } = useQuery({
    queryKey: WAN_IP_KEY,
    queryFn: ({ signal }) => fetchJson<WanIpResult>('/api/wan-ip', { signal }),
    staleTime: FRESH_MS,
    refetchInterval: FRESH_MS,
  });
  /** The server answers from what it found lately, unless it is told not to. */
  const detectAgain = () =>
    queryClient
      .fetchQuery({ queryKey: WAN_IP_KEY, queryFn: () => fetchJson<WanIpResult>('/api/wan-ip?refresh=1') })
      .catch(() => {});
  return { wan: data, isDetecting: isFetching, detectAgain };
}
