/* Refusals that are not about the picture: the next photo would only meet the same one. */
import { isRecord } from '../../../common/json';
import { ModelHttpError } from './model-request';
import { refusalIn } from './openai-corrections';

/**
 * "pace": it takes no more from this account for now, and may take the same photo after a while. "overload": it takes
 * nothing from anybody, as while it loads its model.
 */
type AccountRefusal = { kind: 'key' } | { kind: 'pace' | 'overload'; waitMs: number };

export const USUAL_WAIT_MS = 20_000;
const MAX_WAIT_MS = 60_000;

export function accountRefusalOf(error: unknown): AccountRefusal | undefined {
  const refusal = error instanceof Error && error.cause instanceof ModelHttpError ? error.cause : error;
  if (!(refusal instanceof ModelHttpError)) return undefined;
  const { status, body, retryAfter } = refusal;
  if (status === 429) return { kind: 'pace', waitMs: waitOf(retryAfter) };
  if (status === 503 || status === 529) return { kind: 'overload', waitMs: waitOf(retryAfter) };
  const isAboutKey = status === 401 || status === 402 || (status === 403 && speaksOfAccount(body));
  return isAboutKey || isInvalidKey(status, body) ? { kind: 'key' } : undefined;
}

/**
 * Google and Anthropic have no status of their own for a key that serves no more, nor Google for a country that it does
 * not serve.
 */
export function isInvalidKey(status: number, body: string): boolean {
  const signs =
    /API key (not valid|expired)|credit balance|API usage limits|^User location is not supported for the API use\./i;
  return status === 400 && signs.test(wordsOf(body));
}

/** Some endpoints answer 403 for one picture that they will not look at, and may name the key that asked. */
function speaksOfAccount(body: string): boolean {
  const signs = /\bkeys?\b(?! ID\b)|api_key|authenticat|credential|credits(?! were charged)|subscription/i;
  // What OpenAI and Anthropic say while a VPN is off.
  const countryRefused = /^(Country, region, or territory not supported|Request not allowed)/;
  const words = wordsOf(body);
  return signs.test(words) || countryRefused.test(words);
}

/** Only what the endpoint says itself: the rest may repeat the request. */
function wordsOf(body: string): string {
  const answer = refusalIn(body);
  const error = isRecord(answer?.error) ? answer.error : { message: answer?.error ?? answer?.message };
  return `${error.message} ${error.type} ${error.code}`;
}

/** Seconds, or a date. */
function waitOf(retryAfter = ''): number {
  const seconds = Number(retryAfter);
  const ms = Number.isNaN(seconds) ? Date.parse(retryAfter) - Date.now() : seconds * 1000;
  return retryAfter.trim() && ms >= 0 ? Math.min(ms, MAX_WAIT_MS) : USUAL_WAIT_MS;
}
