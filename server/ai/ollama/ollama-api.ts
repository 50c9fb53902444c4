/* What an Ollama server is asked besides chat. */
import { baseUrl, parseEndpoints } from '../../../common/ai/endpoints';
import { httpRequest } from '../../lib/http-client';

// A frozen server still accepts connections.
const PING_TIMEOUT_MS = 3000;
const LIST_TIMEOUT_MS = 30_000;

/** `status` is there when the server answered, but refused. */
export type OllamaModelList = { ok: true; models: string[] } | { ok: false; status?: number };

interface AboutModel {
  capabilities?: string[] | null;
  /** What its file says, by name. */
  model_info?: object | null;
  /** The same of a second file, which only models that see have. */
  projector_info?: object | null;
}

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
 * Only of a model whose own file Ollama has read, which shows by its tokenizer. Of others, like those in its cloud, its
 * answer may leave out that they can see.
 */
export async function isTextOnly(url: string, model: string): Promise<boolean> {
  try {
    const answer = await httpRequest(`${baseUrl(url)}/api/show`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ model }),
      timeoutMs: PING_TIMEOUT_MS,
    });
    const about = (await answer.json()) as AboutModel;
    const facts = Object.keys(about.model_info ?? {});
    const hasEyes =
      about.projector_info ||
      about.capabilities?.includes('vision') ||
      facts.some((name) => name.includes('.vision.'));
    return !hasEyes && facts.some((name) => name.startsWith('tokenizer.ggml.'));
  } catch {
    return false;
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
