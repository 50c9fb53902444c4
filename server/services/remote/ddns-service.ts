import type { DdnsAccountUsage } from '../../../common/remote-access';
import type { httpRequest } from '../../lib/http-client';
import { askJsonService, type JsonAnswer } from './json-service';

const TIMEOUT_MS = 30_000;

/**
 * The address of the dynamic-DNS service, a setting of the build. Server and desktop shell both take it from
 * here, so that they talk to the same one. Without it there is no such service, and nothing is asked.
 */
export function ddnsServiceUrl(): string | undefined {
  return process.env.DDNS_WORKER_URL?.replace(/\/+$/, '') || undefined;
}

export function postToDdnsService(
  url: string,
  bearer: string,
  body: Record<string, unknown>,
  request?: typeof httpRequest,
): Promise<JsonAnswer> {
  const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${bearer}` };
  return askJsonService(
    url,
    { method: 'POST', headers, body: JSON.stringify(body), timeoutMs: TIMEOUT_MS },
    request,
  );
}

let usage: DdnsAccountUsage = { current: null, max: null };

/** Only the desktop shell has the account, so all that is known of it comes from the answers to its calls. */
export function noteAccountUsage({ remaining, current, max }: Record<string, unknown>): void {
  const told = typeof current === 'number' ? current : null;
  usage = {
    current: Array.isArray(remaining) ? remaining.length : told,
    max: typeof max === 'number' ? max : usage.max,
  };
}

export function readAccountUsage(): DdnsAccountUsage {
  return usage;
}
