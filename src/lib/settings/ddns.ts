import { useQuery } from '@tanstack/react-query';
import type { DdnsStatus } from '../../../common/remote-access';
import { callServer, fetchJson } from '../client/api';
import { secureApi } from '../shell/desktop';
import { DDNS_PARENT_DOMAIN } from '../shell/vendor-links';

export interface Ddns {
  /** The whole name under which this computer can be found; null while none is claimed. */
  host: string | null;
  subdomain: string | null;
  refresh: () => Promise<unknown>;
}

/** Nothing as long as there is no dynamic-DNS service: then no screen speaks of it. */
export function useDdns(): Ddns | undefined {
  const { data, refetch } = useQuery({
    queryKey: ['ddns-status'],
    queryFn: ({ signal }) => fetchJson<DdnsStatus>('/api/ddns/status', { signal }),
    staleTime: 60_000,
    refetchInterval: (query) => query.state.data?.configured && 60_000,
  });
  if (!data?.configured || !DDNS_PARENT_DOMAIN) return undefined;
  const subdomain = data.claimed ? data.subdomain : null;
  return { subdomain, host: subdomain && `${subdomain}.${DDNS_PARENT_DOMAIN}`, refresh: refetch };
}

/** From 3 to 30 characters, with a letter or digit at both ends. */
const DDNS_SUBDOMAIN_PATTERN = /^[a-z0-9][a-z0-9-]{1,28}[a-z0-9]$/;

/** Claims a name for this computer. Answers what went wrong, or null. */
export async function claimDdnsSubdomain(subdomain: string): Promise<string | null> {
  if (!DDNS_SUBDOMAIN_PATTERN.test(subdomain)) return 'invalid_format';
  const { ddnsClaim } = secureApi();
  try {
    let result = await ddnsClaim?.(subdomain, false);
    // It may be this account's own, from another installation.
    if (result?.error === 'name_taken') result = await ddnsClaim?.(subdomain, true);
    if (result?.error) return result.error;
    if (!result?.token) return 'network';
    const body = { subdomain: result.subdomain, token: result.token };
    const { ok } = await callServer('/api/ddns/save-local', { method: 'POST', body });
    return ok ? null : 'network';
  } catch {
    return 'network';
  }
}

const CLAIM_ERROR_KEYS: Readonly<Record<string, string>> = {
  invalid_format: 'format',
  limit_reached: 'limit',
  name_taken: 'taken',
  race_lost: 'taken',
  reserved: 'reserved',
  network: 'network',
  unauthorized: 'unauthorized',
};

export function ddnsClaimErrorKey(code: string): string {
  return `server.ddns.claim.errors.${CLAIM_ERROR_KEYS[code] ?? 'unknown'}`;
}

/** Gives the name up. Answers the key of what went wrong, or null. */
export async function releaseDdnsSubdomain(subdomain: string): Promise<string | null> {
  try {
    const result = await secureApi().ddnsRelease?.(subdomain);
    const error = result ? result.error : 'network';
    // The service does not know it as ours any more, which is what was wanted.
    if (error && error !== 'not_owner' && error !== 'no_such_subdomain') {
      return `server.ddns.release.error.${error === 'unauthorized' ? 'unauthorized' : 'network'}`;
    }
    await callServer('/api/ddns/forget-local', { method: 'POST' });
    return null;
  } catch {
    return 'server.ddns.release.error.network';
  }
}

/** Tells the service where this computer is now. */
export async function updateDdnsAddress(): Promise<boolean> {
  try {
    const { body } = await callServer<{ ok: boolean }>('/api/ddns/heartbeat-now', { method: 'POST' });
    return body?.ok === true;
  } catch {
    return false;
  }
}
