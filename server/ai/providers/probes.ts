/* The requests of Test Connection. None of them fails: what went wrong is their answer. */
import { baseUrl } from '../../../common/ai/endpoints';
import type { ConnectionTestResult, EndpointProbe } from '../../../common/ai/readiness';
import { isRecord, parseJson } from '../../../common/json';
import { errorText } from '../../lib/error-text';
import { httpRequest } from '../../lib/http-client';
import type { ProviderConfig } from '../core/provider';
import { LLAMACPP_ROOT_URL } from '../llamacpp/address';
import { listOllamaModels } from '../ollama/ollama-api';
import { isInvalidKey } from './account-refusals';
import {
  BODY_PREFIX_LEN,
  bearer,
  cannotConnect,
  ModelHttpError,
  unusableKey,
  withoutKey,
} from './model-request';
import { performOpenAiChat } from './openai-wire';
import { CLOUD_KEY_LABEL, OPENAI_TEMPERATURE } from './providers';

const PROBE_TIMEOUT_MS = 30_000;
const LLAMACPP_PROBE_TIMEOUT_MS = 8000;
/** A model that thinks first may be refused at a cap of 1, and would think past the time limit at thousands. */
const PROBE_MAX_TOKENS = 256;
/**
 * A square on a grey ground: Anthropic and Google refuse a picture of one pixel. Ready-made, so that a fault of the
 * picture library cannot look like a refused model.
 */
const PROBE_IMAGE_JPEG_BASE64 =
  '/9j/2wBDAAYEBQYFBAYGBQYHBwYIChAKCgkJChQODwwQFxQYGBcUFhYaHSUfGhsjHBYWICwgIyYnKSopGR8tMC0oMCUoKSj/2wBDAQcHBwoIChMKChMoGhYaKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCgoKCj/wAARCABAAEADASIAAhEBAxEB/8QAFgABAQEAAAAAAAAAAAAAAAAAAAgH/8QAFBABAAAAAAAAAAAAAAAAAAAAAP/EABQBAQAAAAAAAAAAAAAAAAAAAAD/xAAUEQEAAAAAAAAAAAAAAAAAAAAA/9oADAMBAAIRAxEAPwDZQAAAAAAAAARmAAACzAAAARmAAACzAAAAAAAAAAf/2Q==';

export async function probeOllamaEndpoint(url: string): Promise<EndpointProbe> {
  const list = await listOllamaModels(url);
  if (list.ok) return { url, ok: true, models: list.models };
  const error = list.status
    ? `Ollama returned ${list.status}`
    : `Cannot connect to Ollama at ${url} — is "ollama serve" running?`;
  return { url, ok: false, error };
}

export async function probeApiEndpoint(url: string, apiKey: string): Promise<EndpointProbe> {
  const answer = await askForModels(url, apiKey);
  if ('error' in answer) return { url, ok: false, ...answer };
  // A 2xx is no proof: some local servers answer so, with an error, to a route that they do not have.
  const models = modelsIn(answer.body);
  if (models) return { url, ok: true, models };
  return {
    url,
    ok: false,
    error: notAnApiError(baseUrl(url), answer.status, answer.body),
    failField: 'apiUrl',
  };
}

/** The body of a 2xx answer, or why there is none. */
export async function askForModels(
  url: string,
  apiKey: string,
): Promise<{ status: number; body: string } | { error: string; failField: 'apiUrl' | 'apiKey' }> {
  const keyFault = unusableKey(apiKey, CLOUD_KEY_LABEL);
  if (keyFault) return { error: keyFault.message, failField: 'apiKey' };
  const request = { headers: keyHeaders(url, apiKey), timeoutMs: PROBE_TIMEOUT_MS };
  const answer = await httpRequest(`${baseUrl(url)}/models`, request).catch((error: Error) => error);
  if (answer instanceof Error)
    return { error: cannotConnect('AI API', url, answer).message, failField: 'apiUrl' };
  const { status } = answer;
  const body = withoutKey(await answer.text().catch(() => ''), apiKey);
  if (answer.ok) return { status, body };
  return {
    error: httpFailureError(status, body),
    failField: status === 401 || status === 403 || isInvalidKey(status, body) ? 'apiKey' : 'apiUrl',
  };
}

/** Anthropic takes a Bearer key for chats, but answers this request only in the form of its own API. */
function keyHeaders(url: string, apiKey: string): Record<string, string> {
  const isAnthropic = URL.canParse(url) && new URL(url).hostname === 'api.anthropic.com';
  return isAnthropic && apiKey ? { 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' } : bearer(apiKey);
}

/** Quotes the body, for that is often the only place where a provider says that the key is wrong. */
function httpFailureError(status: number, body: string): string {
  const quote = body.trim().slice(0, BODY_PREFIX_LEN);
  return quote ? `AI API returned ${status}: ${quote}` : `AI API returned ${status}`;
}

/** Why a real request with a picture is refused, if it is. What the model answers does not matter. */
export async function probeCloudModel(config: ProviderConfig): Promise<string | undefined> {
  const text = 'Reply with the single character: x';
  try {
    await performOpenAiChat(config, [{ role: 'user', text, imageBase64: PROBE_IMAGE_JPEG_BASE64 }], {
      timeoutMs: PROBE_TIMEOUT_MS,
      bodyExtras: { max_tokens: PROBE_MAX_TOKENS, temperature: OPENAI_TEMPERATURE },
      keySettingLabel: CLOUD_KEY_LABEL,
      requireContent: false,
    });
    return undefined;
  } catch (error) {
    if (!(error instanceof ModelHttpError)) return errorText(error);
    return `${error.status} — ${error.body.slice(0, BODY_PREFIX_LEN)}`;
  }
}

/** At the root: below "/v1" the router has no health check. */
export async function probeLlamacppRoot(
  apiKey: string,
  root = LLAMACPP_ROOT_URL,
): Promise<ConnectionTestResult> {
  const timeoutMs = LLAMACPP_PROBE_TIMEOUT_MS;
  try {
    const health = await httpRequest(`${root}/health`, { timeoutMs });
    await health.text();
    if (health.status === 503) return { ok: true, provider: 'llamacpp', loading: true, models: [] };
    if (!health.ok) return { ok: false, error: `llama.cpp server returned HTTP ${health.status}` };
    const list = await (await httpRequest(`${root}/models`, { headers: bearer(apiKey), timeoutMs })).json();
    const data = isRecord(list) && Array.isArray(list.data) ? list.data : [];
    return { ok: true, provider: 'llamacpp', models: idsOf(data).filter(Boolean) };
  } catch (error) {
    return {
      ok: false,
      error: `Cannot reach the llama.cpp server at ${root} — is it running? (${errorText(error)})`,
    };
  }
}

function notAnApiError(base: string, status: number, body: string): string {
  const hint = base.endsWith('/v1') ? '' : ' — does the endpoint URL need a /v1 suffix?';
  return `AI API returned ${status} but no model list: ${body.slice(0, BODY_PREFIX_LEN)}${hint}`;
}

/** Together gives the bare list, which must hold something to be told from any other. */
function modelsIn(body: string): string[] | undefined {
  const answer = parseJson(body);
  if (isRecord(answer) && Array.isArray(answer.data)) return idsOf(answer.data);
  const bare = Array.isArray(answer) ? idsOf(answer) : [];
  return bare.length > 0 ? bare : undefined;
}

function idsOf(data: unknown[]): string[] {
  return data.flatMap((model) => (isRecord(model) && typeof model.id === 'string' ? [model.id] : []));
}
