import { baseUrl } from '../../../../common/ai/endpoints';
import { setting } from '../../core/settings';
import { listOllamaModels, type OllamaModelList } from '../../ollama/ollama-api';
import { getProviderAndConfig } from '../../providers/provider-config';

export interface ModelPresence {
  /** The vision step's server gave its list. */
  reachable: boolean;
  visionModel: string;
  /** Empty unless the extract step has an Ollama model of its own. */
  extractModel: string;
  visionModelFound: boolean;
  extractModelFound: boolean;
  ollamaUrl: string;
}

/** Whether Ollama has the configured models, under exactly these names. Only for a vision step on Ollama. */
export async function checkConfiguredModelsPresent(): Promise<ModelPresence> {
  const vision = getProviderAndConfig().config;
  const { provider, config: extract } = getProviderAndConfig('extract');
  const extractCounts = setting('extractSeparateModel') === 'true' && provider.name === 'ollama';
  const ollamaUrl = baseUrl(vision.apiUrl);
  const configured = {
    visionModel: vision.model,
    extractModel: extractCounts ? extract.model : '',
    ollamaUrl,
  };

  const list = await listOllamaModels(ollamaUrl);
  if (!list.ok) return { ...configured, reachable: false, visionModelFound: false, extractModelFound: false };
  const extractList = async () =>
    baseUrl(extract.apiUrl) === ollamaUrl ? list : listOllamaModels(extract.apiUrl);
  return {
    ...configured,
    reachable: true,
    visionModelFound: holds(list, vision.model),
    extractModelFound: !extractCounts || holds(await extractList(), extract.model),
  };
}

function holds(list: OllamaModelList, model: string): boolean {
  return list.ok && list.models.includes(model);
}
