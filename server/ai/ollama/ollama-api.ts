/* What an Ollama server is asked besides chat. */
import { baseUrl, parseEndpoints } from '../../../common/ai/endpoints';
import { httpRequest } from '../../lib/http-client';

// A frozen server still accepts connections.
const PING_TIMEOUT_MS = 3000;
const LIST_TIMEOUT_MS = 30_000;

/** `status` is there when the server answered, but refused. */
export type OllamaModelList = { ok: true; models: string[] } | { ok: false; status?: number };

export async function pingOllama(url: string): Promise<boolean> {
  try {
    const answer = await httpRequest(`${baseUrl(url)}/api/tags`, { timeoutMs: PING_TIMEOUT_MS });
    await answer.text();
    return answer.ok;
  } catch {
    return false;
  }
}

export async function listOllamaModels(url: string): Promise<OllamaModelList> {
  try {
    const answer = await httpRequest(`${baseUrl(url)}/api/tags`, { timeoutMs: LIST_TIMEOUT_MS });
    const text = await answer.text();
    if (!answer.ok) return { ok: false, status: answer.status };
    const { models } = JSON.parse(text) as { models?: { name: string }[] | null };
    return { ok: true, models: (models ?? []).map(({ name }) => name) };
  } catch {
    return { ok: false };
  }
}

/**
 * Where to ask for the memory back when AI work ends. Only Ollama is asked: llama.cpp frees an idle model by
 * itself, and a run that began right after an unload there would fail to connect.
 */
export function buildOllamaUnloadList(
  steps: readonly { providerName: string; model: string; rawUrl: string }[],
): { url: string; model: string }[] {
  return steps
    .filter(({ providerName }) => providerName === 'ollama')
    .flatMap(({ model, rawUrl }) =>
      parseEndpoints(rawUrl).map((endpoint) => ({ url: `${baseUrl(endpoint)}/api/generate`, model })),
    );
}
