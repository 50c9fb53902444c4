import type { WanIpResult } from '../../../common/remote-access';
import { within } from '../../lib/waits';
import { askJsonService } from './json-service';
import { askRouterForAddress } from './upnp';

const UPNP_TIMEOUT_MS = 3000;
const EXTERNAL_PRIMARY_TIMEOUT_MS = 2000;
const EXTERNAL_TOTAL_BUDGET_MS = 3000;

/** Asks the router for its outer address. Stops, also inwardly, when the signal fires. */
type RouterClient = (signal: AbortSignal) => Promise<unknown>;

/**
 * Finds the address under which the internet sees this home. The router and an echo service are asked at the
 * same time, since each can be wrong or silent. Never fails, and takes about three seconds at most.
 */
export async function detectWanIp(askRouter?: RouterClient): Promise<WanIpResult> {
  const [upnp, external] = await Promise.all([detectViaUpnp(askRouter), detectViaExternalEcho()]);
  return { upnp, external, status: statusOf(upnp, external), detectedAt: new Date().toISOString() };
}

export async function detectViaUpnp(askRouter: RouterClient = askRouterForAddress): Promise<string | null> {
  const stop = new AbortController();
  try {
    const answer = await within(UPNP_TIMEOUT_MS, askRouter(stop.signal));
    return answer.outcome === 'done' ? publicIpOrNull(answer.value) : null;
  } catch {
    return null;
  } finally {
    stop.abort();
  }
}

/**
 * Asks a service on the internet which address it sees. The services are settings of the build: the vendor's
 * own in CVO_IP_ECHO_URL, any public one in CVO_PUBLIC_IP_ECHO_URL. Without them, nobody is asked.
 */
async function detectViaExternalEcho(): Promise<string | null> {
  const { CVO_IP_ECHO_URL: own, CVO_PUBLIC_IP_ECHO_URL: other } = process.env;
  const start = Date.now();
  const found = own ? await askEcho(own, EXTERNAL_PRIMARY_TIMEOUT_MS) : null;
  if (found) return found;
  const budget = EXTERNAL_TOTAL_BUDGET_MS - (Date.now() - start);
  return other && budget > 0 ? askEcho(other, budget) : null;
}

/** Whether this is an IPv4 address that the internet can route to. */
export function isValidPublicIp(ip: unknown): ip is string {
  if (typeof ip !== 'string') return false;
  const parts = ip.split('.');
  if (parts.length !== 4 || !parts.every((part) => /^\d+$/.test(part) && Number(part) <= 255)) return false;
  const [a = 0, b = 0] = parts.map(Number);
  const isPrivate = a === 10 || (a === 172 && b >= 16 && b <= 31) || (a === 192 && b === 168);
  // Providers that share one address among many homes hand out 100.64.0.0/10.
  const isShared = a === 100 && b >= 64 && b <= 127;
  const isLinkLocal = a === 169 && b === 254;
  return !(a === 0 || a === 127 || a >= 224 || isPrivate || isShared || isLinkLocal);
}

function statusOf(upnp: string | null, external: string | null): WanIpResult['status'] {
  if (upnp && external) return upnp === external ? 'matched' : 'split';
  if (upnp) return 'upnp-only';
  return external ? 'external-only' : 'none';
}

async function askEcho(url: string, timeoutMs: number): Promise<string | null> {
  try {
    const { ok, body } = await askJsonService(url, { timeoutMs });
    return ok ? publicIpOrNull(body?.ip) : null;
  } catch {
    return null;
  }
}

function publicIpOrNull(value: unknown): string | null {
  return isValidPublicIp(value) ? value : null;
}
