import { httpRequest } from '../../lib/http-client';
import { setting } from '../core/settings';
import { buildOllamaUnloadList } from '../ollama/ollama-api';
import { resolveOllamaUrl } from '../ollama/runtime';
import { getProviderAndConfig } from '../providers/provider-config';

/** A frozen server would keep one connection open for every batch. */
const UNLOAD_TIMEOUT_MS = 30_000;

const URL_SETTINGS = [
  ['vision', 'ollamaUrl'],
  ['extract', 'extractOllamaUrl'],
] as const;

/** Asks every configured Ollama for its memory back. Nobody waits for that, or hears of a failure. */
export function unloadOllamaModels(): void {
  const steps = URL_SETTINGS.map(([step, urlKey]) => {
    const { provider, config } = getProviderAndConfig(step);
    return { providerName: provider.name, model: config.model, rawUrl: resolveOllamaUrl(setting(urlKey)) };
  });
  for (const { url, model } of buildOllamaUnloadList(steps)) {
    httpRequest(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ model, keep_alive: 0 }),
      timeoutMs: UNLOAD_TIMEOUT_MS,
    })
      .then((answer) => answer.text())
      .catch(() => {});
  }
}
