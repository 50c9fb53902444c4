import { setting } from '../core/settings';
import { unloadSoon } from '../ollama/loaded-models';
import { buildOllamaUnloadList } from '../ollama/ollama-api';
import { resolveOllamaUrl } from '../ollama/runtime';
import { getProviderAndConfig } from '../providers/provider-config';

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
  unloadSoon(buildOllamaUnloadList(steps));
}
