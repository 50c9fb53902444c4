import { errorText } from '../../lib/error-text';
import { HttpFailure, httpRequest } from '../../lib/http-client';
import { AiRecognitionError, abortError } from '../core/errors';

/** The most of an answer's body that a failure quotes. */
export const BODY_PREFIX_LEN = 200;

/** One without an end would fill the memory. */
const MAX_ANSWER_BYTES = 10 * 1024 * 1024;

/** A shorter key is a filler for a server that wants none, and may well be a word of its answer. */
const MIN_SECRET_LENGTH = 8;

/** One span of time for all requests of a call, so that a hanging server costs it only once. */
interface Budget {
  totalMs: number;
  endsAt: number;
}

export function startBudget(totalMs: number): Budget {
  return { totalMs, endsAt: Date.now() + totalMs };
}

interface ModelRequest {
  body: object;
  apiKey?: string;
  budget: Budget;
  signal?: AbortSignal;
  /** Words a failure that is neither a stop nor the end of the budget. */
  failure(error: unknown): Error;
}

/** An answer that refuses. */
export class ModelHttpError extends Error {
  constructor(
    api: 'Ollama' | 'OpenAI',
    readonly status: number,
    readonly body: string,
    /** As the server sent it. */
    readonly retryAfter?: string,
  ) {
    super(`${api} API error ${status}: ${body}`);
    this.name = 'ModelHttpError';
  }
}

/**
 * Every status is an answer, but one that breaks off is none. Failures are told apart by their texts later on: keep
 * the wording.
 */
export async function postToModel(url: string, { body, apiKey = '', budget, signal, failure }: ModelRequest) {
  try {
    const answer = await httpRequest(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...bearer(apiKey) },
      body: JSON.stringify(body),
      timeoutMs: Math.max(0, budget.endsAt - Date.now()),
      signal,
    });
    const { ok, status, headers } = answer;
    const text = await answer.text(MAX_ANSWER_BYTES);
    const retryAfter = headers['retry-after']?.toString();
    return { ok, status, text: ok ? text : withoutKey(text, apiKey), retryAfter };
  } catch (error) {
    if (error instanceof HttpFailure && error.reason === 'timeout') {
      throw new Error(`Request timed out after ${Math.round(budget.totalMs / 1000)}s`);
    }
    if (error instanceof HttpFailure && error.reason === 'too-large') {
      throw new AiRecognitionError('The answer of the AI server is too long', undefined, 'parse-failure');
    }
    throw signal?.aborted ? abortError() : failure(error);
  }
}

export function isNetworkFailure(error: unknown): boolean {
  return error instanceof HttpFailure && error.reason === 'unreachable';
}

export function cannotConnect(server: 'Ollama' | 'AI API', apiUrl: string, error: unknown): Error {
  return new Error(`Cannot connect to ${server} at ${apiUrl} — is it running? (${errorText(error)})`);
}

export function bearer(apiKey: string): Record<string, string> {
  return apiKey ? { Authorization: `Bearer ${apiKey}` } : {};
}

/** Some endpoints repeat the key that they refuse, and a refusal goes on into the page and the log. */
export function withoutKey(body: string, apiKey: string): string {
  const key = apiKey.trim();
  return key.length < MIN_SECRET_LENGTH ? body : body.replaceAll(key, '***');
}

function firstNonLatin1Index(value: string): number {
  return value.search(/[\u0100-\uffff]/);
}

/** Asked before a key becomes a header: the HTTP client's own refusal might quote it. */
export function unusableKey(apiKey: string, label: string): AiRecognitionError | undefined {
  const tooHigh = firstNonLatin1Index(apiKey);
  const index = tooHigh >= 0 ? tooHigh : apiKey.search(/\p{Cc}/u);
  if (index < 0) return undefined;
  const advice =
    tooHigh >= 0
      ? '(must be 255 or less). Clear the API Key field and re-enter it — a masked placeholder cannot be saved as a key.'
      : '(a line break or another control character). Clear the API Key field and re-enter it.';
  const fault = `character at index ${index} has a value of ${apiKey.charCodeAt(index)}`;
  return new AiRecognitionError(
    `The ${label} is not usable as an HTTP header: ${fault} ${advice}`,
    undefined,
    'provider-rejected',
  );
}
