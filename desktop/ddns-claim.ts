import type { DdnsClaimResult, DdnsReleaseResult } from '../common/remote-access';
import { errorText } from '../server/lib/error-text';
import type { httpRequest } from '../server/lib/http-client';
import { postToDdnsService } from '../server/services/remote/ddns-service';

export interface DdnsDeps {
  /** Undefined while this build knows no dynamic-DNS service. */
  workerBase: string | undefined;
  /** The account's token. The page never sees it. */
  jwt: string | null | undefined;
  log(tag: string, message: string): void;
  /** Is handed each answer of the service, which may tell how many names the account holds. */
  noteUsage?(answer: Record<string, unknown>): void;
  request?: typeof httpRequest;
}

const CLAIM_CODES = ['invalid_format', 'reserved', 'name_taken', 'limit_reached', 'race_lost'] as const;
const RELEASE_CODES = ['not_owner', 'no_such_subdomain'] as const;

/** Claims a name for the account. `adopt` takes over one that the account holds already. Never rejects. */
export async function handleDdnsClaim(
  subdomain: string,
  adopt: boolean,
  deps: DdnsDeps,
): Promise<DdnsClaimResult> {
  const body = adopt ? { subdomain, adopt } : { subdomain };
  const reply = await askService('claim', body, CLAIM_CODES, deps);
  if ('error' in reply) return reply;
  const { subdomain: claimed, url, token } = reply.answer;
  if (!isText(claimed) || !isText(url)) {
    deps.log('ddns', `claim success body missing subdomain/url: ${withoutToken(reply.answer)}`);
    return { error: 'network' };
  }
  return isText(token) ? { subdomain: claimed, url, token } : { subdomain: claimed, url };
}

/** Gives a name back, for anybody to claim. Never rejects. */
export async function handleDdnsRelease(subdomain: string, deps: DdnsDeps): Promise<DdnsReleaseResult> {
  const reply = await askService('release', { subdomain }, RELEASE_CODES, deps);
  if ('error' in reply) return reply;
  const { released, remaining } = reply.answer;
  if (released !== true) {
    deps.log('ddns', `release success missing released:true ${withoutToken(reply.answer)}`);
    return { error: 'network' };
  }
  return Array.isArray(remaining) ? { released, remaining } : { released };
}

type Reply<Code> =
  { answer: Record<string, unknown> } | { error: Code | 'unauthorized' | 'network' | 'not_configured' };

async function askService<Code extends string>(
  action: 'claim' | 'release',
  body: Record<string, unknown>,
  knownCodes: readonly Code[],
  { workerBase, jwt, log, noteUsage, request }: DdnsDeps,
): Promise<Reply<Code>> {
  if (!workerBase) return { error: 'not_configured' };
  if (!jwt) return { error: 'unauthorized' };
  try {
    const answer = await postToDdnsService(`${workerBase}/ddns/${action}`, jwt, body, request);
    if (!answer.body) {
      log('ddns', `${action} body not JSON: status=${answer.status} text=${answer.text.slice(0, 200)}`);
      return { error: 'network' };
    }
    noteUsage?.(answer.body);
    if (answer.ok) return { answer: answer.body };

    const code = answer.body.error;
    const known = knownCodes.find((candidate) => candidate === code);
    if (known) return { error: known };
    if (code === 'invalid_jwt' || code === 'unauthorized') {
      log('ddns', `${action} auth failure: ${JSON.stringify(code)} — mapping to unauthorized`);
      return { error: 'unauthorized' };
    }
    log('ddns', `unknown ${action} error code: ${JSON.stringify(code)} — mapping to network`);
  } catch (error) {
    log('ddns', `${action} fetch threw: ${errorText(error)}`);
  }
  return { error: 'network' };
}

/** For the log, which users send to the support: the token is a credential. */
function withoutToken(answer: Record<string, unknown>): string {
  return JSON.stringify(answer, (key, value: unknown) => (key === 'token' ? undefined : value));
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
