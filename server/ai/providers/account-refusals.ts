/* Refusals that are about the account, not about the picture: the next photo would only meet the same one. */
import { isRecord, parseRecord } from '../../../common/json';
import { OpenAiHttpError } from './openai-wire';

/** "pace": it takes no more for now, and may take the same photo after a while. */
type AccountRefusal = { kind: 'key' } | { kind: 'pace'; waitMs: number };

const USUAL_WAIT_MS = 20_000;
const MAX_WAIT_MS = 60_000;

export function accountRefusalOf(error: unknown): AccountRefusal | undefined {
  const refusal = error instanceof Error && error.cause instanceof OpenAiHttpError ? error.cause : error;
  if (!(refusal instanceof OpenAiHttpError)) return undefined;
  const { status, body, retryAfter } = refusal;
  if (status === 429) return { kind: 'pace', waitMs: waitOf(retryAfter) };
  const isAboutKey = status === 401 || status === 402 || (status === 403 && speaksOfKey(body));
  return isAboutKey ? { kind: 'key' } : undefined;
}

/** Some endpoints answer 403 for one picture that they will not look at. Only what they say themselves is read. */
function speaksOfKey(body: string): boolean {
  const answer = parseRecord(body);
  const error = isRecord(answer?.error) ? answer.error : { message: answer?.error ?? answer?.message };
  return /\bkeys?\b|api_key|authenticat|credential/i.test(`${error.message} ${error.type} ${error.code}`);
}

/** Seconds, or a date. */
function waitOf(retryAfter = ''): number {
  const seconds = Number(retryAfter);
  const ms = Number.isNaN(seconds) ? Date.parse(retryAfter) - Date.now() : seconds * 1000;
  return retryAfter.trim() && ms >= 0 ? Math.min(ms, MAX_WAIT_MS) : USUAL_WAIT_MS;
}
