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
